/** Where the user writes, below a transcript. */

import { memo, type ReactNode, useId } from 'react';
import { useStore as useStoreOf } from 'zustand';
import type { ProviderModel } from '../../shared/chat.ts';
import type { Message } from '../../shared/transcript.ts';
import { ErrorBoundary } from '../foundation/kit/error-boundary.tsx';
import { Pill } from '../foundation/kit/labels.tsx';
import { MeasureColumn } from '../foundation/kit/layout.tsx';
import { useModelCatalog } from '../foundation/model-catalog.ts';
import type { ComposerAttachment } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { ModelPicker } from '../models/model-picker.tsx';
import { baseModelId, selectionKey, shortModelName } from '../rules/models.ts';
import { UsageDial } from '../seats/usage/late-dial.ts';
import { useLive } from '../stream/use-live.ts';
import { agentCatalogStore } from './agent-catalog.ts';
import { AttachButton, AttachmentStrip, PendingScreenshotStrip } from './attachment-strip.tsx';
import { PlanChip, SessionToolbar, type SessionToolbarProps } from './chips.tsx';
import styles from './composer.module.css';
import { type ComposerController, useComposerFields, usePlanToggle } from './controller.ts';
import { ChipRow, InputFrame } from './frame.tsx';
import { useActiveModel } from './model-choice.ts';
import { SendButtons, type Sending } from './send-buttons.tsx';
import { BackgroundRunBox } from './slash.tsx';
import { TextField } from './text-field.tsx';
import { TrustRow } from './trust-row.tsx';
import { TypeaheadPopup } from './typeahead-popup.tsx';
import { useVoiceEnabled, VoiceButton, type VoiceHost, VoiceStatus, VoiceTake } from './voice/late-views.ts';

const BUSY_PLACEHOLDER = 'Message the agent…';

/**
 * Composer picks every prop it uses by name and gathers what remains into `sending`, which is
 * spread over both TextField and SendButtons. A prop added here but not picked out there ends up
 * in both of them.
 */
export interface ComposerProps extends SessionToolbarProps, Sending {
  /**
   * Stays the same object while the user types, so a change in the text doesn't come through this
   * prop. The views subscribe to the controller's store instead.
   */
  composer: ComposerController;
  /** The host is the screen that shows. */
  isActive: boolean;
  /** The host runs the commands that a text may begin with. */
  takesCommands?: boolean;
  textareaAriaLabel?: string;
  /**
   * Wins over both built-in placeholders, the busy one too. Since `??` decides, only null or
   * undefined falls back to them, and an empty string is shown as it is.
   */
  placeholderOverride?: string;
  /** The routing preset's name, for the Auto row of the model menu. */
  presetLabel?: string;
  /** What the optimizer has saved in this conversation, in percent. */
  optSavingPct?: number;
  /** Takes the place of the figures and buttons at the right. */
  metaHint?: string;
  /** Stands beside the line on permissions. */
  trustTrailing?: ReactNode;
  /** Without it the user can't speak here. */
  voice?: VoiceHost;
}

/**
 * The memo compares props one by one, so a host that passes a new function or a new
 * `trustTrailing` element each time redraws all of this. The text itself isn't selected here: a
 * letter redraws this component only if one of the values selected below changes with it.
 */
