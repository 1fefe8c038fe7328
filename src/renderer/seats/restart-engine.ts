import { boxApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';
import { refusalIn } from '../rules/failures.ts';

/** Ends every running turn. Whatever waited for a restart has had it. */
export async function restartChatEngine(): Promise<void> {
  const refusal = refusalIn(await boxApi().opencodeRestart());
  if (refusal) throw refusal;
  useStore.getState().setOpencodeRestartNeeded(false);
}
