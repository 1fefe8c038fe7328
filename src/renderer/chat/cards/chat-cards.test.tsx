/*
 * Renders the cards above a composer and checks what they read, in what order they stand, what
 * becomes of an answer and where keys lead. `open` builds most of the scenes: it fills the
 * stream's store, puts a fake API beneath it and draws `ChatCards` over a field and a "Send"
 * button. The tests then press keys or change the store, as the box would, and look at the screen,
 * the focus and the `reply` mock. Since the cards follow the store a moment later, changes are
 * mostly awaited with `waitFor` or a `find` query.
 */
import { fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import type { KeyboardEvent } from 'react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { chatParts } from '../../../../test/support/chat-parts.ts';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { InstalledApi } from '../../../shared/api.ts';
import type { PermissionRequest } from '../../../shared/chat.ts';
import { InputFrame } from '../../composer/frame.tsx';
import { dropStrayPresses } from '../../foundation/kit/stray-presses.ts';
import { useStore } from '../../foundation/store/store.ts';
import type { KindName } from '../kind.ts';
import { ChatCards } from './chat-cards.tsx';
import { RetryCard } from './notice-cards.tsx';
import { PermissionCard } from './permission-card.tsx';

afterEach(() => {
  vi.unstubAllGlobals();
  // `true` replaces the whole state instead of merging into it, so keys that a test added go too.
  useStore.setState(useStore.getInitialState(), true);
});

/**
 * The request belongs to session "sub" while the chat is "s", so an expected call with "sub"
 * proves that the answer goes to the session that asked.
 */
const asks = (id: string): PermissionRequest => ({
  id,
  sessionID: 'sub',
  permission: 'bash',
  metadata: { command: `run ${id}` },
});

/**
 * Plays the composer's sending: Enter empties the field. The cards' own Enter listener runs
 * earlier, in the capture phase, and so still sees the text. If it ran after this, a sent message
 * would look like an empty field and move the focus to a card.
 */
function send(event: KeyboardEvent<HTMLTextAreaElement>) {
  if (event.key !== 'Enter') return;
  event.preventDefault();
  event.currentTarget.value = '';
}

/** A chat that waits for the named permissions, with the composer's field below its cards. */
function open(ids: string[], members: InstalledApi = {}, kind: KindName = 'window') {
  const parts = chatParts('s');
  // Set before the first draw, so the requests are numbered in the order of `ids`: of "a" and "b",
  // "a" gets 0 and "b" gets 1, and "b" shows.
  parts.stream.store.setState({ permissions: ids.map(asks) });
  const reply = vi.fn<InstalledApi['opencodePermissionReply'] & {}>(async () => {});
  // `members` comes last, so a test can replace either default.
  installFake({ opencodePermissionReply: reply, delegatePendingApprovals: async () => [], ...members });
  const sender = {
    store: createStore(() => ({ sendBusy: false, healthReset: null, resetting: false, ecoLevel: 0 })),
    resetHealth: async () => {},
  };
  // Draws with the same `parts` each time, so `report` changes only the progress and the numbers
  // given to requests survive.
  const draw = (progress: string | null = null) => (
    <>
      <ChatCards
        parts={parts}
        sender={sender}
        isActive
        kind={kind}
        progress={progress ? { sessionID: 's', state: progress, label: '' } : null}
        pending={null}
      />
      <InputFrame fieldRef={parts.composer.inputRef}>
        <textarea ref={parts.composer.inputRef} onKeyDown={send} />
      </InputFrame>
      <button type="button">Send</button>
    </>
  );
  const { rerender } = render(draw());
  return { ...parts, reply, user: userEvent.setup(), report: (state: string) => rerender(draw(state)) };
}

/**
 * The first match in the document belongs to the topmost request. `getAllByText` throws while
 * there is none, which makes `waitFor` try again.
 */
const command = () => screen.getAllByText(/^run /)[0]?.textContent;

// `textContent` runs title, subject, body and buttons together, so "lsls" is the command in two
// places. An empty or absent `always` gives no "Always allow" button, and for an edit the path
// wins over the command. U+202E turns the direction of the text after it, so "gnp.a" would look
// like "a.png"; the card has to spell it out.
test.each<[Partial<PermissionRequest>, string]>([
  [
    { permission: 'bash', metadata: { command: 'ls' }, always: ['ls *', 'cat *'] },
    'Run a shell command?lslsAllow once⏎Always allow\u00a0ls *, cat *Reject',
  ],
  [
    { permission: 'edit', metadata: { command: 'ls', filepath: '/a' }, always: [] },
    'Edit a file?/a/aAllow once⏎Reject',
  ],
  [
    { permission: 'bash', metadata: { command: 'rm \u202Egnp.a' } },
    'Run a shell command?rm ‹U+202E›gnp.arm ‹U+202E›gnp.aAllow once⏎Reject',
  ],
  [{ permission: 'teleport', metadata: undefined }, 'Allow this action?teleportAllow once⏎Reject'],
])('the permission %j reads "%s"', (more, text) => {
  const { container } = render(<PermissionCard perm={{ ...asks('a'), ...more }} onReply={() => {}} />);
  expect(container.textContent).toBe(text);
});

test('the newest request shows, the others wait behind it, and one that comes back has its old place', async () => {
  const { reply, report, user, stream } = open(['a', 'b']);
  expect(command()).toBe('run b');
  // The blocked card comes third and gets 2, above the 1 of "b" and the 0 of "a". So two requests
  // wait, and unfolded they still begin with "b".
  report('blocked');
  expect(screen.getByText('Blocked — needs a decision')).toBeTruthy();
  await user.click(screen.getByText('2 more requests ›'));
  expect(command()).toBe('run b');

  report('working');
  await user.click(screen.getAllByText('Allow once')[0]!);
  expect(reply).toHaveBeenCalledWith('b', 'once', 'sub');
  await waitFor(() => expect(command()).toBe('run a'));
  // "b" is back with its old 1 and stands above "a" with 0 again.
  stream.store.setState({ permissions: ['b', 'a'].map(asks) });
  await waitFor(() => expect(command()).toBe('run b'));
});

test('a session that is only watched asks nothing, and tells its errors', () => {
  // The permission is in the store all the same; a "job" chat just draws no card for it. Errors
  // are told in any kind of chat.
  const { stream } = open(['a'], {}, 'job');
  expect(screen.queryByText('Allow once')).toBeNull();
  stream.setSendError('No room left');
  return screen.findByText('⚠ No room left');
});

test('of an endless error of a provider, which would freeze the window, only a part is drawn', () => {
  const info = { attempt: 1, next: 0, message: 'A'.repeat(300_000) };
  expect(render(<RetryCard info={info} />).container.textContent!.length).toBeLessThan(1000);
});

test('a double click answers once, wherever its second press lands', async () => {
  const { reply, user } = open(['a', 'b']);
  await user.dblClick(screen.getByText('Allow once'));
  await waitFor(() => expect(command()).toBe('run a'));
  // `detail: 2` marks the second press of a double click. By now "a" stands where "b" was, and
  // that press must not answer it.
  fireEvent.click(screen.getByText('Allow once'), { detail: 2 });
  expect(reply).toHaveBeenCalledOnce();
});

test('a card that an older frame shows again is not answered twice', async () => {
  const { reply, user, stream } = open(['slow']);
  // This promise never settles, so the first answer is still under way when the store shows the
  // request again.
  reply.mockReturnValue(new Promise(() => {}));
  await user.click(screen.getByText('Allow once'));
  await waitFor(() => expect(screen.queryByText('Allow once')).toBeNull());
  stream.store.setState({ permissions: [asks('slow')] });
  await user.click(await screen.findByText('Reject'));
  expect(reply).toHaveBeenCalledOnce();
});

// The last column is what the box says when it is asked for its open requests after the failure:
// nothing at all, that "a" is still open, or another error. In all three the card must come back.
test.each<[string, string, InstalledApi['opencodePermissions']]>([
  ['Failed to fetch', 'No connection to your box', () => Promise.reject(new TypeError('Failed to fetch'))],
  ['The engine restarts', 'The engine restarts', async () => [asks('a')]],
  ['The engine is away', 'The engine is away', () => Promise.reject(new Error('The engine is away'))],
])('an answer that fails (%s) says so until the card is answered again', async (error, told, read) => {
  const { reply, user, stream } = open(['a'], { opencodePermissions: read });
  // Only the first answer fails. The second goes to the mock's default, succeeds, and has to clear
  // the error.
  reply.mockRejectedValueOnce(new TypeError(error));
  await user.click(screen.getByText('Allow once'));
  await screen.findByText(`⚠ ${told}`);
  await user.click(await screen.findByText('Allow once'));
  await waitFor(() => expect(stream.fields).toMatchObject({ permissions: [], sendError: null }));
  expect(reply).toHaveBeenCalledTimes(2);
});

test('an answer takes away no error but that of another answer', async () => {
  const { user, stream } = open(['a']);
  stream.setSendError('The sign-in has expired');
  await user.click(screen.getByText('Allow once'));
  await waitFor(() => expect(stream.fields.permissions).toEqual([]));
  expect(stream.fields.sendError).toBe('The sign-in has expired');
});

// Here the box no longer lists the request in either row. After a lost connection that means the
// answer may well have arrived, so there is nothing to tell; a refusal in the box's own words is
// still shown.
test.each([
  ['whose reply was lost shows no error once the box asks no more', 'Failed to fetch', null],
  ['that the box refuses stays an error', 'This request is closed', 'This request is closed'],
])('an answer %s', async (_, message, shown) => {
  const { reply, user, stream } = open(['a'], { opencodePermissions: async () => [] });
  reply.mockRejectedValueOnce(new Error(message));
  await user.click(screen.getByText('Allow once'));
  await waitFor(() => expect(stream.fields).toMatchObject({ permissions: [], sendError: shown }));
});

test('keys lead from the field into the card and back, and letters always reach the field', async () => {
  const { reply, user, composer } = open(['a']);
  const field = composer.inputRef.current!;
  field.focus();
  // The field is empty, so Enter moves the focus to the card itself and presses none of its
  // buttons.
  await user.keyboard('{Enter}');
  expect(reply).not.toHaveBeenCalled();
  await user.keyboard('ok');
  expect(field.value).toBe('ok');
  await user.keyboard('{Enter}');
  expect(document.activeElement).toBe(field);

  // From the empty field the first Tab reaches "Allow once" and the second "Reject". The third
  // leaves the last card: the card area focuses the field, and the key's own effect then goes on
  // to "Send".
  await user.tab();
  await user.tab();
  expect(document.activeElement?.textContent).toBe('Reject');
  await user.tab();
  expect(document.activeElement?.textContent).toBe('Send');

  field.focus();
  await user.keyboard('{Tab}{Enter}');
  expect(reply).toHaveBeenCalledWith('a', 'once', 'sub');
  // The answered card held the focus, so its leaving gives the focus back to the field.
  await waitFor(() => expect(document.activeElement).toBe(field));
});

test('no Enter or space of somebody who sends a message allows anything', async () => {
  const { reply, user, composer } = open(['a']);
  const field = composer.inputRef.current!;
  // Enter is held for three keydowns. The first sends and empties the field; the others meet an
  // empty field and are kept from the card only because they are repeats.
  await user.type(field, "no, don't run that{Enter>3/}");
  expect(document.activeElement).toBe(field);
  await user.keyboard('{Enter}');
  expect(document.activeElement).toBe(screen.getByRole('article'));
  // On the card itself neither key does anything, since no button has the focus.
  await user.keyboard('{Enter} ');
  await user.tab();
  expect(document.activeElement?.textContent).toMatch(/^Allow once/);
  onTestFinished(dropStrayPresses());
  // `fireEvent` returns false when the event was cancelled, so a held Enter doesn't press the
  // button.
  expect(fireEvent.keyDown(document.activeElement!, { key: 'Enter', repeat: true })).toBe(false);
  expect(reply).not.toHaveBeenCalled();
});

test('a request can be answered at once when one that waited unseen behind it has gone', async () => {
  onTestFinished(dropStrayPresses());
  const clock = vi.spyOn(performance, 'now').mockReturnValue(1000);
  onTestFinished(() => clock.mockRestore());
  // "c" shows and "a" and "b" wait folded. When "a" goes at 2000, the visible request is the same,
  // so the pause that guards against stray presses must not begin anew: the Enter at that same
  // moment has to count.
  const { stream } = open(['a', 'b', 'c']);
  clock.mockReturnValue(2000);
  stream.store.setState({ permissions: ['b', 'c'].map(asks) });
  await screen.findByText(/^1 more request/);
  expect(fireEvent.keyDown(screen.getByText('Allow once'), { key: 'Enter' })).toBe(true);
});

// Without a command or path in `metadata` the patterns are the subject, one to a line.
test.each([
  ['webfetch', ['https://a.dev/x'], 'Fetch a web resource?', 'https://a.dev/x'],
  ['read', ['.env', '.env.local'], 'Allow this action?', '.env\n.env.local'],
])('leave for %s names what it is for', (permission, patterns, title, subject) => {
  const perm = { id: 'p', sessionID: 's', permission, patterns, metadata: {} };
  const { container } = render(<PermissionCard perm={perm} onReply={() => {}} />);
  expect(container.textContent).toContain(title + subject + subject);
});
