/** Handoffs: their records, and the sessions that are started from them. */
import type { HandoffMode, HandoffRecord, HandoffSessionInfo } from '../../../src/shared/handoff.ts';
import type { Agents } from '../agents/agents.ts';
import { amend, changeHandoff, later, requestHandoff, WRITING_MS, writeHandoff } from '../agents/handoff.ts';
import { type Family, findWindow, nextIndex } from '../core.ts';
import type { ChatSession } from '../state.ts';

/**
 * How long a record stays in "starting" before commit runs.
 */
const STARTING_MS = 600;

export class Handoffs {
  /** A start is told twice, by the record's event and by the list of windows: this comes first. */
  first: 'committed' | 'sync' = 'committed';
  /** The other one waits for this. */
  between: () => Promise<unknown> = async () => {};

  private readonly agents: Agents;
  /**
   * Holds the sessions whose mode was set. One without an entry counts as "suggest", and infoOf
   * reports it as modeIsDefault.
   */
  private readonly modes = new Map<string, HandoffMode>();
  /**
   * Ids of handoffs, not of sessions, whose draft a client has reported as used.
   */
  private readonly consumedDrafts = new Set<string>();

  constructor(agents: Agents) {
    this.agents = agents;
    // Ties raise to the agents: it runs for the session they pass to onOutgrown.
    agents.onOutgrown = session => this.raise(session);
  }

  family(): Family {
    const { core } = this.agents;
    return {
      calls: {
        'handoff:create': ({ sessionId, trigger, goal }) => ({
          handoff: requestHandoff(core, core.session(sessionId), trigger, goal),
        }),
        'handoff:list': ({ sessionId }) => this.infoOf(sessionId),
        'handoff:get': ({ id }) => ({ handoff: this.record(id) }),
        'handoff:start': ({ id, how, disposition }) => {
          // Asked before the check for "ready", which would otherwise answer a second start with
          // "not_ready" instead of "already_started".
          if (['starting', 'committed'].includes(this.record(id).state)) throw new Error('already_started');
          const record = this.record(id, 'ready');
          // "clear" gives the window to the successor, so a session still at work in it must not
          // be replaced. Other ways open a window of their own and may start meanwhile.
          if (how === 'clear' && core.session(record.fromSessionId).running) throw new Error('busy');
          return { handoff: this.start(record, { how, disposition }) };
        },
        'handoff:retry': ({ id }) => ({
          handoff: writeHandoff(core, this.record(id, 'failed'), 'condensed'),
        }),
        'handoff:rewrite': ({ id }) => ({
          handoff: writeHandoff(core, this.record(id, 'ready', 'failed'), 'in-place'),
        }),
        'handoff:dismiss': ({ id }) => ({
          handoff: changeHandoff(core, this.record(id, 'ready', 'failed'), { state: 'dismissed' }),
        }),
        'handoff:draft-consumed': ({ id }) => void this.consumedDrafts.add(id),
        'handoff:set-mode': ({ sessionId, mode }) => {
          this.modes.set(sessionId, mode);
          return { mode };
        },
      },
    };
  }

  /**
   * The commit is scheduled and the record moves to "starting" in the same turn. commit reads how
   * and disposition from the record later, so they have to be on it before the delay ends.
   */
  private start(record: HandoffRecord, way: Pick<HandoffRecord, 'how' | 'disposition'>) {
    const { core } = this.agents;
    later(core, STARTING_MS, () => this.commit(record));
    return changeHandoff(core, record, { state: 'starting', ...way });
  }

  /** Unasked. With "auto" it also starts it, unless the agent works again by then. */
  private raise(session: ChatSession) {
    const { core } = this.agents;
    // The mode is read now and kept for the timer below; changing it while the handoff is being
    // written does not affect this one.
    const mode = this.modes.get(session.id) ?? 'suggest';
    if (mode === 'off') return;
    const record = requestHandoff(core, session, 'context');
    // Things may have changed during the wait: the record may have been dismissed or have failed,
    // or the session may be running again. In those cases the record is left as it is.
    later(core, WRITING_MS, () => {
      if (mode === 'auto' && record.state === 'ready' && !session.running)
        this.start(record, { how: 'clear', disposition: 'send' });
    });
  }

