/*
 * Pins the sizes of the demo's texts, so that an edit to a fixture which changes its length shows
 * up here.
 */
import { expect, test } from 'vitest';
import { demoMessages } from './fixtures/conversation.ts';
import { buildIndexMjs, PEEK_MJS } from './fixtures/sources.ts';
import { DIGEST_PROMPT, MEMORY_NOW } from './routines/fixtures.ts';
import { createRoutinesStore } from './routines/store.ts';

/**
 * Runs while the module loads, so a missing reply fails the whole file and not one test.
 */
const reply = demoMessages[1]!.parts.find(part => part.type === 'text')!.text!;
const preview = await createRoutinesStore().convertPreview('fu_billing');

const MEASURES = {
  characters: (text: string) => text.length,
  bytes: (text: string) => new TextEncoder().encode(text).length,
  // Trailing white space is cut first, so a final newline does not count as a line.
  lines: (text: string) => text.trimEnd().split('\n').length,
};

test.each([
  ['the unfinished reply', 204, 'characters', reply],
  ["the digest's prompt", 172, 'characters', DIGEST_PROMPT],
  ["the digest's memory", 12, 'lines', MEMORY_NOW],
  ["a converted follow-up's instructions", 229, 'characters', preview.instructions],
  ['peek.mjs', 142, 'lines', PEEK_MJS],
  ['index.mjs', 5811, 'lines', buildIndexMjs()],
  ['index.mjs', 217_000, 'bytes', buildIndexMjs()],
] as const)('%s has %i %s', (_, size, unit, text) => expect(MEASURES[unit](text)).toBe(size));
