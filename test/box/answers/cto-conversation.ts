/** The overseeing agent's conversation: its binding and its admission queue. */
import type { Agents } from '../agents/agents.ts';
import type { Family } from '../core.ts';

export function ctoConversation(agents: Agents): Family {
  const { core } = agents;
  const desk = core.state.ctoDesk;
  const binding = () => (desk.binding ??= { sessionId: core.createSession('/').id, generation: 1 });
  const withStatus = (...statuses: string[]) =>
    desk.submissions.filter(({ status }) => statuses.includes(status));

  /** The queue moves on whenever it is looked at. */
  function advance() {
    const session = core.session(binding().sessionId);
    if (session.running) return;
    for (const each of withStatus('accepted')) each.status = 'completed';
    for (const each of withStatus('interrupt_pending')) each.status = 'interrupted';
    const [next] = withStatus('queued');
    if (!next) return;
    const messageID = core.id('msg');
    Object.assign(next, { status: 'accepted', messageID });
    const { text, attachments = [] } = next.input;
    agents.receive(session, { sessionId: session.id, text, attachments, messageID });
  }

  return {
    calls: {
      'cto:conversation-open': binding,
      'cto:conversation-state': () => {
        advance();
        const human = withStatus('queued').length;
        const unresolved = withStatus('accepted', 'interrupt_pending').length;
        const terminal = desk.submissions.length - human - unresolved;
        return {
          binding: binding(),
          submissions: desk.submissions.map(({ input: _, ...submission }) => submission),
          counts: { queued: { human, background: 0 }, unresolved, terminal },
        };
      },
      'cto:conversation-submit': input => {
        if (typeof input.text !== 'string') throw new Error('a submission needs a text');
        const known = desk.submissions.find(({ id }) => id === input.id);
        if (known && known.input.text !== input.text)
          throw new Error('that id came with a different payload');
        if (known) return {};
        const { generation } = binding();
        if ((input.expectedGeneration ?? generation) !== generation) throw new Error('stale generation');
        desk.submissions.push({ id: input.id, origin: 'human', status: 'queued', input });
        advance();
        return {};
      },
      'cto:conversation-interrupt': ({ id }) => {
        const target = desk.submissions.find(each => each.id === id);
        if (!target) throw new Error('no such submission');
        if (target.status === 'queued') target.status = 'cancelled';
        if (target.status === 'accepted') {
          target.status = 'interrupt_pending';
          agents.stop(core.session(binding().sessionId));
        }
        return { status: target.status };
      },
    },
  };
}
