/*
 * Drives the whole composer through its text field and buttons, as a user would, against a fake
 * box. A small host component joins the real controller to the real view and leaves the controller
 * in a shared variable, so that tests can compare what is shown with what is held. Several tests
 * keep a box's answer back and give it late, since much of what is checked is the order in which
 * typing, answers and moves may happen. Storage, mocks and writing are reset before each test.
 */
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { installFake } from '../../../test/support/fake-api.ts';
import type { InstalledApi } from '../../shared/api.ts';
import type { Message } from '../../shared/transcript.ts';
import { tellBoxLeft } from '../foundation/box-left.ts';
import { memoryStorage, replacePageStorage } from '../foundation/page-storage.ts';
import { appendPromptHistory } from '../foundation/preferences.ts';
import { useStore } from '../foundation/store/store.ts';
import { useTranscriptState } from '../stream/transcript.ts';
import { Composer } from './composer.tsx';
import { type ComposerController, useComposerController } from './controller.ts';
import { moveWriting, NO_WRITING, writingAt } from './writing.ts';

const PLACE = { project: 'shop', window: 2 };
const submit = vi.fn();
const abort = vi.fn();
/**
 * Set anew at each drawing of the host, so tests see the controller of the latest one.
 */
let composer: ComposerController;
/**
 * Never reset, so a test has to compare it with an earlier reading.
 */
let hostDrawings = 0;

interface HostProps {
  sessionId?: string;
  running?: boolean;
  onQueuePop?: () => boolean;
  sendHeld?: boolean;
  onCancelHeldSend?: () => void;
}

function Host({ sessionId = 's', running = false, onQueuePop, ...more }: HostProps) {
  hostDrawings += 1;
  const transcript = useTranscriptState({ sessionId, isActive: true });
  composer = useComposerController({
    transcript,
    place: PLACE,
    cwd: '/home/dev/shop',
    configDefaultModel: null,
    onQueuePop,
  });
  return <Composer composer={composer} isActive takesCommands {...{ running, submit, abort, ...more }} />;
}

const field = () => screen.getByRole<HTMLTextAreaElement>('textbox');

/**
 * Gives the box an answer to each question that the composer may ask. The members passed in come
 * last and replace these, so a test names only the answers that it is about.
 */
function begin(members: InstalledApi = {}, props: HostProps = {}) {
  const fake = installFake({
    opencodeAgents: async () => [
      { name: 'plan', mode: 'primary' },
      { name: 'explore', mode: 'subagent' },
    ],
    opencodeCommands: async () => [{ name: 'audit', background: true }],
    opencodeModels: async () => [],
    opencodeDefaultModel: async () => null,
    opencodeFindFiles: async () => [],
    opencodeReferences: async () => [],
    ...members,
  });
  const view = render(<Host {...props} />);
  return { ...fake, view, user: userEvent.setup() };
}

// The writing is kept outside the component and all tests use the same session by default. Without
// this, text, history and counted calls of one test would show up in the next.
beforeEach(() => {
  replacePageStorage(memoryStorage());
  vi.clearAllMocks();
  // Forgets what was written.
  tellBoxLeft();
});

test('a letter draws nothing above the composer', async () => {
  const { user } = begin();
  await user.type(field(), 'a');
  // The count is taken after the first letter, because going from a blank text to a written one
  // may draw the host. The letters after it may not.
  const before = hostDrawings;
  await user.type(field(), 'nd ten more');
  expect(field().value).toBe('and ten more');
  expect(composer.fields.input).toBe('and ten more');
  expect(hostDrawings).toBe(before);
});

test('completes commands and agents by keyboard', async () => {
  const { user } = begin();
  await user.type(field(), '/');
  await screen.findByRole('option', { name: /\/audit/ });
  // The fake box knows no `compact`, so the list also holds commands of the composer's own. Tab
  // takes the highlighted row and leaves a space after it.
  await user.type(field(), 'c{ArrowDown}{Tab}');
  expect(field().value).toBe('/compact ');
  expect(screen.queryByRole('listbox')).toBeNull();

  // Of the two presses of Enter the first takes the agent and the second sends, which is why
  // `submit` is called once. The doubled sign is replaced along with the letters.
  await user.type(field(), 'with @@exp{Enter}{Enter}');
  expect(field().value).toBe('/compact with @explore ');
  expect(composer.fields.agentMentions).toMatchObject([{ name: 'explore' }]);
  expect(submit).toHaveBeenCalledOnce();
});

