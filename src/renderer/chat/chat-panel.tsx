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
import type { Place } from '../rules/place.ts';
import { strOrNull } from '../rules/values.ts';
import { useCatchUp } from '../stream/catch-up.ts';
import { CatchUpPill } from '../stream/catch-up-pill.tsx';
import { useSseBus } from '../stream/session-stream.ts';
import { useTranscriptState } from '../stream/transcript.ts';
import { useLive } from '../stream/use-live.ts';
import { AutoRename } from './auto-rename.ts';
import { useWatchedJob } from './background-jobs.ts';
import { ChatCards } from './cards/chat-cards.tsx';
import { ReadOnlyJobBar } from './cards/job-bar.tsx';
import { PendingCard, usePendingItems } from './cards/pending-card.tsx';
import styles from './chat-panel.module.css';
import { ChatTranscript } from './chat-transcript.tsx';
import { ClosedNote } from './closed-note.tsx';
import { Connecting } from './connecting.tsx';
import { DirtyWorktreeDialog } from './dirty-worktree.tsx';
import { useBranch, useContextFigures, useOptimizerSaving } from './figures.ts';
import { useForge } from './forge/use-forge.tsx';
import { ChatGuests } from './guests.tsx';
import { CarriedContextBlock, PreviousSessionBar, UnshownSession } from './handoff/late-views.ts';
import { HandoffModeToggle } from './handoff/mode-toggle.tsx';
import { useHandoffPanel } from './handoff/use-handoff-panel.ts';
import { type ChatKind, MAY } from './kind.ts';
import { useMessagesMirror } from './messages-mirror.ts';
import {
  useActivation,
  useAutoSubmit,
  useComposerEvents,
  useSeedPrompt,
  useTextChange,
  useThinkingKey,
} from './panel-effects.ts';
import { useProgress } from './progress.ts';
import { useSessionResources } from './resources/use-session-resources.ts';
import { Sender } from './send/send.ts';
import { useChatVoice, VoicePlaybackProvider } from './voice-notes.tsx';

/**
 * Both model-control callbacks are optional, as are the mode and artifact props. A missing mode
 * reaches the header as 'chat', and an empty cwd counts as having no file explorer, just like a
 * null place.
 */
export interface ChatPanelProps {
  sessionId: string;
  /** Its window's. Null when no window shows it. */
  place: Place | null;
  /** What the header says of its project. */
  project: string | null;
  cwd: string;
  isActive: boolean;
  winName: string | null;
  /** Left out by a window: its session is its own, or a background job's. */
  kind?: Exclude<ChatKind, { name: 'window' | 'job' }>;
  mode?: SessionMode;
  onModeChange?: (mode: SessionMode) => void;
  availableLaunchers?: { id: string; label: string }[];
  artifactsOpen?: boolean;
  onToggleArtifacts?: () => void;
  registerModelControl?: (sessionId: string, apply: (model: ModelRef) => void) => void;
  unregisterModelControl?: (sessionId: string) => void;
}

/**
 * Builds transcript, composer and stream, puts a Sender over them, and then shows one of three
 * things: an earlier session opened from the handoff, a waiting or failure view, or the chat
 * itself. The hooks stand above the first return because React needs the same ones in the same
 * order at each render. So their effects also run while one of the first two is on screen.
 */
