/*
 * Checks the name rule, the state of an edit form and the hiding of values. Edits are laid over
 * one stored secret, so a case names just the fields that were typed. The last test sends a value
 * back from the box, in the list and in a refusal, and expects it gone from both.
 */
import { expect, test } from 'vitest';
import type { SecretMeta } from '../../shared/box-services.ts';
import { editorState, isValidSecretKey, KEY_ERROR, saveSecret, secretsIn } from './rules.ts';

// Without the `m` flag, `$` matches at the very end alone, so a trailing newline is refused.
test.each([
  ['_', true],
  ['9A', false],
  ['A'.repeat(64), true],
  ['A'.repeat(65), false],
  ['A-B', false],
  ['A\n', false],
])('%j as a name: %s', (key, valid) => expect(isValidSecretKey(key)).toBe(valid));

/**
 * The hyphen breaks the name rule, so edits that leave the name alone also show that a held name
 * raises no error.
 */
const STORED: SecretMeta = { id: 's', key: 'old-key', scope: 'shared', hint: 'pushes' };

test.each([
  [
    'nothing but blanks',
    { hint: ' pushes ', replacing: true },
    { canSave: false, keyError: null, patch: {} },
  ],
  ['a hint cleared under a name that breaks the rule', { hint: '' }, { canSave: true, patch: { hint: '' } }],
  ['a wrong name', { key: '' }, { canSave: false, keyError: KEY_ERROR }],
  ['a value as typed', { replacing: true, value: ' v ' }, { canSave: true, patch: { value: ' v ' } }],
])('an edit of %s', (_, typed, state) => {
  const { canSave, keyError, patch } = editorState(STORED, {
    key: 'old-key',
    hint: 'pushes',
    replacing: false,
    value: '',
    ...typed,
  });
  expect({ canSave, keyError, patch }).toEqual({ keyError: null, patch, ...state });
});

test('a value that a box sends back, in its list or in a refusal, goes no further', async () => {
  const listed = secretsIn([null, { id: 'x' }, { ...STORED, value: 'hunter22' }] as SecretMeta[]);
  expect(listed).toMatchObject([STORED]);
  expect(JSON.stringify(listed)).not.toContain('hunter22');
  const refusal = (error: string) => Promise.resolve({ ok: false, error });
  await expect(saveSecret(refusal('bad value hunter22'), 'hunter22', '')).rejects.toThrow(/^bad value ••••$/);
  // JSON writes its line breaks as `\n`, so the refusal doesn't hold the value as typed: each line
  // has to be masked by itself.
  const key = '-----BEGIN KEY-----\nq"83fj2\n';
  await expect(saveSecret(refusal(JSON.stringify(key)), key, '')).rejects.toThrow(/^"••••\\n••••\\n"$/);
});
