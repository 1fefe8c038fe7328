/** The draft's own composer: the place of the new session, its prompt, and how the agent is to work. */

import { ChevronDown, CornerDownLeft, Folder, GitBranch } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useEffect, useState } from 'react';
import type { BoxReply } from '../../shared/box-calls.ts';
import { useAgentCatalog } from '../composer/agent-catalog.ts';
import { AttachButton, AttachmentStrip } from '../composer/attachment-strip.tsx';
import { PlanChip } from '../composer/chips.tsx';
import { shortLabel } from '../composer/composer.tsx';
import { ChipRow, FrameButton, InputFrame } from '../composer/frame.tsx';
import { TrustRow } from '../composer/trust-row.tsx';
import type { Worktree } from '../files/folder-paths.ts';
import { boxApi } from '../foundation/api.ts';
import { LINK_BTN } from '../foundation/kit/buttons.tsx';
import { Chip } from '../foundation/kit/chips.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { Checkbox, Field, INPUT_BASE } from '../foundation/kit/form.tsx';
import { Tag } from '../foundation/kit/labels.tsx';
import { Spin } from '../foundation/kit/progress.tsx';
import { useModelCatalog } from '../foundation/model-catalog.ts';
import type { SessionDraft } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { useRead } from '../foundation/use-read.ts';
import { ModelPicker } from '../models/model-picker.tsx';
import { resolveActiveModel, resolvePlanToggle } from '../rules/models.ts';
import { UsageDial } from '../seats/usage/late-dial.ts';
import { Dictation } from './dictation.tsx';
import styles from './draft-composer.module.css';
import type { DraftStart } from './draft-start.ts';
import frame from './new-session-screen.module.css';
import { describeStart, folderLabel, isHomeFolder } from './start-rules.ts';

/**
 * The pause in typing before the box is asked, so that a name typed quickly doesn't cost a call
 * for each letter.
 */
const PROPOSAL_DEBOUNCE_MS = 250;

type NameProposal = BoxReply<'sessions:propose-name'>;

interface DraftComposerProps {
  draft: SessionDraft;
  start: DraftStart;
  canName: boolean | null;
  promptRef: RefObject<HTMLTextAreaElement | null>;
  onPickFolder: (target: 'cwd' | 'scratchRoot') => void;
  onFiles: (files: File[]) => void;
}

/**
 * Edits go out through start.update and come back in the draft prop. Just the recording flag and
 * the last name proposal are held here, so they are lost when the composer unmounts, while the
 * draft isn't.
 */
