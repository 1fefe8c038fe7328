/** Choosing the one seat that every conversation uses. */
import { useState } from 'react';
import type { ProviderView, Seat } from '../../../shared/box-services.ts';
import { boxApi } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { changeSeats } from '../change-seats.ts';
import { type Outcome, QuestionInPlace } from '../pieces.tsx';
import { isSameOrgMove } from '../seat-choice.ts';
import { CROSS_ORG_CONFIRM_COPY } from '../seat-words.ts';
import { useTurns } from '../use-turns.ts';

export interface SeatSwitcher {
  /**
   * The id of the seat whose switch is running, or null when none is.
   */
  busyId: string | null;
  /**
   * The id of the seat whose question stands open; the table shows the question under the row with
   * this id.
   */
  confirmId: string | null;
  /** Asks first when the seat belongs to another account. */
  request: (seat: Seat) => void;
  /**
   * Switches without asking; SwitchQuestion calls it once the user has confirmed.
   */
  apply: (seat: Seat) => void;
  cancel: () => void;
}

/**
 * Reads the store through getState, not as a hook, so it can run after an await, outside of any
 * render.
 */
const toastReport = ({ ok, text }: Outcome): void =>
  useStore.getState().pushAppToast({ tone: ok ? 'info' : 'error', message: text });

export function useSeatSwitch(view: ProviderView | null, report = toastReport): SeatSwitcher {
  const { busy, run } = useTurns();
  const [confirmId, setConfirmId] = useState<string | null>(null);

  function apply({ id, label }: Seat): void {
    if (!view) return;
    void run(id, async () => {
      const whatFailed = `Couldn't switch to ${label}`;
      const call = () => boxApi().accountsSetActive({ provider: view.provider, seatId: id });
      const ending = await changeSeats(call, {
        provider: view.provider,
        whatFailed,
        refusalLead: `${whatFailed}. `,
        // The switch counts as made when the state handed in names this seat as the active one.
        isDone: held => held.activeSeatId === id,
      });
      // A null message means there is nothing to tell, so nothing is reported.
      const text = ending.done ? `All conversations now use ${label}` : ending.message;
      if (text !== null) report({ ok: ending.done, text });
      // Reached after a refusal as well as after a success, so the question closes either way.
      setConfirmId(null);
    });
  }

  function request(seat: Seat): void {
    // While one switch runs, a request for another seat is dropped: it neither starts nor opens a
    // question.
    if (!view || busy) return;
    if (isSameOrgMove(view, view.activeSeatId, seat.id)) apply(seat);
    else setConfirmId(seat.id);
  }

  return { busyId: busy, confirmId, request, apply, cancel: () => setConfirmId(null) };
}

interface SwitchQuestionProps {
  view: ProviderView;
  seat: Seat;
  switcher: SeatSwitcher;
}

export function SwitchQuestion({ view, seat, switcher }: SwitchQuestionProps) {
  // Worked out again at each render, because the active seat can change while the question stands
  // open.
  const cost = isSameOrgMove(view, view.activeSeatId, seat.id) ? '' : `${CROSS_ORG_CONFIRM_COPY} `;
  return (
    <QuestionInPlace
      text={`${cost}Switch every conversation to ${seat.label}?`}
      label="Switch"
      tone="primary"
      busy={switcher.busyId === seat.id}
      blocked={switcher.busyId !== null}
      onConfirm={() => switcher.apply(seat)}
      onCancel={switcher.cancel}
    />
  );
}
