/*
 * Loads the dialog's code when it is first needed, and turns a seat into its target; the type
 * import brings no code along.
 */
import type { Seat } from '../../../shared/box-services.ts';
import { late } from '../../foundation/late.tsx';
import type { ResignTarget } from './resign-seat.ts';

export type { ResignTarget };

export const ResignSeatFlow = late(() => import('./resign-seat-flow.tsx').then(code => code.ResignSeatFlow));

export const resignTarget = (
  provider: string,
  { id, label, email }: Seat,
  accountLabel: string,
): ResignTarget => ({
  provider,
  seatId: id,
  seatLabel: label,
  accountLabel,
  email,
});
