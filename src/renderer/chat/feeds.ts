/** What the panel tells of a session beside its transcript: read from the box, or worked out of what is held. */

import { useEffect, useMemo, useRef, useState } from 'react';
import type { DelegateJob, ProgressRecord } from '../../shared/box-services.ts';
import type { CachePayload, ProviderModel } from '../../shared/chat.ts';
import type { Message, TodoItem } from '../../shared/transcript.ts';
import { boxApi } from '../foundation/api.ts';
import { useBoxCapability } from '../foundation/capabilities.ts';
import { nowMs } from '../foundation/clock.ts';
import { useModelCatalog } from '../foundation/model-catalog.ts';
import { useStore } from '../foundation/store/store.ts';
import { usePoll, useRead } from '../foundation/use-read.ts';
import { contextModelLabel } from '../header/context.ts';
import type { StaleCache } from '../header/context-pill.tsx';
import { failureText } from '../rules/failures.ts';
import { keepSame, sharedHead } from '../rules/keep-same.ts';
import { modelRefIn } from '../rules/models.ts';
import { isTodoWrite, partsOf, readOnce, readTodos } from '../rules/parts.ts';
import { numOrNull, strOrNull } from '../rules/values.ts';
import type { LiveFields } from '../stream/live-fields.ts';
import type { SessionStream } from '../stream/session-stream.ts';
import type { TranscriptState } from '../stream/transcript.ts';
import { progressAttentionKind } from '../stream/turns.ts';
import { useLive } from '../stream/use-live.ts';
import { selectActiveTodos } from '../transcript/list/todos.ts';
import {
  type BackgroundCard,
  collectFinishedKeys,
  deriveBackgroundCards,
  isCardCandidate,
} from '../transcript/tools/jobs.ts';

/** A cache is called cold a moment after it went, so that the figure is never early. */
const STALE_MARGIN_MS = 50;
const BRANCH_POLL_MS = 5000;

/** The agent's own record of how far it has come. The sidebar tells of it too. */
export function useProgress(sessionId: string): ProgressRecord | null {
  // The event reports every session's progress, so the handler compares ids before it asks for
  // another read.
  const { data: progress } = useRead(sessionId, () => boxApi().progressGet(sessionId), {
    changes: (api, changed) => [
      api.onProgressUpdated?.(({ sessionID }) => sessionID === sessionId && changed()),
    ],
  });
  // A label counts only while the state is 'working'. In any other state null is stored, which
  // takes the old label away.
  const label = progress?.state === 'working' ? strOrNull(progress.label) : null;
  useEffect(() => useStore.getState().setChatProgressLabel(sessionId, label), [sessionId, label]);

  const attention = progressAttentionKind(progress?.state);
  // biome-ignore lint/correctness/useExhaustiveDependencies: an answered card takes the mark away, the next record brings it back.
  useEffect(() => {
    if (attention) useStore.getState().setChatAttention(sessionId, attention);
  }, [sessionId, attention, progress]);
  // Clearing stands in an effect of its own, without the record among its dependencies. A new
  // record with the same kind of attention therefore sets the mark again above, but doesn't first
  // wipe it here. The mark goes when the kind or the session changes, or on unmount.
  useEffect(() => {
    if (attention) return () => useStore.getState().setChatAttention(sessionId, null);
  }, [sessionId, attention]);
  return progress;
}

/** What the box's optimizer has saved this session, in percent. */
export function useOptimizerSaving(sessionId: string): number {
  const { data } = useRead(sessionId, async () => {
    // The share comes as a fraction and leaves as a whole percentage: 0.127 becomes 13. An
    // unsupported optimizer, a session that isn't listed and a value that is no number all give 0.
    const { supported, bySession } = await boxApi().optimizerSummary();
    const saved = supported ? bySession?.find(({ sessionID }) => sessionID === sessionId)?.savedPct : 0;
    return Math.round(100 * (numOrNull(saved) ?? 0));
  });
  return data ?? 0;
}

