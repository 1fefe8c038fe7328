import { boxApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';

/** Ends every running turn. Whatever waited for a restart has had it. */
export async function restartChatEngine(): Promise<void> {
  await boxApi().opencodeRestart();
  useStore.getState().setOpencodeRestartNeeded(false);
}
