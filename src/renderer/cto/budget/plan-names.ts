/** What plans and their usage windows are called in a sentence. */
import type { BudgetPlan, BudgetWindow } from '../../../shared/background-work.ts';
import { DAY_MS, HOUR_MS } from './amounts.ts';

/**
 * The keys are in small letters because planName lowers the adapter before it looks here.
 */
const ADAPTER_NAMES = new Map([
  ['claude', 'Claude'],
  ['anthropic', 'Claude'],
  ['codex', 'ChatGPT'],
  ['openai', 'ChatGPT'],
  ['kimi', 'Kimi'],
]);

export const capitalized = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1);

/**
 * The box's label wins, then the known name, then the adapter with a capital. An empty adapter
 * ends up as Plan.
 */
export function planName({ planLabel, adapter }: BudgetPlan): string {
  const id = adapter.toLowerCase();
  return planLabel || ADAPTER_NAMES.get(id) || capitalized(id) || 'Plan';
}

const isWeeklyKind = (kind: string): boolean => kind.startsWith('weekly');

/**
 * A span of two days or more counts as weekly whatever its kind says.
 */
export const isWeeklyWindow = ({ kind, spanMs = 0 }: BudgetWindow): boolean =>
  isWeeklyKind(kind) || spanMs >= 2 * DAY_MS;

/**
 * Allows a tenth either way, so 4.5 to 5.5 hours pass for 5 hours.
 */
const nearSpan = (span: number, target: number): boolean => Math.abs(span - target) <= target / 10;

/** A window that isn't known counts as the week. */
export function windowNoun(window: Pick<BudgetWindow, 'kind' | 'label' | 'spanMs'> | undefined): string {
  if (!window) return 'week';
  const { kind, label, spanMs = 0 } = window;
  // A known span decides before the kind does.
  if (spanMs > 0) {
    if (nearSpan(spanMs, 5 * HOUR_MS)) return '5-hour window';
    // A kind that only begins with weekly is more specific than the plain week, so it goes on to
    // its label.
    if (nearSpan(spanMs, 7 * DAY_MS) && (kind === 'weekly' || !isWeeklyKind(kind))) return 'week';
    if (label) return `${label} window`;
    if (spanMs >= DAY_MS) return `${Math.round(spanMs / DAY_MS)}-day window`;
    return `${Math.max(1, Math.round(spanMs / HOUR_MS))}-hour window`;
  }
  if (kind === 'weekly') return 'week';
  if (kind === 'session') return '5-hour window';
  // Without a span, the label in small letters is tried before the bare kind.
  return label?.toLowerCase() || (isWeeklyKind(kind) ? 'week' : kind);
}

/**
 * Undefined without a plan, a key or a match, and windowNoun then says week.
 */
export const findWindow = (plan: BudgetPlan | undefined, key: string | undefined) =>
  key ? plan?.windows.find(window => window.key === key) : undefined;

export const thisWindow = (window: BudgetWindow | undefined): string => `this ${windowNoun(window)}`;

/**
 * The plan's name goes only with the week: your Claude week, but your 5-hour window.
 */
export function ownWindow(window: BudgetWindow | undefined, plan: BudgetPlan | undefined): string {
  const noun = windowNoun(window);
  return noun === 'week' && plan ? `your ${planName(plan)} week` : `your ${noun}`;
}
