/** When and from what a chat window gets its name. */
import type { EngineSession } from '../../shared/chat.ts';
import type { Message, Part } from '../../shared/transcript.ts';
import { partsOf } from '../rules/parts.ts';
import { textIn } from '../rules/values.ts';

const AUTO_RENAME_EVERY_N_TURNS = 5;
/** Of a long conversation only the end goes into the making of a title. */
const TITLE_INPUT_MAX_CHARS = 2000;
const TITLE_MAX_CHARS = 40;
const TITLE_MAX_WORDS = 6;

/** What was said and thought. */
const extractTextFromParts = (parts: Part[]): string =>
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

const SPEAKERS = new Map([
  ['user', 'User'],
  ['assistant', 'Assistant'],
]);

export const buildTitlePromptInput = (messages: Message[] | null | undefined): string =>
  (messages ?? [])
    .flatMap(message => {
      const speaker = SPEAKERS.get(message.info.role);
      const text = extractTextFromParts(partsOf(message)).trim();
      return speaker && text ? [`${speaker}: ${text}`] : [];
    })
    .join('\n')
    .slice(-TITLE_INPUT_MAX_CHARS);

export const buildTitleInstruction = (conversation: string): string =>
  `You are titling a work session. Reply with ONLY a short descriptive title of 3 to 6 words that names the concrete task, feature, or bug being worked on in this conversation. Sentence case. No trailing punctuation, no quotes, no explanation. Be specific — prefer 'Fix SSE reconnect after sleep' or 'Sidebar session age indicator' over vague titles like 'Code fixes' or 'Debugging session'. Title the CURRENT focus, weighting the most recent messages:\n\n${conversation}`;

/** A model's reply as a window's name, or "". A colon would read as part of the window's address. */
export function sanitizeGeneratedTitle(reply: unknown): string {
  const words = textIn(reply)
    .trim()
    .replace(/^(?:title|name)\s*[:-]\s*/i, '')
    .replace(/[`*_#]/g, '')
    .replace(/^["'“”‘’]+|["'“”‘’]+$/g, '')
    .replace(/\r?\n.*/s, '')
    .replace(/[.!?,;:]+$/, '')
    // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what it removes.
    .replace(/[\x00-\x08\x0b-\x1f\x7f]/g, '')
    .replace(/\s*:\s*/g, ' – ')
    .trim()
    .split(/\s+/);
  const title = words.slice(0, TITLE_MAX_WORDS).join(' ');
  const fitting =
    title.length > TITLE_MAX_CHARS ? title.slice(0, TITLE_MAX_CHARS).replace(/ \S*$/, '') : title;
  return fitting.replace(/[\s–]+$/, '');
}
