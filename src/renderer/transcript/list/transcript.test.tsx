/*
 * Draws the whole transcript against a real message state, stream and scroll, and checks which
 * rows stand in the document. Messages are written in a short notation and put into the state, and
 * what is drawn is read back through the ids on the rows. Changes that arrive through a store are
 * mostly polled for, while those made by a rerender can be checked at once. The stream's running
 * flag has to be set before messages are built, because building them reads it.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { VirtuosoMockContext } from 'react-virtuoso';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import { transcript as parse } from '../../../../test/support/transcript-notation.ts';
import { annotateView } from '../../demo/view/annotate.ts';
import { SessionStream } from '../../stream/session-stream.ts';
import { TranscriptState } from '../../stream/transcript.ts';
import { TranscriptScroll } from './scroll.ts';
import { Transcript, type TranscriptProps } from './transcript.tsx';

let transcript: TranscriptState;
let stream: SessionStream;
let scroll: TranscriptScroll;

beforeEach(() => {
  transcript = new TranscriptState('s');
  transcript.setActive(true);
  stream = new SessionStream(transcript);
  scroll = new TranscriptScroll();
  // Vitest runs the returned function after each test, so no state stays open into the next one.
  return () => transcript.close();
});
afterEach(() => {
  // The awaited jump lives on `window` and would otherwise outlast a test that failed before it
  // was used up.
  window.__breloPendingMessageScroll = null;
  vi.unstubAllGlobals();
});

/**
 * The mock context gives the list fixed sizes in place of measured ones. 4000 / 20 leaves room for
 * 200 rows, so even the 120 messages of the longest test fit. Props are spread last and override
 * the defaults.
 */
const list = (props: Partial<TranscriptProps> = {}) => (
  <VirtuosoMockContext.Provider value={{ viewportHeight: 4000, itemHeight: 20 }}>
    <Transcript
      transcript={transcript}
      stream={stream}
      scroll={scroll}
      isActive
      showThinking={false}
      {...props}
    />
  </VirtuosoMockContext.Provider>
);

const messages = (line: string) => annotateView(parse(line), { running: stream.fields.running });
/**
 * Ids of the drawn rows in document order, so one string checks both presence and order.
 */
const rows = () =>
  [...document.querySelectorAll<HTMLElement>('[data-message-id]')]
    .map(row => row.dataset.messageId)
    .join(' ');

test('the calls of a running turn stand below the rows until it ends, and what was opened stays open', async () => {
  stream.store.setState({ running: true });
  transcript.setMessages(messages('u: say / a: say / a: read~'));
  render(list());
  // The third message holds only the call still under way, so it has no row yet; its call is
  // reached through the working line's button.
  expect(rows()).toBe('m1 m2');
  fireEvent.click(screen.getByTitle('Show tool calls'));
  expect(screen.getByText('Read')).toBeTruthy();

  stream.store.setState({ running: false });
  transcript.setMessages(messages('u: say / a: say / a: read'));
  await expect.poll(rows).toBe('m1 m2 m3');
  expect(document.querySelector('[data-message-id="m3"]')?.textContent).toContain('Read');
  // The group was opened in the working line, and has to be open still in the row it moved to.
  await screen.findByTitle('Hide tool calls');
});

test('rows that come while the panel is hidden are there when it is shown', async () => {
  transcript.setMessages(messages('u: say'));
  const view = render(list());
  view.rerender(list({ isActive: false }));
  transcript.setMessages(messages('u: say / a: say'));
  // That nothing appears can't be polled for, so the test gives a wrong update time to show
  // itself.
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(rows()).toBe('m1');
  view.rerender(list());
  // Needs no polling: becoming active lets the resting view render again with the messages it had
  // passed over.
  expect(rows()).toBe('m1 m2');
});

test('a message that can’t be drawn leaves the others alone', () => {
  // React logs errors caught by a boundary, which would clutter the output of a passing test.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const [question, broken, answer] = messages('u: say / a: say / a: say');
  // An object where the text should be makes drawing this one row throw.
  Object.assign(broken!.parts[0]!, { text: { not: 'a text' } });
  transcript.setMessages([question!, broken!, answer!]);
  render(list());
  expect(rows()).toBe('m1 m3');
  expect(screen.getByText('Reload')).toBeTruthy();
});

test('the first message takes the place of the welcome; what a card shows has no row', async () => {
  // This message gets no row, so the list still counts as empty and the welcome stays.
  transcript.setMessages(messages('u: job'));
  const view = render(list());
  expect(screen.getByText(/Type a message below to start\./)).toBeTruthy();
  transcript.setMessages(messages('u: say / u: say'));
  await expect.poll(rows).toBe('m1 m2');
  // The welcome fades out before it leaves the document, so it can outlast the arrival of the
  // first rows.
  await expect.poll(() => screen.queryByText(/Type a message/)).toBeNull();
  view.rerender(list({ pendingIds: new Set(['m2']) }));
  expect(rows()).toBe('m1');
});

test('earlier messages are offered from a hundred on, until all are there', async () => {
  const all = messages(Array(120).fill('u: say').join(' / '));
  installFake({ opencodeMessages: async () => all });
  // 99 messages are one short of the limit, so nothing earlier is offered.
  transcript.setMessages(all.slice(-99));
  const view = render(list());
  expect(screen.queryByText('Load earlier messages')).toBeNull();
  transcript.setMessages(all.slice(-100));
  // A prompt that waits in its card is one of the hundred.
  view.rerender(list({ pendingIds: new Set(['m120']) }));
  fireEvent.click(await screen.findByText('Load earlier messages'));
  await expect.poll(() => transcript.messages?.length).toBe(120);
  // The offer is the only button looked for here, and it goes once everything is loaded.
  await expect.poll(() => view.container.querySelector('button')).toBeNull();
});

test('a jump waits until its message is there and its panel is shown', async () => {
  // The spy still calls the real method, which the flash at the end depends on.
  const jump = vi.spyOn(scroll, 'toRow');
  window.__breloPendingMessageScroll = { sessionId: 's', messageId: 'm2' };
  transcript.setMessages(messages('u: say'));
  const view = render(list());
  expect(jump).not.toHaveBeenCalled();
  view.rerender(list({ isActive: false }));
  transcript.setMessages(messages('u: say / a: say'));
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(jump).not.toHaveBeenCalled();
  view.rerender(list());
  // The jump takes a row's index counted from zero: m2 is row 1. Exactly one call is expected,
  // though two conditions had to be met.
  await expect.poll(() => jump.mock.calls).toEqual([[1]]);
  expect(window.__breloPendingMessageScroll).toBeNull();
  await expect.poll(() => document.querySelector('.brelo-message-flash')?.textContent).toContain('Prose.');
});

test('a thought that has no text yet draws nothing', () => {
  // Thinking is switched on below, so the missing row is due to the missing text and not to the
  // setting. The absent Reload shows that nothing threw either.
  const [question, thought] = messages('u: say / a: think');
  Object.assign(thought!.parts[0]!, { text: undefined });
  transcript.setMessages([question!, thought!]);
  render(list({ showThinking: true }));
  expect([rows(), screen.queryByText('Reload')]).toEqual(['m1', null]);
});
