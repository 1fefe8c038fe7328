/** Which messages get a row, and what each row is drawn from. */

import type { SlashCommand } from '../../../shared/chat.ts';
import type { Message, TruncationInfo } from '../../../shared/transcript.ts';
import { parseSlashToken } from '../../rules/commands.ts';
import { sharedHead } from '../../rules/keep-same.ts';
import { concatUserMessageText, isRenderableMessage, readOnce } from '../../rules/parts.ts';
import type { TranscriptLayout } from '../../stream/layout.ts';
import { turnFailureOf } from '../../stream/turns.ts';
import { hasMedia, type LiveEmbeds, NO_EMBEDS } from './embeds.ts';
import type { CommandInfo } from './message-row.tsx';

const userHasRow = readOnce(isRenderableMessage);

/** Whether the message ends its turn: with how long that took, or why it was cut off or failed. */
export const hasFooter = (
  { info, view }: Message,
  truncations: ReadonlyMap<string, TruncationInfo>,
): boolean =>
  view?.turn?.durationMs != null ||
  Boolean(view?.truncation) ||
  truncations.has(info.id) ||
  turnFailureOf(info) !== null;

export function hasRow(
  message: Message,
  { blocksByMessage }: TranscriptLayout,
  truncations: ReadonlyMap<string, TruncationInfo>,
  embeds: LiveEmbeds = NO_EMBEDS,
): boolean {
  const { id, role } = message.info;
  if (role === 'user') return userHasRow(message);
  return (
    Boolean(blocksByMessage.get(id)?.length) ||
    hasFooter(message, truncations) ||
    hasMedia(message, embeds) ||
    embeds.widgets.has(id)
  );
}

export interface RowChoice {
  messages: Message[];
  layout: TranscriptLayout;
  truncations: ReadonlyMap<string, TruncationInfo>;
  embeds: LiveEmbeds;
  /** Those of the messages that get a row, and where each stands among them. */
  chosen: Message[];
  places: number[];
}

/** Runs for every piece of text that streams in, so it asks only from the first message on that has changed. */
export function chooseRows(held: RowChoice | null, from: Omit<RowChoice, 'chosen' | 'places'>): RowChoice {
  const { messages, layout, truncations, embeds } = from;
  const begin =
    held?.truncations === truncations && held.embeds === embeds
      ? Math.min(
          sharedHead(held.messages, messages),
          sharedHead(held.layout.blocksByMessage.lists, layout.blocksByMessage.lists),
        )
      : 0;
  const kept = (held?.places.findLastIndex(at => at < begin) ?? -1) + 1;
  const chosen = held?.chosen.slice(0, kept) ?? [];
  const places = held?.places.slice(0, kept) ?? [];
  for (let at = begin; at < messages.length; at += 1) {
    if (!hasRow(messages[at]!, layout, truncations, embeds)) continue;
    chosen.push(messages[at]!);
    places.push(at);
  }
  return { ...from, chosen, places };
}

/** The number of a new list's first row. It is high, so that rows which are added in front can count down from it. */
export const FIRST_INDEX = 1_000_000;

export interface Rows {
  messages: Message[];
  /**
   * The list's number for the first row. It goes down by the rows that come in front, and never up when rows leave
   * there: react-virtuoso would forget that with the next height it measures, take the list for longer than it is, and
   * draw no row at its end.
   */
  firstIndex: number;
  /** Goes up when no row is left of those before: the list then begins anew, without their heights and numbers. */
  edition: number;
}

export const NO_ROWS: Rows = { messages: [], firstIndex: FIRST_INDEX, edition: 0 };

export function nextRows(held: Rows, messages: Message[]): Rows {
  const first = messages[0]?.info.id;
  if (first === undefined) return NO_ROWS;
  if (first === held.messages[0]?.info.id) return { ...held, messages };
  const places = new Map(messages.map(({ info }, index) => [info.id, index]));
  const keptAt = held.messages.findIndex(({ info }) => places.has(info.id));
  if (keptAt < 0) return { messages, firstIndex: FIRST_INDEX, edition: held.edition + 1 };
  const come = places.get(held.messages[keptAt]!.info.id)! - keptAt;
  return { ...held, messages, firstIndex: held.firstIndex - Math.max(come, 0) };
}

/** The command that a user's message gave, as the box tells it or as it reads. */
export function commandInfoOf(
  message: Message,
  executed: { name: string; arguments: string } | undefined,
  boxCommands: readonly SlashCommand[],
): CommandInfo | null {
  const recorded = message.info.command ?? executed;
  if (recorded) return { ...recorded, inline: false };
  const token = parseSlashToken(concatUserMessageText(message), boxCommands);
  return token && { name: token.name, arguments: '', inline: true };
}
