/** How a session window's status follows from what the box and the live stream say. */
import type { AttentionKind, Project, WindowStatusEntry } from '../../../shared/workspace.ts';
import { type Place, placeOf, resolveSessionOwner, samePlace, sessionOwners } from '../../rules/place.ts';
import type { StoreFields, WindowStatus } from './state.ts';

type StatusMap = StoreFields['status'];

/** What the rules read of the store, and the two fields that they write. */
type StatusFields = Pick<
  StoreFields,
  'projects' | 'activeProjectName' | 'activeWindowByProject' | 'status' | 'liveRunning'
>;
type StatusPatch = Partial<Pick<StoreFields, 'status' | 'liveRunning'>>;

const IDLE: WindowStatus = {
  running: false,
  subagents: 0,
  attention: false,
  attentionKind: null,
  lastMessageAt: null,
  progressLabel: null,
};

/** The agent waits for an answer. Its run's end makes that stale. */
const awaitsAnswer = (kind: AttentionKind | null | undefined): boolean =>
  kind === 'question' || kind === 'permission';

/** The user is looking at the window, so a finished run there is no news. */
const isShown = (state: StatusFields, { project, window }: Place): boolean =>
  state.activeProjectName === project && state.activeWindowByProject[project] === window;

const STATUS_KEYS = Object.keys(IDLE) as (keyof WindowStatus)[];

const sameRecord = (a: WindowStatus, b: WindowStatus): boolean =>
  STATUS_KEYS.every(key => (a[key] ?? null) === (b[key] ?? null));

function withRecord(status: StatusMap, { project, window }: Place, record: WindowStatus): StatusMap {
  const old = status[project]?.[window];
  if (old && sameRecord(old, record)) return status;
  return { ...status, [project]: { ...status[project], [window]: record } };
}

/** Rewrites the record of the window that shows a chat session, if one does. */
function withSession(
  state: StatusFields,
  sessionId: string,
  next: (old: WindowStatus, elsewhere: boolean) => WindowStatus,
): StatusMap {
  const owner = resolveSessionOwner(state.projects, sessionId);
  if (!owner) return state.status;
  const old = state.status[owner.project]?.[owner.window] ?? IDLE;
  const record = next(old, !isShown(state, owner));
  return record === old ? state.status : withRecord(state.status, owner, record);
}

function withLive(live: StoreFields['liveRunning'], sessionId: string, running: boolean) {
  if (running) return live[sessionId] ? live : { ...live, [sessionId]: true as const };
  if (!live[sessionId]) return live;
  const { [sessionId]: _, ...rest } = live;
  return rest;
}

export const chatRunning = (
  state: StatusFields,
  sessionId: string,
  running: boolean,
  now: number,
): StatusPatch => ({
  liveRunning: withLive(state.liveRunning, sessionId, running),
  status: withSession(state, sessionId, (old, elsewhere) => {
    const ended = old.running && !running;
    const stale = ended && awaitsAnswer(old.attentionKind);
    const attention = stale ? elsewhere : old.attention || (ended && elsewhere);
    const kind = stale || old.attentionKind === 'idle' ? null : old.attentionKind;
    return {
      ...old,
      running,
      attention,
      attentionKind: kind ?? (attention ? 'idle' : null),
      lastMessageAt: running === old.running ? old.lastMessageAt : now,
    };
  }),
});

/**
 * A status goes where its session goes: projects are renamed, windows renumbered, and the numbers of closed ones
 * used again.
 */
export function followSessions({ projects, status }: StatusFields, next: Project[]): StatusMap {
  const places = sessionOwners(next);
  const moved = [...sessionOwners(projects)].filter(
    ([sessionId, place]) => !samePlace(place, places.get(sessionId)),
  );
  let followed = status;
  for (const [, { project, window }] of moved) {
    const { [window]: left, ...others } = followed[project] ?? {};
    if (left) followed = { ...followed, [project]: others };
  }
  for (const [sessionId, { project, window }] of moved) {
    const place = places.get(sessionId);
    const record = status[project]?.[window];
    if (place && record) followed = withRecord(followed, place, record);
  }
  return followed;
}

/** A run is often told of before the window that shows it. */
export function withLiveRuns(state: StatusFields): StatusMap {
  let { status } = state;
  for (const sessionId of Object.keys(state.liveRunning)) {
    status = withSession({ ...state, status }, sessionId, old =>
      old.running ? old : { ...old, running: true },
    );
  }
  return status;
}

