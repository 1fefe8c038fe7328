/*
 * Exercises the rules that decide whether a draft can be started, what its button says, which
 * typed names are refused, and which text counts as typed after sending. The functions are pure,
 * so literal drafts and strings go straight in, without a box or a store. The first table asks
 * mayStart and describeStart about the same draft, because Enter may start what the button holds
 * back.
 */
import { expect, test } from 'vitest';
import type { SessionDraft } from '../foundation/store/state.ts';
import {
  branchNameProblem,
  describeStart,
  folderLabel,
  mayStart,
  projectNameProblem,
  typedSince,
} from './start-rules.ts';

/**
 * `submitting` is left out, and undefined counts as not being sent.
 */
const inProject = { mode: { project: 'app' }, scratch: false, input: '', scratchName: '' };
const fresh = { ...inProject, mode: 'new-project' as const };
const scratch = { ...fresh, scratch: true, scratchName: 'quiet-harbor' };
const prompt = { input: 'Fix it' };

type Draft = Pick<SessionDraft, 'mode' | 'scratch' | 'input' | 'scratchName' | 'submitting'>;

// The columns after the name are the draft, `canName`, `proposed`, what Enter does, and the
// button's title, with "off: " in front when it is disabled.
test.each<[string, Draft, boolean | null, string | undefined, string, string]>([
  ['a blank prompt', inProject, true, undefined, 'nothing', 'off: Start a session'],
  ['a prompt on an old box', { ...inProject, ...prompt }, false, undefined, 'starts', 'Start a session'],
  ['a new project', { ...fresh, ...prompt }, true, undefined, 'starts', 'Start a session'],
  [
    'a new project, box unknown',
    { ...fresh, ...prompt },
    null,
    undefined,
    'nothing',
    'off: Checking your box…',
  ],
  [
    'a new project on an old box',
    { ...fresh, ...prompt },
    false,
    undefined,
    'nothing',
    'off: Start a session',
  ],
  ['a scratch project', scratch, true, undefined, 'starts', 'Create workspace'],
  ['one with a prompt', { ...scratch, ...prompt }, true, 'quiet', 'starts', 'Start a session'],
  // The box may still find a name for it, or say why not.
  [
    'one without a name',
    { ...scratch, scratchName: ' ' },
    true,
    undefined,
    'starts',
    'off: Create workspace',
  ],
  ['one that the box cannot name', scratch, true, '', 'starts', 'off: Create workspace'],
  ['one under way', { ...scratch, submitting: true }, true, undefined, 'nothing', 'off: Starting…'],
])('%s', (_, draft, canName, proposed, enter, button) => {
  expect(mayStart(draft, canName) ? 'starts' : 'nothing').toBe(enter);
  // An empty `proposed` outweighs a typed name, since `??` passes over undefined but not ''. So
  // 'quiet-harbor' with '' proposed leaves the button off.
  const { title, disabled } = describeStart(draft, canName, proposed);
  expect(disabled ? `off: ${title}` : title).toBe(button);
});

test('typed names stay where they are put', () => {
  for (const name of ['fix-login', 'feat/login', 'v1.2']) expect(branchNameProblem(name)).toBeNull();
  // ' -b' shows that leading blanks don't hide the dash, and 'a\nb' fails as a control character.
  for (const name of ['', ' ', '--force', ' -b', '/etc', '../../x', 'a..b', 'a\nb'])
    expect(branchNameProblem(name), name).not.toBeNull();
  // Dots inside a project's name pass unless '..' is a whole path segment, while a branch may not
  // contain them at all.
  for (const name of ['AC/DC fan site…', 'Wait.. what?', '']) expect(projectNameProblem(name)).toBeNull();
  for (const name of ['../../etc', 'a/..', '..\\x', 'a\0b'])
    expect(projectNameProblem(name), name).not.toBeNull();
});

// Text that no longer begins with what was sent counts whole. Otherwise the sent part is cut off
// and leading blanks go too.
test.each([
  ['Fix it', 'Fix it', ''],
  ['Fix it', 'Fix it and test', 'and test'],
  ['Fix it', 'Another thing', 'Another thing'],
  ['Fix it', '', ''],
  ['', 'Now I know', 'Now I know'],
])('after "%s" went off, "%s" adds "%s"', (sent, now, added) => expect(typedSince(sent, now)).toBe(added));

test('a folder goes by its own name', () => {
  expect(['', '~', '/', '/home/dev/', '/srv/app'].map(folderLabel)).toEqual([
    'Home',
    'Home',
    '/',
    'dev',
    'app',
  ]);
});
