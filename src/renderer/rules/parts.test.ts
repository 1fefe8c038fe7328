/*
 * Checks how parts and messages are sorted for the transcript: what joins a run, what draws,
 * whether a turn is still going and which prompts are held back. The small builders below cast
 * partial objects to the full types, so they carry only the fields that the rules read.
 */
import { expect, test } from 'vitest';
import type { Message, Part } from '../../shared/transcript.ts';
import {
  hideCardPendingRows,
  isAssistantTurnInProgress,
  isRenderableMessage,
  isRunPart,
  routineToolKind,
} from './parts.ts';

const part = (fields: object): Part => ({ id: 'p', messageID: 'm', ...fields }) as Part;
const text = (content: string, more = {}) => part({ type: 'text', text: content, ...more });
const call = (tool: string, status = 'completed') => part({ type: 'tool', tool, state: { status } });
const message = (role: string, parts: Part[], info = {}): Message =>
  ({ info: { id: 'm', sessionID: 's', role, ...info }, parts }) as Message;

// Tool names must match from end to end, in any case, so "handoffs" is an ordinary call. A routine
// call joins the run while it is running and leaves it once completed.
test.each([
  [call('bash'), true, null],
  [part({ type: 'patch', files: [] }), true, null],
  [call('HANDOFF'), false, null],
  [call('brelo-handoff'), false, null],
  [call('handoffs'), true, null],
  [call('Brelo_Routine-Create'), false, 'create'],
  [call('routine_create', 'running'), true, null],
  [text('prose'), false, null],
])('%o joins a run: %s, routine: %s', (given, joins, routine) => {
  expect([isRunPart(given), routineToolKind(given)]).toEqual([joins, routine]);
});

// White space draws for an assistant, whereas a user's text is trimmed at its end first. The job
// notice is recognised despite its leading line break. Parts that are no list are read as an empty
// one.
test.each([
  ['user with a file only', message('user', [part({ type: 'file' })]), true],
  ['user with synthetic text only', message('user', [text('x', { synthetic: true })]), false],
  [
    'a finished background job told to the agent',
    message('user', [text('\n[background job "x" done]')]),
    false,
  ],
  ['assistant with a todo list only', message('assistant', [call('todowrite')]), false],
  ['assistant with white space', message('assistant', [text(' ')]), true],
  ['a message without its parts', message('assistant', undefined as never), false],
  ['a message whose parts are no list', message('assistant', 7 as never), false],
])('%s draws: %s', (_, given, draws) => expect(isRenderableMessage(given)).toBe(draws));

// The last message alone decides. A completion time of 0 counts as not completed, and a user's
// message at the end means that no assistant turn is running.
test.each([
  [[], false],
  [[message('assistant', [], { time: { created: 1, completed: 0 } })], true],
  [[message('assistant', [], { time: { created: 1, completed: 2 } })], false],
  [[message('assistant', [], { time: { created: 1 } }), message('user', [])], false],
])('a turn in progress, case %#', (messages, running) =>
  expect(isAssistantTurnInProgress(messages)).toBe(running),
);

test('prompts that wait as cards leave the rows, and the list is the same when none does', () => {
  const messages = [message('user', [], { id: 'a' }), message('assistant', [], { id: 'b' })];
  // The assistant's row stays although its id is pending too, because only user rows can be
  // hidden.
  expect(hideCardPendingRows(messages, new Set(['a', 'b']))).toEqual([messages[1]]);
  // Identity matters here, not just equal contents: with nothing to hide, the caller gets its own
  // array back.
  expect(hideCardPendingRows(messages, new Set(['b', 'c']))).toBe(messages);
});
