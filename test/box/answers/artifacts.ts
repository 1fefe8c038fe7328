/** What sessions leave for others: artifacts, served pages and progress notes. */
import type { ArtifactItem } from '../../../src/shared/box-services.ts';
import type { BoxCore, Family } from '../core.ts';
import type { ChatSession } from '../state.ts';

/** The web addresses in a conversation. */
const linksIn = (session: ChatSession | undefined): ArtifactItem[] =>
  (session?.messages ?? []).flatMap(({ info, parts }) =>
    parts.flatMap(part => {
      // Parts that aren't text count as an empty string, in which nothing matches, so they add no
      // items.
      const text = part.type === 'text' && typeof part.text === 'string' ? part.text : '';
      // The last character of a match has to be a word character or a slash, so a full stop or
      // comma after an address stays out of it. The label is the address without its scheme. The
      // offset in the id keeps two mentions of one address in the same part apart.
      return [...text.matchAll(/https?:\/\/([^\s)>]*[\w/])/g)].map(({ 0: href, 1: label = '', index }) => ({
        id: `${part.id}:${index}`,
        kind: 'link' as const,
        origin: info.role === 'user' ? 'user' : 'agent',
        label,
        href,
        at: info.time?.created,
        messageId: info.id,
        context: text.slice(Math.max(0, index - 80), index + 80),
      }));
    }),
  );

export function artifacts(core: BoxCore): Family {
  const { state } = core;
  return {
    calls: {
      'artifacts:list': ({ sessionId }) => {
        // A session that isn't in the map gives an empty list and zero counts instead of an error.
        const items = [...linksIn(state.sessions.get(sessionId)), ...(state.artifacts.get(sessionId) ?? [])];
        const count = (kind: string) => items.filter(item => item.kind === kind).length;
        return {
          sessionId,
          items,
          counts: { link: count('link'), image: count('image'), file: count('file'), plan: count('plan') },
        };
      },
      'progress:get': sessionId => core.session(sessionId).progress,
      'serve-page:list': () => [],
      'outbox:list': () => [],
    },
  };
}
