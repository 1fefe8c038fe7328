/**
 * What one composer holds: the text with its completions, attachments, the next prompt's model, plan mode. The
 * field shows each letter by itself and this follows, so that a letter draws only what it changes. A composer
 * never sends: its host reads `fields` and does.
 */
import { useEffect, useLayoutEffect, useMemo } from 'react';
import { useStore as useStoreOf } from 'zustand';
import { createStore } from 'zustand/vanilla';
import type { BlobLike } from '../../shared/api.ts';
import type { ModelSelection } from '../../shared/chat.ts';
import { installedApi } from '../foundation/api.ts';
import { isSomebodyWriting } from '../foundation/kit/take-focus.ts';
import { readPlanSaved, writePlanSaved } from '../foundation/preferences.ts';
import type { ComposerAttachment, PendingScreenshot } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { parseSlashToken, type SlashToken } from '../rules/commands.ts';
import { newId } from '../rules/ids.ts';
import { keepSame } from '../rules/keep-same.ts';
import { modelSupportsAttachments, type PlanToggle, resolvePlanToggle } from '../rules/models.ts';
import type { Place } from '../rules/place.ts';
import type { TranscriptState } from '../stream/transcript.ts';
import { agentCatalog, refreshAgentCatalog, useAgentCatalog } from './agent-catalog.ts';
import { attachmentOf, endUpload, upload } from './attachments.ts';
import { beginRecall, keepAside, promptHistory, type Recall, stepRecall } from './history.ts';
import { type Found, Lookups } from './lookups.ts';
import { type ModelChoice, useModelChoice } from './model-choice.ts';
import {
  type AgentMention,
  detectTypeaheadTrigger,
  selectedRow,
  type TypeaheadRow,
  type TypeaheadState,
  typeaheadRows,
} from './typeahead.ts';
import { patchAttachment, type Writing, type WritingPlace, writingAt } from './writing.ts';

export interface ComposerConfig {
  transcript: TranscriptState;
  /** Keeps the sent prompts and takes the uploads. Without one nothing can be attached. */
  place: Place | null;
  /** The session's folder on the box, for its commands and files. */
  cwd: string;
  /** For sessions without a choice of their own. */
  configDefaultModel: ModelSelection | null;
  /** Takes the newest pending message back into the composer. False when there is none. */
  onQueuePop?: () => boolean;
  /** Where its writing is held, for a host that keeps it from session to session. By default the session's id. */
  writingKey?: string;
}

export interface ComposerFields extends Found, Writing {
  /** The known command that the text begins with. */
  slash: SlashToken | null;
  /** The user wants that command run in the background. */
  background: boolean;
  typeahead: TypeaheadState | null;
  canAttach: boolean;
  planOn: boolean;
}

const PLAN_AGENTS = new Set(['plan', 'brelo-plan', 'cto-plan']);

/** Only the box's own commands run in the background, so another text takes the wish for it back. */
function slashFields({ input, commands, slash: held, background }: ComposerFields) {
  const slash = keepSame(held, parseSlashToken(input, commands));
  return { slash, background: background && slash?.kind === 'opencode' };
}

export class ComposerController {
  readonly store;
  readonly inputRef: { current: HTMLTextAreaElement | null } = { current: null };

  private readonly lookups = new Lookups(found =>
    this.store.setState(held => ({ ...found, ...slashFields({ ...held, ...found }) })),
  );
  private recall: Recall | null = null;
  private planChanges = 0;

  constructor(
    public config: ComposerConfig,
    readonly model: ModelChoice,
    readonly writing: WritingPlace,
  ) {
    this.store = createStore<ComposerFields>(() => ({
      ...writing.getState(),
      slash: null,
      background: false,
      typeahead: null,
      commands: null,
      files: [],
      references: [],
      searching: false,
      canAttach: config.place !== null,
      planOn: readPlanSaved(this.transcript.sessionId),
    }));
  }

  get fields(): ComposerFields {
    return this.store.getState();
  }

  get plan(): PlanToggle {
    return resolvePlanToggle(agentCatalog().agents, this.fields.planOn);
  }

  get typeaheadRows(): TypeaheadRow[] {
    const { typeahead, commands, references, files } = this.fields;
    if (!typeahead) return [];
    const { activeModel, currentModelName } = this.model;
    return typeaheadRows(typeahead, {
      commands,
      references,
      files,
      agents: agentCatalog().agents,
      textOnlyModel: modelSupportsAttachments(activeModel) ? null : currentModelName,
    });
  }

  get transcript(): TranscriptState {
    return this.config.transcript;
  }

