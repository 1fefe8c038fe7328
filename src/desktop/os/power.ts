/** Whether somebody sits at the machine, and when it sleeps. */
import type { PowerEvent, Stop } from '../api.ts';
import { Listeners } from '../listeners.ts';
import { listenTo } from './command.ts';

/** The browser tells of an idle user only after this long. */
const IDLE_AFTER_MS = 60_000;
const TICK_MS = 10_000;

export interface UserState {
  idle: boolean;
  locked: boolean;
}

export class Power {
  private idleSince: number | undefined;
  private locked = false;
  private watching = false;
  private readonly listeners = new Listeners<PowerEvent>();

  constructor(
    private readonly platform: string,
    /** Makes the windows watch for an idle user. Not called before somebody needs to know. */
    private readonly watchUser: () => void,
  ) {}

  userChanged({ idle, locked }: UserState): void {
    if (!idle) this.idleSince = undefined;
    else this.idleSince ??= Date.now() - IDLE_AFTER_MS;
    if (locked === this.locked) return;
    this.locked = locked;
    this.listeners.tell(locked ? 'lock' : 'unlock');
  }

  idleSeconds(): number {
    this.watch();
    return this.idleSince === undefined ? 0 : Math.floor((Date.now() - this.idleSince) / 1000);
  }

  on(callback: (event: PowerEvent) => void): Stop {
    this.watch();
    return this.listeners.add(callback);
  }

  private watch(): void {
    if (this.watching) return;
    this.watching = true;
    this.watchUser();
    const tell = (event: PowerEvent) => this.listeners.tell(event);
    watchClock(tell);
    if (this.platform === 'linux') watchLogin(tell);
  }
}

/** After a sleep the clock has jumped. Every system shows that, if only afterwards. */
function watchClock(tell: (event: PowerEvent) => void): void {
  let last = Date.now();
  const tick = () => {
    const now = Date.now();
    if (now - last > 3 * TICK_MS) tell('resume');
    last = now;
  };
  setInterval(tick, TICK_MS).unref();
}

const SLEEP = "type='signal',interface='org.freedesktop.login1.Manager',member='PrepareForSleep'";

/** Linux says beforehand that it will sleep. */
function watchLogin(tell: (event: PowerEvent) => void): void {
  listenTo(['dbus-monitor', '--system', SLEEP], text => {
    const asleep = /boolean (true|false)/.exec(text)?.[1];
    if (asleep) tell(asleep === 'true' ? 'suspend' : 'resume');
  });
}
