/*
 * Table-driven checks of the pure rules behind handoffs: reading the marker, choosing a pane or a
 * draft, and wording sources, errors and prices. The record builder supplies a committed handoff
 * from "old" to "new", so a case names just the fields it changes.
 */
import { expect, test } from 'vitest';
import type { HandoffRecord } from '../../../shared/handoff.ts';
import { appendBelow } from '../../composer/writing.ts';
import {
  describeHandoffSource,
  describeRewriteButton,
  describeRewriteError,
  parseHandoffMarker,
} from './card-words.ts';
import { describeHandoffError, draftRecordFor, eventOfRecord, shouldSwitchPane } from './handoff.ts';

// The marker goes together with one line break, so the text around it closes up. Without the inner
// spaces it is no marker and stays in the text.
test.each([
  ['Written.\n<!-- brelo-handoff:h_1-A -->\nRead it.', 'h_1-A', 'Written.\nRead it.'],
  ['<!--brelo-handoff:h-->', null, '<!--brelo-handoff:h-->'],
  ['', null, ''],
])('the marker of %j', (output, id, text) => expect(parseHandoffMarker(output)).toEqual({ id, text }));

const record = (fields: Partial<HandoffRecord>): HandoffRecord => ({
  id: 'h',
  fromSessionId: 'old',
  successorId: 'new',
  state: 'committed',
  trigger: '',
  how: 'clear',
  disposition: 'draft',
  text: '',
  ...fields,
});

// The empty case meets each condition; the others break one apiece.
test.each([
  [{}, true],
  [{ how: 'new-session' as const }, false],
  [{ successorId: null }, false],
  [{ fromSessionId: 'other' }, false],
])('the pane follows a handoff with %o: %s', (fields, follows) =>
  expect(shouldSwitchPane('old', eventOfRecord(record(fields)))).toBe(follows),
);

test('the newest draft counts, and of two of one moment the later one', () => {
  const records = [5, 9, 9, 7].map((createdAt, i) => record({ id: `h${i}`, createdAt }));
  records.push(record({ id: 'sent', createdAt: 20, disposition: 'send' }));
  // h1 and h2 share the moment 9, and the later in the list wins. The record of moment 20 is newer
  // but was sent, so it is no draft.
  expect(draftRecordFor(records, 'new')?.id).toBe('h2');
  expect(draftRecordFor(records, 'other')).toBeNull();
});

// Blank text on either side adds no separator, and the lower text keeps its trailing space.
test.each([
  ['a  \n', 'b ', 'a\n\nb '],
  ['a ', ' ', 'a '],
  [' ', 'b', 'b'],
])('%j with %j below', (existing, incoming, joined) => expect(appendBelow(existing, incoming)).toBe(joined));

// The kind "auto" outranks the trigger.
test.each([
  [{ trigger: 'button' }, 'Hand off button'],
  [{ trigger: 'cron', kind: 'auto' }, 'automatic'],
  [{ trigger: 'cron' }, 'cron'],
  [{ trigger: '' }, 'server'],
])('a handoff with %o comes from %s', (given, source) => expect(describeHandoffSource(given)).toBe(source));

test.each([
  ['not found', 'This handoff has expired.', 'not found'],
  ['NOT_READY', "This handoff isn't ready yet.", "This handoff isn't ready yet."],
  ['busybox crashed', 'busybox crashed', 'busybox crashed'],
  ['', 'Something went wrong.', 'Something went wrong.'],
])('the error "%s"', (message, shown, whenRewriting) => {
  const error = new Error(message);
  expect([describeHandoffError(error), describeRewriteError(error)]).toEqual([shown, whenRewriting]);
  // Words already put for the user must survive a second pass, as errors can be described twice.
  expect(describeHandoffError(shown)).toBe(shown);
});

// A token estimate of 0 counts as no estimate.
test.each([
  [{ modelID: 'x/m', estCostUsd: 0.004 }, 'Rewrite with m (≈ <$0.01)'],
  [{ modelID: 'm', estCostUsd: 1, subscription: true }, 'Rewrite with m (≈ $1.00 list price)'],
  [{ estTokens: 1200 }, "Rewrite with this conversation's model (≈ 1.2k tokens)"],
  [{ modelID: 'm', estTokens: 0 }, 'Rewrite with m'],
])('the button for %o', (estimate, label) => expect(describeRewriteButton(estimate)).toBe(label));
