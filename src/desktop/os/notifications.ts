/** Notifications under the application's own name and icon, through a Linux desktop's service. */
import type { MessageBus } from '@homebridge/dbus-native';
import type { NotificationEnd, PageNotification } from '../chromium/page-scripts/wire.ts';

export interface Sender {
  appName: string;
  /** The desktop entry's name, by which the desktop groups them and knows the user's choices. */
  entry: string;
  /** A file. */
  icon: string;
}

const NAME = 'org.freedesktop.Notifications';
const SERVICE = { destination: NAME, interface: NAME, path: '/org/freedesktop/Notifications' };
const BUS = {
  destination: 'org.freedesktop.DBus',
  interface: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
};
/** The service may have to be started first. */
const PATIENCE_MS = 5000;

/** The body is read as markup. */
const escaped = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');

function call(bus: MessageBus, message: object): Promise<unknown> {
  return new Promise((resolve, reject) => {
    setTimeout(reject, PATIENCE_MS, new Error('no answer')).unref();
    bus.invoke(message, (error, value) => (error ? reject(error) : resolve(value)));
  });
}

export class Notifications {
  /** Stays open: a click is told only to the connection that asked. */
  private bus: Promise<MessageBus> | undefined;
  private readonly shown = new Map<unknown, { tag: string; end(how: NotificationEnd): void }>();
  /** One after the other, since a notification needs the id of the one that it replaces. */
  private last: Promise<unknown> = Promise.resolve();

  constructor(
    /** The session bus; none where the desktop has no such thing. */
    private readonly address: string | undefined,
    private readonly sender: Sender,
  ) {}

  /** Settles when the notification is over. */
  show(notification: PageNotification): Promise<NotificationEnd> {
    return new Promise(end => {
      this.last = this.last.then(() => this.notify(notification, end)).catch(() => end('unavailable'));
    });
  }

  private async notify({ title, body, tag }: PageNotification, end: (how: NotificationEnd) => void) {
    if (!this.address) return end('unavailable');
    this.bus ??= this.connect(this.address);
    const { appName, entry, icon } = this.sender;
    const [replaced = 0] = [...this.shown].find(([, other]) => tag !== '' && other.tag === tag) ?? [];
    const hints = [['desktop-entry', ['s', entry]]];
    const id = await call(await this.bus, {
      ...SERVICE,
      member: 'Notify',
      signature: 'susssasa{sv}i',
      body: [appName, replaced, icon, title, escaped(body), ['default', 'Open'], hints, -1],
    });
    this.end(replaced, 'closed');
    this.shown.set(id, { tag, end });
  }

  private end(id: unknown, how: NotificationEnd): void {
    this.shown.get(id)?.end(how);
    this.shown.delete(id);
  }

  private async connect(busAddress: string): Promise<MessageBus> {
    const { default: dbus } = await import('@homebridge/dbus-native');
    // The library would want compiled code for a socket without a file; Node has it built in.
    const abstract = /^unix:abstract=([^,;]+)/.exec(busAddress)?.[1];
    const bus = (dbus as unknown as { sessionBus(options: object): MessageBus }).sessionBus(
      abstract ? { socket: `\0${abstract}` } : { busAddress },
    );
    bus.connection.on('message', ({ interface: from, member, body }) => {
      if (from !== NAME) return;
      if (member === 'ActionInvoked') this.end(body[0], 'clicked');
      if (member === 'NotificationClosed') this.end(body[0], 'closed');
    });
    const lost = new Promise<never>((_, reject) => bus.connection.on('error', reject).on('end', reject));
    lost.catch(() => (this.bus = undefined));
    const match = { ...BUS, member: 'AddMatch', signature: 's', body: [`type='signal',interface='${NAME}'`] };
    await Promise.race([call(bus, match), lost]);
    return bus;
  }
}
