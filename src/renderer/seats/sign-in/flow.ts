/** What every sign-in is made of: one phase at a time, whose polls and listeners end with it. */
import { useEffect, useState } from 'react';
import { createStore, type StoreApi, useStore } from 'zustand';
import { nowMs } from '../../foundation/clock.ts';
import { isPollExpired } from './sign-in.ts';

export type CommonPhase = { kind: 'starting' } | { kind: 'failed'; message: string };

/** The life of one phase. */
export class Step {
  readonly since = nowMs();
  ended = false;
  private readonly endings: (() => void)[] = [];

  /** At once, when it is over already. */
  onEnd(ending: () => void): void {
    if (this.ended) ending();
    else this.endings.push(ending);
  }

  every(ms: number, tick: () => unknown): void {
    const timer = setInterval(tick, ms);
    this.onEnd(() => clearInterval(timer));
  }

  hasLasted(limitMs: number): boolean {
    return isPollExpired(this.since, nowMs(), limitMs);
  }

  end(): void {
    this.ended = true;
    for (const ending of this.endings.splice(0)) ending();
  }
}

/** For a poll, and for tidying up: a call that fails is one without an answer. */
export const quietly = <T>(call: Promise<T>): Promise<T | null> => call.catch(() => null);

export abstract class Flow<Phase extends { kind: string }> {
  readonly store = createStore<{ phase: Phase | CommonPhase; since: number }>(() => ({
    phase: { kind: 'starting' },
    since: nowMs(),
  }));
  protected step = new Step();

  start(): () => void {
    this.retry();
    return () => this.leave();
  }

  readonly retry = (): void => void this.begin(this.enter({ kind: 'starting' }));

  protected abstract begin(step: Step): Promise<void>;

  protected leave(): void {
    this.step.end();
  }

  protected get phase(): Phase | CommonPhase {
    return this.store.getState().phase;
  }

  /** Whoever has waited for the box asks first whether the step has `ended`. */
  protected enter(phase: Phase | CommonPhase): Step {
    this.step.end();
    this.step = new Step();
    this.store.setState({ phase, since: this.step.since });
    return this.step;
  }

  protected fail(message: string): void {
    this.enter({ kind: 'failed', message });
  }

  /** Changes what a phase shows, and lets it go on. */
  protected patch(step: Step, fields: Partial<Phase>): void {
    if (!step.ended) this.store.setState({ phase: { ...(this.phase as Phase), ...fields } });
  }
}

/** Runs the flow for as long as the view is there. */
export function useFlow<
  F extends {
    start(): () => void;
    store: Pick<StoreApi<unknown>, 'getState' | 'getInitialState' | 'subscribe'>;
  },
>(create: () => F) {
  const [flow] = useState(create);
  useEffect(() => flow.start(), [flow]);
  return [flow, useStore(flow.store as F['store'])] as const;
}
