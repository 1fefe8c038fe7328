/*
 * Counts, in one test, how often `CtoChat` asks the box to open the conversation and to tell its
 * queue.
 */
import { act, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { installFake } from '../../../../test/support/fake-api.ts';
import { Admission } from './admission.ts';
import { CtoChat } from './cto-chat.tsx';

test('a new line opens the conversation if nothing has yet, and never again', async () => {
  // Without an observer the chat counts as in sight, so it opens without the five seconds' wait.
  vi.stubGlobal('IntersectionObserver', undefined);
  const refused = new Error('no free session');
  const open = vi.fn(async () => ({ sessionId: 'cto', generation: 1 }));
  open.mockRejectedValueOnce(refused).mockRejectedValueOnce(refused);
  const state = vi.fn(() => Promise.reject(new Error('busy')));
  const { emit } = installFake({ ctoConversationOpen: open, ctoConversationState: state });
  render(<CtoChat admission={new Admission()} onOpenDashboard={() => {}} />);
  await userEvent.click(await screen.findByText('Retry'));
  await screen.findByText(/no free session/);
  // The mount and the Retry used up the two refusals. The first resync brings the third opening,
  // which succeeds, and the first read of the queue; the next two add only reads.
  for (const reads of [1, 2, 3]) {
    await act(async () => emit('onSyncDelta', { resync: true }));
    expect([open.mock.calls.length, state.mock.calls.length]).toEqual([3, reads]);
  }
});
