/** The frames of the box's event stream: the page reads them from a socket, the host as server-sent events. */

import type {
  AgentFile,
  AppControl,
  CtoState,
  DelegateUpdate,
  DesktopNotifyPayload,
  ProgressRecord,
  ServerUpdateOffer,
  ServerUpdateProgress,
  UpgradeStatus,
  UsageAlertFrame,
  UsageSnapshot,
} from './box-services.ts';
import type { HandoffEvent } from './handoff.ts';
import type { ResyncMarker, RunningSet, SyncPayload, WindowStatusEntry } from './workspace.ts';

/** A live frame of one chat session. After a reconnect one comes with `sub` "resync" and no session. */
export interface StreamEnvelope {
  sub: string;
  sessionId: string;
  payload: unknown;
}

export interface PtyEvent {
  sessionKey: string;
  kind: 'data' | 'exit';
  data?: string;
  code?: number;
}

/** What the listeners of each frame kind are given. */
export interface FramePayloads {
  opencode: { type: string; properties: Record<string, unknown> };
  pty: PtyEvent;
  status: WindowStatusEntry[];
  screenshot: Record<string, unknown>;
  agentFile: AgentFile;
  desktopNotify: DesktopNotifyPayload;
  serverUpdateAvailable: ServerUpdateOffer;
  serverUpdateProgress: ServerUpdateProgress;
  upgrade: UpgradeStatus;
  'delegate.updated': DelegateUpdate;
  'usage.updated': { snapshots: UsageSnapshot[] };
  'accounts.updated': unknown;
  'accounts.moved': { sessionId: string };
  'usage-stopped.updated': unknown;
  'model-prefs.updated': unknown;
  'models.updated': unknown;
  'usage.alert': UsageAlertFrame;
  'progress.updated': ProgressRecord;
  appControl: AppControl;
  handoff: HandoffEvent;
  media: Record<string, unknown>;
  widget: Record<string, unknown>;
  stream: StreamEnvelope;
  runningSet: RunningSet;
  sync: SyncPayload | ResyncMarker;
  ctoState: CtoState;
  'routines.updated': unknown;
}

export type FrameKind = keyof FramePayloads;

/** One frame as it travels. "heartbeat" frames only keep the line alive. */
export interface BusEnvelope {
  kind: FrameKind | 'heartbeat' | (string & {});
  payload?: unknown;
  sub?: string;
  sessionId?: string;
}