  configure(config: ComposerConfig): void {
    this.config = config;
    const canAttach = config.place !== null;
    if (canAttach !== this.fields.canAttach) this.store.setState({ canAttach });
  }

  /** To be called when the composer is mounted. Returns a function that stops it. */
  start(): () => void {
    this.write(this.writing.getState().input, null);
    void this.readPlan();
    const stop = this.writing.subscribe(this.follow);
    return () => {
      this.leaveHistory();
      stop();
      this.lookups.cancel();
    };
  }

  /** Also when the composer has gone: the next one finds it. */
  changeWriting(change: (held: Writing) => Partial<Writing>): void {
    this.writing.setState(change);
    this.follow();
  }

  /** What the user has typed into the field. */
  type(input: string, caret: number): void {
    const trigger = detectTypeaheadTrigger(input, caret);
    const isNewMention = trigger?.mode === 'file' && this.fields.typeahead?.mode !== 'file';
    if (isNewMention) this.store.setState({ files: [] });
    this.write(input, trigger && { ...trigger, selectedIdx: 0 });
    if (trigger?.mode === 'agent' && !agentCatalog().agents) void refreshAgentCatalog();
    if (trigger?.mode === 'file') this.lookups.searchFiles(trigger.query, this.config.cwd);
  }

  setInput = (input: string): void => this.write(input, null);

  /** Ends when it is known which command the text begins with, if any, or when the box can't tell. */
  async knowCommands(text: string): Promise<void> {
    if (text.startsWith('/')) await this.lookups.loadCommands(this.config.cwd);
  }

  /** With the caret at the end, unless it is said where. Whoever writes in another field by now stays there. */
  focusInput(caret?: number): void {
    const field = this.inputRef.current;
    if (!field || (isSomebodyWriting() && document.activeElement !== field)) return;
    field.focus();
    field.setSelectionRange(caret ?? field.value.length, caret ?? field.value.length);
    if (caret === undefined) field.scrollTop = field.scrollHeight;
  }

  navigateHistory(direction: 1 | -1): void {
    const from = this.recall;
    let to = from && stepRecall(from, direction);
    if (!from && direction < 0) {
      const prompts = promptHistory(this.config.place, this.transcript.messages, this.writing);
      to = beginRecall(prompts, this.fields.input);
    }
    if (!from && !to) return;
    this.recall = null;
    this.setInput(to ? to.prompts[to.index]! : from!.draft);
    this.recall = to;
    this.writing.setState({ underneath: to?.draft });
    this.focusInput();
  }

  /** Brings back what the user had been writing before they went through earlier prompts. */
  leaveHistory(): void {
    const { recall } = this;
    this.recall = null;
    if (recall) this.setInput(recall.draft);
  }

  popPending(): void {
    if (!this.config.onQueuePop?.()) this.navigateHistory(-1);
  }

  moveTypeahead(direction: 1 | -1): void {
    const { length } = this.typeaheadRows;
    const { typeahead } = this.fields;
    if (typeahead && length) this.selectTypeahead((typeahead.selectedIdx + direction + length) % length);
  }

  selectTypeahead(selectedIdx: number): void {
    const { typeahead } = this.fields;
    if (typeahead) this.store.setState({ typeahead: { ...typeahead, selectedIdx } });
  }

  closeTypeahead(): void {
    this.store.setState({ typeahead: null });
  }

  confirmTypeahead(): void {
    const { typeahead } = this.fields;
    const row = typeahead && selectedRow(typeahead, this.typeaheadRows);
    if (row) this.applyTypeahead(row);
  }

  applyTypeahead({ kind, key, primary }: TypeaheadRow): void {
    const { typeahead, input, agentMentions } = this.fields;
    if (!typeahead || !key) return;
    const { anchorStart, anchorEnd } = typeahead;
    const inserted = `${primary} `;
    if (!this.typeForUser(inserted, anchorStart, anchorEnd)) {
      this.setInput(input.slice(0, anchorStart) + inserted + input.slice(anchorEnd));
      this.focusInput(anchorStart + inserted.length);
    }
    if (kind === 'agent') this.setAgentMentions([...agentMentions, { id: newId('m'), name: key }]);
  }

  setAgentMentions(agentMentions: AgentMention[]): void {
    this.changeWriting(() => ({ agentMentions }));
  }

  setBackground(background: boolean): void {
    this.store.setState({ background });
  }

  setPlanOn = (planOn: boolean): void => {
    this.planChanges += 1;
    writePlanSaved(this.transcript.sessionId, planOn);
    this.store.setState({ planOn });
  };

  togglePlan = (): void => this.setPlanOn(!this.fields.planOn);

