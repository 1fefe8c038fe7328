import { act, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setWindowApi } from '../foundation/api.ts';
import { useStore } from '../foundation/store/store.ts';
import { GlobalToasts } from './global-toasts.tsx';

const { pushAppToast, dismissAppToast, setAgentFileToast, setSystemNotice } = useStore.getState();
const wait = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const push = (...messages: string[]) =>
  act(() => messages.forEach(message => void pushAppToast({ id: message, message })));
const shown = () => screen.queryAllByRole('status').map(toast => toast.textContent);

beforeEach(() => {
  vi.useFakeTimers();
  useStore.setState({ appToasts: [], agentFileToast: null, systemNotice: null });
  render(<GlobalToasts />);
});
afterEach(() => vi.useRealTimers());

test('the newest lies on top, three at most, and a hidden one comes back with a full life', async () => {
  for (const message of ['a', 'b', 'c']) push(message);
  await wait(4000);
  push('d');
  await wait(100);
  expect(shown()).toEqual(['d', 'c', 'b']);

  act(() => dismissAppToast('d'));
  await wait(2100);
  expect(shown()).toEqual(['a']);
  await wait(3800);
  expect(shown()).toEqual(['a']);
  await wait(200);
  expect(shown()).toEqual([]);
});

test('what has actions stays, and so does a notice, in its place', async () => {
  act(() => setSystemNotice('help'));
  act(() => pushAppToast({ message: 'Retry? ', ttl: 10, actions: [{ label: 'Retry', onClick: () => {} }] }));
  act(() => setSystemNotice('more help'));
  await wait(60_000);
  expect(shown()).toEqual(['Retry? Retry', 'more help']);
});

test('a file is fetched once, and after a failure Save is still there', async () => {
  const agentPullFile = vi
    .fn()
    .mockRejectedValueOnce(new Error('offline'))
    .mockResolvedValue('/home/mira/dl/a.csv');
  setWindowApi({ agentPullFile });
  act(() => setAgentFileToast({ remotePath: '/out/a.csv', name: 'a.csv', size: 0 }));
  expect(shown()).toEqual(['↓ a.csv — AI sent you a fileSave']);

  fireEvent.click(screen.getByText('Save'));
  fireEvent.click(screen.getByText('Saving…'));
  await wait(0);
  expect(shown()).toEqual(['Download failed — tap Save to retry', '↓ a.csv — AI sent you a fileSave']);

  fireEvent.click(screen.getByText('Save'));
  await wait(0);
  expect(shown()[1]).toBe('✓ a.csv · saved to /home/mira/dlReveal');
  expect(agentPullFile).toHaveBeenCalledTimes(2);
});
