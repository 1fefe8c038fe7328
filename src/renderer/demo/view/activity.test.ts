/*
 * Checks the wording of tool calls and patches, first one at a time and then summed up.
 * describeTool is asked for its three wordings at once, activityView for the label that fits a
 * status, and summarizeParts for the label, counts and tone of a group. The expected strings are
 * the interface's own words, so a change of wording has to be made here too.
 */
import { expect, test } from 'vitest';
import { transcript } from '../../../../test/support/transcript-notation.ts';
import type { PatchPart, ToolPart } from '../../../shared/transcript.ts';
import { activityView, describeTool, type RunPart, summarizeParts } from './activity.ts';

/**
 * The cast lets a test pass a state with just the fields it is about.
 */
const call = (tool: string, state: object): ToolPart =>
  ({ id: 'p', messageID: 'm', type: 'tool', tool, state }) as ToolPart;

/**
 * 15 characters and five times 9 make 60, the last a space. Cut to 59, the text ends in "wait",
 * and the ellipsis makes it 60 again.
 */
const LONG = `Run the checks ${'and wait '.repeat(5)}until all is green`;

// The rows cover the fallbacks too: a path that is no text, or one that is just "/", gives way to
// the trimmed title, and a blank pattern to the query. "constructor" must come out as an unknown
// tool and not as something inherited from an object.
test.each([
  [
    'read',
    { file_path: '/home/dev/orders.py' },
    'Reading orders.py / Read orders.py / Failed to read orders.py',
  ],
  ['Apply_Patch', { path: 'C:\\work\\a.ts\\' }, 'Editing a.ts / Edited a.ts / Failed to edit a.ts'],
  ['write', { filePath: 7 }, 'Writing The title / Wrote The title / Failed to write The title'],
  ['ls', { path: '/' }, 'Listing The title / Listed The title / Failed to list The title'],
  ['glob', { pattern: ' ', query: '*.ts' }, 'Searching *.ts / Searched *.ts / Failed to search *.ts'],
  [
    'webfetch',
    { url: 'https://docs.example:8443/a?b' },
    'Fetching docs.example:8443 / Fetched docs.example:8443 / Failed to fetch docs.example:8443',
  ],
  ['web_fetch', { url: 'docs/a' }, 'Fetching docs/a / Fetched docs/a / Failed to fetch docs/a'],
  [
    'websearch',
    { query: 'borrow checker' },
    'Searching the web for borrow checker / Searched the web for borrow checker / Failed to search the web for borrow checker',
  ],
  ['bash', { description: '', command: '\nmake test \nmake' }, 'make test / make test / Failed: make test'],
  [
    'bash',
    { description: LONG },
    `${LONG.slice(0, 59)}… / ${LONG.slice(0, 59)}… / Failed: ${LONG.slice(0, 59)}…`,
  ],
  ['task', { description: 'Audit' }, 'Running agent Audit / Ran agent Audit / Agent failed: Audit'],
  ['question', {}, 'Asking / Asked / Failed to ask'],
  [
    'mcp_github_create-issue',
    {},
    'Using github create issue / Used github create issue / Failed: github create issue',
  ],
  ['constructor', {}, 'Using constructor / Used constructor / Failed: constructor'],
  [
    'MCP-Delegate',
    { prompt: '\n Audit the routes\nAll of them' },
    'Running background job Audit the routes / Started background job Audit the routes / Failed to start background job Audit the routes',
  ],
])('%s with %o is told as %s', (tool, input, told) => {
  const { running, done, failed } = describeTool(call(tool, { input, title: ' The title ' }));
  expect([running, done, failed].join(' / ')).toBe(told);
});

test('a command that says nothing of itself', () => {
  const labels = ['running', 'completed', 'error'].map(
    status => activityView(call('bash', { status })).label,
  );
  expect(labels).toEqual(['Running a command', 'Ran a command', 'Failed to run a command']);
});

test('a background job has the name that the box gave it', () => {
  // The name holds quotes of its own, and a second job follows. The match has to run up to the
  // first quote that is followed by an id, and to win over the description.
  const output = 'Started job "Audit "all" routes" (id 9f3a). The job "x" (id 1) waits.';
  const state = { status: 'completed', metadata: { output }, input: { description: 'Audit' } };
  expect(activityView(call('delegate_delegate', state)).label).toBe(
    'Started background job Audit "all" routes',
  );
});

// Four kinds of call are one too many to name, so the second row just counts. Patches count as
// calls in no row and give the label only where there is no tool call. A failure among several
// calls shows in the tone, not in the label, and the live call is the last one still running.
test.each([
  ['read1 read2 read3 bash', 'Read 3 files, ran a command', '4 calls, 0 failed, ok'],
  ['read1 edit grep bash read2 read3', 'Used 6 tools', '6 calls, 0 failed, ok'],
  ['websearch1 web_search2', 'Searched the web 2 times', '2 calls, 0 failed, ok'],
  ['linear1 github2', 'Used 2 tools', '2 calls, 0 failed, ok'],
  ['patch1 patch2', 'Saved 2 changes', '0 calls, 0 failed, ok'],
  ['read patch', 'Read', '1 calls, 0 failed, ok'],
  ['bash!', 'Failed to run a command', '1 calls, 1 failed, warn'],
  ['read! read', 'Read 2 files', '2 calls, 1 failed, warn'],
  [
    'read! grep~ write~ read',
    'Read 2 files, searched code, wrote a file',
    '4 calls, 1 failed, running: Writing',
  ],
  ['read~', 'Read', '1 calls, 0 failed, running: Reading'],
])('%s sums up as "%s"', (parts, label, figures) => {
  const summary = summarizeParts(transcript(`a: ${parts}`)[0]!.parts as RunPart[]);
  const { calls, failed, tone, live } = summary;
  expect(summary.label).toBe(label);
  expect(`${calls} calls, ${failed} failed, ${tone}${live ? `: ${live.label}` : ''}`).toBe(figures);
});

// One path is named by its last part, several are counted, and a patch without files gets the bare
// words.
test.each([
  [['/home/dev/a.ts'], 'Saved changes to a.ts'],
  [['a', 'b'], 'Saved changes to 2 files'],
  [undefined, 'Saved changes'],
])('a patch of %o', (files, label) => {
  expect(activityView({ type: 'patch', files } as PatchPart).label).toBe(label);
});
