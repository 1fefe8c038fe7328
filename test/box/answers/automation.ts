/** What goes on without anybody asking: webhooks. */
import type { BoxCore, Family } from '../core.ts';

/** Takes the entry out of a list and says whether it was there. */
function remove<T extends { id?: unknown }>(list: T[], id: string): { deleted: boolean } {
  const at = list.findIndex(each => each.id === id);
  if (at >= 0) list.splice(at, 1);
  return { deleted: at >= 0 };
}

export function automation(core: BoxCore): Family {
  const { state } = core;
  return {
    calls: {
      'webhook:list': sessionId =>
        state.webhooks.filter(({ sessionID }) => !sessionId || sessionID === sessionId),
      'webhook:delete': id => remove(state.webhooks, id),
    },
  };
}
