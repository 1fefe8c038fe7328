/** The page's mirror of the box's handoffs, kept current for as long as somebody shows one. */

import { useEffect } from 'react';
import { create } from 'zustand';
import type { HandoffEvent, HandoffRecord, HandoffSessionInfo } from '../../../shared/handoff.ts';
import { boxApi, installedApi } from '../../foundation/api.ts';
import { ofBox } from '../../foundation/box-left.ts';
import { onPageEvent } from '../../foundation/page-events.ts';
import type { Stops } from '../../foundation/subscriptions.ts';
import { failureText } from '../../rules/failures.ts';
import { keepSame } from '../../rules/keep-same.ts';
import { readRecord, readSessionInfo } from './answers.ts';
import { eventOfRecord, isGone, isNewer } from './handoff.ts';

/** After a failed load the last good record stays beside the error. */
interface RecordEntry {
  /**
   * "expired" drops the record, while "error" keeps it.
   */
  status: 'loading' | 'ready' | 'expired' | 'error';
  record?: HandoffRecord;
  error?: string;
}

interface SessionEntry {
  status: 'loading' | 'ready' | 'error';
  info?: HandoffSessionInfo;
  error?: string;
}

interface HandoffFields {
  records: ReadonlyMap<string, RecordEntry>;
  sessions: ReadonlyMap<string, SessionEntry>;
}

export const useHandoffStore = ofBox(
  create<HandoffFields>(() => ({ records: new Map(), sessions: new Map() })),
);

/**
 * One shared object, so a hook that falls back to it returns the same reference on each render.
 */
const LOADING = { status: 'loading' } as const;
const NO_INFO: HandoffSessionInfo = { records: [], links: null, continuation: null };

export const keptRecord = (id: string) => useHandoffStore.getState().records.get(id)?.record;
export const keptInfo = (sessionId: string) => useHandoffStore.getState().sessions.get(sessionId)?.info;

/**
 * The map is copied because zustand notices changes by reference. Entries under other ids stay the
 * same objects, so their selectors report no change.
 */
const withEntry = <Entry>(entries: ReadonlyMap<string, Entry>, id: string, entry: Entry) =>
  new Map(entries).set(id, keepSame(entries.get(id), entry));
const setRecord = (id: string, entry: RecordEntry) =>
  useHandoffStore.setState(({ records }) => ({ records: withEntry(records, id, entry) }));
const setSession = (id: string, entry: SessionEntry) =>
  useHandoffStore.setState(({ sessions }) => ({ sessions: withEntry(sessions, id, entry) }));

/** Answers that arrive out of order never roll a record back. */
export function applyRecord(incoming: HandoffRecord): void {
  const kept = keptRecord(incoming.id);
  // On equal times the incoming record wins, and a missing time counts as 0: a kept 7 beats an
  // incoming 5, but gives way to another 7. The status becomes ready either way, which clears an
  // earlier error.
  setRecord(incoming.id, { status: 'ready', record: kept && isNewer(kept, incoming) ? kept : incoming });
}

/**
 * The patch overrides what is kept, and the empty info fills in the rest when nothing was loaded
 * yet.
 */
export const patchSessionInfo = (sessionId: string, patch: Partial<HandoffSessionInfo>): void =>
  setSession(sessionId, { status: 'ready', info: { ...NO_INFO, ...keptInfo(sessionId), ...patch } });

const recordLoads = ofBox(new Map<string, Promise<void>>());
const sessionLoads = ofBox(new Map<string, Promise<HandoffSessionInfo | null>>());
/** Asked for again while their load was under way, which may have missed the change. */
const staleSessions = ofBox(new Set<string>());

function sharedLoad<T>(loads: Map<string, Promise<T>>, id: string, load: (id: string) => Promise<T>) {
  // The entry is removed once the load settles, so the next call reads afresh. The removal runs
  // asynchronously and so can't come before the set below.
  const running = loads.get(id) ?? load(id).finally(() => loads.delete(id));
  loads.set(id, running);
  return running;
}

async function fetchRecord(id: string): Promise<void> {
  // A reload leaves the present entry in place, so what is on show doesn't fall back to loading.
  if (!useHandoffStore.getState().records.has(id)) setRecord(id, LOADING);
  try {
    const record = readRecord((await boxApi().handoffGet({ id }))?.handoff);
    // A missing or different record is thrown as "expired", the word that isGone recognises in the
    // catch below.
    if (record?.id !== id) throw new Error('expired');
    applyRecord(record);
  } catch (error) {
    if (isGone(error)) setRecord(id, { status: 'expired' });
    else setRecord(id, { status: 'error', record: keptRecord(id), error: failureText(error) });
  }
}

async function fetchSession(sessionId: string): Promise<HandoffSessionInfo | null> {
  if (!useHandoffStore.getState().sessions.has(sessionId)) setSession(sessionId, LOADING);
  try {
    const info = readSessionInfo(await boxApi().handoffList({ sessionId }));
    // Records also go into the store one by one, where a newer kept copy outlasts the one in this
    // answer.
    for (const record of info.records) applyRecord(record);
    setSession(sessionId, { status: 'ready', info });
    return info;
  } catch (error) {
    setSession(sessionId, { status: 'error', info: keptInfo(sessionId), error: failureText(error) });
    return null;
  }
}

