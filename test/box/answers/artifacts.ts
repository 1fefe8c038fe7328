/** What sessions leave for others: artifacts, served pages, progress notes and hand-offs. */
import type { BoxCore, Family } from '../core.ts';

export function artifacts(core: BoxCore): Family {
  const { state } = core;
  return {
    calls: {
      'artifacts:list': ({ sessionId }) => {
        const items = state.artifacts.get(sessionId) ?? [];
        const count = (kind: string) => items.filter(item => item.kind === kind).length;
        return {
          sessionId,
          items,
          counts: { link: count('link'), image: count('image'), file: count('file'), plan: count('plan') },
        };
      },
      'handoff:list': ({ sessionId }) => ({
        records: state.handoffs.filter(({ fromSessionId }) => fromSessionId === sessionId),
        links: null,
        continuation: null,
        mode: 'suggest',
        modeIsDefault: true,
      }),
      'progress:get': sessionId => core.session(sessionId).progress,
      'serve-page:list': () => [],
      'outbox:list': () => [],
    },
  };
}
