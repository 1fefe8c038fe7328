/** From a draft to a chat, on a real line to a box that works, refuses, or is cut off in the middle. */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TestBox } from '../../../test/box/box.ts';
import { small } from '../../../test/box/fixtures.ts';
import { startPairedPage } from '../../../test/support/paired-page.ts';
import { httpApi } from '../box/http-api.ts';
import { refreshBoxCapabilities } from '../foundation/capabilities.ts';
import { readPlanSaved } from '../foundation/preferences.ts';
import { activeSession } from '../foundation/store/selectors.ts';
import type { ComposerAttachment, SessionDraft } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { windowAt } from '../rules/place.ts';
import { type DraftStart, startOf } from './draft-start.ts';

/**
 * Also the stem of other paths: a worktree called `docs` is expected at this path with `-docs`
 * after it.
 */
const INFRA = '/home/dev/projects/infra';
/**
 * A function, since `getState()` gives the state of the moment; a value kept from before a submit
 * would miss what the submit changed.
 */
const store = () => useStore.getState();
let box: TestBox;

beforeEach(async () => {
  // `true` replaces the whole state and doesn't merge, so drafts, toasts and prompts of one test
  // can't reach the next.
  useStore.setState(useStore.getInitialState(), true);
  box = await startPairedPage({ fixture: small });
  // `DraftStart` asks for the capability `sessions-naming-1` before it sends: without it, a
  // fan-out from a new project returns without a word.
  await refreshBoxCapabilities();
});

afterEach(async () => {
  vi.unstubAllGlobals();
  await box.stop();
});

/**
 * Goes through `startOf`, which keeps one `DraftStart` per draft id. The patch comes after the
 * constructor has run, so the start is made from an empty draft and its `begun` stays false even
 * if the patch has an input.
 */
function open(mode: SessionDraft['mode'], patch: Partial<SessionDraft>): DraftStart {
  const start = startOf(store().createDraft(mode));
  start.update(patch);
  return start;
}

/**
 * Gives the box a first project without a draft, straight over the API, so tests can open a second
 * window in it. The window made here has index 0, and a draft's window then gets index 1.
 */
const openInfra = async () => {
  const reply = await httpApi.tmuxNewSession({
    nameHint: INFRA,
    cwd: INFRA,
    windowName: 'a',
    chatMode: true,
  });
  // The reply is a union, and only a reply with `projects` can be applied; the store has to know
  // the project before a draft can name it.
  if ('projects' in reply) store().applyProjects(reply.projects);
  // Empties the list in place, so that `asked()` later shows only what the test's own draft has
  // caused.
  box.calls.length = 0;
};

/**
 * A file as the composer holds it before any upload: it has `file` but no `remotePath`, which
 * makes `sending` check that it can be read.
 */
const file = (id: string, filename: string): ComposerAttachment => ({
  id,
  filename,
  mime: 'text/csv',
  status: 'ready',
  asPathRef: true,
  file: new File([id], filename),
});

/** What the box was asked to change, in order. */
const asked = () =>
  box.calls.flatMap(({ channel, args }) =>
    /^(tmux:new|project:create|git:add|POST .api.upload)/.test(channel) ? [[channel, args[0]]] : [],
  );

