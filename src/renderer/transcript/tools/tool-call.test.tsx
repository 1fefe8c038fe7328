/*
 * Renders tool calls as a person sees them and compares their plain text: first the body of open
 * cards, then the header line of closed ones. Two small builders make the parts, and the tables of
 * cases feed them through ToolCall. The last test renders ToolCard by itself, to see which clicks
 * reach its toggle.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { ToolPart, ToolState } from '../../../shared/transcript.ts';
import { ToolCall } from './tool-call.tsx';
import { ToolCard } from './tool-card.tsx';

const lines = (to: number, from = 1) =>
  Array.from({ length: to - from + 1 }, (_, i) => `line ${from + i}`).join('\n');

/**
 * The state is spread last, so a case can replace "completed", even with an explicit undefined, as
 * the last header case does.
 */
const call = (tool: string, state: ToolState): ToolPart => ({
  id: 'p',
  messageID: 'm',
  type: 'tool',
  tool,
  state: { status: 'completed', ...state },
});

/**
 * One line replaced by another; the body is expected to show each with its line number and sign.
 */
const diff = '@@ -1 +1 @@\n-old\n+new\n';

/** What stands below the header of an open card. */
function bodyOf(tool: string, state: ToolState, verbose = false): string {
  // The card's first child is its header, so the second is the body. When nothing is drawn there,
  // the missing child gives an empty string.
  const { container } = render(<ToolCall part={call(tool, state)} verbose={verbose} defaultExpanded />);
  return container.firstElementChild!.children[1]?.textContent.trimEnd() ?? '';
}

test.each<[string, string, ToolState, string]>([
  [
    'a command shows its end',
    'bash',
    { output: `\n \n${lines(12)}\n\n` },
    `… 7 earlier lines (ctrl+o to expand)${lines(12, 8)}`,
  ],
  [
    'a command at work shows what it has printed',
    'bash',
    { status: 'running', metadata: { output: 'half' } },
    'half',
  ],
  [
    'a command shows as on a terminal',
    'bash',
    { output: '10%\r\x1b[K\x1b[1;32mdone\x1b[0m\r\n<shell_metadata>\nIt timed out.\n</shell_metadata>' },
    'done\nIt timed out.',
  ],
  ['a failed call gives its reason', 'read', { status: 'error', error: 'No such file.' }, 'No such file.'],
  [
    'a failed command gives it below what it printed',
    'bash',
    { status: 'error', error: 'Aborted.', metadata: { output: 'half\n' } },
    'half\nAborted.',
  ],
  [
    'a failed edit gives it in place of the change',
    'edit',
    { status: 'error', error: 'Refused.', metadata: { diff } },
    'Refused.',
  ],
  [
    'a file’s closing remark is no line',
    'read',
    { output: '<content>\n1: a\n\n(End of file - total 1 lines)\n</content>' },
    'Read 1 line (ctrl+o to expand)',
  ],
  [
    'a folder is counted like a file',
    'read',
    { output: '<path>a</path>\n<type>directory</type>\n<entries>\na\nb/\n\n(2 entries)\n</entries>' },
    'Read 2 lines (ctrl+o to expand)',
  ],
  [
    'a search without a find',
    'grep',
    { output: 'No files found', metadata: { matches: 0 } },
    '0 hits (ctrl+o to expand)',
  ],
  [
    'no file of that name',
    'glob',
    { input: { pattern: '*.c' }, output: 'No files found', metadata: { count: 0 } },
    'pattern *.c · 0 matches',
  ],
  ['a silent command shows nothing', 'bash', { output: '' }, ''],
  [
    'a file is counted without what stands around it',
    'read',
    { output: '<path>a</path>\n<content>\na\n\nb\n</content>' },
    'Read 2 lines (ctrl+o to expand)',
  ],
  [
    'a search counts its hits',
    'grep',
    { input: { pattern: 'pool' }, output: 'a.ts:1\n' },
    'Searched pool · 1 hit (ctrl+o to expand)',
  ],
  ['a search without a pattern', 'grep', { output: 'a:1\nb:2\nc:3' }, '3 hits (ctrl+o to expand)'],
  ['a search at work has not found nothing', 'glob', { status: 'running', input: { pattern: '*' } }, ''],
  [
    'a search that found nothing',
    'glob',
    { input: { pattern: '*.c' }, output: '' },
    'pattern *.c · 0 matches',
  ],
  ['a failed read tells why', 'read', { status: 'error', output: 'No such file' }, 'No such file'],
  [
    'a page shows its address and beginning',
    'web_fetch',
    { input: { url: 'https://a.dev' }, output: lines(16) },
    `→ https://a.dev${lines(15)}\n+ 1 more line`,
  ],
  ['an unknown tool shows what it says', 'linear_search', { output: 'BRE-1' }, 'BRE-1'],
  ['a change shows whatever made it', 'bash', { output: 'ok', metadata: { diff } }, '1\n−\nold\n1\n+\nnew'],
])('%s', (_, tool, state, body) => expect(bodyOf(tool, state)).toBe(body));

