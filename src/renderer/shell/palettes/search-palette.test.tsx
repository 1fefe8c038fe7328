/*
 * Drives the search palette through its field and keys, with a fake box whose answers each test
 * releases by hand. That makes the order of typing, answers and Enter exact, so late answers and
 * early key presses can be told apart. Jumps are seen in three places: the page events, the
 * onJumpToWindow mock and the pending scroll on the window object. Fake timers carry each typed
 * text past the debounce.
 */
import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { SearchReply } from '../../../shared/chat.ts';
import type { Project } from '../../../shared/workspace.ts';
import { onPageEvent } from '../../foundation/page-events.ts';
import { useStore } from '../../foundation/store/store.ts';
import { classifySearchReply, SearchPalette } from './search-palette.tsx';

/**
 * One group with a single hit, whose message id is the session id and a 1: "b" gives "b1".
 */
const group = (sessionId: string, match: string, isCurrent = false) => ({
  sessionId,
  label: `About ${sessionId}`,
  isCurrent,
  hits: [{ messageId: `${sessionId}1`, role: 'user', pre: 'the ', match, post: '' }],
});

// The order of the checks shows here: unsupported wins although groups came along, and a degraded
// reply counts as a box too old only if it has no groups at all.
test.each([
  ['failed', null],
  ['unsupported', { groups: [group('a', 'x')] }],
  ['boxTooOld', { supported: true, degraded: true }],
  ['failed', { supported: true, degraded: true, groups: [] }],
  ['empty', { supported: true, groups: [] }],
  ['results', { supported: true, groups: [group('a', 'x')] }],
])('%s: %j', (kind, reply) => expect(classifySearchReply(reply).kind).toBe(kind));

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  // This lives on the window object and would outlast the test; a later one expects no pending
  // scroll.
  window.__breloPendingMessageScroll = null;
});

/**
 * Its only window holds session b, at index 2. Sessions such as "gone" have no owner here.
 */
const project: Project = {
  tmuxSession: 'infra',
  defaultCwd: '/infra',
  attached: true,
  windows: [{ index: 2, name: 'Other', active: true, paneCurrentPath: '/infra', opencodeSessionId: 'b' }],
};

/** The conversation "a", with a box that answers each search when the test says so. */
function open({ sessionId = 'a', isCovered = false } = {}) {
  // Holds the resolver of each search under its query, so the keys also tell which searches were
  // really sent.
  const asked = new Map<string, (reply: SearchReply) => void>();
  installFake({
    opencodeSearchMessages: ({ query }) => new Promise(answer => void asked.set(query, answer)),
  });
  const onJumpToWindow = vi.fn();
  const onClose = vi.fn();
  render(
    <SearchPalette
      sessionId={sessionId}
      isCovered={isCovered}
      projects={[project]}
      onJumpToWindow={onJumpToWindow}
      onClose={onClose}
    />,
  );
  const field = screen.getByPlaceholderText('Search in conversations…');
  return {
    asked,
    onJumpToWindow,
    onClose,
    key: (key: string) => fireEvent.keyDown(field, { key }),
    async type(value: string) {
      fireEvent.change(field, { target: { value } });
      // Exactly the debounce, so a query of two or more characters has been sent when this
      // returns.
      await act(() => vi.advanceTimersByTimeAsync(120));
    },
    // Fails if that query was never sent, as there is then no resolver to call.
    answer: (query: string, ...groups: SearchReply['groups'] & {}) =>
      act(async () => asked.get(query)!({ supported: true, groups })),
  };
}

test('only the newest question’s answer counts, and this conversation comes first', async () => {
  const { asked, type, answer } = open();
  // Trimmed to one character, which is too short to be sent; "le " goes out as "le".
  await type(' l ');
  await type('le ');
  await type('led');
  expect([...asked.keys()]).toEqual(['le', 'led']);
  // The newer query is answered first, and its current group comes second. The late answer to "le"
  // must change nothing, and the current group must still be drawn on top.
  await answer('led', group('b', 'led'), group('a', 'led', true));
  await answer('le', group('b', 'le'));
  // Title and count run together in the text: "About b" and its 1 make "About b1".
  expect(screen.getAllByRole('heading').map(heading => heading.textContent)).toEqual([
    'This conversation1 match',
    'About b1',
  ]);
  expect(screen.getByText('2 results · 2 conversations')).toBeTruthy();
});

