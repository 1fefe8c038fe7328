/** What the host gives to each service that works beside the page. */
import type { DesktopShell } from '../desktop/api.ts';
import type { HostNotices, NoticeChannel } from '../shared/bridge.ts';
import type { LocalConfig } from '../shared/config.ts';

export type Notify = <C extends NoticeChannel>(channel: C, payload: HostNotices[C]) => void;

export interface ServiceContext {
  shell: DesktopShell;
  /** The live record: ask at each use, so that a pairing or its end is seen without a restart. */
  config: () => LocalConfig;
  /** Tells the main window, if there is one. */
  notify: Notify;
}

/** The running services, as the host ends them. */
export interface Services {
  /** The last window has closed: nobody is left to be told of a screenshot. */
  stopScreenshots(): void;
  /** Before the host quits: everything, in order. */
  stop(): void;
}
