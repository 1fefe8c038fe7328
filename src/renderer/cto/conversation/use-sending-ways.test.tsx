/*
 * Checks what a composer hands to the one opened after it, through an `Admission` that both share.
 * The first composer picks a model, some turns are sent, and it is unmounted before the next opens
 * for another session. The model carries over while the box hasn't heard of it or while the words
 * of a send that failed have come back; otherwise the next composer shows the server's default.
 */
import { renderHook } from '@testing-library/react';
import { beforeEach, expect, test, vi } from 'vitest';
import { chatParts } from '../../../../test/support/chat-parts.ts';
import { installFake } from '../../../../test/support/fake-api.ts';
import type { ModelSelection } from '../../../shared/chat.ts';
import { NO_WRITING, writingAt } from '../../composer/writing.ts';
import { Admission, CTO_SCOPE } from './admission.ts';
import { useSendingWays } from './use-sending-ways.ts';

const opus = { providerID: 'anthropic', modelID: 'opus' };

// The writing is kept by scope outside the test, so words that came back in one case would
// otherwise be there in the next.
beforeEach(() => writingAt(CTO_SCOPE).setState(NO_WRITING));

test.each([
  { isHeard: true, sends: 0, next: 'server-default' },
  { isHeard: false, sends: 0, next: 'model' },
  // The first send comes back.
  { isHeard: true, sends: 1, next: 'model' },
  { isHeard: true, sends: 2, next: 'server-default' },
])('a model goes on to the next composer untold or with its words: %o', async ({ isHeard, sends, next }) => {
  const sessions: Record<string, ModelSelection> = {};
  // Only the first submit rejects. With one send the words come back; with two, the second gets
  // through.
  installFake({
    ctoConversationSubmit: vi.fn(async () => ({})).mockRejectedValueOnce(new Error('stale generation')),
    modelPrefsGet: async () => ({ sessions, recents: [] }),
    modelPrefsSet: async () => {
      // A promise that never settles keeps the choice untold for the whole case.
      if (!isHeard) return new Promise(() => {});
      // Stored for `first` alone, so the next session has no choice of its own to show.
      sessions.first = opus;
    },
  });
  const admission = new Admission();
  const open = (sessionId: string) => {
    const { composer } = chatParts(sessionId);
    return { ...composer, ...renderHook(() => useSendingWays(composer, admission)) };
  };
  const first = open('first');
  first.model.selectModel(opus);
  // One turn of the timer queue lets the fake's replies settle before anything is sent.
  await new Promise(resolve => setTimeout(resolve));
  for (let sent = 0; sent < sends; sent += 1)
    await admission.submitTurn({ text: 'Go on', model: opus }, { ...NO_WRITING, input: 'Go on' });
  first.unmount();
  expect(open('next').model.fields.choice.kind).toBe(next);
});