test('a match leads to its message, here or in its own window, unless that was closed', async () => {
  const { type, answer, key, onJumpToWindow, onClose } = open();
  const jumped = vi.fn();
  const stop = onPageEvent('brelo-scroll-to-message', jumped);
  await type('led');
  await answer('led', group('a', 'led', true), group('gone', 'led'), group('b', 'led'));

  // The choice starts at 0, the hit in a. One step down is "gone", which only brings the notice;
  // the next is b, which has a window.
  key('ArrowDown');
  key('Enter');
  expect(screen.getByRole('status').textContent).toBe('That conversation is no longer open.');
  expect(onClose).not.toHaveBeenCalled();
  key('ArrowDown');
  key('Enter');
  expect(onJumpToWindow).toHaveBeenCalledWith(expect.objectContaining({ project: 'infra', window: 2 }));
  expect(window.__breloPendingMessageScroll).toEqual({ sessionId: 'b', messageId: 'b1', query: 'led' });
  // The event serves the conversation in front; b gets its target through the pending scroll
  // instead.
  expect(jumped).not.toHaveBeenCalled();
  stop();
});

test("a match in the CTO's conversation, which has no window, leads there", async () => {
  // No window owns this session, so its id in the store is all that keeps the jump from ending in
  // the notice.
  useStore.setState({ ctoSessionId: 'cto' });
  const { type, answer, key } = open();
  const opened = vi.fn();
  const stop = onPageEvent('brelo-open-cto', opened);
  await type('led');
  await answer('led', group('cto', 'led'));
  key('Enter');
  expect(opened).toHaveBeenCalledOnce();
  expect(window.__breloPendingMessageScroll?.messageId).toBe('cto1');
  stop();
});

test('an Enter waits for the matches of the words in the field, unless they change', async () => {
  const { type, answer, key, onJumpToWindow } = open();
  await type('le');
  await answer('le', group('old', 'le'), group('b', 'le'));
  await type('led');
  // Pressed while the matches of "le" still show. The words then change to "leds", which must drop
  // this Enter, even though the new first match has a window.
  key('Enter');
  await type('leds');
  await answer('leds', group('b', 'leds'));
  expect(onJumpToWindow).not.toHaveBeenCalled();
  await type('led lamp');
  // The old match of "leds" could be jumped to at once, so no call yet proves that Enter waits.
  // The answer to "led lamp" then sets it off once, with the new query.
  key('Enter');
  expect(onJumpToWindow).not.toHaveBeenCalled();
  await answer('led lamp', group('b', 'led lamp'));
  expect(onJumpToWindow).toHaveBeenCalledOnce();
  expect(window.__breloPendingMessageScroll?.query).toBe('led lamp');
});

test.each([false, true])(
  'a match in this conversation shows, though a draft covers it: %s',
  async isCovered => {
    // Session b is both the current conversation and the one with a window, so the covered case
    // has somewhere to jump.
    const { type, answer, key, onJumpToWindow } = open({ sessionId: 'b', isCovered });
    const jumped = vi.fn();
    const stop = onPageEvent('brelo-scroll-to-message', jumped);
    await type('led');
    await answer('led', group('b', 'led', true));
    key('Enter');
    expect(jumped).toHaveBeenCalledTimes(isCovered ? 0 : 1);
    expect(onJumpToWindow).toHaveBeenCalledTimes(isCovered ? 1 : 0);
    // Uncovered, the event does the work and nothing is left pending.
    expect(window.__breloPendingMessageScroll?.messageId).toBe(isCovered ? 'b1' : undefined);
    stop();
  },
);