  /**
   * With states given, the record must be in one of them, otherwise "not_ready" is thrown. Without
   * them any state will do. An unknown id throws "not found" first.
   */
  private record(id: string, ...states: string[]): HandoffRecord {
    const record = this.agents.core.state.handoffs.find(each => each.id === id);
    if (!record) throw new Error('not found');
    if (states.length > 0 && !states.includes(record.state)) throw new Error('not_ready');
    return record;
  }

  private infoOf(sessionId: string): HandoffSessionInfo {
    const { handoffs, sessions } = this.agents.core.state;
    // A session can stand at either end of a handoff, as the one that was left or as the one that
    // came of it.
    const records = handoffs.filter(each => [each.fromSessionId, each.successorId].includes(sessionId));
    // origin is the handoff this session came from, end the one that cleared it away. If A is
    // cleared into B, then B says it replaces A and A says it is replaced by B. If the handoff was
    // not a clear, B says branchedFrom and A gets no replacedBy.
    const origin = records.find(({ successorId }) => successorId === sessionId);
    const end = records.find(each => each !== origin && each.how === 'clear' && each.successorId);
    // An unknown session gives undefined here, which is not 0, so it does not count as fresh. The
    // preamble goes away with the first message.
    const isFresh = sessions.get(sessionId)?.messages.length === 0;
    return {
      records,
      links: {
        ...(origin && { [origin.how === 'clear' ? 'replaces' : 'branchedFrom']: origin.fromSessionId }),
        ...(end?.successorId && { replacedBy: end.successorId }),
      },
      continuation:
        origin?.disposition === 'draft'
          ? {
              draft: origin.text,
              draftRevision: 1,
              draftConsumed: this.consumedDrafts.has(origin.id),
              ...(isFresh && { preamble: `This session goes on from **${origin.fromTitle}**.` }),
            }
          : null,
      dismissed: records.some(({ state }) => state === 'dismissed'),
      mode: this.modes.get(sessionId) ?? 'suggest',
      modeIsDefault: !this.modes.has(sessionId),
    };
  }

  private async commit(record: HandoffRecord) {
    const { agents } = this;
    const { core } = agents;
    const place = findWindow(core.state, record.fromSessionId);
    // The window may have gone since the start. Returning here comes before createSession, so no
    // successor is left without a window.
    if (!place) {
      changeHandoff(core, record, { state: 'cancelled', reason: 'This conversation has no window.' });
      return;
    }
    const { project, window } = place;
    const successor = core.createSession(window.paneCurrentPath);
    // With "clear" the window stays and points at the successor. Otherwise the old session keeps
    // its window and the successor gets an inactive one beside it in the same folder.
    if (record.how === 'clear') window.opencodeSessionId = successor.id;
    else {
      project.windows.push({
        index: nextIndex(project.windows),
        name: `${window.name} (2)`,
        active: false,
        paneCurrentPath: window.paneCurrentPath,
        opencodeSessionId: successor.id,
      });
    }
    // The successor's id is on the record before either announcement goes out, so whichever comes
    // first can already be followed to the new session.
    amend(core, record, { state: 'committed', successorId: successor.id });
    if (record.disposition === 'send') {
      agents.ask(successor, record.text, [{ say: 'I have read the handoff and go on from there.\n' }]);
    }
    // Both orders have to work for a client. first picks which announcement leads, and the other
    // is sent once the promise from between has settled successfully; with the defaults that is
    // almost at once.
    const tell = { committed: () => changeHandoff(core, record), sync: () => core.projectsChanged() };
    tell[this.first]();
    await this.between();
    tell[this.first === 'sync' ? 'committed' : 'sync']();
  }
}