/** A session that belongs to a background job is only watched. */
export function useWatchedJob(sessionId: string) {
  // Only a plain true counts. While the capability is unknown or absent, the key below is null
  // instead of the session's id.
  const isKnown = useBoxCapability('chat-cards-1') === true;
  const { data: answer, reload } = useRead(
    isKnown ? sessionId : null,
    () => boxApi().delegateJobForSession(sessionId),
    {
      // Unlike the progress event, this one isn't filtered by session: an update of any job asks
      // for the answer again.
      changes: (api, changed) => [api.onDelegateUpdated?.(changed)],
    },
  );
  const [error, setError] = useState<string | null>(null);
  // The job is handed out only when the box marks the session read-only. Otherwise the view is
  // null, and both stop and goToParent return at once.
  const view = answer?.readOnly ? (answer.job ?? null) : null;

  // A failure can come in two ways, as a reply with ok false or as a thrown error, and both end in
  // the same error text. The last error is cleared before each try, so that it can't be taken for
  // the new outcome.
  const stop = async () => {
    if (!view?.stoppable) return;
    setError(null);
    try {
      // Only an explicit false is a refusal; a reply without the field counts as success. After a
      // success the job is read again, as the reply itself doesn't change the view.
      const reply = await boxApi().delegateStop(view.id);
      if (reply.ok === false) setError(reply.error || reply.reason || 'The job could not be stopped');
      else void reload();
    } catch (cause) {
      setError(failureText(cause, "Couldn't stop the job"));
    }
  };
  const goToParent = () => {
    if (!view?.parent) return;
    const { project, windowIndex } = view.parent;
    useStore.getState().setActive({ project, window: windowIndex });
  };
  return { view, error, stop, goToParent };
}

/**
 * The poll and the result are apart: the poll has the stream refresh its branch, and the value is
 * read from the stream's store. An inactive panel or an empty folder gives the poll a null key,
 * yet the last known branch is still returned.
 */
export function useBranch(stream: SessionStream, folder: string, isActive: boolean): string | null {
  usePoll(isActive && folder ? folder : null, () => stream.refreshBranch(folder), BRANCH_POLL_MS);
  return useLive(stream.store, ({ branch }) => branch);
}

/**
 * Keeps the time of the last look in state and sets one timer for the moment the cache goes cold.
 * With staleAt 200 seconds away it fires after 200,050 ms, and the new time makes isStale true.
 * Without a payload staleAt is infinite, so the cache is never stale. Once cold, the idle time
 * stops growing at staleAt.
 */
function useStaleCache(payload: CachePayload | null): StaleCache {
  const staleAt = payload?.staleAt ?? Number.POSITIVE_INFINITY;
  const [now, setNow] = useState(nowMs);
  useEffect(() => {
    // An infinite wait has to return here, because setTimeout turns an infinite delay into zero
    // and would fire at once. A wait that has already passed still gets a timer of 0, since the
    // time in state may be older than this payload.
    const wait = staleAt - nowMs();
    if (wait === Number.POSITIVE_INFINITY) return;
    const timer = setTimeout(() => setNow(nowMs()), wait > 0 ? wait + STALE_MARGIN_MS : 0);
    return () => clearTimeout(timer);
  }, [staleAt]);
  return {
    isStale: now >= staleAt,
    idleMs: payload?.lastCompleted ? Math.max(0, Math.min(now, staleAt) - payload.lastCompleted) : 0,
    staleTokens: payload?.staleTokens ?? 0,
  };
}

/** What the header says of the session's context. */
export function useContextFigures(stream: SessionStream, activeModel: ProviderModel | null) {
  const ctxBreakdown = useLive(stream.store, ({ contextPayload }) => contextPayload);
  const staleCache = useStaleCache(useLive(stream.store, ({ cachePayload }) => cachePayload));
  const { models } = useModelCatalog();
  const measured = modelRefIn(ctxBreakdown?.model);
  // The model's name serves as a fallback for the label, with an empty string where there is none.
  // An empty label becomes null in the result.
  const modelName = contextModelLabel(models, measured, ctxBreakdown?.basis, activeModel?.name ?? '');
  return { ctxBreakdown, staleCache, modelName: modelName || null };
}