// The same 12 lines that are shortened above come out whole here, and the file's text replaces its
// count of lines, still without the content tags.
test('verbose shows a command’s and a file’s text whole', () => {
  expect(bodyOf('bash', { output: lines(12) }, true)).toBe(lines(12));
  expect(bodyOf('read', { output: '<content>\na\nb\n</content>' }, true)).toBe('a\nb');
});

// The text must stay as printed, indent included, while only the address becomes a link;
// src/main.rs does not.
test('an address that a command prints can be opened', () => {
  const output = 'ready\n  Local: http://localhost:5173/\nsrc/main.rs';
  expect(bodyOf('bash', { output })).toBe(output);
  expect(screen.getAllByRole('link').map(link => link.textContent)).toEqual(['http://localhost:5173/']);
});

test('the rest of a long list is one click away', () => {
  const part = call('glob', { input: { pattern: '*' }, output: lines(25) });
  const { container } = render(<ToolCall part={part} verbose={false} defaultExpanded />);
  expect(container.textContent).not.toContain('line 11');
  fireEvent.click(screen.getByText('+ 15 more lines'));
  expect(container.textContent).toContain('line 25');
  expect(screen.queryByText(/more line/)).toBeNull();
});

/**
 * Gives the metadata alone, to be spread into a state beside its input.
 */
const filediff = (additions: number, deletions: number) => ({
  metadata: { filediff: { additions, deletions } },
});

test.each<[string, string, ToolState]>([
  ['Bashnpm test', 'bash', { input: { command: 'npm test' } }],
  ['WebFetchhttps://a.dev', 'web_fetch', { input: { url: 'https://a.dev' } }],
  ['Grepin src', 'grep', { title: 'in src', input: { pattern: 'pool' } }],
  ['Todowrite1 todos', 'todowrite', { input: { todos: [{ status: 'completed' }, {}] } }],
  ['Edita.ts+2−1', 'edit', { input: { filePath: 'a.ts' }, ...filediff(2, 1) }],
  ['Edita.ts−3', 'edit', { input: { path: 'a.ts' }, ...filediff(0, 3) }],
  ['Edita.ts', 'edit', { input: { path: 'a.ts' }, ...filediff(0, 0) }],
  ['Bashmakeerror', 'bash', { status: 'error', input: { command: 'make' } }],
  ['Bashmake', 'bash', { status: undefined, input: { command: 'make' } }],
])('the line "%s"', (line, tool, state) => {
  const { container } = render(<ToolCall part={call(tool, state)} verbose={false} />);
  expect(container.textContent).toBe(line);
});

test('a card with a link opens by a click on its line, and the link goes its own way', () => {
  const toggle = vi.fn();
  // Without stopPropagation the click would bubble to the header, whose handler would toggle the
  // card as well.
  const follow = vi.fn(event => event.stopPropagation());
  const link = (
    <button type="button" onClick={follow}>
      src/a.ts
    </button>
  );
  render(<ToolCard name="Read" argPath={link} copyText="text" onToggle={toggle} />);
  fireEvent.click(screen.getByText('src/a.ts'));
  expect(follow).toHaveBeenCalledOnce();
  expect(toggle).not.toHaveBeenCalled();
  fireEvent.click(screen.getByText('Read'));
  expect(toggle).toHaveBeenCalledTimes(1);
  // The button is inside the header and its click bubbles there. The count must rise by exactly
  // one, so a handler on both would break this.
  fireEvent.click(screen.getByRole('button', { name: 'Show details' }));
  expect(toggle).toHaveBeenCalledTimes(2);
});
