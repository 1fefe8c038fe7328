import type { Page } from 'playwright-core';
import type { StoreFields } from '../../src/renderer/foundation/store/state.ts';

interface Hook {
  memoizedState: unknown;
  next: Hook | null;
}

interface Fiber {
  memoizedState: Hook | null;
  child: Fiber | null;
  sibling: Fiber | null;
}

/**
 * What the page's store holds. The built page gives it to nobody, so it is taken from what React remembers
 * of a component that uses it.
 */
export const readStore = (page: Page): Promise<StoreFields> =>
  page.evaluate(() => {
    const root = document.querySelector('#root') as unknown as Record<string, Fiber>;
    const left = [root[Object.keys(root).find(name => name.startsWith('__reactContainer$')) ?? '']];
    for (let fiber = left.pop(); fiber; fiber = left.pop()) {
      for (let hook = fiber.memoizedState; hook && 'next' in hook; hook = hook.next) {
        const remembered = hook.memoizedState as [unknown, { getState?: () => StoreFields }[]] | null;
        const store = remembered?.[1]?.[0];
        if (store?.getState) return JSON.parse(JSON.stringify(store.getState()));
      }
      for (const next of [fiber.sibling, fiber.child]) if (next) left.push(next);
    }
    throw new Error('Nothing on the page uses the store');
  });
