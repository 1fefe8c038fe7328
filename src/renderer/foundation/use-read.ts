/** The one way for a view to show what the box holds. */

import { useCallback, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { createStore, type StoreApi, useStore } from 'zustand';
import type { InstalledApi } from '../../shared/api.ts';
import type { Stop } from '../../shared/bridge.ts';
import { messageOf } from '../rules/failures.ts';
import { keepSame } from '../rules/keep-same.ts';
import { orOverdue, READ_PATIENCE_MS } from '../rules/shared-read.ts';
import { installedApi, useApiGeneration } from './api.ts';
import { ofBox } from './box-left.ts';
import { laterInSight } from './in-sight.ts';
import { onLineBack, type Stops } from './subscriptions.ts';

export interface ReadOptions {
  /**
   * Reads again so long after the end of the last read, and in a hidden window when it is back in sight. May change, or
   * go, without a new start.
   */
  everyMs?: number;
  /**
   * Nobody sees the view: it reads once, and neither the clock nor notices nor a new line lead to more. When it is seen
   * again, it makes up for them at once.
   */
  rests?: boolean;
  /** Subscribes to the box's notices. However many come, one read is under way and one more follows. */
  changes?: (api: InstalledApi, changed: () => void) => Stops;
  /** A burst of notices leads to one read, this long after the last. */
  settleMs?: number;
  /** For a key that is being typed: its first read waits so long. */
  debounceMs?: number;
  /** The key's last answer shows at once. Such a key is the whole page's: name the subject in it. */
  remember?: boolean;
  /** What hasn't changed in an answer keeps its identity, so that rows can rest. For plain records and lists only. */
  steady?: boolean;
}

interface Shown<T> {
  /** The last answer. It stays through a reload and a failure. */
  data: T | null;
  /** There is neither an answer nor a failure for this key yet. */
  loading: boolean;
  /** The message of the last read, when it failed: for `failureText` and `isUnknownChannelError`. */
  error: string | null;
}

export interface Read<T> extends Shown<T> {
  /** Asks anew, and ends when the answer shows, with it, or is overdue, with null. Never fails. */
  reload: () => Promise<T | null>;
}

/** The last answers of keys that are remembered. */
const remembered = ofBox(new Map<string, unknown>());

/** The reads of one key. Of several, the one that was asked last counts. */
class Reader<T> {
  readonly store: StoreApi<Shown<T>>;
  private live = false;
  private latest: Promise<void> | null = null;
  private outdated = false;
  private overdue = false;
  private patienceMs = READ_PATIENCE_MS;
  private everyMs: number | undefined;
  private rests = false;
  /** Something has changed while it rested. */
  private owes = false;
  /** Whoever waits for a reload. Theirs may never answer, so they end with whichever read counts. */
  private readonly waiting: ((data: T | null) => void)[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;
  private stopPoll: Stop | undefined;

  constructor(
    private readonly ask: (held: T | null) => Promise<T>,
    private readonly asks: boolean,
    private readonly memoryKey: string | null,
  ) {
    const data = memoryKey === null ? null : ((remembered.get(memoryKey) ?? null) as T | null);
    this.store = createStore<Shown<T>>(() => ({ data, loading: asks && data === null, error: null }));
  }

  start(debounceMs: number | undefined): () => void {
    this.live = true;
    if (debounceMs) this.timer = setTimeout(this.refresh, debounceMs);
    else void this.reload();
    return () => {
      this.live = false;
      this.latest = null;
      this.stopTimers();
      this.endWaiting(null);
    };
  }

  poll(everyMs: number | undefined): void {
    this.everyMs = everyMs;
    if (this.live && !this.latest && !this.store.getState().loading) this.planNext();
  }

  rest(rests: boolean): void {
    if (rests === this.rests) return;
    this.rests = rests;
    if (rests) this.stopPoll?.();
    else if (this.owes || (this.everyMs && !this.latest)) this.refresh();
  }

  readonly refresh = (): void => {
    if (this.rests) this.owes = true;
    else if (this.latest && !this.overdue) this.outdated = true;
    else void this.reload();
  };

  /** When the line is back. What was under way may have gone down with it. */
  readonly startOver = (): void => {
    if (this.rests && !this.latest) this.owes = true;
    else void this.reload();
  };

  /** Async, since without a box it throws at once. */
  private async askNow(): Promise<T> {
    return this.ask(this.store.getState().data);
  }

  async reload(): Promise<T | null> {
    // The view has gone, but a change that was begun there may still want to know how it has ended.
    if (!this.live) return this.asks ? orOverdue(this.askNow()).catch(() => null) : null;
    this.stopTimers();
    this.outdated = false;
    this.overdue = false;
    this.owes = false;
    this.timer = setTimeout(() => this.losePatience(), this.patienceMs);
    const read: Promise<void> = this.askNow().then(
      data => this.land(read, { data: data ?? null, error: null }),
      error => this.land(read, { error: messageOf(error) || String(error) }),
    );
    this.latest = read;
    return new Promise(end => this.waiting.push(end));
  }

  private endWaiting(data: T | null): void {
    for (const end of this.waiting.splice(0)) end(data);
  }

  private losePatience(): void {
    this.overdue = true;
    // Or a box that is always this slow would never be heard.
    this.patienceMs *= 2;
    this.endWaiting(null);
    if (this.outdated || this.everyMs) this.refresh();
  }

  private land(read: Promise<void>, outcome: Partial<Shown<T>>): void {
    if (read !== this.latest) return;
    this.latest = null;
    this.patienceMs = READ_PATIENCE_MS;
    const held = this.store.getState();
    const next = { ...held, ...outcome, loading: false };
    if (held.loading || next.data !== held.data || next.error !== held.error) this.store.setState(next);
    if (this.memoryKey !== null) remembered.set(this.memoryKey, next.data);
    this.endWaiting(next.error === null ? next.data : null);
    if (this.outdated) void this.reload();
    else this.planNext();
  }

  private stopTimers(): void {
    clearTimeout(this.timer);
    this.stopPoll?.();
  }

  private planNext(): void {
    this.stopTimers();
    if (this.everyMs && !this.rests) this.stopPoll = laterInSight(this.refresh, this.everyMs);
  }
}

function useReader<T>(key: string | null, read: () => Promise<T>, options: ReadOptions) {
  const { everyMs, rests = false, remember } = options;
  const generation = useApiGeneration();
  const reader = useMemo(() => {
    const ask = async (held: T | null) => {
      const { read, options } = current.current;
      return options.steady ? keepSame(held, await read()) : read();
    };
    return new Reader<T>(ask, key !== null, remember ? key : null);
  }, [key, remember]);
  const current = useRef<{ read: typeof read; options: ReadOptions; reader: Reader<T> }>(null!);
  useLayoutEffect(() => {
    current.current = { read, options, reader };
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies: each API object is asked for itself.
  useEffect(() => {
    if (key === null) return;
    const { changes, settleMs, debounceMs } = current.current.options;
    let settling: ReturnType<typeof setTimeout> | undefined;
    const settle = () => {
      clearTimeout(settling);
      settling = setTimeout(reader.refresh, settleMs);
    };
    const api = installedApi();
    const stops = [
      reader.start(debounceMs),
      onLineBack(api, reader.startOver),
      ...(changes?.(api, settleMs ? settle : reader.refresh) ?? []),
    ];
    return () => {
      clearTimeout(settling);
      for (const stop of stops) stop?.();
    };
  }, [reader, generation]);
  useEffect(() => reader.poll(everyMs), [reader, everyMs]);
  useEffect(() => reader.rest(rests), [reader, rests]);

  const reload = useCallback(() => current.current.reader.reload(), []);
  return { store: reader.store, reload };
}

/**
 * Reads now, and again when the line is back. `key` names the question: another key starts from nothing, and null
 * asks nothing. `read` may be a new function at every drawing; `changes` is called once for each key.
 */
export function useRead<T>(key: string | null, read: () => Promise<T>, options: ReadOptions = {}): Read<T> {
  const { store, reload } = useReader(key, read, options);
  const shown = useStore(store);
  return useMemo(() => ({ ...shown, reload }), [shown, reload]);
}

/** The same for a read that keeps its answer elsewhere: the view isn't drawn again for it. */
export function usePoll(key: string | null, read: () => Promise<unknown>, everyMs: number): void {
  useReader(key, read, { everyMs });
}
