/*
 * Checks how paths in rendered text become links to files of the box. The fake `fsResolvePaths`
 * records each call and leaves its promise open until the test answers it, so a test can choose
 * the order of the answers. `show` renders under an owner and moves the fake clock on, which sends
 * the questions out; only then is there a call to answer.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { ToolPart } from '../../../shared/transcript.ts';
import { EXPLORER_OPEN_EVENT, onPageEvent } from '../../foundation/page-events.ts';
import { bumpFileGeneration } from '../../stream/file-generation.ts';
import { ToolCall } from '../tools/tool-call.tsx';
import { FileMarkdown } from './file-markdown.tsx';
import { Linkified } from './links.tsx';
import { renderMarkdown } from './markdown.tsx';
import { ExplorerOwnerContext } from './resolve-paths.ts';

let owner: { sessionId: string; cwd: string };
/** The calls that the box has got. Each is answered by hand, with the paths that are there. */
let calls: { paths: string[]; answer: (...there: string[]) => Promise<void> }[];

beforeEach(({ task }) => {
  vi.useFakeTimers();
  // The task's id serves as session id, so tests don't share a session.
  owner = { sessionId: task.id, cwd: '/p' };
  calls = [];
  installFake({
    fsResolvePaths: ({ paths }) =>
      new Promise(resolve => {
        const rows = (there: string[]) =>
          paths.map(input => ({ input, ok: there.includes(input), abs: `/abs/${input}` }));
        // Resolving inside `act` lets React render the outcome before the await ends. Paths not
        // named in the answer come back with `ok: false`.
        calls.push({ paths, answer: (...there) => act(async () => resolve({ results: rows(there) })) });
      }),
  });
});

afterEach(() => vi.useRealTimers());

/**
 * With fake timers nothing that waits for a delay runs until this moves the clock.
 */
const settle = () => act(() => vi.advanceTimersByTimeAsync(150));
const links = () => screen.queryAllByRole('link').map(link => link.textContent);

async function show(view: ReactNode) {
  const shown = render(<ExplorerOwnerContext value={owner}>{view}</ExplorerOwnerContext>);
  await settle();
  return shown;
}

test('only what the box confirms becomes a link, and a click asks for the file at its lines', async () => {
  const { container } = await show(renderMarkdown('a/b.c#L3-L9, `a/b.c`, and/or `main.c:2` [x](a/b.c)'));
  // "a/b.c" stands in the text more than once but is asked for once, and line suffixes are left
  // out. "and/or" has the shape of a path, so the box has to rule it out.
  expect(calls.map(({ paths }) => paths)).toEqual([['a/b.c', 'and/or', 'main.c']]);
  await calls[0]!.answer('a/b.c', 'main.c');
  expect(links()).toEqual(['a/b.c:3-9', 'a/b.c', 'main.c:2']);
  expect(container.textContent).toContain('and/or');

  const opened = vi.fn();
  const stop = onPageEvent(EXPLORER_OPEN_EVENT, opened);
  // Ctrl is what makes `expand` true in the event.
  fireEvent.click(screen.getAllByRole('link')[0]!, { ctrlKey: true });
  stop();
  expect(opened.mock.calls).toEqual([
    [{ abs: '/abs/a/b.c', kind: 'file', line: 3, endLine: 9, owner, expand: true }],
  ]);
});

test('450 paths go in three calls, two at a time', async () => {
  await show(<Linkified paths text={Array.from({ length: 450 }, (_, at) => `a/${at}`).join(' ')} />);
  expect(calls.map(({ paths }) => paths.length)).toEqual([200, 200]);
  // Either of the two open calls may make room: the second is answered while the first still
  // waits, and the last 50 paths go out.
  await calls[1]!.answer();
  expect(calls.map(({ paths }) => paths.length)).toEqual([200, 200, 50]);
});

test('when files change, a link stays until the box says otherwise, and an overtaken answer is dropped', async () => {
  const change = async () => {
    act(() => bumpFileGeneration(owner.sessionId));
    await settle();
  };
  await show(<Linkified paths text="a/old a/new" />);
  await calls[0]!.answer('a/old');
  await change();
  // Two changes without an answer between them leave calls 1 and 2 open together, while the link
  // still rests on the answer to call 0.
  await change();
  expect(links()).toEqual(['a/old']);
  await calls[2]!.answer('a/new');
  // The older call is answered last. If its answer counted, "a/old" would be back.
  await calls[1]!.answer('a/old');
  expect(links()).toEqual(['a/new']);
});

test("a call's file is a link from the working folder, which leaves the card closed", async () => {
  const state = {
    status: 'completed',
    output: 'text',
    metadata: { files: [{ filePath: '/p/a/b.c' }] },
  } as const;
  const part: ToolPart = { id: 'p', messageID: 'm', type: 'tool', tool: 'apply_patch', state };
  await show(<ToolCall part={part} verbose={false} />);
  // The box is asked for the absolute path, while the link's text is relative to the working
  // folder "/p".
  await calls[0]!.answer('/p/a/b.c');
  fireEvent.click(screen.getByRole('link', { name: 'a/b.c' }));
  // The link stops its click from bubbling, so the card around it isn't toggled.
  expect(screen.getByRole('button', { name: 'Show details' }).getAttribute('aria-expanded')).toBe('false');
});

test('a markdown file leads to its neighbours, loads nothing from the web and has no file links', async () => {
  const fileContext = {
    openLink: vi.fn(),
    resolveImage: async (src: string) => (src === 'a.png' ? 'blob:a' : null),
  };
  const text =
    '# Use\n\n# Use\n\n[next](../b.md#top) `a/b.c` ![A](a.png) ![B](b.png) ![C](https://a.dev/c.png)';
  const { container } = await show(<FileMarkdown text={text} fileContext={fileContext} />);
  expect(screen.getAllByRole('heading').map(({ id }) => id)).toEqual(['use', 'use-1']);
  // "b.png" resolves to null and leaves only its alt text; the picture from the web becomes the
  // link "C".
  expect([...container.querySelectorAll('img')].map(({ src }) => src)).toEqual(['blob:a']);
  expect(links()).toEqual(['next', 'C']);
  fireEvent.click(screen.getByText('next'));
  expect(fileContext.openLink).toHaveBeenCalledWith('../b.md#top');
  // `FileMarkdown` sets the owner to null, so even the code "a/b.c" raises no question to the box.
  expect(calls).toEqual([]);
});
