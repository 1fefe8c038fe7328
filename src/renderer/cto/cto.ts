/** What the overseeing agent's records, as `box/cto-answers.ts` makes them, mean on its screens. */
import type { CtoState } from '../../shared/box-services.ts';
import type { CardOption, DigestItem, FinishedItem, NeedsYouCard } from '../../shared/cto.ts';
import type { HealthStat } from '../../shared/cto-details.ts';
import { withCents } from '../rules/format.ts';
import { isFiniteNum } from '../rules/values.ts';

/** The one record that comes as the box sends it: any field may be missing. */
type MaybeState = Partial<CtoState> | null | undefined;

export const showPausedBanner = (state: MaybeState): boolean => state?.dot === 'paused';

export const digestBusy = (state: MaybeState): boolean => state?.generationInFlight === true;

export const tonightBudgetMode = ({ tier, overnightOn }: { tier?: unknown; overnightOn?: unknown }) =>
  tier === 'high' && overnightOn === true ? 'full' : 'ambient';

export const tonightVisible = (count: unknown, tier: unknown): boolean =>
  isFiniteNum(count) && count > 0 && tier === 'high';

/** A figure shows once enough has been measured. */
export function statDisplay({
  n,
  min,
  value,
  collectingText,
}: Pick<HealthStat, 'n' | 'min'> & Partial<HealthStat>): { text: string; ready: boolean } {
  if (n >= min && value) return { text: value, ready: true };
  return { text: collectingText || `collecting (${n} / ${min})`, ready: false };
}

export const cardHasContent = ({ title, body }: NeedsYouCard): boolean => title !== '' || body !== '';

/** All that a blocker may offer. */
const BLOCKER_ACTION_TYPES: readonly string[] = ['resume-cto', 'dismiss-card'];

export const blockerOptions = (options: readonly CardOption[]): { label: string; type: string }[] =>
  options
    .map(({ label, action }) => ({ label, type: action.type }))
    .filter(({ label, type }) => label !== '' && BLOCKER_ACTION_TYPES.includes(type));

export const decisionCards = (cards: readonly NeedsYouCard[]): NeedsYouCard[] =>
  cards.filter(({ variant }) => variant === 'decision');

/** Writing to outside tools is never run from a suggestion. */
const RUNNABLE_TYPES: readonly string[] = [
  'config-change',
  'start-job',
  'record-decision',
  'queue-tonight',
  'plan',
];

export const runnableSuggestionOption = ({ action }: CardOption): boolean =>
  RUNNABLE_TYPES.includes(action.type);

/** The secret that a probe's blocker asks for, named in quotes in its text. */
export const probeSecretKey = (body: string): string | null =>
  /"([^"]+)"\s+on the secrets surface/.exec(body)?.[1] ?? null;

export function countdownRemaining(dueAt: number | null, now: number): number | null {
  const left = dueAt === null ? 0 : dueAt - now;
  return left > 0 ? left : null;
}

/** What a click on a finished item does. */
export function finishedVariant({ kind, status }: FinishedItem): { action: 'open' | 'logs' | 'none' } {
  if (kind !== 'job') return { action: 'open' };
  return { action: status === 'failed' ? 'logs' : 'none' };
}

export const digestExpandable = ({ deep }: DigestItem): boolean => deep.trim() !== '';

export const resting = (overview: {
  cards: readonly unknown[];
  nowActive: readonly unknown[];
  finished: readonly unknown[];
  digestHasItems: boolean;
}): boolean =>
  !overview.digestHasItems &&
  [overview.cards, overview.nowActive, overview.finished].every(list => list.length === 0);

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
  isFiniteNum(usd) && usd > 0 ? `$${withCents(usd)}` : null;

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
  refs: readonly string[],
  openable: ReadonlySet<string>,
  fallback = '',
): { kind: 'jump' | 'copy'; ref: string } {
  const target = refs.find(ref => refChipAction(ref, openable).kind === 'jump');
  return target ? { kind: 'jump', ref: target } : { kind: 'copy', ref: refs[0] ?? fallback };
}

export const evidenceExpansion = (refs: readonly string[], openable: ReadonlySet<string>) =>
  refs.map(ref => ({ ref, ...refChipAction(ref, openable) }));
