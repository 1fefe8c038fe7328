/** What a handoff's card says and offers. */
import type { HandoffRecord, RewriteEstimate } from '../../../shared/handoff.ts';
import type { Part } from '../../../shared/transcript.ts';
import { messageOf } from '../../rules/failures.ts';
import { formatTokens, formatUsdEstimate } from '../../rules/format.ts';
import { shortModelId } from '../../rules/models.ts';
import { isFiniteNum } from '../../rules/values.ts';
import { describeHandoffError } from './handoff.ts';

const HANDOFF_MARKER_RE = /<!-- brelo-handoff:([\w-]+) -->/;

/** The handoff tool prints its record's id in a line of its own, which nobody should read. */
export function parseHandoffMarker(output: string): { id: string | null; text: string } {
  const id = HANDOFF_MARKER_RE.exec(output)?.[1] ?? null;
  const lines = output.split('\n').filter(line => !HANDOFF_MARKER_RE.test(line));
  return { id, text: lines.join('\n').trim() };
}

export function handoffIdOfPart(part: Part): string | null {
  const output = part.type === 'tool' && part.state?.output;
  return typeof output === 'string' ? parseHandoffMarker(output).id : null;
}

export const handoffActionsEnabled = ({ state }: Pick<HandoffRecord, 'state'>): boolean => state === 'ready';

export const handoffCanDismiss = ({ state }: Pick<HandoffRecord, 'state'>): boolean =>
  state === 'ready' || state === 'failed';

const SOURCES = new Map([
  ['agent', 'agent'],
  ['user', '/handoff'],
  ['button', 'Hand off button'],
]);

export const describeHandoffSource = ({ trigger, kind }: { trigger?: string; kind?: unknown }): string =>
  SOURCES.get(trigger ?? '') ?? (kind === 'auto' ? 'automatic' : trigger || 'server');

type BadgeTone = 'neutral' | 'ok' | 'accent' | 'danger';

const BADGES = new Map<string, { label: string; tone: BadgeTone }>([
  ['requested', { label: 'preparing', tone: 'neutral' }],
  ['generating', { label: 'preparing', tone: 'neutral' }],
  ['ready', { label: 'ready', tone: 'ok' }],
  ['starting', { label: 'starting', tone: 'accent' }],
  ['committed', { label: 'started', tone: 'ok' }],
  ['failed', { label: 'failed', tone: 'danger' }],
]);

/** Any other state, also a newer box's, goes by its own name. */
export const handoffBadge = (state: string) =>
  BADGES.get(state) ?? { label: state, tone: 'neutral' as const };

export function describeRewriteError(error: unknown): string {
  const text = messageOf(error).trim();
  // A single bare word is a code, not a sentence for the user.
  return /^[a-z_]*$/i.test(text) ? describeHandoffError(error) : text;
}

export function describeRewriteButton(estimate: RewriteEstimate): string {
  const { modelID, estCostUsd, estTokens, subscription } = estimate;
  const label = `Rewrite with ${shortModelId(modelID) || "this conversation's model"}`;
  const cost = formatUsdEstimate(estCostUsd);
  if (cost) return `${label} (≈ ${cost}${subscription ? ' list price' : ''})`;
  return isFiniteNum(estTokens) && estTokens > 0 ? `${label} (≈ ${formatTokens(estTokens)})` : label;
}

/** The note on a handoff that was written without the full history. */
export const describeHandoffWriter = (
  writer: { path?: string; modelID?: string } | null | undefined,
): string | null =>
  writer?.path === 'condensed'
    ? `Written by ${shortModelId(writer.modelID) || 'the Summary model'} from a trimmed transcript — the full history wasn't re-read.`
    : null;
