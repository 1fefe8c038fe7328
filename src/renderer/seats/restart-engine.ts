import { boxApi, installedApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';
import { refusalIn } from '../rules/failures.ts';
import { recordsIn } from '../rules/values.ts';

/** What a restart of the chat engine, or an update that needs one, does to whoever works there. */
export const ENDS_TURNS =
  'This restarts opencode, which will end every agent turn currently running in any session. Any unsaved work in a running turn is lost.';

/** The same, when all else is done. */
export const SAVED_BUT_ENDS_TURNS = `Saved. One step is left. ${ENDS_TURNS}`;

/** The box is asked as well, since the setup hears of no sessions. An older one can't tell. */
export async function isAnyTurnRunning(): Promise<boolean> {
  if (Object.keys(useStore.getState().liveRunning).length > 0) return true;
  const told = await installedApi()
    .sessionsWindowStatus?.()
    .catch(() => null);
  return recordsIn(Object.values(told ?? {})).some(({ running }) => running === true);
}

/** The settings offer it from now on. */
export function putRestartOff(): void {
  const { boxToken, setOpencodeRestartNeeded } = useStore.getState();
  if (boxToken) setOpencodeRestartNeeded(true);
}

/** Ends every running turn. Whatever waited for a restart has had it. */
export async function restartChatEngine(): Promise<void> {
  const refusal = refusalIn(await boxApi().opencodeRestart());
  if (refusal) throw refusal;
  useStore.getState().setOpencodeRestartNeeded(false);
}