export const Composer = memo(function Composer({
  composer,
  isActive,
  takesCommands = false,
  textareaAriaLabel,
  placeholderOverride,
  presetLabel,
  optSavingPct,
  metaHint,
  trustTrailing,
  voice,
  scheduleCount,
  openPanel,
  onSchedules,
  onSecrets,
  onWebhooks,
  ...sending
}: ComposerProps) {
  // The popup and the field get the same id, which ties the two together. It is unique for each
  // mounted composer, as other chats may be mounted at the same time.
  const listId = useId();
  const catalog = useModelCatalog();
  const { running } = sending;
  // The hook stands first on purpose. With `voice !== undefined` before it, it would be skipped
  // whenever there is no voice host, and React needs the same hooks in the same order on each
  // render.
  const canSpeak = useVoiceEnabled() && voice !== undefined;
  // Follows whether the config has a place: the controller's `configure` updates it after a
  // render, so both the offered screenshots and the attach button come and go with it.
  const canAttach = useComposerFields(composer, fields => fields.canAttach);
  const refreshing = useLive(composer.transcript.store, fields => fields.refreshing);
  const attachments = useComposerFields(composer, fields => fields.attachments);
  // Selects a boolean and not the typeahead itself. Going through the rows replaces that object
  // for each new `selectedIdx`, but this stays true, so only the views that read the row redraw.
  const isCompleting = useComposerFields(composer, fields => fields.typeahead !== null);
  // The controller ends the upload before it drops the attachment from the writing, so a file can
  // be removed while it is still on its way.
  const remove = (attachment: ComposerAttachment) => {
    composer.removeAttachments([attachment]);
    // The pressed button is gone, and the focus would be with it.
    composer.inputRef.current?.focus();
  };
  const placeholder = running ? BUSY_PLACEHOLDER : 'Reply, or describe the next task…';
  return (
    <MeasureColumn>
      <div className={styles.composer}>
        {isActive && canAttach && <OfferedScreenshots composer={composer} />}
        <div className={styles.input}>
          {isCompleting && <TypeaheadPopup composer={composer} id={listId} />}
          <InputFrame fieldRef={composer.inputRef} refreshing={refreshing}>
            <AttachmentStrip attachments={attachments} onRemove={remove} />
            {canSpeak && <VoiceTake composer={composer} host={voice} isActive={isActive} />}
            <TextField
              composer={composer}
              takesCommands={takesCommands}
              placeholder={placeholderOverride ?? placeholder}
              ariaLabel={textareaAriaLabel}
              listId={listId}
              {...sending}
            />
            <SendButtons composer={composer} takesCommands={takesCommands} {...sending} />
            {takesCommands && <BackgroundRunBox composer={composer} />}
          </InputFrame>
        </div>
        <ChipRow
          end={
            metaHint ? (
              <span className={styles.hint}>{metaHint}</span>
            ) : (
              <>
                <PlanUsage composer={composer} />
                {!!optSavingPct && optSavingPct > 0 && <Saving pct={optSavingPct} />}
                <SessionToolbar {...{ scheduleCount, openPanel, onSchedules, onSecrets, onWebhooks }} />
              </>
            )
          }
        >
          <ErrorBoundary data={[catalog]}>
            <ModelChip composer={composer} presetLabel={presetLabel} />
          </ErrorBoundary>
          <ErrorBoundary store={agentCatalogStore}>
            <PlanSwitch composer={composer} />
          </ErrorBoundary>
          {canSpeak && <VoiceButton composer={composer} />}
          {canAttach && <AttachButton fieldRef={composer.inputRef} onFiles={composer.addDroppedFiles} />}
        </ChipRow>
        <Trust
          composer={composer}
          trailing={trustTrailing}
          status={canSpeak && <VoiceStatus composer={composer} />}
        />
      </div>
    </MeasureColumn>
  );
});

interface PieceProps {
  composer: ComposerController;
}

/**
 * Pending screenshots lie in the app's store and belong to no composer yet, which is why only the
 * active one offers them. Accepting takes them out of that store first and then attaches each one;
 * discarding drops a single id.
 */
function OfferedScreenshots({ composer }: PieceProps) {
  const screenshots = useStore(state => state.pendingScreenshots);
  const discard = useStore(state => state.removePendingScreenshots);
  return (
    <PendingScreenshotStrip
      screenshots={screenshots}
      onAccept={shots => composer.acceptScreenshots(shots)}
      onDiscard={id => discard([id])}
    />
  );
}

/**
 * Rounds to whole percents, so 12.6 reads as 13%. The caller draws it for a positive saving only,
 * and its `!!` matters: React would print a bare 0 as text.
 */
const Saving = ({ pct }: { pct: number }) => (
  <Pill tone="neutral">
    <span className={styles.saving}>↓ {Math.round(pct)}%</span>
    <span className={styles.words}>this conversation</span>
  </Pill>
);

