/** The agents at work: whose turn runs, how long its pauses last, and what script it follows. */
import type { DelegateJob } from '../../../src/shared/box-services.ts';
import type { BackgroundResultPart } from '../../../src/shared/transcript.ts';
import type { BoxCore } from '../core.ts';
import type { JobScript, Step } from '../script.ts';
import type { ChatSession, Prompt } from '../state.ts';
import { finishedJob, startJob } from './job-turn.ts';
import type { Turn } from './reply.ts';
import { changeInbox } from './session.ts';
import { work } from './turn.ts';
import { answerTo } from './unscripted.ts';

export type FinishedJob = Omit<BackgroundResultPart, 'id' | 'messageID' | 'sessionID' | 'type' | 'view'>;

export class Agents {
  readonly core: BoxCore;
  /** Scripts for the next prompts, whatever they say. */
  readonly next: Step[][] = [];
  /** What the box does about a conversation that has grown long. */
  onOutgrown: (session: ChatSession) => void = () => {};
  private readonly turns = new Map<string, AbortController>();
  private readonly gates = new Map<string, { opened: Promise<void>; open: () => void }>();

  constructor(core: BoxCore) {
    this.core = core;
  }

  scriptFor(prompt: Prompt, session: ChatSession): Step[] {
    return this.next.shift() ?? answerTo(prompt, session);
  }

  /** Starts on the prompt, or keeps it for the agent that works already. */
  receive(session: ChatSession, prompt: Prompt) {
    if (session.running) changeInbox(this.core, session, [...session.inbox.waiting, prompt]);
    else this.run(session.id, work(this, session, prompt));
  }

  /** Starts on what waits for the session. */
  wake(session: ChatSession) {
    if (!session.running) this.run(session.id, work(this, session));
  }

  /** A prompt that no client sent: from another device, or from a fixture. */
  ask(session: ChatSession, text: string, steps?: Step[]) {
    if (steps) this.next.unshift(steps);
    this.receive(session, { sessionId: session.id, text, attachments: [], messageID: this.core.id('msg') });
  }

  stop(session: ChatSession) {
    this.turns.get(session.id)?.abort();
  }

  stopAll() {
    for (const turn of this.turns.values()) turn.abort();
  }

  startJob(parent: ChatSession, script: JobScript): DelegateJob {
    return startJob(this, parent, script);
  }

  finishedJob(parent: ChatSession): FinishedJob | undefined {
    return finishedJob(this.core, parent);
  }

  private gateOf(name: string) {
    let gate = this.gates.get(name);
    if (!gate) {
      let open = () => {};
      const opened = new Promise<void>(resolve => {
        open = resolve;
      });
      gate = { opened, open };
      this.gates.set(name, gate);
    }
    return gate;
  }

  /** Where a script's `hold` waits; opening it early lets the script pass. */
  gate = (name: string): Promise<void> => this.gateOf(name).opened;

  release(name: string) {
    this.gateOf(name).open();
  }

  /** Plays a turn. What fixtures tell of the past goes by at once, up to where somebody must answer. */
  async run(sessionId: string, turn: Turn) {
    const { core } = this;
    const stopped = new AbortController();
    this.turns.set(sessionId, stopped);
    const stop = new Promise<void>(resolve => stopped.signal.addEventListener('abort', () => resolve()));
    // Each pause ends at its own time, however late the one before ended: so a rate stays a rate.
    let due = performance.now();
    for (let step = turn.next(); !step.done; step = turn.next()) {
      if (typeof step.value === 'number') {
        if (core.past !== null) {
          core.past += step.value;
          continue;
        }
        due += step.value * core.pace;
        await Promise.race([stop, sleep(due - performance.now())]);
      } else {
        await Promise.race([stop, step.value]);
        due = performance.now();
      }
      if (stopped.signal.aborted) {
        turn.return();
        break;
      }
    }
    if (this.turns.get(sessionId) === stopped) this.turns.delete(sessionId);
  }
}

const sleep = (ms: number) =>
  new Promise<void>(resolve => {
    if (ms < 1) setImmediate(resolve);
    else setTimeout(resolve, ms);
  });
