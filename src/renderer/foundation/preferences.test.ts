/*
 * Puts raw text into an in-memory storage and reads it back through the readers of saved
 * preferences, so that damaged or outdated entries can be tried beside sound ones. The limits of
 * the prompt history are tried through `appendPromptHistory` instead, because they apply when a
 * prompt is added, not when the list is read.
 */
import { beforeEach, expect, test } from 'vitest';
import { memoryStorage, replacePageStorage, writeText } from './page-storage.ts';
import {
  activeSessionKey,
  appendPromptHistory,
  delegateModelKey,
  historyKey,
  mergePromptHistory,
  modeKey,
  readPromptHistory,
  readSavedActiveSession,
  readSavedDelegateModel,
  readSavedMode,
} from './preferences.ts';

beforeEach(() => replacePageStorage(memoryStorage()));

const place = { project: 'app', window: 0 };
const launchers = [{ id: 'vim' }];

// `tui:vim` counts only while a launcher with that id is passed in; without one the same text
// gives 'chat'.
test.each([
  [activeSessionKey, '{"project":"app","window":0}', readSavedActiveSession, { project: 'app', window: 0 }],
  [activeSessionKey, '{"project":"app","window":1.5}', readSavedActiveSession, null],
  [activeSessionKey, '{"project":"app","window":-1}', readSavedActiveSession, null],
  [activeSessionKey, '{"project":7,"window":1}', readSavedActiveSession, null],
  [activeSessionKey, '{"proj', readSavedActiveSession, null],
  [delegateModelKey('app'), '{"providerID":"a"}', () => readSavedDelegateModel('app'), null],
  [modeKey('s'), 'terminal', () => readSavedMode('s'), 'terminal'],
  [modeKey('s'), 'tui:vim', () => readSavedMode('s', launchers), 'tui:vim'],
  [modeKey('s'), 'tui:emacs', () => readSavedMode('s', launchers), 'chat'],
  [modeKey('s'), 'tui:vim', () => readSavedMode('s'), 'chat'],
  [historyKey(place), '["a",7,"b"]', () => readPromptHistory(place), ['a', 'b']],
  [historyKey(place), '{"a":1}', () => readPromptHistory(place), []],
])('%s holding %s reads as it should', (key, text, read, expected) => {
  writeText(key, text);
  expect(read()).toEqual(expected);
});

test('long prompts push out only the oldest, and a huge one none', () => {
  const long = (letter: string) => letter.repeat(20_000);
  // At 'e' the sum is 100,006, so 'oldest' goes and exactly 100,000 stay. The huge prompt is
  // dropped before anything is summed. 'newest' makes it 100,006 again, which costs the 'a'
  // prompt.
  for (const text of ['oldest', ...[...'abcde'].map(long), 'x'.repeat(1_000_000), 'newest'])
    appendPromptHistory(place, text);
  expect(readPromptHistory(place)).toEqual([...[...'bcde'].map(long), 'newest']);
});

test('the prompt history keeps the last 200, each once in a row', () => {
  for (const text of ['a', ' a ', 'b', 'a', '  ']) appendPromptHistory(place, text);
  expect(readPromptHistory(place)).toEqual(['a', 'b', 'a']);
  // 3 + 198 = 201 prompts, one too many: the first 'a' goes and 'b' leads.
  for (let n = 0; n < 198; n += 1) appendPromptHistory(place, `prompt ${n}`);
  expect([readPromptHistory(place).length, readPromptHistory(place)[0]]).toEqual([200, 'b']);
  expect(mergePromptHistory(['a', 'b'], ['b', 'c', '', 'c', 'a'])).toEqual(['a', 'b', 'c', 'a']);
});
