/** The box's answers on handoffs, made safe to draw: what is no text or number where one belongs is left out. */
import type { HandoffRecord, HandoffSessionInfo } from '../../../shared/handoff.ts';
import { isNonEmptyText, isObj, listOf, numOrNull, recordOf, textIn } from '../../rules/values.ts';
import { normalizeHandoffMode } from './handoff.ts';

/**
 * A value that fails the check becomes undefined, so an optional field reads as absent and `??`
 * can supply another value.
 */
const text = (value: unknown) => (isNonEmptyText(value) ? value : undefined);
const number = (value: unknown) => numOrNull(value) ?? undefined;

/**
 * Only a missing object or id loses the whole record; any other malformed field is replaced by
 * itself. The spread must come first, so that the checked fields override the raw ones. Fields not
 * named below, such as `how` and `canRewrite`, keep what the box sent.
 */
export function readRecord(value: unknown): HandoffRecord | null {
  if (!isObj(value) || !isNonEmptyText(value.id)) return null;
  const { writer, rewriteEstimate: estimate } = value;
  return {
    ...(value as unknown as HandoffRecord),
    fromTitle: text(value.fromTitle),
    successorId: text(value.successorId) ?? null,
    state: textIn(value.state),
    trigger: textIn(value.trigger),
    text: textIn(value.text),
    reason: text(value.reason),
    writer: isObj(writer) ? { path: text(writer.path), modelID: text(writer.modelID) } : undefined,
    rewriteEstimate: isObj(estimate) ? { ...estimate, modelID: text(estimate.modelID) } : undefined,
    createdAt: number(value.createdAt),
    updatedAt: number(value.updatedAt),
  };
}

/**
 * Records without an id drop out here: three entries, one of them lacking its id, give two.
 * `dismissed`, `mode`, `modeIsDefault` and `chain` become keys only when the reply holds them, so
 * a caller can tell "not said" from false. A draft counts as consumed only on a literal true.
 */
export function readSessionInfo(reply: unknown): HandoffSessionInfo {
  const { records, links, continuation, dismissed, mode, modeIsDefault, chain } = recordOf(reply);
  const { predecessors } = recordOf(chain);
  return {
    records: listOf(records).flatMap(record => readRecord(record) ?? []),
    links: isObj(links)
      ? {
          replaces: text(links.replaces),
          replacedBy: text(links.replacedBy),
          branchedFrom: text(links.branchedFrom),
        }
      : null,
    continuation: isObj(continuation)
      ? {
          draft: text(continuation.draft),
          draftRevision: number(continuation.draftRevision),
          draftConsumed: continuation.draftConsumed === true,
          preamble: text(continuation.preamble),
        }
      : null,
    ...(typeof dismissed === 'boolean' && { dismissed }),
    ...(mode != null && { mode: normalizeHandoffMode(mode) }),
    ...(typeof modeIsDefault === 'boolean' && { modeIsDefault }),
    ...(Array.isArray(predecessors) && {
      chain: {
        predecessors: predecessors
          .filter(isObj)
          .map(({ id, title }) => ({ id: textIn(id), title: textIn(title) })),
      },
    }),
  };
}
