/**
 * The box groups an agent's tool calls into runs and sums each up in a run view. Views arrive inside
 * fetched messages and in live frames, in any order, and across reconnects and box restarts. Kept here,
 * one map per chat session, are the newest that still hold.
 */

import { useSyncExternalStore } from 'react';
import type { MessageQuery } from '../../shared/box-calls.ts';
import type { Message, RunRef, RunView } from '../../shared/transcript.ts';
import { keepSame } from '../rules/keep-same.ts';
import { partsOf } from '../rules/parts.ts';
import { listOf } from '../rules/values.ts';
import { boxApi } from './api.ts';
import { ofBox } from './box-left.ts';
import { createChange } from './change.ts';
import type { RunEpoch } from './store/state.ts';
import { useStore } from './store/store.ts';

/** Views that came before the box had told its epoch. */
interface QueuedRunViews {
  values: RunView[];
  issuedConnGen?: number;
}

export interface RunMap {
  epoch: string | null;
  runs: ReadonlyMap<string, RunView>;
  /** The floor of accepted generations: a part that names an older one has outdated membership. */
  minGen: number;
  queue: readonly QueuedRunViews[];
}

/** The payload of "toolRuns" frames. */
export interface ToolRunsFrame {
  epoch: string;
  gen?: number;
  runs?: (RunView | RunRef)[];
  layout?: { kind: string; id?: string }[];
  /** Names all live runs, not only new ones. */
  full?: boolean;
  /** The box has rebuilt its runs from the transcript. */
  rebuilt?: boolean;
  retired?: string[];
}

interface MergeContext {
  currentEpoch: string | null;
  connGen: number;
  /** The connection under which the views were asked for. Live frames have none. */
  issuedConnGen?: number;
}

const emptyRunMap: RunMap = { epoch: null, runs: new Map(), minGen: 0, queue: [] };

const isRef = (run: RunView | RunRef): run is RunRef => run.ref === true;

export const runViewsOf = (messages: Message[]): RunView[] =>
  messages.flatMap(({ view }) => (view?.runs ?? []).filter((run): run is RunView => !isRef(run)));

function runIdsOfMessages(messages: Message[]): Set<string> {
  const ids = new Set<string>();
  for (const message of messages) {
    for (const { view } of partsOf(message)) if (view?.runId) ids.add(view.runId);
    for (const { id } of message.view?.runs ?? []) ids.add(id);
  }
  return ids;
}

/** A part that names no generation counts as current. */
const hasStaleMembership = (messages: Message[], minGen: number): boolean =>
  minGen > 0 &&
  messages.some(message => partsOf(message).some(({ view }) => view?.gen !== undefined && view.gen < minGen));

function mergeRunViews(
  state: RunMap,
  incoming: readonly (RunView | RunRef)[],
  { currentEpoch, connGen, issuedConnGen }: MergeContext,
): RunMap {
  if (issuedConnGen !== undefined && issuedConnGen < connGen) return state;
  const values = incoming.filter((run): run is RunView => !isRef(run));
  if (currentEpoch === null) {
    return values.length > 0 ? { ...state, queue: [...state.queue, { values, issuedConnGen }] } : state;
  }

  const base =
    state.epoch === currentEpoch ? state : { ...emptyRunMap, epoch: currentEpoch, queue: state.queue };
  const accepted = new Map<string, RunView>();
  let { minGen } = base;
  for (const run of values) {
    const { epoch, gen, seq } = run.rev;
    if (epoch !== currentEpoch || gen < minGen) continue;
    const held = accepted.get(run.id) ?? base.runs.get(run.id);
    if (held && (held.rev.gen > gen || (held.rev.gen === gen && held.rev.seq > seq))) continue;
    minGen = gen;
    const view = keepSame(held, run);
    if (view !== held) accepted.set(run.id, view);
  }
  return accepted.size > 0 ? { ...base, runs: new Map([...base.runs, ...accepted]), minGen } : base;
}

/** Moves a map to the epoch that the box reports, and takes in what was waiting for it. */
function moveToEpoch(state: RunMap, epoch: string | null, connGen = 0): RunMap {
  const isSame = state.epoch === epoch;
  if (isSame && (epoch === null || state.queue.length === 0)) return state;
  const base = isSame ? { ...state, queue: [] } : { ...emptyRunMap, epoch };
  if (epoch === null) return base;
  return state.queue.reduce<RunMap>(
    (map, { values, issuedConnGen }) =>
      mergeRunViews(map, values, { currentEpoch: epoch, connGen, issuedConnGen }),
    base,
  );
}

const withRuns = (map: RunMap, keep: (id: string) => boolean): RunMap['runs'] =>
  new Map([...map.runs].filter(([id]) => keep(id)));

function pruneRunMap(map: RunMap, keep: ReadonlySet<string>): RunMap {
  const isWhole = [...map.runs.keys()].every(id => keep.has(id));
  return isWhole ? map : { ...map, runs: withRuns(map, id => keep.has(id)) };
}

const applyRunRebuild = (map: RunMap, retired: readonly string[], gen: number): RunMap => ({
  ...map,
  runs: withRuns(map, id => !retired.includes(id)),
  minGen: Math.max(map.minGen, gen),
});

