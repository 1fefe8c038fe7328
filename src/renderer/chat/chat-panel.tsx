/** One session's conversation: joins its transcript, the cards, and the composer that it is steered from. */

import { useDeferredValue, useEffect, useMemo, useState } from 'react';
import { useStore as useStoreOf } from 'zustand';
import type { ModelRef } from '../../shared/config.ts';
import { Composer } from '../composer/composer.tsx';
import { useComposerController } from '../composer/controller.ts';
import { DropZone } from '../composer/drop-zone.tsx';
import { useActiveModel } from '../composer/model-choice.ts';
import { Button } from '../foundation/kit/buttons.tsx';
import { ErrorBoundary } from '../foundation/kit/error-boundary.tsx';
import type { SessionMode } from '../foundation/preferences.ts';
import { useStore } from '../foundation/store/store.ts';
import { SessionHeader } from '../header/session-header.tsx';
import type { RoutineRunFrame } from '../routines/in-chat/binding.ts';
import type { Place } from '../rules/place.ts';
import { strOrNull } from '../rules/values.ts';
import { useCatchUp } from '../stream/catch-up.ts';
import { CatchUpPill } from '../stream/catch-up-pill.tsx';
import { useSseBus } from '../stream/session-stream.ts';
import { useTranscriptState } from '../stream/transcript.ts';
import { useLive } from '../stream/use-live.ts';
import { AutoRename } from './auto-rename.ts';
import { ChatCards } from './cards/chat-cards.tsx';
import { ReadOnlyJobBar } from './cards/job-bar.tsx';
import { PendingCard, usePendingItems } from './cards/pending-card.tsx';
import styles from './chat-panel.module.css';
import { ChatTranscript } from './chat-transcript.tsx';
import { Connecting } from './connecting.tsx';
import { DirtyWorktreeDialog } from './dirty-worktree.tsx';
import { useBranch, useContextFigures, useOptimizerSaving, useProgress, useWatchedJob } from './feeds.ts';
import { useForge } from './forge/use-forge.tsx';
import { ChatGuests } from './guests.tsx';
import { CarriedContextBlock, PreviousSessionBar, UnshownSession } from './handoff/late-views.ts';
import { HandoffModeToggle } from './handoff/mode-toggle.tsx';
import { useHandoffPanel } from './handoff/use-handoff-panel.ts';
import { useMessagesMirror } from './messages-mirror.ts';
import {
  useActivation,
  useAutoSubmit,
  useComposerEvents,
  useSeedPrompt,
  useThinkingKey,
} from './panel-effects.ts';
import { useSessionResources } from './resources/use-session-resources.ts';
import { Sender } from './send/send.ts';
import { useChatVoice, VoicePlaybackProvider } from './voice-notes.tsx';

export interface ChatPanelProps {
  sessionId: string;
  /** Its window's. Null when no window shows it. */
  place: Place | null;
  /** What the header says of its project. */
  project: string | null;
  cwd: string;
  isActive: boolean;
  winName: string | null;
  mode: SessionMode;
  onModeChange: (mode: SessionMode) => void;
  availableLaunchers: { id: string; label: string }[];
  artifactsOpen?: boolean;
  onToggleArtifacts?: () => void;
  /** The session is a routine's run, and no window's. */
  routineRun?: RoutineRunFrame;
  /** The session came before the window's own, in whose place it is read. */
  readOnlyView?: { label: string; onBack: () => void };
  registerModelControl: (sessionId: string, apply: (model: ModelRef) => void) => void;
  unregisterModelControl: (sessionId: string) => void;
}

const nothing = () => {};

/** For a session that no window shows. */
export const WITHOUT_WINDOW = {
  place: null,
  mode: 'chat',
  onModeChange: nothing,
  availableLaunchers: [],
  registerModelControl: nothing,
  unregisterModelControl: nothing,
} satisfies Partial<ChatPanelProps>;

