/** When and from what a chat window gets its name. */
import type { EngineSession } from '../../shared/chat.ts';
import type { Message, Part } from '../../shared/transcript.ts';
import { partsOf } from '../rules/parts.ts';

export const AUTO_RENAME_EVERY_N_TURNS = 5;
/** Of a long conversation only the end goes into the making of a title. */
export const TITLE_INPUT_MAX_CHARS = 2000;
export const TITLE_MAX_CHARS = 40;

/** What was said and thought. */
export const extractTextFromParts = (parts: Part[]): string =>
  parts
    .flatMap(part => {
      const written = part.type === 'text' && !part.synthetic && !part.ignored;
      return (written || part.type === 'reasoning') && part.text?.trim() ? [part.text] : [];
    })
    .join('\n');

export const countUserTurns = (messages: Message[] | null | undefined): number =>
  (messages ?? []).filter(message => message.info.role === 'user' && extractTextFromParts(partsOf(message)))
    .length;

export const shouldAutoRename = (userTurns: number, interval = AUTO_RENAME_EVERY_N_TURNS): boolean =>
  interval > 0 && userTurns > 0 && userTurns % interval === 0;

/** The chat engine's own title of a session, or "". */
export function findSessionTitle(
  sessions: EngineSession[] | null | undefined,
  sessionId: string | null | undefined,
): string {
  const title = sessions?.find(({ id }) => id === sessionId)?.title;
  return typeof title === 'string' ? title.trim() : '';
}
