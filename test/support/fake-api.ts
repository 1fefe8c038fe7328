import { vi } from 'vitest';
import { type InstalledApi, SUBSCRIPTIONS } from '../../src/shared/api.ts';
import type { BoxVersion } from '../../src/shared/box-services.ts';

/** An API object for views: it answers as the test says, and the test speaks for the box's frames. */
export function fakeApi(members: InstalledApi = {}) {
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const listen = (member: string) => (callback: (payload: unknown) => void) => {
    const set = listeners.get(member) ?? new Set();
    listeners.set(member, set.add(callback));
    return () => void set.delete(callback);
  };
  const subscriptions = Object.keys(SUBSCRIPTIONS).map(member => [member, listen(member)]);
  return {
    api: { ...Object.fromEntries(subscriptions), ...members } as InstalledApi,
    emit(member: keyof typeof SUBSCRIPTIONS, payload?: unknown) {
      for (const callback of listeners.get(member) ?? []) callback(payload);
    },
    listeners: () => [...listeners.values()].reduce((count, set) => count + set.size, 0),
  };
}

export const installFake = (members?: InstalledApi) => {
  const fake = fakeApi(members);
  vi.stubGlobal('api', fake.api);
  return fake;
};

/** What a box with these capabilities says of itself. */
export const boxVersion = (...capabilities: string[]): BoxVersion => ({
  version: '1',
  minClient: '1',
  opencodeVersion: '1',
  capabilities,
});
