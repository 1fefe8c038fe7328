/** How fetched messages, streamed text and the page's own rows become one transcript. */
import type { PromptAttachment } from '../../shared/chat.ts';
import type { Message, Part } from '../../shared/transcript.ts';
import { keepSame, sameItems } from '../rules/keep-same.ts';
import { partsOf } from '../rules/parts.ts';
import { isOptimisticUserId } from './entry-motion.ts';

const places = new WeakMap<Message[], ReadonlyMap<string, number>>();

/** Where each message stands, by id. */
function placesOf(messages: Message[]): ReadonlyMap<string, number> {
  const known = places.get(messages);
  if (known) return known;
  const made = new Map(messages.map(({ info }, place) => [info.id, place]));
  places.set(messages, made);
  return made;
}

export const findMessage = (messages: Message[] | null, id: string): Message | undefined =>
  messages?.[placesOf(messages).get(id) ?? -1];

/** The list with another message in one place. */
function replaceAt(messages: Message[], place: number, message: Message): Message[] {
  const next = messages.with(place, message);
  places.set(next, placesOf(messages));
  return next;
}

interface BufferedDelta {
  messageID: string;
  /** The part's text that grows: "text" for what the agent writes and thinks. */
  field: string;
  text: string;
}

/** Appends streamed text, by part id, and tells for which parts there is no place yet. */
export function mergeBufferedDeltas(
  messages: Message[] | null,
  buffer: ReadonlyMap<string, BufferedDelta>,
): { messages: Message[] | null; unmatched: string[] } {
  const unmatched: string[] = [];
  if (!messages) return { messages, unmatched };
  let merged = messages;
  for (const [partId, { messageID, field, text }] of buffer) {
    const place = placesOf(merged).get(messageID) ?? -1;
    const message = merged[place];
    const parts = message ? partsOf(message) : [];
    const at = parts.findIndex(({ id }) => id === partId);
    const part = parts[at];
    if (message && part) {
      const grown = { ...part, [field]: (Reflect.get(part, field) ?? '') + text };
      merged = replaceAt(merged, place, { ...message, parts: parts.with(at, grown) });
    } else {
      unmatched.push(partId);
    }
  }
  return { messages: merged, unmatched };
}

interface SentPrompt {
  id: string;
  sessionId: string;
  text: string;
  attachments: (Pick<PromptAttachment, 'mime' | 'remotePath'> & { filename?: string })[];
  now: number;
}

/** The page's own row for a prompt that is on its way. */
export function buildOptimisticUserMessage({ id, sessionId, text, attachments, now }: SentPrompt): Message {
  const own = { messageID: id, sessionID: sessionId };
  return {
    info: { id, sessionID: sessionId, role: 'user', optimistic: true, time: { created: now } },
    parts: [
      { ...own, id: `${id}:text:0`, type: 'text', text },
      ...attachments.map(
        ({ mime, filename, remotePath }, i): Part => ({
          ...own,
          id: `${id}:file:${i}`,
          type: 'file',
          mime,
          ...(filename && { filename }),
          url: `file://${remotePath}`,
        }),
      ),
    ],
  };
}

/** Takes out the page's own rows that the box's message stands for. A command's row doesn't know its id. */
export function reconcileOptimisticUser<Held extends Message[] | null>(prev: Held, incoming: Message): Held {
  if (!prev || incoming.info.role !== 'user') return prev;
  const left = prev.filter(
    ({ info }) => !(info.optimistic && info.id === incoming.info.id) && !isOptimisticUserId(info.id),
  );
  return left.length < prev.length ? (left as Held) : prev;
}

const createdAt = ({ info }: Message): number => info.time?.created ?? 0;

/** Messages of the same moment stay in the order in which they came. */
function insertByTime(messages: Message[], message: Message): Message[] {
  const place = messages.findIndex(other => createdAt(other) > createdAt(message));
  return messages.toSpliced(place < 0 ? messages.length : place, 0, message);
}

/** What a fetch's reply has to be weighed by. */
export interface Asked {
  /** Later fetches have higher numbers. Their replies may still land in another order. */
  number: number;
  /** The transcript when the fetch was asked for. */
  before: Message[] | null;
}

export interface Fetched<Value> extends Asked {
  value: Value;
}

const textOf = (part: Part | undefined): string =>
  part && 'text' in part && typeof part.text === 'string' ? part.text : '';