test('a whole command is sent, and what always runs in the background says so', async () => {
  const { user } = begin();
  await user.type(field(), '/audit');
  const box = await screen.findByRole<HTMLInputElement>('checkbox', { name: 'Run in background' });
  // The box has marked this command as one for the background, so the tick is set and can't be
  // taken away.
  expect([box.checked, box.disabled]).toEqual([true, true]);
  await screen.findByRole('button', { name: 'Run in background' });
  // Nothing is left to complete in a fully written command, so Enter sends it though the list is
  // there. The text stays because `submit` is a mock that clears nothing.
  await user.keyboard('{Enter}');
  expect(submit).toHaveBeenCalledOnce();
  expect(field().value).toBe('/audit');
});

test('the wish for the background goes with the command', async () => {
  const { user } = begin({ opencodeCommands: async () => [{ name: 'review' }] });
  await user.type(field(), '/review');
  await user.click(await screen.findByRole('checkbox', { name: 'Run in background' }));
  expect(composer.fields.background).toBe(true);
  // The letters turn `/review` into `/reviewed`, another command, and the wish must not pass over
  // to it.
  await user.type(field(), 'ed it{Backspace}');
  expect(composer.fields.background).toBe(false);
});

test('quick letters cause one file search, and a late answer to an older one is dropped', async () => {
  // Holds the way to answer each search by its query, so that the answers can be given in the
  // wrong order.
  const answers: Record<string, (paths: string[]) => void> = {};
  const opencodeFindFiles = vi.fn(
    ({ query }: { query: string }) => new Promise<string[]>(resolve => (answers[query] = resolve)),
  );
  begin({ opencodeFindFiles, opencodeReferences: async () => [] });
  // No letter waits for a busy machine.
  const user = userEvent.setup({ delay: null });
  await user.type(field(), 'see @ro');
  await waitFor(() => expect(opencodeFindFiles).toHaveBeenCalledOnce());
  await user.type(field(), 'u');
  // The letters `r` and `o` caused a single search together, and the later `u` causes the second.
  // Then `rou` is answered before `ro`, and the rows of the older one must not replace those of
  // the newer.
  await waitFor(() => expect(opencodeFindFiles).toHaveBeenCalledTimes(2));
  await act(async () => answers.rou!(['routes.ts']));
  await act(async () => answers.ro!(['robots.txt']));
  expect(screen.getAllByRole('option').map(row => row.textContent)).toEqual(['@routes.ts']);
});

describe.each(['{Enter}', '{Tab}'])('%s', key => {
  test.each([
    // The highlighted file is taken at once, whatever is still being looked for.
    [['src/api.ts', 'src/apis.ts'], '', null, 'see @src/api.ts ', 0],
    [['errors.svg', 'src/api.ts'], '{ArrowDown}', null, 'see @src/api.ts ', 0],
    // Earlier letters have found the first one, or there is none.
    [['errors.svg', 'src/api.ts'], '', ['src/apis.ts'], 'see @src/apis.ts ', 0],
    [[], '', ['src/api.ts'], 'see @src/api.ts ', 0],
    [['errors.svg'], '', [], 'see @src/api', 1],
    // The box doesn't answer.
    [['errors.svg', 'src/api.ts'], '', 2500, 'see @src/api.ts ', 0],
    [['errors.svg'], '', 2500, 'see @src/api', 1],
    [[], '', 2500, 'see @src/api', 1],
    // The user writes on.
    [['errors.svg', 'src/api.ts'], '', 's', 'see @src/apis', 0],
  ])('takes the file that is meant: %j, %s, %j', async (shown, arrow, next, text, sentByEnter) => {
    // Only the timeouts are faked, and they move along with real time, so that `waitFor` still
    // works. The rows without an answer then jump ahead by 2500 milliseconds instead of waiting.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
    let answer = (_: string[]) => {};
    const opencodeFindFiles = vi.fn(async () => shown);
    begin({ opencodeFindFiles });
    const user = userEvent.setup({ delay: null });
    await user.type(field(), 'see @s');
    await waitFor(() => expect(composer.fields).toMatchObject({ files: shown, searching: false }));
    opencodeFindFiles.mockReturnValue(new Promise(resolve => (answer = resolve)));
    await user.keyboard(`rc/api${arrow}${key}`);
    if (next) {
      await waitFor(() => expect(opencodeFindFiles).toHaveBeenCalledTimes(2));
      // Until the search is settled the press must do nothing: a file taken now might be the wrong
      // one, and a message sent now would lack it.
      expect([field().value, submit.mock.calls.length]).toEqual(['see @src/api', 0]);
      if (typeof next === 'string') await user.keyboard(next);
      else await act(async () => (typeof next === 'number' ? vi.advanceTimersByTime(next) : answer(next)));
    }
    const sent = key === '{Enter}' ? sentByEnter : 0;
    expect([field().value, submit.mock.calls.length]).toEqual([text, sent]);
    vi.useRealTimers();
  });
});