test('a new project in a folder, and its chat gets the prompt with everything that belongs to it', async () => {
  const model = { providerID: 'openai', modelID: 'gpt-5.4', variant: 'high' };
  const start = open('new-project', {
    cwd: '/home/dev/new',
    input: ' Total the sums ',
    model,
    plan: true,
    wantWorktree: true,
    attachments: [file('a', 'sums.csv')],
  });
  await start.submit();

  // No repository, no worktree; and the box makes the folder if it has to.
  const project = { nameHint: '/home/dev/new', cwd: '/home/dev/new', windowName: 'default', chatMode: true };
  // Only the first entry is compared, since the upload of the attachment is listed by `asked()`
  // too. A wanted worktree would have shown up here as `git:add-worktree`.
  expect(asked()[0]).toEqual(['tmux:new-session', { ...project, createDir: true }]);
  const [window] = store().projects[0]!.windows;
  expect(store()).toMatchObject({ activeProjectName: 'new', activeDraftId: null, drafts: [] });
  // Waiting prompts are kept by the id of the chat session, not by project or window, so the id
  // has to be taken from the new window first.
  const prompt = store().autoSubmitPrompts[window!.opencodeSessionId!]!;
  expect(prompt).toMatchObject({
    text: 'Total the sums',
    model,
    plan: true,
    attachments: [
      { id: 'a', status: 'ready', asPathRef: true, remotePath: expect.stringMatching(/sums\.csv$/) },
    ],
  });
  // Once uploaded, the attachment is known by its `remotePath`, and the prompt no longer carries
  // the browser's `File`.
  expect(prompt.attachments![0]).not.toHaveProperty('file');
});

test('a folder whose worktrees the box can’t list counts as no repository', async () => {
  await openInfra();
  // This is an answer from the box, unlike `'network'`, which stands for a broken line. The start
  // goes on in the plain folder after the one and must stop after the other.
  box.fail('git:list-worktrees', 'fatal: not a git repository');
  await open({ project: 'infra' }, { cwd: INFRA, wantWorktree: true, input: 'Go' }).submit();
  expect(asked()).toEqual([
    ['tmux:new-window', { sessionName: 'infra', windowName: 'go', cwd: INFRA, chatMode: true }],
  ]);
});

test('a worktree of its own in a project', async () => {
  await openInfra();
  const patch = { cwd: INFRA, wantWorktree: true, input: 'README.md is old' };
  // Git reads a name with a leading dash as an option, so the draft must be turned down before
  // anything is asked of the box.
  const start = open({ project: 'infra' }, { ...patch, worktreeBranch: '--force' });
  await start.submit();
  expect([asked(), start.store.getState().error]).toEqual([[], expect.stringContaining('branch name')]);

  // A line that breaks must not put the agent into the main folder.
  start.update({ worktreeBranch: 'docs' });
  // `asked()` doesn't list `git:list-worktrees`, so the empty list below means that nothing was
  // made, not that nothing was called.
  const mend = box.fail('git:list-worktrees', 'network');
  await start.submit();
  mend();
  expect([asked(), start.store.getState().error]).toEqual([[], expect.stringContaining("didn't answer")]);

  await start.submit();
  const cwd = `${INFRA}-docs`;
  // The window is named after the prompt: "README.md is old" gives `readmemd`, the first word in
  // lower case without its dot.
  const window = { sessionName: 'infra', windowName: 'readmemd', cwd, chatMode: true, worktreePath: cwd };
  expect(asked()).toEqual([
    ['git:add-worktree', { cwd: INFRA, name: 'docs' }],
    ['tmux:new-window', window],
  ]);
  expect(store().activeWindowByProject.infra).toBe(1);
});

test('a draft outlives its project, which ends with its last session', async () => {
  await openInfra();
  const start = open({ project: 'infra' }, { cwd: INFRA, input: 'Start afresh' });
  // Only the box forgets the project. The page still lists it, so the first submit asks for a
  // window in a project that is gone.
  box.state.projects.length = 0;
  // Until the box's list has arrived, nobody knows why it refuses.
  await start.submit();
  expect(start.store.getState().error).toBe('no such project: infra');
  // Now the page knows as well, and the same draft starts a new session in its `cwd` where it
  // would have asked for a window.
  store().applyProjects([]);
  await start.submit();
  // The last call is the one that counts, as the first attempt may stand before it in the list.
  expect(asked().at(-1)).toMatchObject(['tmux:new-session', { cwd: INFRA, chatMode: true }]);
  expect(store()).toMatchObject({ activeProjectName: 'infra', drafts: [] });
  expect(Object.values(store().autoSubmitPrompts)).toMatchObject([{ text: 'Start afresh' }]);
});

