/**
 * Every call is a request of its own, and requests overtake each other. So the calls for one pty go one after the
 * other, and what piles up meanwhile is joined. A call that failed is never repeated: it may have arrived.
 */
import type { PtySpawn } from '../../../shared/box-calls.ts';
import { boxApi } from '../../foundation/api.ts';

/** A call that has no answer after so long may never get one, and no longer holds up those behind it. */
export const PTY_PATIENCE_MS = 10_000;

type Step =
  | { kind: 'spawn'; input: PtySpawn }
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
}

/** The last call of each pty that has one under way. */
const lastTurns = new Map<string, Turn>();

function send(sessionKey: string, step: Step): Promise<unknown> {
  if (step.kind === 'spawn') return boxApi().ptySpawn(step.input);
  if (step.kind === 'write') return boxApi().ptyWrite(sessionKey, step.data);
  if (step.kind === 'kill') return boxApi().ptyKill(sessionKey);
  return boxApi().ptyResize(sessionKey, step.cols, step.rows);
}

function joined(waiting: Step, next: Step): Step | null {
  if (waiting.kind === 'write' && next.kind === 'write') return { ...next, data: waiting.data + next.data };
  return waiting.kind === 'resize' && next.kind === 'resize' ? next : null;
}

const ignore = () => {};

function settledOrOverdue(call: Promise<unknown>): Promise<void> {
  return new Promise(pass => {
    const timer = setTimeout(pass, PTY_PATIENCE_MS);
    void call.catch(ignore).then(() => {
      clearTimeout(timer);
      pass();
    });
  });
}

function enqueue(sessionKey: string, step: Step): Promise<unknown> {
  const last = lastTurns.get(sessionKey);
  const both = last && !last.begun && joined(last.step, step);
  if (both) {
    last.step = both;
    return last.settled;
  }
  const begin = async () => {
    turn.begun = true;
    return send(sessionKey, turn.step);
  };
  const turn: Turn = { step, begun: false, settled: Promise.resolve(), passed: Promise.resolve() };
  turn.settled = last ? last.passed.then(begin) : begin();
  turn.passed = Promise.resolve(last?.passed).then(() => settledOrOverdue(turn.settled));
  lastTurns.set(sessionKey, turn);
  void turn.passed.then(() => lastTurns.get(sessionKey) === turn && lastTurns.delete(sessionKey));
  return turn.settled;
}

export const spawnPty = (input: PtySpawn): Promise<unknown> =>
  enqueue(input.sessionKey, { kind: 'spawn', input });

/** Rejects when its call fails. Callers may ignore that. */
export const writeToPty = (sessionKey: string, data: string): Promise<unknown> =>
  enqueue(sessionKey, { kind: 'write', data });

/** Waits for the pty's spawn call in the queue, or the program could start after it was ended. */
export const killPty = (sessionKey: string): void => void enqueue(sessionKey, { kind: 'kill' });

export const resizePty = (sessionKey: string, cols: number, rows: number): void =>
  void enqueue(sessionKey, { kind: 'resize', cols, rows });

/** A program draws its screen anew when its size changes, so the pty goes to another size and back. */
export function redrawPty(sessionKey: string, cols: number, rows: number): void {
  void enqueue(sessionKey, { kind: 'detour', cols: Math.max(2 * cols, cols + 200), rows });
  resizePty(sessionKey, cols, rows);
}
