/** What the sidebar shows of the CTO. Apart from its other rules, since this is in the first load. */
import type { CtoState } from '../../shared/box-services.ts';
import { isFiniteNum } from '../rules/values.ts';

type CtoDotTone = 'ok' | 'warn' | 'error' | 'idle';

const DOT_TONES = new Map<unknown, CtoDotTone>([
  ['active', 'ok'],
  ['thrifty', 'warn'],
  ['paused', 'error'],
]);

export const dotTone = (dot: unknown): CtoDotTone => DOT_TONES.get(dot) ?? 'idle';

export function badgeLabel(state: Partial<CtoState> | null | undefined): number | null {
  const count = state?.needsYouCount;
  return isFiniteNum(count) && count > 0 ? count : null;
}