test('a scratch project needs no prompt', async () => {
  const start = open('new-project', {});
  // `startScratch` takes the root from `setup.fields.proposedRoot`, so the scan has to be over
  // before it is called.
  await start.setup.scan();
  start.startScratch();
  expect(start.draft!.scratchName).toMatch(/^[a-z]+-[a-z]+-[a-z]+$/);
  start.update({ scratchName: 'My Site' });
  await start.submit();
  const root = '/home/dev/projects';
  // The name becomes a folder name, "My Site" to `my-site`. The first call has made that folder,
  // hence `createDir: false` in the second.
  expect(asked()).toMatchObject([
    ['project:create-scratch', { root, name: 'My Site' }],
    ['tmux:new-session', { cwd: `${root}/my-site`, createDir: false }],
  ]);
  expect(store()).toMatchObject({ activeProjectName: 'my-site', autoSubmitPrompts: {}, drafts: [] });
});

test.each<[string, () => void, string]>([
  ['the box refuses', () => box.fail('tmux:new-session', 'No room left'), 'No room left'],
  ['the line breaks', () => box.fail('tmux:new-session', 'network'), 'Look in the sidebar'],
  ['no name comes back', () => box.answer('tmux:new-session', () => box.core.projects()), "didn't report"],
  ['an upload is refused', () => box.fail('POST /api/upload', 'Too large'), 'Too large'],
  ['an upload breaks off', () => box.fail('POST /api/upload', 'network'), 'Failed to upload sums.csv'],
])('when %s, text and files stay and the screen says so', async (_, arrange, error) => {
  // The cases are functions because the table is built before `beforeEach` has set `box`; they may
  // touch it only from here on.
  arrange();
  const attachments = [file('a', 'sums.csv')];
  const start = open('new-project', { cwd: INFRA, input: 'Total the sums', attachments });
  await start.submit();
  expect(start.store.getState().error).toContain(error);
  // The draft is still the one on the screen, so the error in its own store is enough and no toast
  // is raised.
  expect(store()).toMatchObject({ activeDraftId: start.draft!.id, autoSubmitPrompts: {}, appToasts: [] });
  expect(start.draft).toMatchObject({ input: 'Total the sums', submitting: false });
  // `toBe` asks for the very same `File`: a copy of its fields couldn't be uploaded at the next
  // try.
  expect(start.draft!.attachments[0]!.file).toBe(attachments[0]!.file);
});

test('a file that is taken away while it is on its way holds nothing up', async () => {
  const held = box.hold('POST /api/upload');
  const attachments = [file('a', 'endless.csv'), file('b', 'sums.csv')];
  const start = open('new-project', { cwd: INFRA, input: 'Total the sums', attachments });
  const sending = start.submit();
  await held.arrived();
  // Takes away `endless.csv`, whose upload is still held, and leaves `sums.csv`.
  start.update({ attachments: start.draft!.attachments.slice(1) });
  // Nothing has been released yet, so the second upload must reach the box while the first one
  // still hangs.
  await held.arrived(2);
  held.end();
  await sending;
  const [prompt] = Object.values(store().autoSubmitPrompts);
  expect(prompt!.attachments).toMatchObject([{ filename: 'sums.csv', status: 'ready' }]);
});

test.each([
  ['new-project', 'tmux:new-session'],
  [{ project: 'infra' }, 'tmux:new-window'],
] as const)(
  'when only the answer is lost, the session is found, and none is made twice: %o',
  async (mode, channel) => {
    // Needed for the new project too: the box then has an older session in the same folder, which
    // must not be mistaken for the lost one.
    await openInfra();
    const stop = box.intercept(channel, async (_, answer) => {
      // Stops itself first, so only one answer is lost. A second call would be served as usual and
      // make a second session, which the count below would show.
      stop();
      // Lets the box do its work; the `null` after it stands for the answer that doesn't arrive.
      await answer();
      return null;
    });
    const before = box.state.sessions.size;
    const start = open(mode, { cwd: INFRA, input: 'Total the sums' });
    await start.submit();
    expect(box.state.sessions.size).toBe(before + 1);
    expect(Object.values(store().autoSubmitPrompts)).toMatchObject([{ text: 'Total the sums' }]);
    expect(store().drafts).toEqual([]);
  },
);

