/*
 * Checks, in one test, that a failed permission reply puts a line in the admission's `sendError`,
 * and that the line goes once the stream's store no longer lists the permission.
 */
import { render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test, vi } from 'vitest';
import { chatParts } from '../../../../test/support/chat-parts.ts';
import { installFake } from '../../../../test/support/fake-api.ts';
import { Admission } from './admission.ts';
import { Asks, useAsks } from './asks.tsx';

// The reply and the listing both reject, so it is the test's own `setState` that takes the
// permission away.
test('an answer that fails is told beside the sends, for as long as the agent waits for it', async () => {
  const offline = () => Promise.reject(new TypeError('Failed to fetch'));
  installFake({ opencodePermissionReply: vi.fn(offline), opencodePermissions: offline });
  const { stream } = chatParts('cto');
  const admission = new Admission();
  const View = () => <Asks {...useAsks(stream)} {...{ stream, sessionId: 'cto', admission }} />;
  stream.store.setState({ permissions: [{ id: 'a', sessionID: 'cto', permission: 'bash' }] });
  render(<View />);
  await userEvent.click(screen.getByText('Allow once'));
  await waitFor(() => expect(admission.fields.sendError).toBe('No connection to your box'));
  // Only the box's word of it was lost.
  stream.store.setState({ permissions: [] });
  // There is no `waitFor` here: the line has to be gone by the time `setState` returns.
  expect(admission.fields.sendError).toBeNull();
});