export function DraftComposer({
  draft,
  start,
  canName,
  promptRef,
  onPickFolder,
  onFiles,
}: DraftComposerProps) {
  const { scratch, input, attachments, plan, submitting } = draft;
  // Asked for once and shared, so the path preview and the submit button work from the same name.
  const proposal = useNameProposal(draft);
  const button = describeStart(draft, canName, proposal?.name);
  const [recording, setRecording] = useState(false);
  const agents = useAgentCatalog().agents;
  const chatAutoAllow = useStore(state => state.chatAutoAllow);
  // Read without subscribing: a change of the value above has to redraw the composer, the action
  // doesn't.
  const { setChatAutoAllow } = useStore.getState();

  // A draft can be opened again with words in it, so the caret goes to their end. The effect
  // depends on the ref object and not on the text, so it doesn't pull the caret back while the
  // user types.
  useEffect(() => {
    const field = promptRef.current;
    field?.focus();
    field?.setSelectionRange(field.value.length, field.value.length);
  }, [promptRef]);

  /** Only "Discard" throws words away: they stay in the sidebar. Without a project there is nowhere else to go. */
  const leave = () => {
    const { projects, dismissDraft, setActiveDraft } = useStore.getState();
    // A prompt of blanks with no attachment counts as empty, and the draft is dismissed. With
    // words or a file it is kept and merely left; if there is no project either, Escape changes
    // nothing.
    if (!input.trim() && attachments.length === 0) dismissDraft(draft.id);
    else if (projects.length > 0) setActiveDraft(null);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // The keys that end an input method's word are its own.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') leave();
    else if (event.key === 'Enter' && !event.shiftKey) void start.submit();
    else return;
    // Shift+Enter and the other keys have returned by now, so the field handles them as usual. A
    // plain Enter must not add a line break to the prompt that is being sent.
    event.preventDefault();
  };

  return (
    <>
      <h1 className={frame.heading}>{scratch ? 'Start something new' : "What's up next?"}</h1>
      <p className={frame.lead}>
        {scratch
          ? 'Name it whatever you like — we picked one to get you going.'
          : 'Start a session on any folder your server can see.'}
      </p>
      {scratch ? (
        <ScratchPlace
          draft={draft}
          start={start}
          proposal={proposal}
          onPickRoot={() => onPickFolder('scratchRoot')}
        />
      ) : (
        <FolderPlace draft={draft} start={start} onPickFolder={() => onPickFolder('cwd')} />
      )}

      <InputFrame fieldRef={promptRef} recording={recording}>
        <AttachmentStrip
          attachments={attachments}
          onRemove={({ id }) => {
            start.update({ attachments: attachments.filter(held => held.id !== id) });
            // The remove button goes away with its attachment and would take the keyboard focus
            // with it.
            promptRef.current?.focus();
          }}
        />
        <textarea
          ref={promptRef}
          className={styles.prompt}
          rows={3}
          spellCheck={false}
          aria-label="Prompt"
          placeholder={
            scratch
              ? 'Describe a task, or leave it empty and just start'
              : 'Describe a task or ask a question'
          }
          value={input}
          onChange={({ target }) => start.update({ input: target.value })}
          onKeyDown={onKeyDown}
        />
        <FrameButton {...button} disabled={button.disabled || recording} onClick={() => void start.submit()}>
          {submitting ? <Spin size={16} /> : <CornerDownLeft size={16} />}
        </FrameButton>
      </InputFrame>

      <ChipRow end={<PlanUsage draft={draft} />}>
        <ModelChip draft={draft} start={start} />
        <PlanChip plan={resolvePlanToggle(agents, plan)} onToggle={() => start.update({ plan: !plan })} />
        <Dictation start={start} promptRef={promptRef} onRecording={setRecording} />
        <AttachButton label="Attach a file" fieldRef={promptRef} onFiles={onFiles} />
      </ChipRow>
      <TrustRow
        planOn={plan}
        chatAutoAllow={chatAutoAllow}
        setChatAutoAllow={on => void setChatAutoAllow(on)}
      />
    </>
  );
}

interface PieceProps {
  draft: SessionDraft;
  start: DraftStart;
}

/**
 * Passes no Auto or routing props, so the menu has no Auto row. Model and effort share one field
 * of the draft, hence the same update for both; a null from the menu clears the draft's own
 * choice.
 */
function ModelChip({ draft: { model }, start }: PieceProps) {
  const { models, defaultModel } = useModelCatalog();
  const optInModel = useStore(state => state.optInModel);
  return (
    <ModelPicker
      models={models}
      modelOverride={model}
      defaultModel={defaultModel}
      labelOverride={shortLabel(models, resolveActiveModel(models, model, defaultModel))}
      onSelect={chosen => start.update({ model: chosen })}
      onSelectEffort={chosen => start.update({ model: chosen })}
      onOptInModel={key => void optInModel(key)}
    />
  );
}

/**
 * Resolves the model just as the chip does, so the dial follows the provider of the model shown
 * there.
 */
function PlanUsage({ draft }: Pick<PieceProps, 'draft'>) {
  const { models, defaultModel } = useModelCatalog();
  return <UsageDial providerID={resolveActiveModel(models, draft.model, defaultModel)?.providerID} />;
}

