/*
 * Pins down where `routineIdOfToolPart` looks for an id and in which order: metadata, then output,
 * then input.
 */
import { expect, test } from 'vitest';
import type { ToolState } from '../../../shared/transcript.ts';
import { routineIdOfToolPart } from './routine-id.ts';

// In the second row `routineId` is no id, and the valid `id` beside it isn't tried: the output
// decides. In the last, ten digits in a row don't count as eight.
test.each<[ToolState, string | null]>([
  [{ metadata: { routine_id: 'AAAA1111' }, output: 'id: bbbb2222' }, 'AAAA1111'],
  [
    { metadata: { routineId: 'short', id: 'aaaa1111' }, output: 'cccc3333, routine id: `bbbb2222`' },
    'bbbb2222',
  ],
  [{ output: 'id=bbbb2222 BRELO-ROUTINE:aaaa1111' }, 'aaaa1111'],
  [{ output: 'Made cccc3333.' }, 'cccc3333'],
  [{ output: 'Made CCCC3333.', input: { id: 'dddd4444' } }, 'dddd4444'],
  [{ output: 'id 0123456789' }, null],
])('%j names %s', (state, id) => {
  expect(routineIdOfToolPart({ id: 'p', messageID: 'm', type: 'tool', tool: 'routine_create', state })).toBe(
    id,
  );
});