test("a session that was made for another prompt isn't taken for the one whose call was lost", async () => {
  await openInfra();
  const begin = (input: string) => open({ project: 'infra' }, { cwd: INFRA, input });
  const lost = begin('Fix the sums');
  // Holds back the replies and not the requests: the box has made the session for "Fix the
  // search", but its draft hasn't heard of it yet.
  const slow = box.hold('tmux:new-window', 'replies');
  const submits = [begin('Fix the search').submit()];
  await slow.arrived();
  // Fails a single call, that of `lost`, for which the box makes nothing. The only new session it
  // could find belongs to the other prompt.
  box.fail('tmux:new-window', 'network', 1);
  submits.push(lost.submit());
  // Gives `lost` time to look for its session while the other's reply is still held, which is when
  // the two could be mixed up.
  await new Promise(resolve => setTimeout(resolve, 200));
  slow.end();
  await Promise.all(submits);
  expect(Object.values(store().autoSubmitPrompts).map(({ text }) => text)).toEqual(['Fix the search']);
  expect(lost.draft?.input).toBe('Fix the sums');

  // Another device has made one, and written to it.
  box.intercept('tmux:new-window', async (_, answer) => {
    await answer();
    // The newest session is the last in the collection, which keeps the order of insertion.
    // Another prompt in it shows that it isn't the untouched one this draft asked for.
    box.agents.ask([...box.state.sessions.values()].at(-1)!, 'Fix the stock');
    return null;
  });
  await lost.submit();
  // The draft keeps its text, since a session that holds somebody else's prompt can't be claimed
  // for it.
  expect(lost.draft?.input).toBe('Fix the sums');
});

test('a prompt that no chat can take stays in the sidebar, and the user hears of it', async () => {
  await openInfra();
  box.answer('tmux:new-window', () => {
    // The window exists but has no chat session, so there is no id under which the prompt could
    // wait.
    const windows = [{ index: 1, name: 'a', active: true, paneCurrentPath: INFRA, opencodeSessionId: null }];
    const projects = [{ tmuxSession: 'infra', defaultCwd: INFRA, windows }];
    return { name: 'infra', sessionId: null, windowIndex: 1, projects } as never;
  });
  const start = open({ project: 'infra' }, { cwd: INFRA, input: 'Precious words' });
  // Not awaited, so that the draft can be dismissed while the call is still on its way.
  const sending = start.submit();
  // Even when it was discarded meanwhile.
  store().dismissDraft(start.draft!.id);
  await sending;
  // The window that was made is shown all the same; the draft comes back to the list without being
  // made active.
  expect(store()).toMatchObject({ activeDraftId: null, activeWindowByProject: { infra: 1 } });
  expect(store().drafts).toMatchObject([{ input: 'Precious words' }]);
  expect(store().appToasts).toMatchObject([{ message: expect.stringContaining("your prompt wasn't sent") }]);
});

test('what is written while the session is made goes into its composer, unsent', async () => {
  const held = box.hold('tmux:new-session');
  const start = open('new-project', { cwd: INFRA, input: 'Fix the login' });
  const sending = start.submit();
  await held.arrived();
  // A second Enter while the first is on its way must do nothing; the single call counted below
  // proves it.
  void start.submit();
  // The session is started from the draft as it was at the first submit. What was sent is then cut
  // from the front: "Fix the login and then" without "Fix the login" leaves "and then".
  start.update({ input: 'Fix the login and then' });
  held.end();
  await sending;
  expect(asked()).toHaveLength(1);
  const sid = store().projects[0]!.windows[0]!.opencodeSessionId!;
  expect(store().autoSubmitPrompts[sid]).toMatchObject({ text: 'Fix the login' });
  // Seeds go by session id like the prompts do, but they only fill the composer.
  expect(store().seedPrompts).toEqual({ [sid]: 'and then' });
});