export function ChatPanel(props: ChatPanelProps) {
  const { sessionId, isActive, cwd, place, routineRun, readOnlyView } = props;
  const transcript = useTranscriptState({ sessionId, isActive });
  const composer = useComposerController({
    transcript,
    place,
    cwd,
    configDefaultModel: useStore(state => state.defaultModel),
    onQueuePop: () => sender.pending.editLast(),
  });
  const stream = useSseBus({ transcript, setPlanOn: composer.setPlanOn });
  const parts = useMemo(() => ({ transcript, stream, composer }), [transcript, stream, composer]);
  const sender = useMemo(() => new Sender(parts), [parts]);
  useEffect(() => sender.start(), [sender]);
  useEffect(() => new AutoRename(parts).start(), [parts]);

  const draft = useMemo(
    () => ({ sendRef: { current: sender.submit }, hasDraftRef: { current: sender.hasDraft } }),
    [sender],
  );
  const catchUp = useCatchUp({ isActive, transcript, stream, ...draft });
  const voice = useChatVoice(parts, catchUp.submit);
  const running = useLive(stream.store, fields => fields.running);
  const pending = usePendingItems(parts, sender);
  const progress = useProgress(sessionId);
  const job = useWatchedJob(sessionId);
  const loadError = useLive(transcript.store, fields => fields.transcriptLoadError);
  const hasMessages = useLive(transcript.store, ({ messages }) => messages !== null);
  const presetLabel = usePresetLabel(sender);
  const { actions } = sender;
  const dirtyWorktree = useStoreOf(actions.store, fields => fields.dirtyWorktree);
  const sendBusy = useStoreOf(sender.store, fields => fields.sendBusy);

  // What only reads waits until the session is seen.
  const isSeen = useDeferredValue(isActive) && isActive;
  const branch = useBranch(stream, cwd, isSeen);
  const forge = useForge(parts, sender, cwd, isSeen);
  useMessagesMirror(transcript, !readOnlyView);
  const figures = useContextFigures(stream, useActiveModel(composer.model));
  const resources = useSessionResources(sessionId, isSeen && !routineRun && !readOnlyView);
  const hiddenStatusItems = useStore(state => state.hiddenStatusItems);

  const [showThinking, setThinking] = useState(false);
  useThinkingKey(() => setThinking(shown => !shown));
  const isLoaded = useActivation(parts, isSeen, hasMessages);
  const { registerModelControl, unregisterModelControl } = props;
  useEffect(() => {
    registerModelControl(sessionId, composer.model.selectModel);
    return () => unregisterModelControl(sessionId);
  }, [sessionId, composer, registerModelControl, unregisterModelControl]);
  useAutoSubmit(sessionId, composer, sender);
  useSeedPrompt(sessionId, composer);
  useComposerEvents(sessionId, composer, sender);

  const savingPct = useOptimizerSaving(sessionId);
  const hasExplorer = place !== null && cwd !== '';
  const owner = useMemo(() => (hasExplorer ? { sessionId, cwd } : null), [hasExplorer, sessionId, cwd]);

  const viewOnly = job.view !== null || !!readOnlyView;
  const handoff = useHandoffPanel({ parts, cwd, running, enabled: !readOnlyView, interactive: !job.view });
  const modeToggle = useMemo(() => <HandoffModeToggle sessionId={sessionId} />, [sessionId]);
  const pendingIds = useMemo(() => new Set(pending.map(({ id }) => id)), [pending]);
  const pendingCard = useMemo(
    () =>
      pending.length > 0 ? <PendingCard items={pending} running={running} pending={sender.pending} /> : null,
    [pending, running, sender],
  );

  if (handoff.previousView) {
    const { id, label, deleted } = handoff.previousView;
    const view = { label, onBack: handoff.closePrevious };
    if (deleted) return <UnshownSession {...view} isActive={isActive} deleted />;
    const shown = { cwd, isActive, project: props.project, winName: label };
    return <ChatPanel key={id} {...WITHOUT_WINDOW} {...shown} sessionId={id} readOnlyView={view} />;
  }
  if (loadError || !isLoaded) {
    const wait = loadError ? (
      <LoadFailure error={loadError} onRetry={() => void transcript.load()} />
    ) : (
      <Connecting composer={isActive && !readOnlyView ? composer : null} />
    );
    if (routineRun) return routineRun.aroundWait(wait);
    return readOnlyView ? (
      <UnshownSession {...readOnlyView} isActive={isActive}>
        {wait}
      </UnshownSession>
    ) : (
      wait
    );
  }
  return (
    <DropZone onFiles={composer.addDroppedFiles} closed={viewOnly || !place}>
      <DirtyWorktreeDialog
        question={dirtyWorktree}
        onAnswer={answer => void actions.remove(answer, dirtyWorktree?.path)}
        onCancel={actions.dismissQuestion}
      />
      <ErrorBoundary store={stream.store} data={[props.availableLaunchers, figures.modelName]}>
        <SessionHeader
          sessionId={sessionId}
          branch={branch}
          forge={forge.header}
          breadcrumb={props.project ? { project: props.project, window: props.winName } : null}
          {...figures}
          readOnly={viewOnly || !!routineRun}
          routineChrome={routineRun?.chrome}
          hasSession={place !== null}
          mode={props.mode}
          onModeChange={props.onModeChange}
          availableLaunchers={props.availableLaunchers}
          handoff={{
            previous: handoff.previous,
            onOpenPrevious: handoff.openPrevious,
            onHandOff: () => actions.handOff('button'),
          }}
          onFork={() => void actions.fork()}
          onCompact={() => void actions.compact()}
          onClear={() => void actions.clear()}
          onDelete={() => void actions.remove()}
          artifactsOpen={props.artifactsOpen}
          onToggleArtifacts={props.onToggleArtifacts}
          hiddenStatusItems={hiddenStatusItems}
        />
      </ErrorBoundary>
      {forge.dialog}
      {routineRun?.bar}
      <ChatGuests transcript={transcript} routinePrompt={routineRun?.prompt}>
        <VoicePlaybackProvider parts={parts} voice={voice} active={isActive}>
          <ChatTranscript
            report={routineRun?.report}
            parts={parts}
            sender={sender}
            isActive={isActive}
            viewOnly={viewOnly}
            showThinking={showThinking}
            progress={progress}
            pendingIds={pendingIds}
            handoffs={handoff.pinned}
            owner={owner}
            pill={catchUp.pill && <CatchUpPill {...catchUp.pill} />}
          />
        </VoicePlaybackProvider>
      </ChatGuests>
      {handoff.preamble && <CarriedContextBlock preamble={handoff.preamble} />}
      <ChatCards
        parts={parts}
        sender={sender}
        isActive={isActive}
        viewOnly={viewOnly}
        progress={progress}
        pending={pendingCard}
        resources={resources}
      />
      {readOnlyView ? (
        <PreviousSessionBar {...readOnlyView} isActive={isActive} />
      ) : job.view ? (
        <ReadOnlyJobBar view={job.view} error={job.error} onGoToParent={job.goToParent} onStop={job.stop} />
      ) : (
        <Composer
          composer={composer}
          isActive={isActive}
          running={running}
          submit={catchUp.submit}
          onSubmitAfterTurn={catchUp.submitAfterTurn}
          abort={sender.abort}
          sendBusy={sendBusy}
          sendHeld={catchUp.sendHeld}
          onCancelHeldSend={catchUp.cancelHold}
          takesCommands
          voice={voice}
          presetLabel={presetLabel}
          trustTrailing={!routineRun && modeToggle}
          metaHint={routineRun?.hint}
          {...resources.toolbar}
          optSavingPct={savingPct}
        />
      )}
    </DropZone>
  );
}

/** "Best Value · eco" */
function usePresetLabel({ store }: Sender): string | undefined {
  const preset = useStore(state => strOrNull(state.modelRouting?.preset));
  const ecoLevel = useStoreOf(store, fields => fields.ecoLevel);
  if (!preset) return undefined;
  const words = preset.split(/[-_]/).map(word => word.charAt(0).toUpperCase() + word.slice(1));
  return words.join(' ') + (ecoLevel >= 1 ? ' · eco' : '');
}

const LoadFailure = ({ error, onRetry }: { error: string; onRetry: () => void }) => (
  <div className={styles.centre}>
    <h2>Couldn't load session</h2>
    <p>{error}</p>
    <Button tone="default" onClick={onRetry}>
      Retry
    </Button>
  </div>
);
