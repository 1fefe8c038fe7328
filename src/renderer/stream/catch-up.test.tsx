/*
 * Tests catching up with the transcript, stream and catch-up hooks wired together as in a panel,
 * on fake timers and a faked window API. Requests for messages pile up in replies until a test
 * answers them, and hear pushes stream frames in, so each test decides the order in which answers,
 * frames and time arrive. The last test draws the pill alone.
 */
import { act, render, renderHook, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { StrictMode } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Message } from '../../shared/transcript.ts';
import { setWindowApi } from '../foundation/api.ts';
import { useCatchUp } from './catch-up.ts';
import { CatchUpPill } from './catch-up-pill.tsx';
import { useSseBus } from './session-stream.ts';
import { useTranscriptState } from './transcript.ts';
import { useLive } from './use-live.ts';

let replies: ((messages: Message[]) => void)[];
let hear: (frame: unknown) => void;
const sent = vi.fn();
/**
 * These refs live outside the hook, so they are the same at every drawing and useCatchUp keeps a
 * single CatchUp with its held send.
 */
const sendRef = { current: sent };
const hasDraftRef = { current: () => true };
const ignore = () => {};

const message: Message = {
  info: { id: 'a1', sessionID: 's', role: 'assistant' },
  parts: [{ id: 'p', messageID: 'a1', type: 'text', text: '' }],
};

beforeEach(() => {
  vi.useFakeTimers();
  replies = [];
  const subscribe = () => () => {};
  setWindowApi({
    opencodeMessages: () => new Promise(resolve => replies.push(resolve)),
    opencodeContext: async () => null,
    opencodeCache: async () => null,
    opencodeInbox: async () => null,
    onRunningSet: subscribe,
    // Keeps the listener that the stream code registers; calling hear later delivers a frame as if
    // the box had sent it.
    onStreamEvent: (callback: typeof hear) => {
      hear = callback;
      return () => {};
    },
  } as never);
});
afterEach(() => vi.useRealTimers());

const wait = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const reply = async (messages: Message[]) => {
  // Taking the resolvers out first leaves the list empty, so that it afterwards holds only
  // requests made since.
  for (const answer of replies.splice(0)) answer(messages);
  await wait(20);
};

function openPanel() {
  // Counted in the render callback itself, so that strict mode's second call counts too.
  let draws = 0;
  const panel = renderHook(
    ({ isActive }: { isActive: boolean }) => {
      draws += 1;
      const transcript = useTranscriptState({ sessionId: 's', isActive });
      const stream = useSseBus({ transcript, setPlanOn: ignore });
      const catchUp = useCatchUp({ transcript, stream, isActive, sendRef, hasDraftRef });
      const messages = useLive(transcript.store, fields => fields.messages);
      const [part] = messages?.[0]?.parts ?? [];
      return { catchUp, text: part?.type === 'text' ? part.text : null };
    },
    { initialProps: { isActive: true }, wrapper: StrictMode },
  );
  return { ...panel, countDraws: () => draws };
}

const flush = (text: string) =>
  hear({ sub: 'flush', sessionId: 's', payload: { messageID: 'a1', partID: 'p', field: 'text', text } });

test('however much streams in between two frames, a panel is drawn once', async () => {
  const { result, countDraws } = openPanel();
  await reply([message]);
  expect(result.current.text).toBe('');
  const before = countDraws();
  for (let piece = 0; piece < 50; piece++) flush('x');
  await wait(20);
  expect(result.current.text).toBe('x'.repeat(50));
  // Strict mode draws everything twice.
  expect(countDraws() - before).toBe(2);
});

test('a panel that is shown again catches up by itself, and says so when it takes a while', async () => {
  const { result, rerender } = openPanel();
  await reply([message]);
  rerender({ isActive: false });
  flush('x');
  await wait(1000);
  // While the panel is hidden a frame triggers no request; the missed part is fetched only when
  // the panel is shown again.
  expect(replies).toEqual([]);

  rerender({ isActive: true });
  expect(replies).toHaveLength(1);
  // One millisecond short of the 200 after which catching up counts as slow; the next 30 take it
  // to 229, past the limit.
  await wait(199);
  expect(result.current.catchUp.pill).toBeNull();
  await wait(30);
  expect(result.current.catchUp.pill?.state).toBe('catching');
  // Nothing is sent while the transcript is catching up: the submit is kept as the one waiting
  // send, which turns the pill to "held".
  act(() => result.current.catchUp.submit());
  await wait(20);
  expect(result.current.catchUp).toMatchObject({ sendHeld: true, pill: { state: 'held' } });
  // Whoever writes on hasn't finished.
  act(() => result.current.catchUp.noteWriting());
  await wait(20);
  expect(result.current.catchUp.sendHeld).toBe(false);
  // The first hold was dropped by writing, so this submit is a new one. It goes out once the
  // messages arrive, because hasDraftRef says that there is something to send.
  act(() => result.current.catchUp.submit());
  expect(sent).not.toHaveBeenCalled();
  await reply([message]);
  expect(sent).toHaveBeenCalledOnce();
  expect(result.current.catchUp).toMatchObject({ sendHeld: false, pill: null });
});

test('the pill offers what can be done', async () => {
  // user-event waits on timers between its steps, and with the fake ones from beforeEach nothing
  // would move them on.
  vi.useRealTimers();
  const calls: string[] = [];
  const pill = (state: 'catching' | 'held' | 'error') => (
    <CatchUpPill state={state} onCancel={() => calls.push('cancel')} onRetry={() => calls.push('retry')} />
  );
  const { rerender } = render(pill('catching'));
  expect(screen.getByRole('status').textContent).toBe('Catching up…');
  expect(screen.queryByRole('button')).toBeNull();
  rerender(pill('held'));
  await userEvent.click(screen.getByRole('button', { name: 'Cancel' }));
  rerender(pill('error'));
  await userEvent.click(screen.getByRole('button', { name: 'Retry' }));
  expect(calls).toEqual(['cancel', 'retry']);
});
