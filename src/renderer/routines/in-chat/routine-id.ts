import type { ToolPart } from '../../../shared/transcript.ts';
import { recordOf, textIn } from '../../rules/values.ts';

/** From the surest sign of an id to the weakest. */
const IN_OUTPUT = [/brelo-routine:([0-9a-f]{8})/i, /\bid[:=\s]+`?([0-9a-f]{8})\b/i, /\b([0-9a-f]{8})\b/];

const asId = (value: unknown): string | null =>
  typeof value === 'string' && /^[0-9a-f]{8}$/i.test(value) ? value : null;

/** The routine that a call made or changed. */
export function routineIdOfToolPart({ state }: ToolPart): string | null {
  const { routineId, routine_id, id } = recordOf(state.metadata);
  return (
    asId(routineId ?? routine_id ?? id) ??
    IN_OUTPUT.map(pattern => pattern.exec(textIn(state.output))?.[1]).find(Boolean) ??
    asId(recordOf(state.input).id)
  );
}
