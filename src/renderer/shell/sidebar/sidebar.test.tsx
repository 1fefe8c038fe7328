/*
 * Drives the whole `Sidebar` as a user would, by mouse and keyboard, against a fake box and the
 * real store. Before each test the page storage and the store are reset and filled with the same
 * two projects; `open` then installs the fake API and mounts the sidebar, and `show` plays a new
 * project list arriving from the box. Results are read from the rows' names, the toasts, the store
 * and the calls that reached the fake.
 */
import { act, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { createRef } from 'react';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { boxVersion, installFake } from '../../../../test/support/fake-api.ts';
import { projectWindow } from '../../../../test/support/projects.ts';
import type { InstalledApi } from '../../../shared/api.ts';
import type { Project, ProjectWindow, RailNode } from '../../../shared/workspace.ts';
import { installedApi } from '../../foundation/api.ts';
import { memoryStorage, replacePageStorage } from '../../foundation/page-storage.ts';
import { useStore } from '../../foundation/store/store.ts';
import { Sidebar, type SidebarHandle } from './sidebar.tsx';

// The inbox is replaced by a bare sentence, so that the palette test can tell that it was opened
// without drawing it.
vi.mock('../../header/review/inbox-palette.tsx', () => ({ InboxPalette: () => 'The inbox.' }));

/**
 * Fetched anew at each use, since a state object taken earlier would not show later updates.
 */
const store = () => useStore.getState();
const toasts = () => store().appToasts.map(({ tone, message }) => `${tone}: ${message}`);

/**
 * Hides the browser's global of the same name in this file, which is why the key listener further
 * down goes through `globalThis`. The session id follows from the name: "api" has "ses-api".
 */
const window = (index: number, name: string, more: Partial<ProjectWindow> = {}) =>
  projectWindow(index, `ses-${name}`, { name, ...more });

/**
 * Builds the same "ses-" ids as `window`, so a node and a window of one name mean the same
 * session. `windowIndex` stays null unless given, as for a session without a window.
 */
const node = (kind: RailNode['kind'], title: string, more: Partial<RailNode> = {}): RailNode => ({
  key: title,
  sessionId: `ses-${title}`,
  kind,
  windowIndex: null,
  title,
  job: null,
  outside: false,
  children: [],
  ...more,
});

/** "app" has a job and a session without a window; "logs" of "web" is pinned. */
const projects: Project[] = [
  {
    tmuxSession: 'app',
    defaultCwd: '/app',
    windows: [window(0, 'api', { worktreePath: '/app-wt' }), window(1, 'docs'), window(2, 'build')],
    tree: [
      node('window', 'api', { windowIndex: 0, children: [node('window', 'build', { windowIndex: 2 })] }),
      node('virtual', 'script', { outside: true }),
    ],
  },
  { tmuxSession: 'web', defaultCwd: '/web', windows: [window(0, 'site'), window(1, 'logs')] },
];

/**
 * Stands in for a push from the box; `act` lets the redraw finish before the next line looks at
 * the page.
 */
const show = (next: Project[]) => act(() => store().applyProjects(next));

/**
 * `api` replaces single calls of the fake and `more` single props. Anything a test wants in the
 * store from the start has to be set before this, because it renders at once.
 */
function open(api: InstalledApi = {}, more: Partial<Parameters<typeof Sidebar>[0]> = {}) {
  installFake({
    // Announces that this box can close sessions. The test with a bare `boxVersion()` shows what
    // happens without it.
    apiVersion: async () => boxVersion('sessions-close-1'),
    syncSnapshot: vi.fn(async () => ({ gen: 'g', seq: 1, changed: {} })),
    tmuxSelectWindow: vi.fn(async () => {}),
    configUpdate: async patch => patch,
    // Never answers, so a close dialog stays at "Checking…" unless a test brings its own preview.
    sessionsClosePreview: () => new Promise(() => {}),
    ...api,
  });
  const ref = createRef<SidebarHandle>();
  const onNewSessionInProject = vi.fn();
  const view = render(
    <Sidebar
      ref={ref}
      hidden={false}
      onOpenSettings={() => {}}
      onNewProject={() => {}}
      onNewSessionInProject={onNewSessionInProject}
      onOpenResumeModal={() => {}}
      onOpenCto={() => {}}
      onLeave={() => true}
      gated={false}
      ctoState={null}
      onOpenRoutines={() => {}}
      routinesBadge={{ needsYou: 0, unread: 0 }}
      routinesOpen={false}
      {...more}
    />,
  );
  // `handle` is a function so that the ref is read when it is called, not at the time of return.
  return { handle: () => ref.current!, onNewSessionInProject, view };
}

const nameOf = (row: Element | null) => row?.querySelector('.name')?.textContent ?? null;
/**
 * The names from top to bottom as one string. The filter drops "New session" with a capital; a
 * draft's row is called "new session" and stays in.
 */
const rows = () =>
  screen
    .getAllByRole('treeitem')
    .map(nameOf)
    .filter(name => name !== 'New session')
    .join(' ');
/**
 * The first match from the top. The `!` hides a missing row from the type checker, so a wrong name
 * shows up as an error where the result is used.
 */
const row = (name: string) => screen.getAllByRole('treeitem').find(item => nameOf(item) === name)!;
/**
 * Null when the focus is somewhere else, including on the tree itself.
 */
const focused = () => nameOf(document.querySelector('[role="treeitem"]:focus'));

/** The keyboard is in the rail, and rests on no row yet. */
const keys = async (pressed: string) => {
  // Focuses the tree only when the focus is outside it. A second call in one test therefore goes
  // on from the row where the first one ended.
  const rail = screen.getByRole('tree');
  if (!rail.contains(document.activeElement)) act(() => rail.focus());
  await userEvent.keyboard(pressed);
};

beforeEach(() => {
  replacePageStorage(memoryStorage());
  // `true` replaces the state instead of merging, so nothing that an earlier test added is left
  // behind.
  useStore.setState(useStore.getInitialState(), true);
  // "web/1" is window 1 of "web", which is "logs".
  store().applyConfig({ pinnedWindows: ['web/1'] });
  store().applyProjects(projects);
});

afterEach(() => vi.unstubAllGlobals());

// "logs" is pinned and leaves its place under "web". "build" has index 2 but follows "api", whose
// child it is in the tree. "docs" is missing from the tree and comes after the nodes that are in
// it.
test('pins stand on top, jobs under their session, and what no window shows where the box puts it', () => {
  open();
  expect(rows()).toBe('logs app api build script docs web site');
  expect(row('api').getAttribute('aria-selected')).toBe('true');
  expect(row('script').title).toBe(
    'Not open in a window — click to open · Driven from outside Brelo (a script or another tool)',
  );
  // The draft lands at the end of its own project and takes the selection from "api", although
  // that window is still the project's active one.
  act(() => void store().createDraft({ project: 'web' }));
  expect(rows()).toBe('logs app api build script docs web site new session');
  const selected = () => screen.queryAllByRole('treeitem', { selected: true }).map(nameOf);
  expect(selected()).toEqual(['new session']);
  // With an overlay in front no row counts as selected, not even the draft.
  act(() => useStore.setState({ overlay: 'routines' }));
  expect(selected()).toEqual([]);
});

describe('keyboard', () => {
  // The rows run logs, app, api, build, script, docs, web, site. From no row, down starts at the
  // top and up at the bottom, and the end wraps round to the top. `{Home}{ArrowDown}` rests on
  // "app": left or a space folds it, so the next step down is "web", while right unfolds it and
  // leads to "api".
  test.each([
    ['{ArrowDown}', 'logs'],
    ['{ArrowUp}', 'site'],
    ['{End}{ArrowDown}', 'logs'],
    ['{Home}{ArrowDown}{ArrowLeft}{ArrowDown}', 'web'],
    ['{Home}{ArrowDown}{ArrowLeft}{ArrowRight}{ArrowDown}', 'api'],
    ['{Home}{ArrowDown} {ArrowDown}', 'web'],
    ['{Home}{ArrowDown}{ArrowDown}{F2}new{Escape}{ArrowDown}', 'build'],
  ])('%s rests on %s', async (pressed, name) => {
    open();
    await keys(pressed);
    expect(focused()).toBe(name);
    // However the keys went, Tab must find exactly one row to enter.
    expect(screen.getAllByRole('treeitem').filter(item => item.tabIndex === 0)).toHaveLength(1);
  });

  // A button inside a row counts as that row, so "Pin api" leads to its neighbours "app" and
  // "build". The buttons outside the rows lead to the first or the last row.
  test.each([
    ['New workspace', '{ArrowDown}', 'logs'],
    ['Pin api', '{ArrowDown}', 'build'],
    ['Pin api', '{ArrowUp}', 'app'],
    ['Open Routines', '{ArrowUp}', 'site'],
  ])('from the button "%s" %s leads to the row %s', async (button, pressed, name) => {
    open();
    // Matches the start of the name alone, because a button's name may go on after its label.
    act(() => screen.getByRole('button', { name: new RegExp(`^${button}`) }).focus());
    await userEvent.keyboard(pressed);
    expect(focused()).toBe(name);
  });

  test('Enter opens a session; the box hears of it only within the project in view', async () => {
    open();
    // Up from no row is "site". Opening it changes the project from "app" to "web", and the box
    // isn't told. `{Home}` is then "logs", also of "web", so this time the window is selected on
    // the box.
    await keys('{ArrowUp}{Enter}');
    expect(store()).toMatchObject({ activeProjectName: 'web', activeWindowByProject: { web: 0 } });
    expect(installedApi().tmuxSelectWindow).not.toHaveBeenCalled();
    await keys('{Home}{Enter}');
    expect(installedApi().tmuxSelectWindow).toHaveBeenCalledWith({ sessionName: 'web', windowIndex: 1 });
  });

  test('a row that goes away takes the focus key with it, and the keyboard stays in the rail', async () => {
    open();
    await keys('{ArrowUp}');
    // Takes away "web", and with it the focused "site" and the pin "logs". The focus must fall to
    // the tree and not to the document, or the next arrow key would be lost. It starts from the
    // top again, now "app".
    show([projects[0]!]);
    expect(document.activeElement).toBe(screen.getByRole('tree'));
    await keys('{ArrowDown}');
    expect(focused()).toBe('app');
  });
});

test('the controls at the end of a row do their own work and nothing of the row', async () => {
  open();
  const click = (name: string, control: string) =>
    userEvent.click(within(row(name)).getByRole('button', { name: control }));
  // The pin goes below the older one. Once unpinned, "logs" returns to its place after "site". The
  // active windows are unchanged at the end, so no click on a control opened a row.
  await click('docs', 'Pin docs');
  expect(rows()).toBe('logs docs app api build script web site');
  await click('logs', 'Unpin logs');
  expect(rows()).toBe('docs app api build script web site logs');
  expect(store().activeWindowByProject).toEqual({ app: 0, web: 0 });

  await click('web', 'Close project web');
  // `getByRole` throws when nothing matches, so this line is a check too. The header is still
  // unfolded afterwards: the click on its button didn't fold it.
  screen.getByRole('dialog', { name: 'Checking…' });
  expect(row('web').getAttribute('aria-expanded')).toBe('true');
});

test('a folded project stays folded, and a click that folds the focused row away clears the focus key', async () => {
  const { view } = open();
  // Rests on "site", which the click on its header then hides. No row may keep the tab stop for
  // it.
  await keys('{ArrowUp}');
  await userEvent.click(row('web'));
  expect(rows()).toBe('logs app api build script docs web');
  expect(screen.getAllByRole('treeitem').filter(item => item.tabIndex === 0)).toEqual([]);
  // Neither the store nor the page storage is reset between the two mounts, so the fold must
  // outlive the component. "logs" stays visible throughout because it is pinned.
  view.unmount();
  open();
  expect(rows()).toBe('logs app api build script docs web');
});

// The focused row decides when it is a pin or a header: "logs" belongs to "web" though "app" is in
// view. Four steps up from the bottom reach "script" of "app", but a session without a window
// doesn't count, and the project in view is used. `{Shift}` merely brings the focus into the tree.
test.each([
  // where the focus key rests, the project in view, the keys that lead there, where the session opens
  ['a pin', 'app', '{ArrowDown}', 'web'],
  ['a header', 'web', '{ArrowDown}{ArrowDown}', 'app'],
  ['a session without a window', 'web', '{ArrowUp}{ArrowUp}{ArrowUp}{ArrowUp}', 'web'],
  ['nothing', 'web', '{Shift}', 'web'],
])(
  'with the focus key on %s and %s in view, a new session opens in its place',
  async (_, active, pressed, name) => {
    store().setActive({ project: active });
    const { handle, onNewSessionInProject } = open();
    await keys(pressed);
    act(() => handle().openNewSessionInActive());
    expect(onNewSessionInProject).toHaveBeenCalledExactlyOnceWith(name);
    // The user has long been elsewhere.
    act(() => (document.activeElement as HTMLElement).blur());
    // Once the focus has left the rail, the row where it last rested no longer counts, and the
    // project in view decides in all four cases.
    act(() => handle().openNewSessionInActive());
    expect(onNewSessionInProject).toHaveBeenLastCalledWith(active);
  },
);

describe('renaming', () => {
  // The old name is replaced by the first key typed. A name that is the same after trimming, an
  // empty one and a cancelled one send nothing, and in each case the field closes.
  test.each([
    ['docs', 'guide{Enter}', [{ sessionName: 'app', windowIndex: 1, newName: 'guide' }]],
    ['docs', ' docs {Enter}', []],
    ['docs', '{Backspace}{Enter}', []],
    ['docs', 'guide{Escape}', []],
  ])('%s, typed over with "%s"', async (name, typed, calls) => {
    const tmuxRenameWindow = vi.fn(async () => {});
    open({ tmuxRenameWindow });
    await userEvent.dblClick(screen.getByText(name));
    await userEvent.keyboard(typed);
    // The call takes a single argument, so flattening leaves a plain list of what was sent.
    expect(tmuxRenameWindow.mock.calls.flat()).toEqual(calls);
    expect(screen.queryByRole('textbox')).toBeNull();
  });

  // The arrow key leaves the focus key on "logs". The click has to move it, or F2 would open the
  // pin's name instead.
  test('F2 after a click on a project means that project, wherever the keys have been before', async () => {
    open();
    await keys('{ArrowDown}');
    await userEvent.click(row('web'));
    await userEvent.keyboard('{F2}');
    expect(screen.getByRole<HTMLInputElement>('textbox').value).toBe('web');
  });

  test('a name that is being typed stays with its session, whose window gets another number', async () => {
    const tmuxRenameWindow = vi.fn(async () => {});
    open({ tmuxRenameWindow });
    await userEvent.dblClick(screen.getByText('docs'));
    await userEvent.keyboard('gui');
    // "docs" moves from window 1 to window 0 in the middle of typing, and "api" takes its old
    // number. The rename must go to index 0; sent to 1 it would give "api" the new name.
    const [api, docs, build] = projects[0]!.windows;
    show([
      { ...projects[0]!, tree: undefined, windows: [{ ...docs!, index: 0 }, { ...api!, index: 1 }, build!] },
    ]);
    await userEvent.keyboard('de{Enter}');
    expect(tmuxRenameWindow.mock.calls.flat()).toEqual([
      { sessionName: 'app', windowIndex: 0, newName: 'guide' },
    ]);
  });

  test('a name that the box refuses stays open as it was typed, and no key leaves the field', async () => {
    // Listens at the window, above the page's own elements, so a key that escaped from the input
    // would be counted here.
    const shortcuts = vi.fn();
    globalThis.addEventListener('keydown', shortcuts);
    open({ tmuxRenameWindow: () => Promise.reject(new Error('too long')) });
    await userEvent.dblClick(screen.getByText('docs'));
    await userEvent.keyboard('guide{Enter}');
    expect(toasts()).toEqual(['error: too long']);
    // A refusal must not cost the user the text: the field is still there with "guide", ready for
    // another try.
    expect(screen.getByRole<HTMLInputElement>('textbox').value).toBe('guide');
    expect(shortcuts).not.toHaveBeenCalled();
    globalThis.removeEventListener('keydown', shortcuts);
  });

  test('a new name is sent once, though the user goes on before the box has answered', async () => {
    // Never settles, so the rename is still under way when the field loses focus. Enter and blur
    // both commit, and the second must not send the name again.
    const tmuxRenameSession = vi.fn(() => new Promise<never>(() => {}));
    open({ tmuxRenameSession });
    await userEvent.dblClick(screen.getByText('app'));
    await userEvent.keyboard('core{Enter}');
    act(() => screen.getByRole('textbox').blur());
    expect(tmuxRenameSession).toHaveBeenCalledTimes(1);
  });

  test('a name that was sent too early is typed to its end', async () => {
    // Holds the resolver of the latest call; each rename puts a new one here, so `answer()`
    // releases the call made last.
    let answer = () => {};
    const tmuxRenameSession = vi.fn(async ({ newName }: { newName: string }) => {
      await new Promise<void>(resolve => (answer = resolve));
      show([{ ...projects[0]!, tmuxSession: newName }, projects[1]!]);
      return { name: newName };
    });
    open({ tmuxRenameSession });
    await userEvent.dblClick(screen.getByText('app'));
    // "core" is sent at Enter while "-s" goes on in the same field. When the answer arrives the
    // project is already called "core", the field must stay open with "core-s", and the rest of
    // the typing completes it. The second request therefore starts from the old name "core".
    await userEvent.keyboard('core{Enter}-s');
    await act(async () => answer());
    await userEvent.keyboard('ervices{Enter}');
    expect(tmuxRenameSession.mock.lastCall).toEqual([
      { oldName: 'core', newName: 'core-services', returnName: true },
    ]);
    await act(async () => answer());
    expect(screen.queryByRole('textbox')).toBeNull();
  });

  test('the project in view stays in view with its session, though its new name arrives before the answer', async () => {
    open({
      async tmuxRenameSession({ newName }) {
        // The box picks another name than the one asked for, and pushes the list before it
        // answers. The order is reversed as well, so neither the requested name nor the position
        // can tell which project was in view.
        show([{ ...projects[0]!, tmuxSession: `${newName}-2` }, projects[1]!].reverse());
        return { name: `${newName}-2` };
      },
    });
    act(() => store().setActive({ project: 'app', window: 1 }));
    await userEvent.dblClick(screen.getByText('app'));
    await userEvent.keyboard('core{Enter}');
    expect(store().activeProjectName).toBe('core-2');
    // The remembered window 1 has to move to the new key along with the project.
    expect(store().activeWindowByProject['core-2']).toBe(1);
  });

  test('a folded project stays folded, and one that takes its old name isn’t', async () => {
    open();
    await userEvent.click(screen.getByText('web'));
    const [app, web] = projects as [Project, Project];
    const other = { tmuxSession: 'web', defaultCwd: '/other', windows: [window(0, 'fresh')] };
    const renamed = { ...web, tmuxSession: 'core' };
    // The renamed project keeps its sessions and so stays folded as "core". The newcomer in the
    // second list has the old name but another session, and must start unfolded. "logs" is gone
    // from the top because "web/1" no longer names a window.
    show([app, renamed]);
    show([app, renamed, other]);
    expect(rows()).toBe('app api build script docs core web fresh');
  });

  test('a draft goes along with its project, and stays when that is gone', async () => {
    open({
      async tmuxRenameSession({ newName }) {
        show([{ ...projects[0]!, tmuxSession: newName }, projects[1]!]);
        return { name: newName };
      },
    });
    act(() => void store().createDraft({ project: 'app' }));
    await userEvent.dblClick(screen.getByText('app'));
    await userEvent.keyboard('core{Enter}');
    expect(rows()).toBe('logs core api build script docs new session web site');
    // The draft's project is gone, but what the user wrote must not go with it: the row moves to
    // the top, above the pins.
    show([projects[1]!]);
    expect(rows()).toBe('new session logs web site');
  });
});

describe('closing', () => {
  const preview = { title: 'Close "api"?', body: 'It stays on the box.', confirmLabel: 'Close session' };
  // `path` differs from the directory first expected, so that the test can tell which of the two
  // the second request carries.
  const question = {
    title: 'Uncommitted',
    body: '/app-wt',
    path: '/app-wt-2',
    keepLabel: 'Keep it',
    removeLabel: 'Remove it',
  };
  const click = (name: string) => userEvent.click(screen.getByRole('button', { name }));

  // Covers the full course: preview, confirmation, the question about uncommitted work, and the
  // final result. Two answers are queued for `sessionsClose`, one for each request.
  test('asks the box first, and then what becomes of uncommitted work', async () => {
    const sessionsClose = vi
      .fn<NonNullable<InstalledApi['sessionsClose']>>()
      .mockResolvedValueOnce({ ok: false, needsConfirm: question })
      .mockResolvedValueOnce({ ok: true, notice: 'Closed', warnings: ['A process hangs'] });
    // Replaced by the preview's resolver, so the test can look at the waiting dialog before it
    // lets the answer through.
    let answer = (_: typeof preview) => {};
    open({ sessionsClose, sessionsClosePreview: () => new Promise(resolve => (answer = resolve)) });

    fireEvent.contextMenu(row('api'));
    const dialog = screen.getByRole('dialog', { name: 'Checking…' });
    // Nothing can be confirmed until the box has said what closing would do.
    expect(within(dialog).getByRole<HTMLButtonElement>('button', { name: 'Close' }).disabled).toBe(true);
    await act(async () => answer(preview));
    await click('Close session');

    screen.getByRole('dialog', { name: 'Uncommitted changes in this worktree' });
    await click('Keep it');
    const target = { project: 'app', windowIndex: 0 };
    // Both requests name the session expected in the window, not just its number, so the box can
    // notice that the window has changed hands. The second adds the choice "keep" and takes the
    // path from the question: "/app-wt-2" instead of "/app-wt".
    expect(sessionsClose.mock.calls).toEqual([
      [{ ...target, expect: { opencodeSessionId: 'ses-api', worktreePath: '/app-wt' } }],
      [
        {
          ...target,
          dirtyWorktree: 'keep',
          expect: { opencodeSessionId: 'ses-api', worktreePath: '/app-wt-2' },
        },
      ],
    ]);
    // A fresh snapshot is asked for after closing. The notice is shown as info and the warning as
    // an error, though the close itself succeeded.
    expect(installedApi().syncSnapshot).toHaveBeenCalled();
    expect(toasts()).toEqual(['info: Closed', 'error: A process hangs']);
    expect(screen.queryByRole('dialog')).toBeNull();
  });

  // Each failure ends in one toast and no dialog. The box's own message is shown as it is, whereas
  // a broken connection and an unknown call are put into words the user can act on. In the last
  // case the default preview never answers, so the version alone must settle it.
  test.each([
    ['a preview fails', { sessionsClosePreview: () => Promise.reject(new Error('away')) }, 'error: away'],
    [
      'the line is down',
      { sessionsClosePreview: () => Promise.reject(new TypeError('Failed to fetch')) },
      'error: No connection to your box',
    ],
    [
      'the box is too old for the call',
      { sessionsClosePreview: () => Promise.reject(new Error('unknown rpc channel sessions:close-preview')) },
      'info: Update your box to use this',
    ],
    [
      'the box says that it is too old',
      { apiVersion: async () => boxVersion() },
      'info: Update your box to use this',
    ],
  ])('%s', async (_, api, toast) => {
    open(api);
    // Lets the promises already pending settle, the box's version among them, before the keys are
    // pressed.
    await act(async () => {});
    await keys('{ArrowDown}{Control>}{Delete}{/Control}');
    await waitFor(() => expect(toasts()).toEqual([toast]));
    expect(screen.queryByRole('dialog')).toBeNull();
  });

  test('there is nothing to close where no window is', async () => {
    open();
    // Four steps up is "script". A plain Delete and then Meta with Backspace leave a single
    // message between them.
    await keys('{ArrowUp}{ArrowUp}{ArrowUp}{ArrowUp}{Delete}{Meta>}{Backspace}{/Meta}');
    expect(toasts()).toEqual([
      "info: This session isn't open in a window, so there is nothing to close. Open it first.",
    ]);
  });
});

describe('a session without a window', () => {
  // The list after the box has made the window: "script" is window 3 and no longer a virtual node.
  const opened: Project[] = [
    { ...projects[0]!, windows: [...projects[0]!.windows, window(3, 'script')], tree: [] },
  ];

  // The answer names window 3, which the page doesn't know until the snapshot brings `opened`;
  // only then can it become the active one. The second click falls on a row that is already
  // opening and must not send another request.
  test('gets one, once, and comes into view as soon as the page knows of it', async () => {
    const sessionsMaterialize = vi.fn(async () => ({ project: 'app', windowIndex: 3 }));
    const syncSnapshot = async () => ({ gen: 'g', seq: 1, changed: { projects: opened } });
    open({ sessionsMaterialize, syncSnapshot });
    fireEvent.click(row('script'));
    fireEvent.click(row('script'));
    expect([row('script').title, row('script').getAttribute('aria-busy')]).toEqual(['Opening…', 'true']);
    await act(async () => {});
    expect(sessionsMaterialize).toHaveBeenCalledOnce();
    expect(store().activeWindowByProject.app).toBe(3);
  });

  // A reason given by the box is shown as it is. A window that the snapshot doesn't contain, such
  // as 9, and a failed call both end in the general message. The row isn't busy afterwards, so it
  // can be tried again.
  test.each([
    [async () => ({ ok: false as const, message: 'It is gone.' }), 'It is gone.'],
    [async () => ({ project: 'app', windowIndex: 9 }), "Couldn't open this session."],
    [() => Promise.reject(new Error('away')), "Couldn't open this session."],
  ])('says when it cannot be opened, case %#', async (sessionsMaterialize, message) => {
    open({ sessionsMaterialize });
    await userEvent.click(row('script'));
    expect(toasts()).toEqual([`error: ${message}`]);
    expect(row('script').getAttribute('aria-busy')).toBeNull();
  });
});

describe('command palette', () => {
  // Types, then lists the palette's rows with the selected one in brackets. With '' it types
  // nothing and just reads, which shows what an earlier query has left.
  const search = async (typed: string) => {
    if (typed) await userEvent.keyboard(typed);
    return [...screen.getByRole('dialog').querySelectorAll('.row')].map(item =>
      item.classList.contains('selected')
        ? `[${item.firstChild?.textContent}]`
        : item.firstChild?.textContent,
    );
  };

  // "docs" was visited last and "logs" before it, so they lead the sessions. With " s" the blank
  // is ignored and "site", which begins with the letter, beats "docs" and "logs", which end in it.
  // "script" has no window and isn't offered.
  test('shows the latest sessions first, then the best matches, and keeps what was typed for the button', async () => {
    const { handle } = open();
    act(() => store().setActive({ project: 'web', window: 1 }));
    act(() => store().setActive({ project: 'app', window: 1 }));
    act(() => handle().openPalette());
    expect(await search('')).toEqual(['[Inbox]', 'docs', 'logs', 'api', 'build', 'site']);
    expect(await search(' s')).toEqual(['Inbox', '[site]', 'docs', 'logs']);
    // The query is now " sx". The inbox row stays whatever is typed and takes the selection when
    // no session is left.
    expect(await search('x')).toEqual(['[Inbox]']);
    screen.getByText('No sessions match');

    await userEvent.keyboard('{Backspace}{Escape}');
    await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
    await userEvent.click(screen.getByRole('button', { name: 'Search sessions' }));
    // The query survived Escape without its last letter, and the best match is selected again.
    expect(await search('')).toEqual(['Inbox', '[site]', 'docs', 'logs']);
    await userEvent.keyboard('{Enter}');
    expect(store()).toMatchObject({ activeProjectName: 'web', activeWindowByProject: { web: 0 } });
    await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());

    act(() => handle().openPalette());
    // After a session has been chosen the palette starts empty: the inbox and five sessions make
    // six rows, and Enter takes the inbox on top.
    expect(await search('')).toHaveLength(6);
    await userEvent.keyboard('{Enter}');
    await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
    screen.getByText('The inbox.');
  });

  test('a selection beyond the last session returns to the top', async () => {
    const { handle } = open();
    act(() => handle().openPalette());
    // Up from the first row goes round to the last. Two of the five sessions then vanish, so that
    // position no longer exists, and the selection must go back to the inbox.
    await search('{ArrowUp}');
    show([projects[0]!]);
    expect(await search('')).toEqual(['[Inbox]', 'api', 'build', 'docs']);
  });
});

test('the row of the session that the user goes to comes into view', async () => {
  open();
  // The spy sits on this one element, so the row has to keep its DOM node when it becomes active;
  // a row built anew would leave the count at zero.
  const scrolled = vi.spyOn(row('site'), 'scrollIntoView');
  act(() => store().setActive({ project: 'web', window: 0 }));
  await vi.waitFor(() => expect(scrolled).toHaveBeenCalledOnce());
});
