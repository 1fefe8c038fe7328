/*
 * Drives the whole picker with keys and clicks against a fake box that serves folders and
 * worktrees from two small tables. Tests that need late or failing answers install a fake of their
 * own. Timers are real, so what depends on the listing is waited for.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import { FolderPickerModal } from './folder-picker.tsx';

/**
 * Keyed by absolute path. A folder that isn't a key can't be listed, which is why `/srv/` serves
 * as a start that brings no rows.
 */
const FOLDERS: Record<string, string[]> = {
  '/home/dev': ['projects', 'proofs', '.cache'],
  '/home/dev/projects': ['infra'],
  '/home/dev/empty': ['.git'],
};
const WORKTREES: Record<string, string[]> = { '/home/dev/projects/infra': ['infra', 'infra-fix'] };

const onSelect = vi.fn();
const onCancel = vi.fn();

beforeEach(() => {
  vi.clearAllMocks();
  installFake({
    fsListDirs: async asked => {
      // An empty question means the home folder, just as "~" does.
      const dir = (asked || '~').replace('~', '/home/dev');
      const names = FOLDERS[dir];
      if (!names) throw new Error('No such folder');
      return {
        dir,
        entries: names.map(name => ({ name, path: `${dir}/${name}`, hidden: name.startsWith('.') })),
      };
    },
    gitListWorktrees: async folder =>
      (WORKTREES[folder] ?? []).map(name => ({ path: `/home/dev/projects/${name}`, branch: 'main' })),
  });
});
afterEach(() => vi.unstubAllGlobals());

const field = () => screen.getByRole<HTMLInputElement>('textbox');
/**
 * The list's rows are told from the dialog's real buttons by being DIV elements with a button
 * role. Their titles hold the paths, and the first is that of the ".." row.
 */
const rows = () =>
  screen.getAllByRole('button').flatMap(({ title, tagName }) => (tagName === 'DIV' ? title : []));

/**
 * Waits until the first listing has come or failed, since the rows aren't there before.
 */
async function open(path: string) {
  render(<FolderPickerModal open initialPath={path} onSelect={onSelect} onCancel={onCancel} />);
  await vi.waitFor(() => expect(screen.queryByText('Loading…')).toBeNull());
}

test('a path is typed with what the box has, and chosen', async () => {
  await open('~');
  // The box's answer replaces "~" by the real folder, with a slash so that typing goes on inside
  // it.
  await vi.waitFor(() => expect(field().value).toBe('/home/dev/'));
  expect(document.activeElement).toBe(field());
  expect(rows()).toEqual(['/home/dev', '/home/dev/projects', '/home/dev/proofs']);

  // Both `projects` and `proofs` begin with "p", so Tab can add only what they share.
  await userEvent.keyboard('p{Tab}');
  expect(field().value).toBe('/home/dev/pro');
  await userEvent.keyboard('j{Escape}');
  // Only the completion went.
  expect(onCancel).not.toHaveBeenCalled();
  // Typing brings the completion back. Only `projects` is left, so Tab fills in the whole name and
  // its slash, and that folder is listed.
  await userEvent.keyboard('e{Tab}');
  await vi.waitFor(() => expect(rows()).toEqual(['/home/dev/projects', '/home/dev/projects/infra']));
  // This Enter belongs to an input method and must choose nothing.
  fireEvent.keyDown(field(), { key: 'Enter', isComposing: true });
  await userEvent.keyboard('{Enter}');
  await vi.waitFor(() => expect(onSelect.mock.calls).toEqual([['/home/dev/projects']]));
  // The first Escape only drops the completion now offered for `infra`; the second reaches the
  // dialog.
  await userEvent.keyboard('{Escape}{Escape}');
  expect(onCancel).toHaveBeenCalled();
});

// The replaced "~" gets no slash while a name may still go on, and a field that the user has
// emptied isn't filled with the home folder.
test.each([
  ['~/projects', '-old', '/home/dev/projects-old'],
  ['~', '/projects', '/home/dev/projects'],
  ['x{Backspace}', '/srv', '/srv'],
])('"%s" and after a pause "%s" give %s', async (begun, rest, whole) => {
  await open('/srv/');
  await userEvent.clear(field());
  await userEvent.keyboard(begun);
  // The box has told what "~" stands for, or would have by now.
  await new Promise(resolve => setTimeout(resolve, 300));
  await userEvent.keyboard(rest);
  expect(field().value).toBe(whole);
});