export function ChatPanel(props: ChatPanelProps) {
  const { sessionId, isActive, cwd, place } = props;
  // A hook can't be skipped, so a panel that is given its kind passes null here instead of a
  // session to look up. Without a given kind, a job that is found makes the panel a 'job', and
  // otherwise it is a 'window'.
  const job = useWatchedJob(props.kind ? null : sessionId, isActive);
  const kind: ChatKind = props.kind ?? (job ? { name: 'job', ...job } : { name: 'window' });
  // Null for each kind but 'run', so the optional chains further down leave out the chrome, bar,
  // prompt, report and hint together.
  const run = kind.name === 'run' ? kind : null;
  const transcript = useTranscriptState({ sessionId, isActive });
  const composer = useComposerController({
    transcript,
    place,
    cwd,
    configDefaultModel: useStore(state => state.defaultModel),
    // Reads sender only when it is called. That constant is declared below, so calling this while
    // the hook itself runs in the first render would throw.
    onQueuePop: () => sender.pending.editLast(),
  });
  const stream = useSseBus({ transcript, setPlanOn: composer.setPlanOn });
  // The sender, the renaming and other hooks depend on the identity of this object. A fresh one at
  // each render would build a new Sender each time and restart its effects; the memo keeps it
  // until one of the three members is replaced.
  const parts = useMemo(() => ({ transcript, stream, composer }), [transcript, stream, composer]);
  const sender = useMemo(() => new Sender(parts), [parts]);
  // The arrow hands the result of start to React, which runs it as the cleanup when the sender
  // changes or the panel unmounts. Braces around the call would lose that.
  useEffect(() => sender.start(), [sender]);
  useEffect(() => new AutoRename(parts).start(), [parts]);

  // Shaped like refs, but filled once for each sender: nothing here writes to current later. A new
  // sender brings a new pair, so the two functions can't come from different senders.
  const draft = useMemo(
    () => ({ sendRef: { current: sender.submit }, hasDraftRef: { current: sender.hasDraft } }),
    [sender],
  );
  // Stands between the sender and the fields: the composer and the voice input both submit through
  // what this returns, not through the sender directly. A new way of sending from here should take
  // the same route.
  const catchUp = useCatchUp({ isActive, transcript, stream, ...draft });
  useTextChange(composer, catchUp.noteWriting);
  const voice = useChatVoice(parts, catchUp.submit);
  const running = useLive(stream.store, fields => fields.running);
  const pending = usePendingItems(parts, sender);
  const progress = useProgress(sessionId);
  const loadError = useLive(transcript.store, fields => fields.transcriptLoadError);
  // Null means that nothing has been loaded yet. An empty list counts as messages, so a session
  // without any isn't taken for one that is still loading.
  const hasMessages = useLive(transcript.store, ({ messages }) => messages !== null);
  const presetLabel = usePresetLabel(sender);
  const { actions } = sender;
  const dirtyWorktree = useStoreOf(actions.store, fields => fields.dirtyWorktree);
  const sendBusy = useStoreOf(sender.store, fields => fields.sendBusy);

  // What only reads waits until the session is seen.
  const isSeen = useDeferredValue(isActive) && isActive;
  // The flag used here turns true late and false at once. When a mounted panel becomes active, the
  // deferred value is still false in the first render and follows in a later one; when it goes
  // inactive, the second operand makes the flag false immediately. Quick switching between
  // sessions can thus pass without these reads starting.
  const branch = useBranch(stream, cwd, isSeen);
  const forge = useForge({ parts, sender, kind: kind.name, cwd, isSeen });
  useMessagesMirror(transcript, MAY.tellArtifacts[kind.name]);
  const figures = useContextFigures(stream, useActiveModel(composer.model));
  const resources = useSessionResources(sessionId, isSeen && MAY.openResources[kind.name]);
  const hiddenStatusItems = useStore(state => state.hiddenStatusItems);

  const [showThinking, setThinking] = useState(false);
  useThinkingKey(() => setThinking(shown => !shown));
  const isLoaded = useActivation(parts, isSeen, hasMessages);
  const { registerModelControl, unregisterModelControl } = props;
  // The cleanup holds the session id it was registered with. When the id changes, React runs it
  // first, so the old entry goes before the new one is made.
  useEffect(() => {
    registerModelControl?.(sessionId, composer.model.selectModel);
    return () => unregisterModelControl?.(sessionId);
  }, [sessionId, composer, registerModelControl, unregisterModelControl]);
  useAutoSubmit(sessionId, composer, sender);
  useSeedPrompt(sessionId, composer);
  useComposerEvents(sessionId, composer, sender);

  const savingPct = useOptimizerSaving(sessionId, isSeen);
  const hasExplorer = place !== null && cwd !== '';
  // Goes into a context and into a memoized transcript, both of which compare by identity. A new
  // object at each render would render them again for nothing; null stands for no explorer.
  const owner = useMemo(() => (hasExplorer ? { sessionId, cwd } : null), [hasExplorer, sessionId, cwd]);

  const handoff = useHandoffPanel({ parts, cwd, running, kind: kind.name });
  const modeToggle = useMemo(() => <HandoffModeToggle sessionId={sessionId} />, [sessionId]);
  // Memoized, like the card below, because ChatTranscript compares its props by identity: a Set
  // built at each render would differ every time, even with the same ids in it.
  const pendingIds = useMemo(() => new Set(pending.map(({ id }) => id)), [pending]);
  const pendingCard = useMemo(
    () =>
      pending.length > 0 ? <PendingCard items={pending} running={running} pending={sender.pending} /> : null,
    [pending, running, sender],
  );

  // The earlier session is shown by this same component, nested, while the outer panel stays
  // mounted with its own state and effects. The key gives each earlier session a panel of its own
  // instead of reusing the last one's hooks. Its null place closes the drop zone and takes away
  // the explorer. A deleted session gets a plain view, and no panel is mounted for it.
  if (handoff.previousView) {
    const { id, label, deleted } = handoff.previousView;
    const onBack = handoff.closePrevious;
    if (deleted) return <UnshownSession label={label} onBack={onBack} isActive={isActive} deleted />;
    return (
      <ChatPanel
        key={id}
        kind={{ name: 'previous', label, onBack }}
        sessionId={id}
        isActive={isActive}
        place={null}
        cwd={cwd}
        project={props.project}
        winName={label}
      />
    );
  }
  // An error wins over messages that are already there: with loadError set, the failure view
  // replaces the chat even if isLoaded is true.
  if (loadError || !isLoaded) {
    // A key that has been asked for is typed into its form, which comes with the chat.
    const mayTypeAhead = isActive && MAY.write[kind.name] && !resources.openPanel;
    // Only the connecting view gets the composer. After a failed load there is no field to type
    // ahead in, just the message and the retry.
    const wait = loadError ? (
      <LoadFailure error={loadError} onRetry={() => void transcript.load()} />
    ) : (
      <Connecting composer={mayTypeAhead ? composer : null} />
    );
    // Each kind frames the wait in its own way: a run wraps it itself, an earlier session keeps
    // its label and its way back, and the others show it bare.
    if (kind.name === 'run') return kind.aroundWait(wait);
    if (kind.name !== 'previous') return wait;
    return (
      <UnshownSession label={kind.label} onBack={kind.onBack} isActive={isActive}>
        {wait}
      </UnshownSession>
    );
  }
  // Dropped files need both a kind that may write and a place, so a session that no window shows
  // takes none, whatever its kind.
  return (
    <DropZone onFiles={composer.addDroppedFiles} closed={!MAY.write[kind.name] || !place}>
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
          readOnly={!MAY.manage[kind.name]}
          routineChrome={run?.chrome}
          hasSession={place !== null}
          mode={props.mode ?? 'chat'}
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
      {run?.bar}
      <ChatGuests transcript={transcript} routinePrompt={run?.prompt}>
        <VoicePlaybackProvider parts={parts} voice={voice} active={isActive}>
          <ChatTranscript
            report={run?.report}
            parts={parts}
            sender={sender}
            isActive={isActive}
            kind={kind.name}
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
        kind={kind.name}
        progress={progress}
        pending={pendingCard}
        resources={resources}
      />
      {kind.name === 'window' && <ClosedNote sessionId={sessionId} stream={stream} />}
      {kind.name === 'previous' ? (
        <PreviousSessionBar label={kind.label} onBack={kind.onBack} isActive={isActive} />
      ) : kind.name === 'job' ? (
        <ReadOnlyJobBar {...kind} />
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
          trustTrailing={MAY.manage[kind.name] && modeToggle}
          metaHint={run?.hint}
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
  // Covers null and the empty string. Without a preset there is no label at all, not even the eco
  // part.
  if (!preset) return undefined;
  // Capitalizes first letters only and leaves the rest as it is: "best-value" splits into "best"
  // and "value" and becomes "Best Value". An eco level of 1 then makes it "Best Value · eco",
  // while 0 adds nothing.
  const words = preset.split(/[-_]/).map(word => word.charAt(0).toUpperCase() + word.slice(1));
  return words.join(' ') + (ecoLevel >= 1 ? ' · eco' : '');
}

/**
 * Shows the error text as the store holds it. The button only calls back; the panel leaves this
 * view once the error is gone from the store and the session counts as loaded.
 */
const LoadFailure = ({ error, onRetry }: { error: string; onRetry: () => void }) => (
  <div className={styles.centre}>
    <h2>Couldn't load session</h2>
    <p>{error}</p>
    <Button tone="default" onClick={onRetry}>
      Retry
    </Button>
  </div>
);