const maps = ofBox(new Map<string, RunMap>());
/** By session: the runs that live frames of the current epoch have named. */
const liveIds = ofBox(new Map<string, Set<string>>());
/** Sessions whose outdated transcript is being fetched again. */
const staleRetried = ofBox(new Set<string>());
const { subscribe, notify } = createChange();

export const getRunMap = (sessionId: string): RunMap => maps.get(sessionId) ?? emptyRunMap;

export const useRunMap = (sessionId: string): RunMap =>
  useSyncExternalStore(subscribe, () => getRunMap(sessionId));

function put(sessionId: string, map: RunMap): void {
  if (getRunMap(sessionId) === map) return;
  maps.set(sessionId, map);
  notify();
}

export function forgetRunSession(sessionId: string): void {
  liveIds.delete(sessionId);
  staleRetried.delete(sessionId);
  if (maps.delete(sessionId)) notify();
}

const conn = (): RunEpoch => useStore.getState().runEpoch;

/** At every connect of the socket: what was asked for earlier is refused from now on. */
export const onRunConnection = (): void => useStore.getState().beginRunConnection();

/** At every "runningSet" frame, which is where the box tells its epoch. */
export function onRunEpoch(epoch: string | null | undefined): void {
  useStore.getState().setRunEpoch(epoch ?? null);
  const { connGen } = conn();
  let changed = false;
  liveIds.clear();
  for (const [sessionId, map] of maps) {
    const moved = moveToEpoch(map, epoch ?? null, connGen);
    if (moved === map) continue;
    maps.set(sessionId, moved);
    changed = true;
  }
  if (changed) notify();
}

/** True when the messages place parts in runs that no longer are: they have to be fetched again. */
export function ingestRunMessages(sessionId: string, messages: Message[], issuedConnGen: number): boolean {
  const { epoch, connGen } = conn();
  const views = runViewsOf(messages);
  if (views.length > 0) {
    put(
      sessionId,
      mergeRunViews(getRunMap(sessionId), views, { currentEpoch: epoch, connGen, issuedConnGen }),
    );
  }
  return issuedConnGen >= connGen && hasStaleMembership(messages, getRunMap(sessionId).minGen);
}

function pruneAfterFullFetch(sessionId: string, messages: Message[], issuedConnGen: number): void {
  const { epoch, connGen } = conn();
  if (epoch === null || issuedConnGen < connGen) return;
  const keep = new Set([...runIdsOfMessages(messages), ...(liveIds.get(sessionId) ?? [])]);
  put(sessionId, pruneRunMap(getRunMap(sessionId), keep));
}

/** True when the box has rebuilt the session's runs: its transcript has to be fetched again. */
export function ingestRunFrame(sessionId: string, frame: ToolRunsFrame): boolean {
  const { epoch, connGen } = conn();
  const runs = listOf(frame.runs);
  if (epoch === null || epoch === frame.epoch) {
    const live = new Set(frame.full ? [] : liveIds.get(sessionId));
    for (const { id } of runs) live.add(id);
    for (const { kind, id } of listOf(frame.layout)) if (kind === 'run' && id) live.add(id);
    liveIds.set(sessionId, live);
  }
  const merged = mergeRunViews(getRunMap(sessionId), runs, { currentEpoch: epoch, connGen });
  const isRebuild = frame.rebuilt === true && frame.epoch === epoch;
  put(sessionId, isRebuild ? applyRunRebuild(merged, frame.retired ?? [], frame.gen ?? 0) : merged);
  return isRebuild;
}

/** Lets one outdated transcript cause one more fetch, until a fresh one has come. */
function staleOnce(sessionId: string, isStale: boolean, onStale?: () => void): void {
  if (!isStale) {
    staleRetried.delete(sessionId);
  } else if (!staleRetried.has(sessionId)) {
    staleRetried.add(sessionId);
    onStale?.();
  }
}

/** Fetches messages and takes in the run views that they carry. */
export async function opencodeMessagesTracked(
  sessionId: string,
  query?: MessageQuery,
  onStale?: () => void,
): Promise<Message[]> {
  const { connGen } = conn();
  const messages = (await boxApi().opencodeMessages(sessionId, query)).filter(isMessage);
  const isStale = ingestRunMessages(sessionId, messages, connGen);
  pruneAfterFullFetch(sessionId, messages, connGen);
  staleOnce(sessionId, isStale, onStale);
  return messages;
}

/** One without an id has no place in a transcript. */
const isMessage = (message: Message | null): boolean => typeof message?.info?.id === 'string';

export async function opencodeMessageTracked(
  sessionId: string,
  messageId: string,
  query?: Omit<MessageQuery, 'limit'>,
  onStale?: () => void,
): Promise<Message | null> {
  const { connGen } = conn();
  const message = await boxApi().opencodeMessage(sessionId, messageId, query);
  if (!message || !isMessage(message)) return null;
  staleOnce(sessionId, ingestRunMessages(sessionId, [message], connGen), onStale);
  return message;
}