test('history gives the half-written text back, whatever arrives meanwhile', async () => {
  const written: Message = {
    info: { id: 'm1', sessionID: 's', role: 'user' },
    parts: [{ id: 'p1', messageID: 'm1', type: 'text', text: ' from my phone ' }],
  };
  appendPromptHistory(PLACE, '/audit the parser');
  let tellCommands = (_: { name: string }[]) => {};
  const { user } = begin({
    opencodeCommands: () => new Promise(resolve => (tellCommands = resolve)),
  });
  act(() => composer.transcript.setMessages([written]));
  await user.type(field(), 'half a thou');
  await user.keyboard('{ArrowUp}');
  expect(field().value).toBe('from my phone');
  // There are only two entries, the message and the stored prompt, so the second of these presses
  // stays on the oldest. That is why two presses of Down lead back to the half-written text.
  await user.keyboard('{ArrowUp}{ArrowUp}');
  expect(field().value).toBe('/audit the parser');
  // The commands arrive while an entry that begins with a slash is shown. A list that opened now
  // would take the arrow keys away from the history.
  await act(async () => tellCommands([{ name: 'audit' }]));
  await user.keyboard('{ArrowDown}{ArrowDown}');
  expect(field().value).toBe('half a thou');

  // Typing into an entry makes it the current text. Up then leaves it and Down brings it back with
  // its exclamation mark.
  await user.keyboard('{ArrowUp}!{ArrowUp}{ArrowDown}');
  expect(field().value).toBe('from my phone!');
  // The letter has taken the half-written text's place. It is the newest of the earlier ones.
  await user.keyboard('{ArrowUp}');
  expect(field().value).toBe('half a thou');
});

test('on a blank text, Up takes a pending message back before it goes into history', async () => {
  appendPromptHistory(PLACE, 'earlier');
  // True means that a pending message was taken back, and then the history stays untouched. Only
  // the refusal lets the same key reach the earlier prompt.
  const onQueuePop = vi.fn(() => true);
  const { user } = begin({}, { running: true, onQueuePop });
  await user.type(field(), '{ArrowUp}');
  expect(field().value).toBe('');
  onQueuePop.mockReturnValue(false);
  await user.type(field(), '{ArrowUp}');
  expect(field().value).toBe('earlier');
});

test('each file has a chip that tells how its upload went; a removed one never comes back', async () => {
  const uploads = new Map<string, { done: (path: string) => void; fail: (error: Error) => void }>();
  const uploadBuffer = vi.fn(
    ({ filename }: { filename: string; signal?: { readonly aborted: boolean } | undefined }) =>
      new Promise<string>((done, fail) => uploads.set(filename, { done, fail })),
  );
  const { user } = begin({ uploadBuffer });
  const files = ['a.csv', 'b.png', 'c.md'].map(name => new File(['x'], name));
  await user.upload(document.querySelector<HTMLInputElement>('input[type="file"]')!, files);
  expect(uploadBuffer.mock.calls[0]).toMatchObject([
    { projectName: 'shop', filename: 'a.csv', buffer: files[0] },
  ]);

  await user.click(screen.getAllByRole('button', { name: 'Remove attachment' })[2]!);
  // Removing the third chip aborts its upload and no other. Three files are fewer than may be sent
  // at once, so all of them were under way.
  expect(uploadBuffer.mock.calls.map(([{ signal }]) => signal?.aborted)).toEqual([false, false, true]);
  await act(async () => {
    // The mock pays no heed to the abort and still delivers a path for the removed file. That late
    // success must not bring its chip back.
    uploads.get('c.md')!.done('/up/c.md');
    uploads.get('b.png')!.fail(new Error('disk full'));
    uploads.get('a.csv')!.done('/up/a.csv');
  });
  expect(screen.getAllByRole('listitem').map(chip => [chip.textContent, chip.title])).toEqual([
    ['a.csv', '/up/a.csv'],
    ['b.pngdisk full', 'disk full'],
  ]);
  // The fake leaves `a.csv` without a type of its own, so it goes along as a path, while the
  // picture does not.
  expect(composer.fields.attachments).toMatchObject([
    { status: 'ready', asPathRef: true },
    { status: 'error', asPathRef: false },
  ]);
});

test('of a clipboard with a picture and text, the picture is attached', async () => {
  begin({ uploadBuffer: async () => '/up/picture' });
  // The pasted picture has no name, so the composer has to make one up, which the last line
  // checks.
  const picture = { type: 'image/png', getAsFile: () => new File(['x'], '', { type: 'image/png' }) };
  const text = { type: 'text/plain', getAsFile: () => null };
  // `fireEvent` returns false when the default action was prevented. Text alone is left to the
  // browser, whereas a picture keeps the text beside it from being pasted.
  expect(fireEvent.paste(field(), { clipboardData: { items: [text] } })).toBe(true);
  expect(fireEvent.paste(field(), { clipboardData: { items: [text, picture] } })).toBe(false);
  expect((await screen.findByTitle('/up/picture')).textContent).toMatch(/^screenshot-\d+\.png$/);
});

