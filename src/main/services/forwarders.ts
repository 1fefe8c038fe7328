/** Hands two kinds of the box's events on to the page, for as long as it doesn't read them itself. */
import type { Stop } from '../../desktop/api.ts';
import type { DesktopNotifyPayload } from '../../shared/box-services.ts';
import { IPC } from '../../shared/channels.ts';
import { recordOf } from '../../shared/records.ts';
import type { ServiceContext } from '../context.ts';
import { createBusConsumer } from './bus.ts';

type ForwarderContext = Pick<ServiceContext, 'config' | 'notify'>;

export const startDesktopNotifications = ({ config, notify }: ForwarderContext): Stop =>
  createBusConsumer({
    config,
    kind: 'desktopNotify',
    onPayload: payload => {
      if (payload) notify(IPC.desktopNotify, payload as DesktopNotifyPayload);
    },
  }).stop;

export const startServerUpdateForwarder = ({ config, notify }: ForwarderContext): Stop =>
  createBusConsumer({
    config,
    kind: 'serverUpdateAvailable',
    onPayload: payload => {
      const { version, notesUrl } = recordOf(payload);
      if (typeof version !== 'string' || version === '') return;
      notify(IPC.serverUpdateAvailable, {
        version,
        notesUrl: typeof notesUrl === 'string' ? notesUrl : null,
      });
    },
  }).stop;
