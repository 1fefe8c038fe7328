/** A chat's side of handoffs: the card at its tail, the switch to a successor, and what a successor starts with. */
import { useEffect, useMemo } from 'react';
import { useShallow } from 'zustand/shallow';
import type { HandoffRecord, HandoffSessionInfo } from '../../../shared/handoff.ts';
import { boxApi } from '../../foundation/api.ts';
import { readPlanSaved } from '../../foundation/preferences.ts';
import type { ChatParts } from '../chat-parts.ts';
import { type KindName, MAY } from '../kind.ts';
import { composeIncoming, persistDraft, readDraftLoaded, takeCarry, writeDraftLoaded } from './carry.ts';
import { draftRecordFor, eventOfLink, isNewer, selectPinnedHandoffs, shouldLoadDraft } from './handoff.ts';
import { usePreviousSessions } from './previous.ts';
import { loadSession, subscribeHandoff, useHandoffSession, useHandoffStore } from './records.ts';
import { describeCallError } from './requests.ts';
import { reconcileSessionPrefs } from './session-prefs.ts';
import { switchToSuccessor } from './switch.ts';

interface HandoffPanelOptions {
  parts: ChatParts;
  cwd: string;
  kind: KindName;
  running: boolean;
}

/**
 * Two permissions split the work: giving way covers reading the handoff info and following a
 * successor, while taking part covers the pinned cards, the carry and the draft. A chat of the
 * kind 'job' has only the first, so it moves on to a successor but leaves any carry untouched.
 */
export function useHandoffPanel({ parts, cwd, kind, running }: HandoffPanelOptions) {
  const { sessionId } = parts.transcript;
  const givesWay = MAY.giveWay[kind];
  const takesPart = MAY.handOff[kind];
  const info = useHandoffSession(givesWay ? sessionId : null)?.info;
  // The listing decides which records appear and in what order, and the store only swaps in a
  // newer copy of one. The selector builds a new array on each run, so without the shallow
  // comparison every store change would look like a new result.
  const records = useHandoffStore(
    useShallow(state =>
      (info?.records ?? []).map(listed => {
        const kept = state.records.get(listed.id)?.record;
        return kept && isNewer(kept, listed) ? kept : listed;
      }),
    ),
  );
  const { replaces, replacedBy } = info?.links ?? {};
  const continuation = takesPart ? info?.continuation : null;

  useEffect(() => {
    if (givesWay) return subscribeHandoff({ listener: event => void switchToSuccessor(parts, event) });
  }, [parts, givesWay]);
  // This can report a handoff that the subscription above has told of already. That does no harm,
  // since switchToSuccessor claims each event by its id.
  useEffect(() => {
    if (replacedBy) void switchToSuccessor(parts, eventOfLink(records, sessionId, replacedBy));
  }, [parts, records, sessionId, replacedBy]);

  useEffect(() => {
    if (takesPart) takeCarryIn(parts);
  }, [parts, takesPart]);
  // The records are a dependency because loadDraft gives up while it finds no record for this
  // session, and gets another chance when they change.
  useEffect(() => {
    if (continuation) loadDraft(parts, continuation, records);
  }, [parts, continuation, records]);
  useEffect(() => {
    if (!replaces) return;
    reconcileSessionPrefs(replaces, sessionId).then(
      copied => copied && readPlanSaved(sessionId) && parts.composer.setPlanOn(true),
      // Nothing is settled, so the session's next panel tries again.
      () => {},
    );
  }, [parts, replaces, sessionId]);

  // Whitespace alone counts as no preamble, but a real one is passed on untrimmed.
  const preamble = continuation?.preamble?.trim() ? continuation.preamble : null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: it leaves with the next message, and no event says so.
  useEffect(() => {
    if (preamble) void loadSession(sessionId);
  }, [sessionId, preamble, running]);

  const pinned = useMemo(
    () => selectPinnedHandoffs(takesPart ? records : [], sessionId),
    [takesPart, records, sessionId],
  );
  return { pinned, preamble, ...usePreviousSessions(parts, cwd, info) };
}

/**
 * The carry is joined to whatever the field holds at that moment, and its attachments go after
 * those already there, so nothing typed meanwhile is lost.
 */
function takeCarryIn({ transcript, composer }: ChatParts): void {
  const entry = takeCarry(transcript.sessionId);
  if (!entry) return;
  composer.changeWriting(({ input, attachments }) => ({
    input: composeIncoming(input, entry),
    attachments: [...attachments, ...entry.attachments],
  }));
}

/** The draft shows before the box is told, so that a slow answer neither holds it back nor lets it come twice. */
function loadDraft(
  parts: ChatParts,
  continuation: HandoffSessionInfo['continuation'],
  records: HandoffRecord[],
): void {
  const { sessionId } = parts.transcript;
  const record = draftRecordFor(records, sessionId);
  if (!record || !shouldLoadDraft(continuation, readDraftLoaded(sessionId))) return;
  const { draft, draftRevision } = continuation;
  // The draft is stored first, because takeCarryIn then fetches it from there. The revision is
  // noted before the box is called, so a rerun of the effect during the call finds it noted.
  persistDraft(sessionId, { revision: draftRevision, text: draft });
  writeDraftLoaded(sessionId, draftRevision);
  takeCarryIn(parts);
  boxApi()
    .handoffDraftConsumed({ id: record.id, draftRevision })
    .catch(error =>
      parts.stream.setSendError(
        `Loaded your edited handoff, but couldn't mark it as used: ${describeCallError(error)}`,
      ),
    );
}