function FolderPlace({ draft, start, onPickFolder }: PieceProps & { onPickFolder: () => void }) {
  const { mode, cwd, wantWorktree, worktreeBranch } = draft;
  const worktrees = useWorktrees(cwd);
  // An empty list also stands for the home folder or one that is still being read. The worktree
  // checkbox is then disabled, unless the draft is for a new project.
  const isRepository = worktrees.length > 0;
  // The main worktree's branch, since the list begins with that one.
  const branch = worktrees[0]?.branch;
  // The branch field takes the tag's place once a worktree is wanted and the folder is known to be
  // in a repository. For a new project outside one, the checkbox can be ticked while the tag
  // stays.
  return (
    <div className={styles.place}>
      <Chip title={cwd || 'Select folder'} onClick={onPickFolder}>
        <Folder size={14} />
        <span className={styles.cut}>{folderLabel(cwd)}</span>
        <ChevronDown size={12} className={styles.chevron} />
      </Chip>
      {wantWorktree && isRepository ? (
        <input
          className={classes(INPUT_BASE, styles.branch)}
          aria-label="Worktree branch name"
          placeholder="branch-name"
          spellCheck={false}
          value={worktreeBranch}
          onChange={({ target }) => start.update({ worktreeBranch: target.value })}
        />
      ) : (
        <Tag
          icon={<GitBranch size={12} />}
          title={isRepository ? branch && `On branch ${branch}` : 'Not a git repository'}
        >
          <span className={styles.cut}>{branch || 'no branch'}</span>
        </Tag>
      )}
      <Checkbox
        checked={wantWorktree}
        disabled={mode !== 'new-project' && !isRepository}
        label="worktree"
        ariaLabel="Create in a fresh git worktree"
        onChange={on => start.update({ wantWorktree: on })}
      />
    </div>
  );
}

interface ScratchPlaceProps extends PieceProps {
  proposal: NameProposal | null;
  onPickRoot: () => void;
}

/**
 * The path ends in the folder name that the box proposes, which may differ from the project name
 * typed above it; the box's hint, if it gives one, goes below.
 */
const ScratchPlace = ({ draft, start, proposal, onPickRoot }: ScratchPlaceProps) => (
  <div className={styles.scratch}>
    <Field
      ariaLabel="Project name"
      placeholder="Project name"
      mono={false}
      value={draft.scratchName}
      onChange={({ target }) => start.update({ scratchName: target.value })}
    />
    <p className={styles.preview}>
      ↳ {draft.scratchRoot}/{proposal?.name} ·{' '}
      <button type="button" className={LINK_BTN} onClick={onPickRoot}>
        edit
      </button>
    </p>
    {proposal?.hint && <p className={styles.hint}>{proposal.hint}</p>}
  </div>
);

/**
 * One shared array, so a folder without worktrees yields the same reference at each render instead
 * of a new [].
 */
const NO_WORKTREES: Worktree[] = [];

/** Those of the folder's repository, its main one first. None while that isn't known. */
function useWorktrees(cwd: string): Worktree[] {
  return useRead(isHomeFolder(cwd) ? null : cwd, () => boxApi().gitListWorktrees(cwd)).data ?? NO_WORKTREES;
}

/** The folder's name that the box would give a scratch project. */
function useNameProposal({ scratch, scratchName, scratchRoot }: SessionDraft): NameProposal | null {
  // Both inputs are in the key, so a change of either asks again. JSON keeps them apart: ["a","b"]
  // and ["ab",""] stay different, where plain joining would make them one.
  const { data, loading } = useRead(
    scratch ? JSON.stringify([scratchName, scratchRoot]) : null,
    () => boxApi().sessionsProposeName({ kind: 'scratch', hint: scratchName, root: scratchRoot }),
    { debounceMs: PROPOSAL_DEBOUNCE_MS },
  );
  // The last one stays while the user types.
  const [shown, setShown] = useState(data);
  // Set during render rather than in an effect, so the new name appears without the old one being
  // painted first. The comparison ends it: once shown equals data, nothing more is set.
  if (!loading && shown !== data) setShown(data);
  return shown;
}