/** Null clears the wait. What only says that a run has ended is no news on the window in view. */
export const chatAttention = (
  state: StatusFields,
  sessionId: string,
  kind: AttentionKind | null,
): StatusPatch => ({
  status: withSession(state, sessionId, (old, elsewhere) => {
    const attention = Boolean(kind) && (awaitsAnswer(kind) || kind === 'blocked' || elsewhere);
    return { ...old, attention, attentionKind: attention ? kind : null };
  }),
});

export const chatProgress = (state: StatusFields, sessionId: string, label: string | null): StatusPatch => ({
  status: withSession(state, sessionId, old =>
    (old.progressLabel ?? null) === label ? old : { ...old, progressLabel: label },
  ),
});

/** The box's set is the truth: what it lacks has ended, what it names runs. */
export function runningSet(state: StatusFields, sessionIds: string[], now: number): StatusPatch {
  const running = new Set(sessionIds);
  const believed = new Set(Object.keys(state.liveRunning));
  for (const [sessionId, { project, window }] of sessionOwners(state.projects)) {
    if (state.status[project]?.[window]?.running) believed.add(sessionId);
  }
  let next = state;
  for (const sessionId of new Set([...believed, ...running])) {
    next = { ...next, ...chatRunning(next, sessionId, running.has(sessionId), now) };
  }
  return { status: next.status, liveRunning: next.liveRunning };
}

/**
 * The box's list of terminal windows. Chat windows keep what the live stream told of them, and
 * terminals that the list no longer names lose their record.
 */
export function statusBatch(state: StatusFields, batch: WindowStatusEntry[]): StatusPatch {
  const next = new Map<string, Map<number, WindowStatus>>();
  const put = (project: string, index: number, record: WindowStatus) =>
    next.set(project, (next.get(project) ?? new Map()).set(index, record));
  for (const { tmuxSession, windows } of state.projects) {
    for (const { index, opencodeSessionId } of windows) {
      const old = state.status[tmuxSession]?.[index];
      if (opencodeSessionId && old) put(tmuxSession, index, old);
    }
  }
  for (const { session: project, windowIndex: window, running, subagents } of batch) {
    if (next.get(project)?.has(window)) continue;
    const old = state.status[project]?.[window];
    const ended = old?.running === true && !running && !isShown(state, { project, window });
    const record = { ...IDLE, running, subagents, attention: old?.attention === true || ended };
    put(project, window, old && sameRecord(old, record) ? old : record);
  }
  return { status: keepMaps(state.status, next) };
}

/** The held maps where the new ones hold the very same records. */
function keepMaps(held: StatusMap, byProject: Map<string, Map<number, WindowStatus>>): StatusMap {
  const sameEntries = <T>(a: Record<string, T> | undefined, b: Record<string, T>): boolean =>
    a !== undefined &&
    Object.keys(a).length === Object.keys(b).length &&
    Object.keys(b).every(key => a[key] === b[key]);
  // Never by assignment: a project may be called "__proto__".
  const next: StatusMap = Object.fromEntries(
    [...byProject].map(([project, byIndex]) => {
      const [old, records] = [held[project], Object.fromEntries(byIndex)];
      return [project, old && sameEntries(old, records) ? old : records];
    }),
  );
  return sameEntries(held, next) ? held : next;
}

export function clearAttention(status: StatusMap, place: Place): StatusMap {
  const old = status[place.project]?.[place.window];
  return old ? withRecord(status, place, { ...old, attention: false, attentionKind: null }) : status;
}

export function withoutBlocking(status: StatusMap): StatusMap {
  let next = status;
  for (const [project, records] of Object.entries(status)) {
    for (const [index, { attention, attentionKind }] of Object.entries(records)) {
      if (attention && awaitsAnswer(attentionKind))
        next = clearAttention(next, { project, window: Number(index) });
    }
  }
  return next;
}

/** Fills in when each session last spoke, where nothing live has told it yet. */
export function withMessageTimes(state: StatusFields, updatedAt: ReadonlyMap<string, number>): StatusMap {
  let next = state.status;
  for (const project of state.projects) {
    for (const window of project.windows) {
      const place = placeOf({ project, window });
      const time = updatedAt.get(window.opencodeSessionId ?? '');
      const old = next[place.project]?.[place.window] ?? IDLE;
      if (time === undefined || old.lastMessageAt != null) continue;
      next = withRecord(next, place, { ...old, lastMessageAt: time });
    }
  }
  return next;
}
