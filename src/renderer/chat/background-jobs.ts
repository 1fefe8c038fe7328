/** Background jobs: those that a session has started, and the one that is at work in it. */
import { useMemo, useRef } from 'react';
import type { DelegateJob, DelegateJobForSession } from '../../shared/box-services.ts';
import type { Message } from '../../shared/transcript.ts';
import { boxApi } from '../foundation/api.ts';
import { useBoxCapability } from '../foundation/capabilities.ts';
import { useStore } from '../foundation/store/store.ts';
import { useAction } from '../foundation/use-action.ts';
import { useRead } from '../foundation/use-read.ts';
import { keepSame } from '../rules/keep-same.ts';
import { readOnce } from '../rules/parts.ts';
import type { TranscriptState } from '../stream/transcript.ts';
import { useLive } from '../stream/use-live.ts';
import {
  type BackgroundCard,
  collectFinishedKeys,
  deriveBackgroundCards,
  isCardCandidate,
} from '../transcript/tools/jobs.ts';

export interface WatchedJob {
  view: NonNullable<DelegateJobForSession['job']>;
  /** Why it couldn't be stopped. */
  error: string | null;
  stop: () => void;
  stopping: boolean;
  goToParent: () => void;
}

/**
 * The job that is at work in this session. Null asks for none. The box tells of every step of every job: out of sight
 * only a session with a job listens, so that whoever comes back finds its field there, or gone.
 */
export function useWatchedJob(sessionId: string | null, isSeen: boolean): WatchedJob | null {
  const isKnown = useBoxCapability('chat-cards-1') === true;
  const isAtWork = useStore(state => state.jobs[sessionId ?? '']?.status === 'running');
  const { data: answer, reload } = useRead(
    isKnown ? sessionId : null,
    () => boxApi().delegateJobForSession(sessionId!),
    {
      rests: !isSeen && !isAtWork,
      changes: (api, changed) => [api.onDelegateUpdated?.(changed)],
    },
  );
  const view = answer?.readOnly ? (answer.job ?? null) : null;

  const {
    run,
    busy: stopping,
    error,
  } = useAction("Couldn't stop the job", (id: string) => boxApi().delegateStop(id), {
    reload,
    isDone: ({ job }: DelegateJobForSession) => !job?.stoppable,
  });
  const stop = () => {
    if (view?.stoppable) void run(view.id);
  };
  const goToParent = () => {
    if (!view?.parent) return;
    const { project, windowIndex } = view.parent;
    useStore.getState().setActive({ project, window: windowIndex });
  };
  return view && { view, error, stop, stopping, goToParent };
}

const resultsIn = readOnce(message => collectFinishedKeys([message]));

const NO_CARDS: BackgroundCard[] = [];

/** The jobs that this session has started, until their results stand in its transcript. */
export function useBackgroundCards(
  { sessionId, store }: TranscriptState,
  isWanted: boolean,
): BackgroundCard[] {
  const jobs = useStore(state => state.jobs);
  const candidates = useMemo(
    () => (isWanted ? Object.values(jobs).filter(job => isCardCandidate(job, sessionId)) : []),
    [jobs, sessionId, isWanted],
  );
  const held = useRef(NO_CARDS);
  return useLive(store, ({ messages }) => {
    const cards = candidates.length > 0 ? cardsFor(candidates, sessionId, messages ?? []) : NO_CARDS;
    held.current = keepSame(held.current, cards);
    return held.current;
  });
}

function cardsFor(jobs: DelegateJob[], sessionId: string, messages: Message[]): BackgroundCard[] {
  const finished = messages.map(resultsIn);
  return deriveBackgroundCards(jobs, sessionId, {
    jobIds: new Set(finished.flatMap(({ jobIds }) => [...jobIds])),
    childIds: new Set(finished.flatMap(({ childIds }) => [...childIds])),
  });
}
