/** What the overseeing agent's records mean on its screens. The box may leave any field out. */
import type { CtoState } from '../../shared/box-services.ts';
import { isFiniteNum, isNonEmptyText, isObj, listOf, recordOf, textsIn } from '../rules/values.ts';

type MaybeState = Partial<CtoState> | null | undefined;

export const showPausedBanner = (state: MaybeState): boolean => state?.dot === 'paused';

export const digestBusy = (state: MaybeState): boolean => state?.generationInFlight === true;

export const tonightBudgetMode = ({ tier, overnightOn }: { tier?: unknown; overnightOn?: unknown }) =>
  tier === 'high' && overnightOn === true ? 'full' : 'ambient';

export const tonightVisible = (count: unknown, tier: unknown): boolean =>
  isFiniteNum(count) && count > 0 && tier === 'high';

/** A figure shows once enough has been measured. */
export function statDisplay(stat: unknown): { text: string; ready: boolean } {
  const { n, min, value, collectingText } = recordOf(stat);
  const [have, need] = [n, min].map(count => (isFiniteNum(count) ? count : 0)) as [number, number];
  if (have >= need && isNonEmptyText(value)) return { text: value, ready: true };
  return {
    text: isNonEmptyText(collectingText) ? collectingText : `collecting (${have} / ${need})`,
    ready: false,
  };
}

export const cardHasContent = (card: unknown): boolean =>
  isObj(card) && [card.title, card.body].some(text => String(text ?? '') !== '');

const actionTypeOf = (option: unknown): unknown => recordOf(recordOf(option).action).type;

/** All that a blocker may offer. */
const BLOCKER_ACTION_TYPES: readonly string[] = ['resume-cto', 'dismiss-card'];

export const blockerOptions = (options: unknown): { label: string; type: string }[] =>
  listOf(options).flatMap(option => {
    const { label } = recordOf(option);
    const type = BLOCKER_ACTION_TYPES.find(known => known === actionTypeOf(option));
    return isNonEmptyText(label) && type ? [{ label, type }] : [];
  });

export const decisionCards = <C extends { variant?: unknown }>(cards: readonly C[] | null | undefined): C[] =>
  (cards ?? []).filter(({ variant }) => variant === 'decision');

/** Writing to outside tools is never run from a suggestion. */
const RUNNABLE_TYPES: readonly unknown[] = [
  'config-change',
  'start-job',
  'record-decision',
  'queue-tonight',
  'plan',
];

export const runnableSuggestionOption = (option: unknown): boolean =>
  RUNNABLE_TYPES.includes(actionTypeOf(option));

/** The secret that a probe's blocker asks for, named in quotes in its text. */
export const probeSecretKey = (body: string | null | undefined): string | null =>
  /"([^"]+)"\s+on the secrets surface/.exec(body ?? '')?.[1] ?? null;

export function countdownRemaining(dueAt: unknown, now: number): number | null {
  const left = isFiniteNum(dueAt) ? dueAt - now : 0;
  return left > 0 ? left : null;
}

/** What a click on a finished item does. */
export function finishedVariant(item: unknown): { action: 'open' | 'logs' | 'none' } {
  const { kind, status } = recordOf(item);
  if (kind !== 'job') return { action: 'open' };
  return { action: status === 'failed' ? 'logs' : 'none' };
}

export function digestExpandable(item: unknown): boolean {
  const { deep } = recordOf(item);
  return typeof deep === 'string' && deep.trim() !== '';
}

export const resting = (overview: {
  cards?: readonly unknown[] | null;
  nowActive?: readonly unknown[] | null;
  finished?: readonly unknown[] | null;
  digestHasItems?: boolean;
}): boolean =>
  !overview.digestHasItems &&
  [overview.cards, overview.nowActive, overview.finished].every(list => !list?.length);

export const mayShowResting = (overview: {
  loaded: boolean;
  loadError: unknown;
  isResting: boolean;
}): boolean => overview.loaded && !overview.loadError && overview.isResting;

export const heldModalShowsError = ({
  loadError,
  rowCount,
}: {
  loadError: unknown;
  rowCount: number;
}): boolean => Boolean(loadError) && rowCount === 0;

export const nowCostLabel = (usd: unknown): string | null =>
  isFiniteNum(usd) && usd > 0 ? `$${usd.toFixed(2)}` : null;

export const nowRailMeta = (
  ...texts: [project?: string | null, cost?: string | null, elapsed?: string | null]
) => texts.filter(Boolean).join(' · ');

/** A reference to a session that can be opened leads there; any other can only be copied. */
const refChipAction = (
  ref: string,
  openable: ReadonlySet<string>,
): { kind: 'jump' | 'copy'; title: string } =>
  ref && openable.has(ref) ? { kind: 'jump', title: `Open session ${ref}` } : { kind: 'copy', title: ref };

export function digestEvidenceAction(
  refs: unknown,
  openable: ReadonlySet<string>,
  fallback?: string | null,
): { kind: 'jump' | 'copy'; ref: string } {
  const known = textsIn(refs);
  const target = known.find(ref => refChipAction(ref, openable).kind === 'jump');
  return target ? { kind: 'jump', ref: target } : { kind: 'copy', ref: known[0] ?? fallback ?? '' };
}

export const evidenceExpansion = (refs: unknown, openable: ReadonlySet<string>) =>
  textsIn(refs).map(ref => ({ ref, ...refChipAction(ref, openable) }));
