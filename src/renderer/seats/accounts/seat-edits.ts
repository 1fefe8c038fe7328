/** What the user can change of a provider's seats, one thing at a time, and the words for it. */
import { useState } from 'react';
import type { ProviderView, Seat } from '../../../shared/box-services.ts';
import { boxApi } from '../../foundation/api.ts';
import { countOf } from '../../rules/format.ts';
import { changeSeats } from '../change-seats.ts';
import { liveSeatReplacement } from '../next-seat.ts';
import type { Outcome } from '../pieces.tsx';
import { allSeats, findSeat } from '../places.ts';
import { LAST_SEAT_REMOVE_REASON } from '../seat-words.ts';
import { useTurns } from '../use-turns.ts';

/**
 * A seat without a count reads as having none.
 */
export const conversationCount = (seat: Seat): string => countOf(seat.conversations ?? 0, 'conversation');

/**
 * Null has two meanings: the seat isn't live and needs no successor, or it is live and none is
 * ready. Whoever must tell them apart checks `seat.live` too.
 */
const replacementOf = (view: ProviderView, seat: Seat): Seat | null =>
  seat.live ? liveSeatReplacement(view, seat.id) : null;

/**
 * Null means that the seat may go. The last seat is caught first, so that it gets its own reason
 * and not the advice to sign in another.
 */
export function removeBlockReason(view: ProviderView, seat: Seat): string | null {
  if (allSeats(view).length <= 1) return LAST_SEAT_REMOVE_REASON;
  return seat.live && !replacementOf(view, seat)
    ? 'No other login is signed in and ready to take over — sign one in first'
    : null;
}

/**
 * For live seat A with 3 conversations and successor B: “Remove A? The box will switch to “B”, and
 * its 3 conversations move to other seats on their next message.” Exactly one conversation takes
 * the singular; zero takes the plural.
 */
export function removeConfirmText(view: ProviderView, seat: Seat): string {
  const replacement = replacementOf(view, seat);
  const others = replacement ? 'other seats' : 'another seat';
  const move = seat.conversations === 1 ? 'moves to another seat on its' : `move to ${others} on their`;
  const lead = replacement ? `The box will switch to “${replacement.label}”, and its` : 'Its';
  return `Remove ${seat.label}? ${lead} ${conversationCount(seat)} ${move} next message.`;
}

/**
 * The one name being edited, with its text as typed, spaces included.
 */
export interface Renaming {
  kind: 'account' | 'seat';
  id: string;
  draft: string;
}

export type SeatEdits = ReturnType<typeof useSeatEdits>;

/**
 * The panel holds a single set of these edits for all of a provider's seats, so opening an editor
 * or a removal question elsewhere replaces the one that was open.
 */
export function useSeatEdits(view: ProviderView, report: (outcome: Outcome) => void) {
  const { provider } = view;
  const { busy, run } = useTurns();
  const [renaming, setRenaming] = useState<Renaming | null>(null);
  const [removingId, setRemovingId] = useState<string | null>(null);

  // Common path of the three edits. `key` is what `busy` is compared with, so a button can tell
  // its own wait from another's.
  const edit = (
    key: string,
    call: () => Promise<unknown>,
    isDone: (view: ProviderView) => boolean,
    done: string,
    whatFailed: string,
    close?: () => void,
  ) =>
    void run(key, async () => {
      const ending = await changeSeats(call, { provider, whatFailed, isDone });
      const text = ending.done ? done : ending.message;
      if (text !== null) report({ ok: ending.done, text });
      // Only success closes the editor or the question; after a failure it stays for another try.
      if (ending.done) close?.();
    });

  function setMode(mode: ProviderView['mode']): void {
    if (mode === view.mode) return;
    const done =
      mode === 'auto'
        ? 'Automatic: Brelo now picks a seat for each conversation.'
        : 'Manual: every conversation now uses the seat you choose.';
    const call = () => boxApi().accountsSetMode({ provider, mode });
    edit('mode', call, held => held.mode === mode, done, "Couldn't change the seat mode");
  }

  function rename({ kind, id, draft }: Renaming): void {
    // Only the label is trimmed. `draft` keeps its spaces, because the check before closing
    // compares it with the raw text in the editor.
    const label = draft.trim();
    if (!label) return;
    const call = () => boxApi().accountsRename({ provider, kind, id, label });
    const isDone = ({ accounts }: ProviderView) =>
      [...accounts, ...accounts.flatMap(({ seats }) => seats)].some(
        each => each.id === id && each.label === label,
      );
    edit(`rename:${id}`, call, isDone, `Renamed to “${label}”.`, "Couldn't rename", () =>
      // Whoever has typed on meanwhile isn't done.
      setRenaming(open => (open?.id === id && open.draft === draft ? null : open)),
    );
  }

  function remove(seat: Seat): void {
    // Worked out before the call, since the message tells of the switch as the view stood when the
    // user confirmed.
    const replacement = replacementOf(view, seat);
    const after = replacement
      ? `The box now uses “${replacement.label}”; its conversations move to other seats`
      : 'Its conversations move to another seat';
    const call = () => boxApi().accountsRemoveSeat({ provider, seatId: seat.id });
    const done = `Removed ${seat.label}. ${after} on their next message.`;
    const isDone = (held: ProviderView) => findSeat(held, seat.id) === null;
    edit(`remove:${seat.id}`, call, isDone, done, `Couldn't remove ${seat.label}`, () => setRemovingId(null));
  }

  return { busy, renaming, setRenaming, removingId, setRemovingId, setMode, rename, remove };
}
