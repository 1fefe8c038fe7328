/** The bar across the top of a session: where it lives, its branch, and on the right how it does and what can be done. */
import { FolderTree, GitBranch, Layers } from 'lucide-react';
import { Fragment, memo, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import type { ContextPayload } from '../../shared/chat.ts';
import { terminalNote } from '../files/terminal-owners.ts';
import { useExplorerExpanded, useExplorerOpen } from '../foundation/explorer-layout.ts';
import { IconButton } from '../foundation/kit/buttons.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { ConfirmModal } from '../foundation/kit/dialogs.tsx';
import { Tag } from '../foundation/kit/labels.tsx';
import { MarqueeLabel } from '../foundation/kit/marquee-label.tsx';
import { PANE } from '../foundation/kit/panes.ts';
import { SidebarRevealButton } from '../foundation/kit/sidebar-toggle.tsx';
import { MOD_KEY, voiceUi } from '../foundation/platform.ts';
import { toggleExplorer, useShownRightPanel } from '../foundation/right-panel.ts';
import { useStore } from '../foundation/store/store.ts';
import { useElementWidth } from '../foundation/use-element-width.ts';
import { resolveSessionOwner } from '../rules/place.ts';
import { CallButton } from './call-button.tsx';
import { ContextPill, type StaleCache } from './context-pill.tsx';
import { BranchChip, ChecksChip, ConnectOffer } from './forge/chips.tsx';
import { type HeaderForge, shouldOfferForgeConnect } from './forge/header-forge.ts';
import styles from './session-header.module.css';
import { type PreviousSession, SessionMenu, type SessionMenuProps } from './session-menu.tsx';
import { type StatusItem, selectStatusItems } from './status-items.ts';
import { StatusOverflow } from './status-overflow.tsx';

/**
 * Fork, compact and mode changes go straight through to the menu. Clear and delete don't: the menu
 * can only ask for them, and the header runs them after its own confirm dialog.
 */
export interface SessionHeaderProps
  extends Pick<SessionMenuProps, 'mode' | 'onModeChange' | 'availableLaunchers' | 'onFork' | 'onCompact'> {
  /**
   * Null counts as a session without an owner: no explorer toggle is offered, and an open explorer
   * panel doesn't shape the bar.
   */
  sessionId: string | null;
  branch?: string | null;
  /**
   * With a view whose panel isn't 'none', its chip takes the place of the plain branch tag.
   */
  forge?: HeaderForge;
  /**
   * The window's name is the bold one, with the project before it. Without a window the project
   * itself is bold. The delete dialog names the session in the same order, window before project.
   */
  breadcrumb?: { project: string; window?: string | null } | null;
  /** Null until the session's first turn. */
  ctxBreakdown: ContextPayload | null;
  staleCache?: StaleCache | null;
  /** The model that the context's figures belong to. */
  modelName?: string | null;
  /** A window on the box shows the session. */
  hasSession: boolean;
  /** Nothing is offered that changes the session. */
  readOnly?: boolean;
  /** The session's way on to a fresh one, and back to those before it. */
  handoff?: {
    previous: PreviousSession[];
    onOpenPrevious: (sessionId: string) => void;
    onHandOff: () => Promise<unknown>;
  };
  /**
   * Runs only once the user has confirmed. `onDelete` is held back in the same way.
   */
  onClear: () => void;
  onDelete: () => void;
  artifactsOpen?: boolean;
  /**
   * Both side panel toggles hang on this handler: without it neither the artifacts nor the
   * explorer button is drawn.
   */
  onToggleArtifacts?: () => void;
  /** Ids of the items that the user doesn't want to see. */
  hiddenStatusItems?: readonly string[];
  /** A routine's run brings its own pieces. */
  routineChrome?: { crumb: ReactNode; tag?: ReactNode; lead?: ReactNode };
}

/**
 * Shown only while the forge is connected and its view is outdated, and never on a routine's run.
 */
const OUTDATED_NOTE = 'Update your box to see pull requests and checks here.';

/**
 * Builds a list of candidate controls, each with a priority, and lets `selectStatusItems` split it
 * by the measured width into those in the bar and those behind the overflow button. Clear can be
 * asked for from the context pill and from the menu, delete from the menu alone. Both only set
 * `asking`, which opens one of the dialogs below the bar.
 */
export function SessionHeader(props: SessionHeaderProps) {
  const { sessionId, branch, forge, breadcrumb, ctxBreakdown, handoff, readOnly, routineChrome } = props;
  // One value for both dialogs, so that they can't be open together.
  const [asking, setAsking] = useState<'delete' | 'clear' | null>(null);
  const bar = useRef<HTMLElement>(null);
  // A width of 0 counts as endless room. Otherwise a bar that hasn't been measured would fall
  // under every cut and send its items into the overflow.
  const width = useElementWidth(bar) || Number.POSITIVE_INFINITY;

  // The null check comes first, so `resolveSessionOwner` is asked only about a real id.
  const hasOwner = useStore(
    state => sessionId !== null && resolveSessionOwner(state.projects, sessionId) !== null,
  );
  // The hook has to stay left of `&&`. On the right it would be skipped while the session has no
  // owner, and React needs the same hooks in each render.
  const explorerFills = useExplorerExpanded(sessionId) && hasOwner;
  const shownPanel = useShownRightPanel(sessionId);
  // The explorer counts only for a session with an owner, artifacts count without one, and a
  // routine's run ignores both.
  const panelBeside =
    !routineChrome && ((shownPanel === 'explorer' && hasOwner) || shownPanel === 'artifacts');

  const canCall = useStore(state => voiceUi && state.cto?.enabled === true);
  // The order of the pushes is the order of drawing. Priority sorts nothing; it only decides what
  // leaves a narrow bar.
  const items: StatusItem[] = [];
  const checks = forge?.view?.checks?.chip;
  // A missing view, missing checks or a missing chip all end as undefined here, and so give no
  // chip.
  if (forge && typeof checks?.label === 'string') {
    const control = <ChecksChip label={checks.label} tone={checks.tone} forge={forge} />;
    // Failing checks stay at any width, as 90 is above the mark of 80. With 40 the chip goes into
    // the overflow below 560 px.
    items.push({ id: 'checks', priority: checks.tone === 'danger' ? 90 : 40, control });
  }
  // A breakdown that counts no input yet gets no pill.
  if (ctxBreakdown && ctxBreakdown.totalInput > 0) {
    const control = (
      <ContextPill
        sessionId={sessionId}
        breakdown={ctxBreakdown}
        staleCache={props.staleCache}
        modelName={props.modelName}
        onHandOff={readOnly ? undefined : handoff?.onHandOff}
        onRequestClear={readOnly ? undefined : () => setAsking('clear')}
      />
    );
    // At 420 px a priority of 60 is still in the bar, at 419 px it is in the overflow.
    items.push({ id: 'context', priority: 60, control });
  }
  // Though 79 is under the mark of 80, neither cut reaches it: below 420 px only priorities up to
  // 60 leave.
  if (canCall) items.push({ id: 'call', priority: 79, control: <CallButton /> });
  if (props.onToggleArtifacts && sessionId && hasOwner) {
    items.push({ id: 'explorer', priority: 81, control: <ExplorerToggle sessionId={sessionId} /> });
  }
  if (props.onToggleArtifacts) {
    const control = <ArtifactsToggle open={props.artifactsOpen} onToggle={props.onToggleArtifacts} />;
    items.push({ id: 'artifacts', priority: 80, control });
  }
  // A session that is only read, or that no window shows, gets no menu, and with it no way to
  // delete.
  if (props.hasSession && !readOnly) {
    const control = (
      <SessionMenu
        mode={props.mode}
        onModeChange={props.onModeChange}
        availableLaunchers={props.availableLaunchers}
        onFork={props.onFork}
        onCompact={props.onCompact}
        onRequestClear={() => setAsking('clear')}
        onRequestDelete={() => setAsking('delete')}
        previous={handoff?.previous}
        onOpenPrevious={handoff?.onOpenPrevious}
      />
    );
    items.push({ id: 'menu', priority: 100, control });
  }
  // An id hidden by the user is in neither list, so it isn't found behind the overflow button
  // either.
  const { visible, overflow } = selectStatusItems(items, width, props.hiddenStatusItems ?? []);

  // Makes a click handler that closes the dialog first and then acts, so the question is gone
  // whatever the action does.
  const confirm = (act: () => void) => () => {
    setAsking(null);
    act();
  };

  return (
    <>
      <header ref={bar} className={classes(styles.bar, panelBeside && styles.besidePanel)} {...PANE}>
        {!explorerFills && <SidebarRevealButton />}
        {routineChrome ? (
          <span className={styles.routine}>
            {routineChrome.crumb}
            {routineChrome.tag}
          </span>
        ) : (
          <>
            {breadcrumb && <Crumb {...breadcrumb} room={width} />}
            {forge?.view && forge.view.panel !== 'none' ? (
              <BranchChip branch={branch ?? forge.branch ?? ''} forge={forge} />
            ) : (
              branch && <Branch name={branch} />
            )}
            {forge?.viewOutdated && forge.connected && (
              <small className={styles.outdated} title={OUTDATED_NOTE}>
                {OUTDATED_NOTE}
              </small>
            )}
          </>
        )}
        <div className={styles.status}>
          {routineChrome?.lead}
          {visible.map(({ id, control }) => (
            <Fragment key={id}>{control}</Fragment>
          ))}
          {overflow.length > 0 && <StatusOverflow items={overflow} />}
        </div>
      </header>
      {forge && shouldOfferForgeConnect(forge) && (
        <ConnectOffer onConnect={forge.onConnect} onDismiss={forge.onDismissConnect} />
      )}

      <ConfirmModal
        open={asking === 'delete'}
        title="Delete this session?"
        body={`“${breadcrumb?.window || breadcrumb?.project || 'this session'}”, its tmux window and its conversation will be deleted on the server.${terminalNote(sessionId)} This can't be undone.`}
        confirmLabel="Delete session"
        onConfirm={confirm(props.onDelete)}
        onCancel={() => setAsking(null)}
      />
      <ConfirmModal
        open={asking === 'clear'}
        title="Clear this conversation?"
        body="The session keeps running but its context is gone."
        confirmLabel="Clear"
        onConfirm={confirm(props.onClear)}
        onCancel={() => setAsking(null)}
      />
    </>
  );
}

/** Its label is measured anew whenever it is drawn. */
const Crumb = memo(({ project, window, room }: { project: string; window?: string | null; room: number }) => {
  // Stays null without a window, since the project is then the bold name and there is nothing to
  // hide.
  const first = useRef<HTMLSpanElement>(null);
  // Wrapped away, it would still keep the line as wide as both names, with a gap before the branch.
  // biome-ignore lint/correctness/useExhaustiveDependencies: they decide whether both names fit.
  useLayoutEffect(() => {
    const words = first.current;
    if (!words) return;
    // Shown again before measuring, because a hidden element has no layout to read. As a layout
    // effect this happens before the browser paints, so the name doesn't flicker.
    words.hidden = false;
    // The project counts as wrapped when its top lies at least half its height below the top of
    // the crumb. With a height of 20 and a crumb at 10, that is from 20 on. Both tops must count
    // from the same offset parent, which a positioned crumb would break.
    words.hidden = words.offsetTop >= words.parentElement!.offsetTop + words.offsetHeight / 2;
  }, [project, window, room]);
  return (
    <span className={styles.crumb} title={window ? `${project} / ${window}` : project}>
      {window && (
        <span ref={first} className={styles.project}>
          {project} /{' '}
        </span>
      )}
      <MarqueeLabel className={styles.name}>
        <b>{window || project}</b>
      </MarqueeLabel>
    </span>
  );
});

/**
 * Stands in when the forge has no view, or one whose panel is 'none'.
 */
const Branch = ({ name }: { name: string }) => (
  <span className={styles.branch} title={`Current branch: ${name}`}>
    <Tag icon={<GitBranch size={12} />}>
      <span>{name}</span>
    </Tag>
  </span>
);

/**
 * A component of its own because its hook needs a session id, and the header may have none.
 */
function ExplorerToggle({ sessionId }: { sessionId: string }) {
  const open = useExplorerOpen(sessionId);
  // Names what a click will do, not the present state.
  const label = open ? 'Hide file explorer' : 'Show file explorer';
  return (
    <IconButton
      label={label}
      title={`${label} (${MOD_KEY}E)`}
      icon={<FolderTree size={16} />}
      hook={open ? styles.on : undefined}
      onClick={() => toggleExplorer(sessionId)}
    />
  );
}

/**
 * Keeps no state: `open` comes from the header's owner, and undefined reads as closed.
 */
const ArtifactsToggle = ({ open, onToggle }: { open?: boolean; onToggle: () => void }) => (
  <IconButton
    label={open ? 'Hide artifacts' : 'Show artifacts'}
    icon={<Layers size={16} />}
    hook={open ? styles.on : undefined}
    onClick={onToggle}
  />
);