test('sessions that are ready at once each keep their prompt, and only the awaited one comes into sight', async () => {
  await openInfra();
  const held = box.hold('tmux:new-window');
  // Each submit calls `beginLanding` before its first wait, so the order of this list decides who
  // is awaited: the last one, "Total the sums".
  const sending = ['Fix the login', 'Total the sums'].map(input =>
    open({ project: 'infra' }, { cwd: INFRA, input }).submit(),
  );
  await held.arrived();
  held.end();
  await Promise.all(sending);
  const prompts = Object.values(store().autoSubmitPrompts).map(({ text }) => text);
  // Sorted, because the order in which the two sessions are entered isn't part of the rule.
  expect(prompts.sort()).toEqual(['Fix the login', 'Total the sums']);
  const shown = windowAt(store().projects, activeSession(store())!)!.window;
  // Follows the way from the active window to its session to its prompt, so a prompt given to the
  // wrong session would be noticed as well.
  expect(store().autoSubmitPrompts[shown.opencodeSessionId!]!.text).toBe('Total the sums');
  expect(store().drafts).toEqual([]);
});

test('who has gone elsewhere hears that the session could not be made', async () => {
  await openInfra();
  const held = box.hold('tmux:new-window');
  // Works together with the hold: the call waits first and is refused only when released, which
  // leaves time to go elsewhere.
  box.fail('tmux:new-window', 'No room left');
  const start = open({ project: 'infra' }, { cwd: INFRA, input: 'Fix the login' });
  const sending = start.submit();
  store().setActive({ project: 'infra', window: 0 });
  held.end();
  await sending;
  // The failure must not pull the user back to the draft; a toast tells of it instead.
  expect(store().activeDraftId).toBeNull();
  expect(store().appToasts).toMatchObject([{ message: expect.stringContaining('No room left') }]);
});

test.each<[string, object, string]>([
  ['was lost with a closed window', { file: undefined }, 'Failed to upload sums.csv'],
  [
    'has changed since it was picked',
    {
      file: Object.assign(new File(['a'], 'sums.csv'), {
        // Behaves like a file that changed on disk after it was picked: the object is still there,
        // but reading its bytes is rejected.
        slice: () => ({ arrayBuffer: async () => Promise.reject(new Error('NotReadableError')) }),
      }),
    },
    "sums.csv can't be read: it is a folder, or has changed since you chose it.",
  ],
])('a file that %s leaves no empty session behind', async (_, change, error) => {
  const attachments = [{ ...file('a', 'sums.csv'), ...change }];
  const start = open('new-project', { cwd: INFRA, input: 'Total the sums', attachments });
  await start.submit();
  // Both are found out in `sending` before anything goes to the box, so not even an upload is
  // listed.
  expect([asked(), start.store.getState().error]).toEqual([[], error]);
});

test('spoken words that are on their way go along, and who has gone elsewhere hears when they fail', async () => {
  await openInfra();
  const start = open({ project: 'infra' }, { cwd: INFRA, input: 'Fix' });
  // The executor of a promise runs at once, so after each `speak()` this variable ends the newest
  // promise.
  let end = (_areHere: boolean) => {};
  const speak = () => start.awaitWords(new Promise(resolve => (end = resolve)));
  speak();
  let sending = start.submit();
  store().setActive({ project: 'infra', window: 0 });
  // `hearOut` speaks up only if an error has been set, so it must be there before the words end
  // with `false`.
  start.store.setState({ error: 'No words came back' });
  end(false);
  await sending;
  expect(asked()).toEqual([]);
  expect(store().appToasts).toMatchObject([{ message: expect.stringContaining('No words came back') }]);

  // Works a second time because `awaitWords` clears `spoken` once it has settled. Had the old
  // `false` stayed, it would have failed these words too.
  speak();
  sending = start.submitFanOut(INFRA, [{ path: INFRA, branch: 'main' }]);
  // The words arrive while the fan-out waits. The draft is read again after the wait, so "Fix the
  // login" goes out and not "Fix".
  start.update({ input: 'Fix the login' });
  end(true);
  await sending;
  expect((await box.waitForCall('opencode:prompt')).args[0].text).toBe('Fix the login');
});

