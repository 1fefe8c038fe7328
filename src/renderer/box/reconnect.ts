/**
 * Keeps one WebSocket open: reconnects after a drop with growing, jittered delays, gives up after a
 * while, and tells its owner when it is back. It knows nothing of what travels on the socket.
 */
import type { ConnectionState } from '../foundation/store/state.ts';

const WS_CONNECTING = 0;
const WS_OPEN = 1;

/** Reconnects that fail for this long end in "closed", and then only a call opens the socket again. */
const DEFAULT_MAX_TOTAL_WINDOW_MS = 600_000;

/** What was read while a socket took longer to open may be old by then, and no frame has told of it. */
const LATE_OPEN_MS = 1000;

/** What is needed of the platform's WebSocket. */
export type WsLike = Pick<WebSocket, 'readyState' | 'onopen' | 'onclose' | 'onerror' | 'onmessage' | 'close'>;

const atLeastZero = (value: number): number => (Number.isFinite(value) ? Math.max(0, value) : 0);

/** Whole milliseconds: the base, doubled for every earlier attempt up to the cap, times the jitter factor. */
export function nextBackoffDelay(attempt: number, base: number, cap: number, jitter: number): number {
  const first = atLeastZero(base);
  const doublings = Math.min(1000, Math.floor(atLeastZero(attempt)));
  const delay = Math.min(first * 2 ** doublings, Math.max(first, atLeastZero(cap)));
  return Math.floor(delay * Math.min(1, atLeastZero(jitter)));
}

interface BackoffOptions {
  /** Milliseconds. */
  base: number;
  /** Milliseconds. */
  max: number;
  /** Off: every delay is its cap. On: anything below it, so that many clients don't return at once. */
  jitter?: boolean;
  /** Uniform in [0, 1). */
  rng?: () => number;
}

export class ExponentialBackoff {
  private attempts = 0;

  constructor(private readonly options: BackoffOptions) {}

  next(): number {
    const { base, max, jitter = true, rng = Math.random } = this.options;
    this.attempts += 1;
    return nextBackoffDelay(this.attempts - 1, base, max, jitter ? rng() : 1);
  }

  reset(): void {
    this.attempts = 0;
  }

  /** Delays handed out since the last reset. */
  attempt(): number {
    return this.attempts;
  }
}

/** A timer that runs once, and of which at most one run is pending. */
class OneShot {
  private pending: ReturnType<typeof setTimeout> | undefined;

  start(ms: number, run: () => void): void {
    this.pending ??= setTimeout(() => {
      this.pending = undefined;
      run();
    }, ms);
  }

  get isPending(): boolean {
    return this.pending !== undefined;
  }

  cancel(): void {
    clearTimeout(this.pending);
    this.pending = undefined;
  }
}

interface ReconnectOptions {
  /** The socket's address now. Throws when no server is configured. */
  url: () => string;
  create: (url: string) => WsLike;
  onMessage: (data: unknown) => void;
  /** An open socket follows a drop, or a long wait for it: frames may have been missed. */
  onReconnect?: () => void;
  onState?: (state: ConnectionState) => void;
  /** `url` or `create` threw. */
  onConfigError?: (error: unknown) => void;
  backoff?: ExponentialBackoff;
  /** Milliseconds; 0 never gives up. */
  maxTotalWindowMs?: number;
}

export class WsReconnectController {
  private socket: WsLike | undefined;
  private state: ConnectionState = { state: 'idle' };
  private readonly backoff: ExponentialBackoff;
  private readonly reconnectTimer = new OneShot();
  private readonly deadlineTimer = new OneShot();
  /** The next successful open counts as a reconnect. */
  private hadDrop = false;
  private openingSince = 0;

  constructor(private readonly options: ReconnectOptions) {
    this.backoff = options.backoff ?? new ExponentialBackoff({ base: 1000, max: 15_000 });
  }

  getState(): ConnectionState {
    return this.state;
  }

  /** Opens at once, even in the middle of a delay, unless a socket is open or on its way. */
  ensure(): void {
    const ready = this.socket?.readyState;
    if (ready !== WS_CONNECTING && ready !== WS_OPEN) this.open();
  }

  markReconnectAndEnsure(): void {
    this.hadDrop = true;
    this.ensure();
  }

  /** The user's own retry: starts the delays and the whole window anew. */
  retryNow(): void {
    if (this.state.state === 'connected') return;
    this.backoff.reset();
    this.deadlineTimer.cancel();
    this.hadDrop = true;
    this.open();
    const { state } = this.getState();
    if (state !== 'connected' && state !== 'closed') this.startDeadline();
  }

  /** Replaces even a socket that says it is open. */
  forceReconnect(): void {
    this.hadDrop = true;
    this.backoff.reset();
    this.open();
  }

  close(reason = 'close'): void {
    this.reconnectTimer.cancel();
    this.deadlineTimer.cancel();
    this.dropSocket();
    this.enter({ state: 'closed', reason });
  }

  private open(): void {
    const { url, create, onMessage, onConfigError } = this.options;
    this.reconnectTimer.cancel();
    this.dropSocket();

    let address: string;
    try {
      address = url();
    } catch (error) {
      onConfigError?.(error);
      this.enter({ state: 'closed', reason: 'no server configured' });
      return;
    }
    // While it reconnects, the user goes on seeing the attempt and its delay.
    if (this.state.state !== 'reconnecting') {
      this.enter({ state: 'connecting', attempt: this.backoff.attempt() + 1 });
    }

    let socket: WsLike;
    try {
      socket = create(address);
    } catch (error) {
      onConfigError?.(error);
      this.scheduleReconnect();
      return;
    }
    this.socket = socket;
    this.openingSince = Date.now();
    socket.onopen = () => this.opened();
    socket.onmessage = event => onMessage(event.data);
    // A failing socket usually reports both; the second finds the reconnect already scheduled.
    socket.onerror = () => this.dropped();
    socket.onclose = () => this.dropped();
  }

  private opened(): void {
    this.backoff.reset();
    this.deadlineTimer.cancel();
    this.enter({ state: 'connected' });
    if (this.hadDrop || Date.now() - this.openingSince > LATE_OPEN_MS) {
      this.hadDrop = false;
      this.options.onReconnect?.();
    }
  }

  private dropped(): void {
    this.hadDrop = true;
    if (this.state.state === 'connected') this.enter({ state: 'stalled', since: Date.now() });
    this.scheduleReconnect();
    this.startDeadline();
  }

  private scheduleReconnect(): void {
    if (this.reconnectTimer.isPending) return;
    const backoffMs = this.backoff.next();
    this.enter({ state: 'reconnecting', attempt: this.backoff.attempt(), backoffMs });
    this.reconnectTimer.start(backoffMs, () => this.open());
  }

  /** Counts from the first drop since the last open socket. */
  private startDeadline(): void {
    const { maxTotalWindowMs = DEFAULT_MAX_TOTAL_WINDOW_MS } = this.options;
    if (maxTotalWindowMs > 0) {
      this.deadlineTimer.start(maxTotalWindowMs, () => this.close('reconnect window exceeded'));
    }
  }

  /** Without its handlers the old socket can't speak up again. */
  private dropSocket(): void {
    const old = this.socket;
    if (old === undefined) return;
    this.socket = undefined;
    old.onopen = old.onmessage = old.onclose = null;
    // One that is closed while it opens still reports an error, and in Node an unheard one is fatal.
    old.onerror = () => {};
    try {
      old.close();
    } catch {
      // It is gone either way.
    }
  }

  private enter(state: ConnectionState): void {
    this.state = state;
    this.options.onState?.(state);
  }
}
