/*
 * Checks how a stored status and a live one combine, and how a result is freed from its tags.
 */
import { expect, test } from 'vitest';
import { effectiveStatus, taskResult } from './task-view.ts';

// Live frames may move a call between running and completed, but an error stands.
test.each([
  ['running', 'idle', 'completed'],
  ['completed', 'running', 'running'],
  ['error', 'running', 'error'],
  ['running', undefined, 'running'],
] as const)('a call that is %s, of a subagent that is %s, shows as %s', (stored, live, shown) => {
  expect(effectiveStatus(stored, live)).toBe(shown);
});

// Only the last closing tags go, a cut-off result is kept, and text without the opening stays
// whole.
test.each([
  [
    '<task id="s" state="completed">\n<task_result>\na </task_result> b\n</task_result>\n</task>',
    'a </task_result> b',
  ],
  ['<task id="s" state="completed">\n<task_result>\ncut o', 'cut o'],
  ['plain <task_result>', 'plain <task_result>'],
])('the result in %j', (output, result) => {
  expect(taskResult(output)).toBe(result);
});