  setAttachments(change: (held: ComposerAttachment[]) => ComposerAttachment[]): void {
    this.changeWriting(({ attachments }) => ({ attachments: change(attachments) }));
  }

  removeAttachments(gone: readonly Pick<ComposerAttachment, 'id'>[]): void {
    const ids = new Set(gone.map(({ id }) => id));
    for (const id of ids) endUpload(id);
    this.setAttachments(held => held.filter(({ id }) => !ids.has(id)));
  }

  addDroppedFiles = (files: Iterable<File>): void => {
    for (const file of files) void this.attach(attachmentOf(file), file, 'Upload returned no path');
  };

  /** Returns whether the clipboard held pictures. If not, the field itself pastes. */
  pasteImages({ items }: Pick<DataTransfer, 'items'>): boolean {
    const images = [...items].flatMap(item =>
      item.type.startsWith('image/') ? (item.getAsFile() ?? []) : [],
    );
    if (!images.length || !this.fields.canAttach) return false;
    void this.attachImages(images);
    return true;
  }

  acceptScreenshots(shots: readonly PendingScreenshot[]): void {
    useStore.getState().removePendingScreenshots(shots.map(({ id }) => id));
    for (const { filename, bytes } of shots) {
      void this.attach(attachmentOf({ name: filename, type: 'image/png' }), bytes, 'Upload failed');
    }
  }

  private write(input: string, typeahead: TypeaheadState | null): void {
    // An earlier prompt is being changed or sent, so that the way back is gone.
    if (this.recall) keepAside(this.writing, this.recall.draft);
    this.recall = null;
    if (input.startsWith('/')) void this.lookups.loadCommands(this.config.cwd);
    const writing = { ...this.writing.getState(), input };
    this.store.setState(held => ({ ...writing, typeahead, ...slashFields({ ...held, input }) }));
    this.writing.setState({ input, underneath: undefined });
  }

  /** Shows what the place holds, whoever has put it there. */
  private follow = (): void => {
    const { input, agentMentions, attachments } = this.writing.getState();
    const shown = this.fields;
    if (input !== shown.input) this.write(input, null);
    else if (agentMentions !== shown.agentMentions || attachments !== shown.attachments) {
      this.store.setState({ agentMentions, attachments });
    }
  };

  /** As if the user had typed it, so that undo takes it back. False where the field can't do that. */
  private typeForUser(text: string, start: number, end: number): boolean {
    const field = this.inputRef.current;
    field?.focus();
    if (!field || document.activeElement !== field) return false;
    field.setSelectionRange(start, end);
    return document.execCommand?.('insertText', false, text) ?? false;
  }

  /** Takes over how the session runs on the box, unless the user has settled it meanwhile. */
  private async readPlan(): Promise<void> {
    const { planChanges } = this;
    const agent = await installedApi()
      .opencodeSessionAgent?.(this.transcript.sessionId)
      .catch(() => null);
    if (agent && planChanges === this.planChanges) this.setPlanOn(PLAN_AGENTS.has(agent));
  }

  private async attachImages(images: File[]): Promise<void> {
    for (const image of images) {
      const name = `screenshot-${Date.now()}.${image.type.split('/')[1] || 'png'}`;
      await this.attach(attachmentOf({ name, type: image.type }), image, 'Upload failed');
    }
  }

  private async attach(attachment: ComposerAttachment, file: BlobLike, noPathText: string): Promise<void> {
    const { place } = this.config;
    if (!place) return;
    this.setAttachments(held => [...held, attachment]);
    patchAttachment(attachment.id, await upload(place.project, attachment, file, noPathText));
  }
}

/** One for each session that a screen shows. */
export function useComposerController(config: ComposerConfig): ComposerController {
  const { transcript, configDefaultModel, writingKey = transcript.sessionId } = config;
  const model = useModelChoice(transcript.sessionId, configDefaultModel);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the rest is handed on below.
  const composer = useMemo(
    () => new ComposerController(config, model, writingAt(writingKey)),
    [model, writingKey],
  );
  useLayoutEffect(() => composer.configure(config));
  useEffect(() => composer.start(), [composer]);
  return composer;
}

/** What a view shows of a composer. Each selects its own, so that a letter redraws next to nothing. */
export const useComposerFields = <Value>(
  composer: ComposerController,
  select: (fields: ComposerFields) => Value,
): Value => useStoreOf(composer.store, select);

export function usePlanToggle(composer: ComposerController): PlanToggle {
  const { agents } = useAgentCatalog();
  const planOn = useComposerFields(composer, fields => fields.planOn);
  return resolvePlanToggle(agents, planOn);
}
