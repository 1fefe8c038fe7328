/** What a test can do to requests that reach the box: watch, delay, refuse, hold and reorder them. */
import type { BoxArgs, BoxChannel, BoxReply } from '../../src/shared/box-calls.ts';
import { type LineReply, reply } from './line.ts';

/** A call by its channel, or another request by method and path: "POST /api/upload". */
export type Asked = BoxChannel | `${string} /${string}`;

export interface RecordedCall<A extends string = string> {
  channel: A;
  /** Of a request on a path: its JSON body. */
  args: A extends BoxChannel ? BoxArgs<A> : unknown[];
  at: number;
}

/** Null breaks the connection. */
export type Answer = LineReply | null;

export const answered = (result: unknown) => reply(200, { result: result ?? null });

/** Stands between a request and the box, which answers when `answer` is called. */
export type Interceptor = (call: RecordedCall, answer: () => Promise<Answer>) => Promise<Answer>;

/** Calls that wait for the test. */
export interface Held {
  readonly waiting: RecordedCall[];
  /** Resolves when this many calls wait. */
  arrived(count?: number): Promise<void>;
  /** Lets one of them go on: the first, or the one at this place. */
  release(at?: number): void;
  /** Lets all go on, and later ones pass. */
  end(): void;
}

export class Controls {
  readonly calls: RecordedCall[] = [];
  private readonly interceptors = new Map<string, Interceptor[]>();
  private readonly seen = new Set<RecordedCall>();
  private readonly watchers = new Set<() => void>();

  /** Runs the call through everything that stands in its way, the newest first. */
  async run(call: RecordedCall, answer: () => Promise<Answer>): Promise<Answer> {
    this.calls.push(call);
    for (const watcher of this.watchers) watcher();
    const chain = this.interceptors.get(call.channel) ?? [];
    const next = (at: number): Promise<Answer> => {
      const interceptor = chain[at];
      return interceptor ? interceptor(call, () => next(at - 1)) : answer();
    };
    return next(chain.length - 1);
  }

  intercept(channel: string, interceptor: Interceptor): () => void {
    this.interceptors.set(channel, [...(this.interceptors.get(channel) ?? []), interceptor]);
    return () => {
      const left = (this.interceptors.get(channel) ?? []).filter(each => each !== interceptor);
      this.interceptors.set(channel, left);
    };
  }

  /** Answers the channel otherwise than the box would. */
  answer<C extends BoxChannel>(
    channel: C,
    handler: (...args: BoxArgs<C>) => BoxReply<C> | Promise<BoxReply<C>>,
  ): () => void {
    return this.intercept(channel, async ({ args }) => answered(await handler(...(args as BoxArgs<C>))));
  }

  /** The box does its work at once and answers late. */
  delay(channel: Asked, ms: number): () => void {
    return this.intercept(channel, async (_, answer) => {
      const reply = await answer();
      await new Promise(resolve => setTimeout(resolve, ms));
      return reply;
    });
  }

  /** Refuses the next calls with this error; "network" breaks the connection instead. */
  fail(channel: Asked, error: string, times = Number.POSITIVE_INFINITY): () => void {
    let left = times;
    return this.intercept(channel, async (_, answer) => {
      if (left <= 0) return answer();
      left -= 1;
      return error === 'network' ? null : reply(500, { error });
    });
  }

  /**
   * Keeps calls waiting before the box sees them, or with "replies" the answers that it gave at once:
   * let go in another order, these arrive out of order.
   */
  hold(channel: Asked, what: 'calls' | 'replies' = 'calls'): Held {
    const waiting: { call: RecordedCall; go: () => void }[] = [];
    const watchers = new Set<() => void>();
    const stop = this.intercept(channel, async (call, answer) => {
      const early = what === 'replies' ? await answer() : undefined;
      await new Promise<void>(go => {
        waiting.push({ call, go });
        for (const watcher of watchers) watcher();
      });
      return early === undefined ? answer() : early;
    });
    return {
      get waiting() {
        return waiting.map(({ call }) => call);
      },
      arrived: (count = 1) =>
        until(watchers, () => (waiting.length >= count ? true : undefined), `${count} ${channel}`).then(
          () => {},
        ),
      release: (at = 0) => waiting.splice(at, 1)[0]?.go(),
      end: () => {
        stop();
        for (const { go } of waiting.splice(0)) go();
      },
    };
  }

  /** The next call of the channel that no earlier wait has taken, whether it came already or not. */
  waitForCall<A extends Asked>(
    channel: A,
    matches: (...args: RecordedCall<A>['args']) => boolean = () => true,
  ): Promise<RecordedCall<A>> {
    return until(
      this.watchers,
      () => {
        const call = this.calls.find(
          each =>
            each.channel === channel &&
            !this.seen.has(each) &&
            matches(...(each.args as RecordedCall<A>['args'])),
        );
        if (call) this.seen.add(call);
        return call as RecordedCall<A> | undefined;
      },
      channel,
    );
  }
}

const PATIENCE_MS = 40_000;

/** Looks now, and again at every notice, until there is something. */
function until<T>(watchers: Set<() => void>, look: () => T | undefined, what: string): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      watchers.delete(watcher);
      reject(new Error(`The box waited ${PATIENCE_MS / 1000} s for ${what}.`));
    }, PATIENCE_MS);
    const watcher = () => {
      const found = look();
      if (found === undefined) return;
      clearTimeout(timer);
      watchers.delete(watcher);
      resolve(found);
    };
    watchers.add(watcher);
    watcher();
  });
}