/**
 * One entry for each workspace, with the error in place of the phase where there is one; empty
 * before anything was set up.
 */
const phases = (start: DraftStart) =>
  Object.values(start.setup.fields.progress ?? {}).map(({ phase, error }) => error ?? phase);

test('workspaces are made one by one, and a failed one holds the others up for a decision', async () => {
  const start = open('new-project', {});
  const { setup } = start;
  await setup.scan();
  expect(setup.fields.repos.map(({ name }) => name)).toEqual(['infra', 'lumerant', 'marketing']);
  for (const { path } of setup.fields.repos) setup.toggle(path);
  // Counts the calls so that just the second, for `lumerant`, is refused. The retries further down
  // are later calls, so this no longer refuses them.
  let calls = 0;
  box.intercept('tmux:new-session', (_call, answer) => {
    calls += 1;
    return calls === 2
      ? Promise.resolve({ status: 500, headers: {}, body: '{"error":"No room left"}' })
      : answer();
  });
  await setup.setUp();
  // The third workspace is made in spite of the second one's failure; only the leaving of the
  // screen has to wait.
  expect(phases(start)).toEqual(['ready', 'No room left', 'ready']);
  // The first project on the box must not take the screen away that tells of the failure.
  expect(store().activeDraftId).toBe(start.draft!.id);

  expect(store().appToasts).toEqual([]);
  // With the screen left, the next failure has to be told by a toast; until now there was none.
  store().setActiveDraft(null);
  const stop = box.fail('tmux:new-session', 'Still no room');
  await setup.retry(`/home/dev/projects/lumerant`);
  expect(store().appToasts).toMatchObject([{ message: expect.stringContaining('Not every workspace') }]);
  stop();
  // With the last workspace ready the draft is done: it goes, and the first project, `infra`, is
  // shown.
  await setup.retry(`/home/dev/projects/lumerant`);
  expect(store()).toMatchObject({ activeProjectName: 'infra', activeDraftId: null, drafts: [] });
  expect(store().projects).toHaveLength(3);
});

test('a scan that failed is made up for, and one that worked is never lost to a failure', async () => {
  const { setup } = open('new-project', {});
  const stop = box.fail('forge:probe', 'away');
  await setup.scan();
  expect(setup.fields.probe).toBe('failed');
  stop();
  await setup.scan();
  expect(setup.fields).toMatchObject({ probe: 'done', homeDir: '/home/dev' });
  // Fails again after a success: the three repositories from the scan before must still be there.
  box.fail('forge:probe', 'away');
  await setup.scan();
  expect(setup.fields.repos).toHaveLength(3);
});

test('a fan-out opens a window for each worktree, and a refused prompt leaves the draft', async () => {
  const worktrees = ['', '-fix', '-docs'].map(end => ({ path: INFRA + end, branch: 'main' }));
  // The box has to know the folders, as a fan-out uses worktrees that exist and makes none itself.
  for (const { path } of worktrees) box.state.folders.add(path);
  const start = open('new-project', { input: ' Go ' });
  box.fail('opencode:prompt', 'no model');
  await start.submitFanOut(INFRA, worktrees);
  // The windows stay although the prompt was refused, each named after the last part of its path.
  expect(box.state.projects[0]?.windows.map(({ name }) => name)).toEqual([
    'infra',
    'infra-fix',
    'infra-docs',
  ]);
  // Kept with its blanks, just as it was typed. The three windows together raise a single toast.
  expect(start.draft?.input).toBe(' Go ');
  expect(store().appToasts.map(({ message }) => message)).toEqual([expect.stringContaining('no model')]);
});

