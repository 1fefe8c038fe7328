/*
 * Runs `uploadNote` with sending asked for, against a box API whose answer the test holds back, so
 * that typing can fall between upload and transcript. If nothing was typed, the words fill the
 * field and are submitted once. If something was, they land above it and `submit` stays untouched.
 * The window must be held until the answer has been dealt with.
 */
import { expect, test, vi } from 'vitest';
import { setWindowApi } from '../../foundation/api.ts';
import { isWindowHeld } from '../../foundation/unsent.ts';
import type { ComposerController } from '../controller.ts';
import { type Writing, writingAt } from '../writing.ts';
import { uploadNote } from './transcribe.ts';

test.each([
  ['goes at once', '', 'Add up the sums', 1],
  [
    'stands above what was written meanwhile, and nothing is sent',
    'And then ro',
    'Add up the sums\n\nAnd then ro',
    0,
  ],
])('a spoken prompt %s', async (_, typed, held, sends) => {
  let answer = (_: object) => {};
  setWindowApi({ voiceUploadNote: () => new Promise(resolve => (answer = resolve)) } as never);
  // The expected text doubles as the key, so the two rows write to separate places.
  const writing = writingAt(held);
  const composer = {
    transcript: { sessionId: 's' },
    inputRef: { current: document.createElement('textarea') },
    writing,
    changeWriting: (change: (held: Writing) => Partial<Writing>) => writing.setState(change),
    focusInput() {},
  } as unknown as ComposerController;
  const submit = vi.fn();
  const errors = { fields: { sendError: null }, setSendError() {} };
  const recording = { blob: new Blob(), mime: 'audio/webm', durationMs: 2000, peaks: new Uint8Array() };
  const uploaded = uploadNote(recording, composer, { submit, errors }, true);
  // By now `uploadNote` has run up to its first await and has read the empty input, against which
  // it later compares this one.
  writing.setState({ input: typed });
  // Its words are nowhere else yet.
  expect(isWindowHeld()).toBe(true);
  answer({ ok: true, note: { id: 'n', transcript: 'Add up the sums' } });
  await uploaded;
  // The submit is put off by a `setTimeout`, so without this wait the first row would count no
  // call.
  await new Promise(resolve => setTimeout(resolve, 5));
  expect([writing.getState().input, submit.mock.calls.length]).toEqual([held, sends]);
  expect(isWindowHeld()).toBe(false);
});
