/**
 * Every call is a request of its own, and requests overtake each other. So the calls for one pty go one after the
 * other, and what piles up meanwhile is joined. A call that failed is never repeated: it may have arrived. After failed
 * keys those behind them are dropped (`lost-keys.ts`).
 */
import type { PtySpawn } from '../../../shared/box-calls.ts';
import { boxApi } from '../../foundation/api.ts';
import { holdKeysBack, holdsKeysBack } from './lost-keys.ts';

/** A call that has no answer after so long may never get one, and no longer holds up those behind it. */
export const PTY_PATIENCE_MS = 10_000;

type Flags = NonNullable<PtySpawn['launcher']>['flags'];

export interface PtyRequest extends Omit<PtySpawn, 'launcher'> {
  launcher?: { id: string; flags: Flags | (() => Promise<Flags>) };
}

type Step =
  | { kind: 'spawn'; input: PtyRequest }
  | { kind: 'write'; data: string }
  | { kind: 'kill' }
  /** Of several waiting sizes only the last is sent, but a "detour" always is. */
  | { kind: 'resize' | 'detour'; cols: number; rows: number };

interface Turn {
  step: Step;
  settled: Promise<unknown>;
  /** Resolves when the next call may go. Never rejects. */
  passed: Promise<unknown>;
  begun: boolean;
  /** Keys behind others that were lost. */
  dropped: boolean;
}

/** The calls of each pty that are under way or wait, in their order. */
const turns = new Map<string, Turn[]>();

/** Where the focus and the mouse are, for a program that asked. Without them a command has no hole. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
const REPORTS = /^(?:\x1b\[(?:[IO]|M.{3}|<[\d;]+[Mm]))+$/s;

const isTyped = ({ step }: Turn) => step.kind === 'write' && !REPORTS.test(step.data);
const keysLost = () => new Error('The line dropped, so it wasn’t typed');

async function spawn({ launcher, ...pty }: PtyRequest): Promise<unknown> {
  if (!launcher) return boxApi().ptySpawn(pty);
  const { id, flags } = launcher;
  return boxApi().ptySpawn({
    ...pty,
    launcher: { id, flags: typeof flags === 'function' ? await flags() : flags },
  });
}

function send(sessionKey: string, step: Step): Promise<unknown> {
  if (step.kind === 'spawn') return spawn(step.input);
  if (step.kind === 'write') return boxApi().ptyWrite(sessionKey, step.data);
  if (step.kind === 'kill') return boxApi().ptyKill(sessionKey);
  return boxApi().ptyResize(sessionKey, step.cols, step.rows);
}

function joined(waiting: Step, next: Step): Step | null {
  if (waiting.kind === 'write' && next.kind === 'write') return { ...next, data: waiting.data + next.data };
  return waiting.kind === 'resize' && next.kind === 'resize' ? next : null;
}

const ignore = () => {};

/** True when it was done. */
function settledOrOverdue(call: Promise<unknown>): Promise<boolean> {
  return new Promise(pass => {
    const timer = setTimeout(pass, PTY_PATIENCE_MS, false);
    call
      .then(
        () => true,
        () => false,
      )
      .then(isDone => {
        clearTimeout(timer);
        pass(isDone);
      });
  });
}

function enqueue(sessionKey: string, step: Step): Promise<unknown> {
  const queue = turns.get(sessionKey) ?? [];
  turns.set(sessionKey, queue);
  const last = queue.at(-1);
  const both = last && !last.begun && !last.dropped && joined(last.step, step);
  if (both) {
    last.step = both;
    return last.settled;
  }
  const begin = async () => {
    turn.begun = true;
    if (turn.dropped) throw keysLost();
    return send(sessionKey, turn.step);
  };
  const turn: Turn = {
    step,
    begun: false,
    dropped: false,
    settled: Promise.resolve(),
    passed: Promise.resolve(),
  };
  queue.push(turn);
  turn.settled = last ? last.passed.then(begin) : begin();
  turn.passed = Promise.resolve(last?.passed).then(async () => {
    const isDone = await settledOrOverdue(turn.settled);
    queue.shift();
    if (queue.length === 0) turns.delete(sessionKey);
    if (isDone || turn.dropped || !isTyped(turn)) return;
    for (const waiting of queue) waiting.dropped ||= isTyped(waiting);
    holdKeysBack(sessionKey);
  });
  return turn.settled;
}

export const spawnPty = (input: PtyRequest): Promise<unknown> =>
  enqueue(input.sessionKey, { kind: 'spawn', input });

/** Rejects when its call fails. Callers may ignore that. */
export function writeToPty(sessionKey: string, data: string): Promise<unknown> {
  if (!holdsKeysBack(sessionKey)) return enqueue(sessionKey, { kind: 'write', data });
  const refused = Promise.reject(keysLost());
  refused.catch(ignore);
  return refused;
}

/** Waits for the pty's spawn call in the queue, or the program could start after it was ended. */
export const killPty = (sessionKey: string): Promise<unknown> => enqueue(sessionKey, { kind: 'kill' });

export const resizePty = (sessionKey: string, cols: number, rows: number): void =>
  void enqueue(sessionKey, { kind: 'resize', cols, rows });

/** A program draws its screen anew when its size changes, so the pty goes to another size and back. */
export function redrawPty(sessionKey: string, cols: number, rows: number): void {
  void enqueue(sessionKey, { kind: 'detour', cols: Math.max(2 * cols, cols + 200), rows });
  resizePty(sessionKey, cols, rows);
}
