/** What a visitor can ask for and only a box could do. */
import type { WindowApi } from '../../shared/api.ts';
import { useStore } from '../foundation/store/store.ts';

export const NOT_AVAILABLE = 'Not available in the demo.';

/** Null won't do for these: it would pass for done, be waited on for ever, or be told as the box's mistake. */
const REFUSED = [
  'opencodePrompt',
  'opencodeCompactSession',
  'opencodeClearSession',
  'opencodeForkSession',
  'handoffCreate',
  'uploadBuffer',
  'voiceTranscribe',
  'voiceUploadNote',
  'scheduleDelete',
  'delegateOpenSession',
  'delegateStop',
  'tmuxNewSession',
  'tmuxNewWindow',
  'tmuxRenameSession',
  'tmuxRenameWindow',
  'ptySpawn',
  'authPair',
  'launchersSetFlag',
  'opencodeDiscoverModels',
  'opencodeRestart',
  'opencodeSetReferences',
  'secretsSet',
  'backgroundStatus',
  'ctoConversationOpen',
  'ctoDigestNow',
  'ctoPause',
] as const satisfies (keyof WindowApi)[];

const refuse = (): Promise<never> => Promise.reject(new Error(NOT_AVAILABLE));

export const refusals = Object.fromEntries(REFUSED.map(name => [name, refuse]));

/** For what has no place of its own to fail in, as a link. */
export function tellNotAvailable(): void {
  const { dismissAppToast, pushAppToast } = useStore.getState();
  dismissAppToast('demo');
  pushAppToast({ id: 'demo', message: NOT_AVAILABLE });
}