/** Never fails: the entry tells how it went. */
export const loadRecord = (id: string): Promise<void> => sharedLoad(recordLoads, id, fetchRecord);

/** Null when it failed. However many ask during one load, one more follows it. */
export async function loadSession(sessionId: string): Promise<HandoffSessionInfo | null> {
  const running = sessionLoads.get(sessionId);
  if (running) {
    staleSessions.add(sessionId);
    await running;
    // The callers that waited share one mark. The first to resume removes it and starts the
    // follow-up load; the others find it gone and return the info kept by then, without waiting
    // for that load.
    if (!staleSessions.delete(sessionId)) return keptInfo(sessionId) ?? null;
  }
  return sharedLoad(sessionLoads, sessionId, fetchSession);
}

/** Only what somebody has asked for before is read again. */
function refreshForEvent({ id, fromSessionId, successorId }: HandoffEvent): void {
  const { records, sessions } = useHandoffStore.getState();
  if (records.has(id)) void loadRecord(id);
  for (const sessionId of [fromSessionId, successorId]) {
    if (sessionId && sessions.has(sessionId)) void loadSession(sessionId);
  }
}

/** What nobody shows any more is forgotten instead. */
function refreshAll(): void {
  const shown: ReadonlySet<unknown> = new Set([...subscribers].flatMap(({ shows }) => shows ?? []));
  // A record stays while a subscriber shows it or either of its two sessions. An entry without a
  // record is judged by its own id.
  const isWanted = ([id, { record }]: [string, RecordEntry]) =>
    [id, record?.fromSessionId, record?.successorId].some(each => shown.has(each));
  useHandoffStore.setState(held => ({
    records: new Map([...held.records].filter(isWanted)),
    sessions: new Map([...held.sessions].filter(([id]) => shown.has(id))),
  }));
  // Read again after the pruning, so that dropped entries aren't loaded back in.
  const { records, sessions } = useHandoffStore.getState();
  for (const id of records.keys()) void loadRecord(id);
  for (const id of sessions.keys()) void loadSession(id);
}

/**
 * With just a listener, a subscriber hears events but keeps no entry from being forgotten by
 * refreshAll.
 */
interface Subscriber {
  /** The id of a record or a session. */
  shows?: string;
  listener?: (event: HandoffEvent) => void;
}

/**
 * Held by object identity, so two views of one id count separately and either can leave without
 * the other.
 */
const subscribers = new Set<Subscriber>();
let attached: Stops = [];

function tell(event: HandoffEvent): void {
  // The reloads start here but aren't awaited, so a listener may run before their answers are in
  // the store.
  refreshForEvent(event);
  for (const { listener } of subscribers) {
    // One listener that throws must not keep the event from the rest.
    try {
      listener?.(event);
    } catch (error) {
      console.error('[handoff] listener threw', error);
    }
  }
}

/** Tells of a record at once, ahead of the box's own event. */
export function announceRecord(record: HandoffRecord): void {
  // Applied first, so listeners find the record in the store, and the refresh that follows counts
  // it as known and reads it again.
  applyRecord(record);
  tell(eventOfRecord(record));
}

function detach(): void {
  for (const stop of attached) stop?.();
}

function attach(): void {
  const { onHandoff, onStreamEvent } = installedApi();
  attached = [
    onHandoff?.(tell),
    onStreamEvent?.(({ sub }) => sub === 'resync' && refreshAll()),
    onPageEvent('brelo-api-installed', () => {
      // The handlers hang on the api object that was installed before, so they move to the new
      // one. Events may have been missed in between, hence the full refresh.
      detach();
      attach();
      refreshAll();
    }),
  ];
}

export function subscribeHandoff(subscriber: Subscriber): () => void {
  // The first subscriber connects to the box's events and the last to leave disconnects, so any
  // number of views share one set of handlers.
  if (subscribers.size === 0) attach();
  subscribers.add(subscriber);
  return () => {
    // The delete is false on a repeated call, so stopping twice can't detach twice.
    if (subscribers.delete(subscriber) && subscribers.size === 0) detach();
  };
}

export function useHandoffRecord(id: string): RecordEntry {
  useEffect(() => {
    // A record that a session's load already brought in is shown without another request.
    if (!useHandoffStore.getState().records.has(id)) void loadRecord(id);
    return subscribeHandoff({ shows: id });
  }, [id]);
  return useHandoffStore(({ records }) => records.get(id)) ?? LOADING;
}

/** Null asks nothing. */
export function useHandoffSession(sessionId: string | null): SessionEntry | null {
  useEffect(() => {
    if (sessionId === null) return;
    // Unlike a single record, a session is read again on each mount, even when an entry is held.
    void loadSession(sessionId);
    return subscribeHandoff({ shows: sessionId });
  }, [sessionId]);
  return useHandoffStore(({ sessions }) => (sessionId === null ? null : (sessions.get(sessionId) ?? null)));
}