/** The model that wrote last, for a session whose model isn't in the list. */
function lastModelOf(messages: Message[] | null): string | null {
  // Searches from the end and passes over user messages and answers without a model. A transcript
  // that is still null gives undefined here and null as the result.
  const info = messages?.findLast(message => message.info.role === 'assistant' && message.info.modelID)?.info;
  if (!info?.modelID) return null;
  // With a provider the result is a full selection key; without one the bare model id has to do.
  return info.providerID
    ? selectionKey({ providerID: info.providerID, modelID: info.modelID })
    : info.modelID;
}

/** A fast model goes by the name of its standard twin: the bolt beside it tells the difference. */
export function shortLabel(
  models: readonly ProviderModel[] | null,
  active: ProviderModel | null,
): string | null {
  const baseId = active && baseModelId(active.id);
  // The provider must match as well, since two providers may list the same id. No twin is found
  // when the list is null or holds no such model, and the active model's own name is used then.
  const twin = models?.find(({ providerID, id }) => providerID === active?.providerID && id === baseId);
  return shortModelName((twin ?? active)?.name);
}

function ModelChip({ composer, presetLabel }: PieceProps & { presetLabel?: string }) {
  const { model, transcript } = composer;
  const { models, defaultModel } = useModelCatalog();
  // Read without a selector, so any change in the model choice redraws this chip. That store is
  // separate from the composer's own, and typing doesn't touch it.
  const { choice, modelOverride, routed, routedReason } = useStoreOf(model.store);
  const active = useActiveModel(model);
  // The selector yields a string or null, so further messages from the same model give an equal
  // value.
  const lastModel = useLive(transcript.store, ({ messages }) => lastModelOf(messages));
  const optInModel = useStore(state => state.optInModel);
  return (
    <ModelPicker
      models={models}
      modelOverride={modelOverride}
      defaultModel={defaultModel}
      modelLabel={lastModel}
      labelOverride={shortLabel(models, active)}
      auto={choice.kind === 'auto'}
      autoReason={routedReason}
      presetLabel={presetLabel}
      routed={routed}
      onRoutedUndone={model.undoRouted}
      onSelect={model.selectModel}
      onSelectAuto={model.selectAuto}
      onSelectEffort={model.selectEffort}
      onOptInModel={key => void optInModel(key)}
    />
  );
}

/**
 * The dial follows the provider of the active model, and gets undefined while there is no such
 * model.
 */
const PlanUsage = ({ composer: { model, transcript } }: PieceProps) => (
  <UsageDial providerID={useActiveModel(model)?.providerID} sessionId={transcript.sessionId} />
);

/**
 * `togglePlan` can be handed over bare because it is an arrow function held by the instance. As an
 * ordinary method it would lose its `this`.
 */
const PlanSwitch = ({ composer }: PieceProps) => (
  <PlanChip plan={usePlanToggle(composer)} onToggle={composer.togglePlan} />
);

function Trust({ composer, trailing, status }: PieceProps & { trailing?: ReactNode; status?: ReactNode }) {
  // Takes the same resolved toggle as PlanSwitch, so the chip and this row can't disagree about
  // its state. If `on` is true but `available` is false, `planOn` is true only while `loading` is
  // true, and turns false once loading ends without a plan agent.
  const { on, available, loading } = usePlanToggle(composer);
  // Without a plan agent nothing blocks an edit.
  const planOn = on && (available || loading === true);
  // Kept in the app's store and not in the controller, so the setting is shared by all composers,
  // whereas plan mode is held for each session.
  const chatAutoAllow = useStore(state => state.chatAutoAllow);
  const setChatAutoAllow = useStore(state => state.setChatAutoAllow);
  return (
    <TrustRow
      planOn={planOn}
      chatAutoAllow={chatAutoAllow}
      setChatAutoAllow={on => void setChatAutoAllow(on)}
      trailing={trailing}
      status={status}
    />
  );
}
