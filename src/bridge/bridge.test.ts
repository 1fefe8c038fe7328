/*
 * Tests the bridge over a wire held in memory, with no host or page. The wire notes each question
 * and then fails it, while `push` plays the host and calls whatever callbacks the bridge has
 * registered on a channel. Subscriptions are checked through the order in which labelled callbacks
 * add to a list.
 */
import { expect, test } from 'vitest';
import { IPC } from '../shared/channels.ts';
import { createBridge } from './bridge.ts';

function wireTap() {
  const listeners = new Map<string, Set<(payload: never) => void>>();
  const asked: unknown[][] = [];
  const bridge = createBridge({
    invoke: async (...call) => {
      asked.push(call);
      throw new Error('no such file');
    },
    on: (channel, callback) => {
      const set = listeners.get(channel) ?? new Set();
      listeners.set(channel, set.add(callback));
      return () => set.delete(callback);
    },
    pathForFile: () => '',
  });
  const push = (channel: string, payload: unknown) => {
    // Goes through a copy, so a callback that subscribes or unsubscribes meanwhile doesn't change
    // who hears this payload.
    for (const callback of [...(listeners.get(channel) ?? [])]) callback(payload as never);
  };
  return { bridge, push, asked };
}

test('passes arguments on and fails with the host’s own message', async () => {
  const { bridge, asked } = wireTap();
  await expect(bridge.readLocalFile('/x')).rejects.toThrow('no such file');
  expect(asked).toEqual([['fs:read-local-file', '/x']]);
});

test('the last unheard pair link waits for the first subscriber, who alone hears the next', () => {
  const { bridge, push } = wireTap();
  const heard: string[] = [];
  push(IPC.pairLinkReceived, 'one');
  push(IPC.pairLinkReceived, 'two');
  const endA = bridge.onPairLink(url => heard.push(`A ${url}`));
  const endB = bridge.onPairLink(url => heard.push(`B ${url}`));
  // B has already taken A's place, so ending A must not silence B: "three" still reaches it.
  endA();
  push(IPC.pairLinkReceived, 'three');
  endB();
  // Nobody subscribes now, so "four" is kept until C comes. "one" never shows up, as "two"
  // replaced it while both waited.
  push(IPC.pairLinkReceived, 'four');
  bridge.onPairLink(url => heard.push(`C ${url}`));
  expect(heard).toEqual(['A two', 'B three', 'C four']);
});

test('every subscriber of a notice hears it until it ends its own subscription', () => {
  const { bridge, push } = wireTap();
  const heard: string[] = [];
  const end = bridge.onScreenshotDetected(() => heard.push('A'));
  bridge.onScreenshotDetected(() => heard.push('B'));
  push(IPC.screenshotDetected, { source: 'clipboard' });
  end();
  push(IPC.screenshotDetected, { source: 'clipboard' });
  expect(heard).toEqual(['A', 'B', 'B']);
});