test('a slash typed behind "~" before the box has told what that stands for is kept', async () => {
  await open('/srv/');
  // Holds the resolver of the latest question, so that the test decides when the box answers.
  let answer = (_: { dir: string; entries: [] }) => {};
  const fsListDirs = vi.fn(() => new Promise<{ dir: string; entries: [] }>(resolve => (answer = resolve)));
  installFake({ fsListDirs, gitListWorktrees: async () => [] });
  await userEvent.clear(field());
  await userEvent.keyboard('~');
  // The question has to be on its way before the slash is typed. "~/" lists the same folder as
  // "~", so the slash starts no second question.
  await vi.waitFor(() => expect(fsListDirs).toHaveBeenLastCalledWith('~'));
  await userEvent.keyboard('/');
  await act(async () => answer({ dir: '/home/dev', entries: [] }));
  await userEvent.keyboard('projects');
  expect(field().value).toBe('/home/dev/projects');
});

test('a folder with several worktrees asks first', async () => {
  await open('/home/dev/projects/infra');
  await userEvent.click(screen.getByRole('button', { name: 'Select folder' }));
  await screen.findByText(/Detected 2 git worktrees/);
  expect(onSelect).not.toHaveBeenCalled();
  // The picker was given no `onFanOut`, so that answer isn't offered.
  expect(screen.queryByText('One per worktree')).toBeNull();
  // The focus is on "Just this folder", which Enter presses.
  await userEvent.keyboard('{Enter}');
  expect(onSelect.mock.calls).toEqual([['/home/dev/projects/infra']]);
});

test('hidden folders, and one that is not there', async () => {
  await open('/home/dev/empty/');
  await screen.findByText('Only hidden folders here — Ctrl+H to show');
  await userEvent.keyboard('{Control>}h{/Control}');
  // The row's title carries the full path, so this also shows that the folder was listed where it
  // lies.
  expect(rows()).toContain('/home/dev/empty/.git');
  await userEvent.clear(field());
  await userEvent.type(field(), '/nowhere/');
  await screen.findByText('No such folder');
  // A failure hides the ".." row as well.
  expect(rows()).toEqual([]);
});

test('what could not be listed is listed when the dialog opens again, or when the line is back', async () => {
  // Collects what the picker subscribes with, so that `lineBack` can play the message that follows
  // a lost connection.
  const hearing: (() => void)[] = [];
  const lineBack = () => {
    for (const hear of hearing) hear();
  };
  const fsListDirs = vi.fn().mockRejectedValue(new Error('Failed to fetch'));
  installFake({
    fsListDirs,
    gitListWorktrees: async () => [],
    onSyncDelta: listener => {
      hearing.push(() => listener({ resync: true }));
      return () => {};
    },
  });
  const picker = { initialPath: '/srv/', onSelect, onCancel };
  const { rerender } = render(<FolderPickerModal open={false} {...picker} />);
  // The picker lists its folder even while closed. Opening has to ask again although the path
  // hasn't changed.
  await vi.waitFor(() => expect(fsListDirs).toHaveBeenCalledOnce());
  rerender(<FolderPickerModal open {...picker} />);
  await vi.waitFor(() => expect(fsListDirs).toHaveBeenCalledTimes(2));
  await screen.findByText('No connection to your box');
  // From here on the box answers, but nothing asks it until the line is reported back.
  fsListDirs.mockResolvedValue({ dir: '/srv', entries: [] });
  act(() => lineBack());
  await screen.findByText('No subfolders');
});

test('a repository is known by its path alone, without a slash behind it', async () => {
  // While the name is unfinished the label speaks of the folder above, which has no worktrees in
  // the table. With "ra" the path equals a listed row and is asked about itself.
  await open('/home/dev/projects/inf');
  await vi.waitFor(() => expect(rows()).toContain('/home/dev/projects/infra'));
  screen.getByText('not a git repo');
  await userEvent.keyboard('ra');
  await screen.findByText('⎇ main');
});

test('a choice that is still being looked into ends with the dialog', async () => {
  let answer = (_: []) => {};
  installFake({
    fsListDirs: async dir => ({ dir, entries: [] }),
    // The question stays open until the test answers it, after the dialog has closed.
    gitListWorktrees: () => new Promise(resolve => (answer = resolve)),
  });
  const picker = { initialPath: '/srv/', onSelect, onCancel };
  const { rerender } = render(<FolderPickerModal open {...picker} />);
  await userEvent.keyboard('{Enter}');
  rerender(<FolderPickerModal open={false} {...picker} />);
  answer([]);
  await Promise.resolve();
  expect(onSelect).not.toHaveBeenCalled();
});