/** What happened beside a fetch. */
interface Meanwhile {
  /** By message id: the latest-asked fetch of the message alone that has landed. */
  landed: ReadonlyMap<string, number>;
  /** By part id: text that came before its part. */
  early: ReadonlyMap<string, string>;
  /** Somebody reads what lies before the newest messages, which are all that was fetched. */
  keepsEarlier?: boolean;
}

export interface Merged {
  messages: Message[];
  /** Messages in which streamed text may have been lost: they have to be fetched once more. */
  torn: string[];
}

/**
 * A fetched message in the place of the held one. Text may have streamed in since the fetch was asked for, and
 * frames don't say where theirs belongs. So what streamed in stays only where the three texts continue one
 * another. Of an unfinished message the box may have stored only a beginning, or nothing yet: that takes no words
 * away, unless some stand twice. A text that was begun anew stands behind the old one, and a fetch that overtakes
 * frames brings an end that they add once more.
 */
function adopt(
  held: Message | undefined,
  fetched: Message,
  before: Message | undefined,
  early: Meanwhile['early'],
): { message: Message; torn: boolean } {
  const isUnfinished = !fetched.info.time?.completed && fetched.info.role === 'assistant';
  if (held === before && early.size === 0 && !isUnfinished)
    return { message: keepSame(held, fetched), torn: false };
  const heldText = (message: Message | undefined, id: string) =>
    textOf(message && partsOf(message).find(part => part.id === id));
  let torn = false;
  const parts = partsOf(fetched).map(part => {
    const text = textOf(part);
    const then = heldText(before, part.id);
    const now = heldText(held, part.id) || (early.get(part.id) ?? '');
    if (now === text) return part;
    const standsTwice = text && (now.endsWith(text) || text.endsWith(now.slice(text.length)));
    if (isUnfinished && now.startsWith(text) && !standsTwice) return { ...part, text: now } as Part;
    if (now === then) return part;
    if (now.startsWith(text) && text.startsWith(then)) return { ...part, text: now } as Part;
    torn ||= !text.endsWith(now.startsWith(then) ? now.slice(then.length) : now);
    return part;
  });
  return { message: keepSame(held, { ...fetched, parts }), torn };
}

export function mergeList(
  held: Message[] | null,
  { value, number, before }: Fetched<Message[]>,
  { landed, early, keepsEarlier = false }: Meanwhile,
): Merged {
  const torn: string[] = [];
  const isNewer = ({ info }: Message) => (landed.get(info.id) ?? 0) > number;
  let messages = value.map(fetched => {
    const { id } = fetched.info;
    const own = findMessage(held, id);
    if (own && isNewer(own)) return own;
    const adopted = adopt(own, fetched, findMessage(before, id), early);
    if (adopted.torn) torn.push(id);
    return adopted.message;
  });
  if (!held) return { messages, torn };

  // From a prompt on: of a turn whose beginning wasn't fetched, the box doesn't know how long it took.
  const prompt = keepsEarlier ? value.findIndex(({ info }) => info.role === 'user') : -1;
  const earlier = placesOf(held).get(value[prompt]?.info.id ?? '') ?? 0;
  if (earlier > 0) messages = [...held.slice(0, earlier), ...messages.slice(prompt)];
  const later = held.slice(earlier).filter(({ info }) => !findMessage(value, info.id));
  for (const message of later.filter(isNewer)) messages = insertByTime(messages, message);
  let rows = later.filter(({ info }) => info.optimistic && !findMessage(before, info.id));
  for (const message of value) {
    if (!findMessage(held, message.info.id)) rows = reconcileOptimisticUser(rows, message);
  }
  messages = [...messages, ...rows];
  return { messages: sameItems(held, messages) ? held : messages, torn };
}

export function mergeMessage(
  held: Message[],
  { value, before }: Fetched<Message>,
  early: Meanwhile['early'],
): Merged {
  const { id } = value.info;
  const own = findMessage(held, id);
  // A message that is read alone doesn't know that it ended a turn.
  const turn = value.view?.turn ?? own?.view?.turn;
  const fetched = turn ? { ...value, view: { ...value.view, turn } } : value;
  const { message, torn } = adopt(own, fetched, findMessage(before, id), early);
  return {
    messages: own ? replaceAt(held, placesOf(held).get(id)!, message) : insertByTime(held, message),
    torn: torn ? [id] : [],
  };
}
