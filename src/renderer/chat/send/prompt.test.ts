/*
 * Pins down two functions that build text without a box or a store: one merges the typed words
 * with the paths of attached files, the other words the refusal of files a model can't read.
 */
import { expect, test } from 'vitest';
import type { ProviderModel } from '../../../shared/chat.ts';
import type { ComposerAttachment } from '../../foundation/store/state.ts';
import { promptText, unsupportedMediaText } from './prompt.ts';

const file = (remotePath: string, more: Partial<ComposerAttachment> = {}): ComposerAttachment => ({
  id: remotePath,
  filename: remotePath,
  mime: 'text/csv',
  status: 'ready',
  remotePath,
  asPathRef: true,
  ...more,
});

// A file without asPathRef adds nothing to the text, a blank text leaves no space before the
// paths, and a failed upload is left out.
test.each([
  [' hello ', [], 'hello'],
  ['hello', [file('/up/a.csv'), file('/up/b.png', { asPathRef: false })], 'hello @/up/a.csv'],
  [' ', [file('/up/a.csv'), file('/up/c.csv')], '@/up/a.csv @/up/c.csv'],
  ['', [file('/up/a.csv', { status: 'error' })], ''],
])('"%s" with its files is sent as one text', (typed, attachments, sent) => {
  expect(promptText(typed, attachments)).toBe(sent);
});

const model = (input: string[]) => ({ capabilities: { input } }) as unknown as ProviderModel;

// With no modes listed video/mp4 passes, yet font/woff is refused. 'text' is left out of the
// accepted modes, so ['text'] reads "none".
test.each([
  [['text', 'image'], 'image/png', null],
  [[], 'video/mp4', null],
  [['text', 'image', 'pdf'], 'audio/mp3', "Opus doesn't accept f (audio/mp3). Accepted: image, pdf."],
  [['text'], 'image/png', "Opus doesn't accept f (image/png). Accepted: none."],
  [[], 'font/woff', "Opus doesn't accept f (font/woff). Accepted: none."],
])('a model that takes %j, given %s', (modes, mime, refusal) => {
  const media = [{ remotePath: '/up/f', filename: 'f', mime }];
  expect(unsupportedMediaText(model(modes), 'Opus', media)).toBe(refusal);
});
