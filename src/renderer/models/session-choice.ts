/** Which model a chat session uses: the box keeps a named one, this device whether the router picks. */
import type { ModelSelection } from '../../shared/chat.ts';
import { installedApi } from '../foundation/api.ts';
import { readText, writeText } from '../foundation/page-storage.ts';

export type SessionModelChoice =
  { kind: 'auto' } | { kind: 'model'; model: ModelSelection } | { kind: 'server-default' };

export const sessionAutoKey = (sessionId: string): string => `brelo:model-auto:${sessionId}`;

export const readSessionAuto = (sessionId: string): boolean => readText(sessionAutoKey(sessionId)) === '1';

export const writeSessionAuto = (sessionId: string, on: boolean): void =>
  writeText(sessionAutoKey(sessionId), on ? '1' : null);

/** What the box takes of it shows once the box announces the change. */
export function setSessionChoice(sessionId: string, choice: SessionModelChoice): void {
  writeSessionAuto(sessionId, choice.kind === 'auto');
  const selection = choice.kind === 'model' ? choice.model : null;
  installedApi()
    .modelPrefsSet?.({ sessionId, selection })
    ?.catch(() => {});
}
