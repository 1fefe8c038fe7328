/*
 * Runs the hook over a real `TranscriptState` that is filled before the first render, with a spy
 * on its refetch. A queue is handed in as the hook's prop, so a rerender with another queue plays
 * a change of the box's state. The cases check when a prompt that is missing leads to a refetch,
 * and when it is taken as delivered instead.
 */
import { renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { Message } from '../../../shared/transcript.ts';
import { TranscriptState } from '../../stream/transcript.ts';
import { TRANSCRIPT_TAIL_LIMIT } from '../../stream/transcript-fetch.ts';
import { queueIn } from '../answers.ts';
import { useDelivered } from './use-delivered.ts';

/**
 * Ids follow the position, so a longer list keeps the earlier ids: a third status adds `m2` beside
 * `m0` and `m1`.
 */
const queueOf = (...statuses: string[]) =>
  queueIn({ submissions: statuses.map((status, at) => ({ origin: 'human', status, messageID: `m${at}` })) });

function openWith(replies: number, ...statuses: string[]) {
  const transcript = new TranscriptState('s');
  transcript.setMessages(
    Array.from({ length: replies }, (_, at) => ({ info: { id: `r${at}`, role: 'assistant' } }) as Message),
  );
  const refetch = vi.spyOn(transcript, 'scheduleRefetch');
  const view = renderHook(queue => useDelivered(transcript, queue), { initialProps: queueOf(...statuses) });
  return { ...view, refetch };
}

test('what had ended before the first load is not asked for; a later message that is missing is, once', () => {
  const { rerender, refetch } = openWith(1, 'completed', 'interrupted');
  expect(refetch).not.toHaveBeenCalled();
  // `m2` is named by two queues in a row, but the hook notes the id when it first asks, so the
  // second brings no other refetch.
  for (const status of ['accepted', 'completed']) rerender(queueOf('completed', 'interrupted', status));
  expect(refetch).toHaveBeenCalledTimes(1);
});

test.each([
  [TRANSCRIPT_TAIL_LIMIT - 1, false],
  [TRANSCRIPT_TAIL_LIMIT, true],
])('a running prompt that is missing before %i replies counts as delivered: %s', (replies, isDelivered) => {
  // The transcript holds replies alone, so `m0` is missing both times. One reply short of the
  // limit the tail could still have held it; at the limit the turn may have pushed it out.
  expect(openWith(replies, 'accepted').result.current.has('m0')).toBe(isDelivered);
});