test('a fan-out finds the sessions that were made though the box’s answers were lost', async () => {
  const worktrees = ['', '-fix', '-docs'].map(end => ({ path: INFRA + end, branch: 'main' }));
  for (const { path } of worktrees) box.state.folders.add(path);
  // Both channels are needed: the first worktree opens the session, and the other two become
  // windows in it.
  for (const channel of ['tmux:new-session', 'tmux:new-window'])
    box.intercept(channel, (_, answer) => answer().then(() => null));
  await open('new-project', { input: 'Go' }).submitFanOut(INFRA, worktrees);
  expect(store()).toMatchObject({ drafts: [], appToasts: [] });
  // One project with three windows: each was found again, and none was made a second time.
  expect(box.state.projects.map(({ windows }) => windows.length)).toEqual([3]);
});

test("a fan-out whose prompt has arrived is done, though the box's answer was lost, and its chat has what was typed since", async () => {
  const start = open('new-project', { input: 'Go' });
  box.intercept('opencode:prompt', (_, answer) => {
    // Types on before the prompt is answered, so the draft no longer equals what was sent.
    start.update({ input: 'Go on' });
    return answer().then(() => null);
  });
  await start.submitFanOut(INFRA, [{ path: INFRA, branch: 'main' }]);
  expect(store()).toMatchObject({ drafts: [], appToasts: [] });
  // "Go on" without the "Go" that was sent leaves "on" for the composer.
  expect(Object.values(store().seedPrompts)).toEqual(['on']);
});

test('a session that begins with the default model follows it, and a choice that the box refuses is told', async () => {
  const defaultModel = { providerID: 'openai', modelID: 'gpt-5.4' };
  // Has no `variant`, which tells it apart from the model chosen for the second draft.
  useStore.setState({ defaultModel });
  box.fail('model-prefs:set', 'disk full');
  await open('new-project', { cwd: INFRA, input: 'Go' }).submit();
  const selection = { ...defaultModel, variant: 'high' };
  await open('new-project', { cwd: INFRA, input: 'Go', model: selection }).submit();
  // The refusal may be told after `submit` has settled, so the toast is waited for.
  await vi.waitFor(() =>
    expect(store().appToasts).toMatchObject([{ message: "Couldn't change the model: disk full" }]),
  );
  const models = Object.values(store().autoSubmitPrompts).map(({ model }) => model);
  expect(models).toEqual([defaultModel, selection]);
  const kept = box.calls.filter(({ channel }) => channel === 'model-prefs:set');
  // Exactly one call for two sessions: the one with the default model saves no choice of its own,
  // and so follows later changes of the default.
  expect(kept).toMatchObject([{ args: [{ selection }] }]);
});

test.each<[string, Partial<SessionDraft>, (start: DraftStart) => Promise<unknown>]>([
  [
    'without a prompt',
    { scratch: true, scratchRoot: '/home/dev', scratchName: 'notes' },
    start => start.submit(),
  ],
  ['of a fan-out', { input: 'Go' }, start => start.submitFanOut(INFRA, [{ path: INFRA, branch: 'main' }])],
])('the chat %s keeps the draft’s model and plan', async (_, patch, submit) => {
  const model = { providerID: 'openai', modelID: 'gpt-5.4', variant: 'high' };
  await submit(open('new-project', { ...patch, model, plan: true }));
  // In neither case does a waiting prompt carry the model and plan to the chat, so both must be
  // saved under the session's id.
  const sessionId = store().projects[0]!.windows[0]!.opencodeSessionId!;
  expect(readPlanSaved(sessionId)).toBe(true);
  expect((await box.waitForCall('model-prefs:set')).args).toEqual([{ sessionId, selection: model }]);
});
