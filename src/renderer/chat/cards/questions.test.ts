/*
 * Checks how option labels are read and how chosen labels and typed words become answers, as plain
 * functions without a card.
 */
import { expect, test } from 'vitest';
import { buildQuestionAnswers, canSubmitQuestion, parseRecommended } from './questions.ts';

test.each([
  ['For 90 days', 'For 90 days', false],
  ['Until it is through (Recommended)', 'Until it is through', true],
  ['Keep it  (recommended)  ', 'Keep it', true],
  ['(Recommended) by nobody', '(Recommended) by nobody', false],
])('the label "%s" reads "%s"', (label, text, recommended) => {
  expect(parseRecommended(label)).toEqual({ text, recommended });
});

test('an answer holds the chosen labels and then the typed text, and blanks are no answer', () => {
  const chosen = [new Set(['B', 'A (Recommended)']), new Set<string>()];
  expect(buildQuestionAnswers(chosen, [' and C ', '  '])).toEqual([['B', 'A (Recommended)', 'and C'], []]);
  // The second question has neither a label nor more than blanks, so its list is empty and holds
  // back the whole form.
  expect(canSubmitQuestion(chosen, [' and C ', '  '])).toBe(false);
  expect(canSubmitQuestion(chosen, ['', 'D'])).toBe(true);
  // With no questions there is no empty list to object to.
  expect(canSubmitQuestion([], [])).toBe(true);
});