test.each([
  ['where nothing is written', 'fresh', '', 'keep me'],
  ['below what is written there', 'begun', 'mine', 'mine\n\nkeep me'],
])(
  'the writing outlives its composer and moves %s, with an upload under way',
  async (_, key, there, shown) => {
    let uploaded = (_: string) => {};
    const { user, view } = begin({ uploadBuffer: () => new Promise(resolve => (uploaded = resolve)) });
    await user.type(field(), 'keep me');
    await user.upload(
      document.querySelector<HTMLInputElement>('input[type="file"]')!,
      new File(['x'], 'a.txt'),
    );
    view.unmount();
    if (there) writingAt(key).setState({ input: there });
    // The move comes while no composer is mounted and the upload is still open. Its result has to
    // find the chip at the new key, and the old key must end up blank.
    moveWriting('s', key);
    render(<Host sessionId={key} />);
    expect(field().value).toBe(shown);
    await act(async () => uploaded('/up/a'));
    expect(screen.getByTitle('/up/a').textContent).toBe('a.txt');
    expect(writingAt('s').getState()).toEqual(NO_WRITING);
  },
);

test('words that come back above the text leave the caret where the user types', async () => {
  const { user } = begin();
  await user.type(field(), 'the tsts{ArrowLeft}{ArrowLeft}{ArrowLeft}');
  // The caret stands after `the t`, at 5. The words put above the text add five characters, so it
  // must move to 10. If it stayed at 5 or jumped to the end, the letter would land in the wrong
  // place.
  act(() => writingAt('s').setState({ input: 'One\n\nthe tsts' }));
  await user.keyboard('e');
  expect(field().value).toBe('One\n\nthe tests');
});

test('a search for files that has ended says so', async () => {
  const { user } = begin();
  // The text is set in one event and checked right after it, before the box can have answered.
  // Typing letter by letter could miss the moment of searching.
  fireEvent.input(field(), { target: { value: '@zz' } });
  expect(screen.getByText('Searching…')).toBeTruthy();
  await screen.findByText('No matching files');
  await user.click(screen.getByRole('button', { name: 'Attach files' }));
  expect(document.activeElement).toBe(field());
});

test('the second press of a double click on Send does not stop the turn', async () => {
  const { user } = begin({}, { running: true });
  const stop = screen.getByRole('button', { name: 'Stop the running turn' });
  // A `detail` of 2 marks the second click of a double click. The first one pressed Send, and the
  // same button has become Stop in between. A single click does stop the turn.
  fireEvent.click(stop, { detail: 2 });
  expect(abort).not.toHaveBeenCalled();
  await user.click(stop);
  expect(abort).toHaveBeenCalledOnce();
});

test("what the user has settled about plan mode stands against the box's late answer", async () => {
  let tellAgent = (_: string) => {};
  const { user } = begin({ opencodeSessionAgent: () => new Promise(resolve => (tellAgent = resolve)) });
  // Shift and Tab switch plan mode on while the question for the session's agent is still open.
  // The answer `build` comes later and would switch it off if it were taken.
  await user.type(field(), '{Shift>}{Tab}{/Shift}');
  expect(screen.getByText('Plan mode — edits blocked')).toBeTruthy();
  await act(async () => tellAgent('build'));
  expect(composer.plan).toMatchObject({ on: true, agent: 'plan' });
});

test('the permission line keeps to what the box does when a change fails', async () => {
  // The first change succeeds and each later one fails. The second press asks for permissions
  // again, so the button has to go on saying that they are bypassed, and a toast gives the reason.
  const configUpdate = vi.fn().mockResolvedValueOnce({ chatAutoAllow: true }).mockRejectedValue('offline');
  const { user } = begin({ configUpdate });
  await user.click(screen.getByRole('button', { name: 'Permissions on — click to bypass' }));
  await user.click(screen.getByRole('button', { name: 'Bypassing permissions' }));
  expect(configUpdate).toHaveBeenLastCalledWith({ chatAutoAllow: false });
  expect(await screen.findByRole('button', { name: 'Bypassing permissions' })).toBeTruthy();
  expect(useStore.getState().appToasts.at(-1)?.message).toMatch(/offline/);
});

test('a press on the button of a held send cancels it', async () => {
  const onCancelHeldSend = vi.fn();
  // While a send is held, the button cancels it. Sending again from the same press would undo what
  // the user asked for.
  const { user } = begin({}, { sendHeld: true, onCancelHeldSend });
  await user.click(screen.getByRole('button', { name: 'Waiting to send — click to cancel' }));
  expect(onCancelHeldSend).toHaveBeenCalledOnce();
  expect(submit).not.toHaveBeenCalled();
});