const todosIn = readOnce((message): TodoItem[] | null => {
  const lists = partsOf(message)
    .filter(isTodoWrite)
    .map(({ state }) => readTodos(state?.input?.todos));
  return lists.findLast(list => list.length > 0) ?? null;
});

/** Finds the last list of todos. Of the messages that it has searched before, it reads none again. */
function todoFinder(): (messages: Message[] | null) => TodoItem[] | null {
  let searched: Message[] = [];
  let foundAt = -1;
  return given => {
    const messages = given ?? [];
    const known = sharedHead(searched, messages);
    // If the last hit lies within the unchanged head, only the messages after that head need a
    // look. If the hit itself was changed or cut off, an earlier message may now be the last one,
    // so the search starts over at 0.
    const begin = foundAt < known ? known : 0;
    const at = messages.slice(begin).findLastIndex(todosIn);
    if (at >= 0 || begin === 0) foundAt = begin + at;
    searched = messages;
    return foundAt < 0 ? null : todosIn(messages[foundAt]!);
  };
}

export const activeTodosOf = (
  { liveTodos, todosDismissed }: Pick<LiveFields, 'liveTodos' | 'todosDismissed'>,
  messages: Message[] | null,
): TodoItem[] | null =>
  selectActiveTodos(liveTodos, liveTodos ? null : todoFinder()(messages), todosDismissed);

export function useActiveTodos({ store }: SessionStream, transcript: TranscriptState) {
  const liveTodos = useLive(store, fields => fields.liveTodos);
  const todosDismissed = useLive(store, fields => fields.todosDismissed);
  const [findTodos] = useState(todoFinder);
  const written = useLive(transcript.store, ({ messages }) => findTodos(messages));
  return useMemo(
    () => selectActiveTodos(liveTodos, written, todosDismissed),
    [liveTodos, written, todosDismissed],
  );
}

/**
 * Wrapped one message at a time, so that the unit of reuse is the message and not the whole
 * transcript.
 */
const resultsIn = readOnce(message => collectFinishedKeys([message]));

/**
 * One shared empty array, so that having no cards is the same value on each pass.
 */
const NO_CARDS: BackgroundCard[] = [];

/** The jobs that this session has started, until their results stand in its transcript. A job itself shows none. */
export function useBackgroundCards({ sessionId, store }: TranscriptState, isJob: boolean): BackgroundCard[] {
  const jobs = useStore(state => state.jobs);
  // The jobs are narrowed down before the transcript is looked at. With no candidates left, the
  // selector below doesn't go through the messages.
  const candidates = useMemo(
    () => (isJob ? [] : Object.values(jobs).filter(job => isCardCandidate(job, sessionId))),
    [jobs, sessionId, isJob],
  );
  const held = useRef(NO_CARDS);
  return useLive(store, ({ messages }) => {
    const cards = candidates.length > 0 ? cardsFor(candidates, sessionId, messages ?? []) : NO_CARDS;
    // cardsFor builds a new array on every change of the transcript. Comparing it with the one
    // held lets cards that are equal keep their identity, so that streaming text alone doesn't
    // look like a change of cards.
    held.current = keepSame(held.current, cards);
    return held.current;
  });
}

/**
 * A result may stand in any message, so the ids from all of them are joined into two sets, one of
 * job ids and one of child ids, before the cards are derived.
 */
function cardsFor(jobs: DelegateJob[], sessionId: string, messages: Message[]): BackgroundCard[] {
  const finished = messages.map(resultsIn);
  return deriveBackgroundCards(jobs, sessionId, {
    jobIds: new Set(finished.flatMap(({ jobIds }) => [...jobIds])),
    childIds: new Set(finished.flatMap(({ childIds }) => [...childIds])),
  });
}
