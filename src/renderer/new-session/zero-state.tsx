/** The first question of a new project: which of the box's repositories to work in, another folder, or a new one. */
import { useEffect, useRef } from 'react';
import { useStore as useStoreOf } from 'zustand';
import type { ProbedRepo } from '../../shared/box-calls.ts';
import { nowMs } from '../foundation/clock.ts';
import { Button, type ButtonTone } from '../foundation/kit/buttons.tsx';
import { Checkbox } from '../foundation/kit/form.tsx';
import { type DotTone, StatusDot } from '../foundation/kit/labels.tsx';
import { ListRow } from '../foundation/kit/layout.tsx';
import { Placeholder } from '../foundation/kit/progress.tsx';
import { ScrollFrame } from '../foundation/kit/scroll-frame.tsx';
import { takeFocus } from '../foundation/kit/take-focus.ts';
import { late } from '../foundation/late.tsx';
import { useStore } from '../foundation/store/store.ts';
import { countOf, formatAge } from '../rules/format.ts';
import type { DraftStart } from './draft-start.ts';
import frame from './new-session-screen.module.css';
import {
  describeRepoRow,
  hasFailed,
  isSettled,
  type RowProgress,
  type SetupFields,
  tickedRepos,
  type WorkspaceSetup,
  zeroStateMode,
} from './workspace-setup.ts';
import styles from './zero-state.module.css';

/**
 * The dynamic import lets the clone panel's code load apart from this screen, and `then` picks out
 * the named export.
 */
const CloneFromGitHub = late(() =>
  import('./github/clone-from-github.tsx').then(code => code.CloneFromGitHub),
);

interface ZeroStateProps {
  start: DraftStart;
  /** The box can name new projects. Null until it has told. */
  canName: boolean | null;
  /** The box is too old to clone. */
  cloneBlocked: boolean;
  onBrowse: () => void;
}

/**
 * Draws from the setup's store, so ticks, progress and the clone panel outlive a remount for as
 * long as the same `setup` is passed in. Hooks must stay above the early return for cloning, or
 * their order would change between renders.
 */
export function ZeroState({ start, canName, cloneBlocked, onBrowse }: ZeroStateProps) {
  const { setup, startScratch } = start;
  const fields = useStoreOf(setup.store);
  const { repos, github } = fields;
  const mode = zeroStateMode(fields);
  // The effect below doesn't read this value but runs again when it changes. A scan that had
  // failed then goes back to pending, so the screen shows the search again. Repeated runs do no
  // harm: `scan` drops replies that a later scan has overtaken, and does nothing once there is
  // progress.
  const isConnected = useStore(({ connectionState }) => connectionState.state === 'connected');
  // biome-ignore lint/correctness/useExhaustiveDependencies: what a broken line has kept from us is asked for again.
  useEffect(() => void setup.scan(), [setup, isConnected]);

  // The heading's tabIndex of -1 lets code focus it without making it a Tab stop.
  const heading = useRef<HTMLHeadingElement>(null);
  // From here Tab leads to the first choice, also when the button that was pressed is gone.
  useEffect(() => takeFocus(heading.current), []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each step may take a button away.
  useEffect(() => {
    // The browser falls back to the body when the focused element is removed. Checking for that
    // leaves the focus alone when it is already on something that still exists.
    if (document.activeElement === document.body) heading.current?.focus();
  }, [fields.progress, fields.cloning]);

  if (fields.cloning) {
    return (
      <CloneFromGitHub
        draftId={start.draftId}
        defaultRoot={fields.proposedRoot}
        onCancel={() => setup.setCloning(false)}
        onCloned={setup.setupCloned}
      />
    );
  }

  // The tone depends on where the button stands: primary when browsing is the best way on, quieter
  // beside a stronger choice.
  const browse = (tone: ButtonTone): Action => ({ label: 'Browse for a folder…', tone, onClick: onBrowse });
  const scratch: Action = { label: 'Start from scratch', onClick: startScratch };
  const clone = (tone: ButtonTone): Action => ({
    label: 'Clone from GitHub…',
    tone,
    disabled: cloneBlocked,
    onClick: () => setup.setCloning(true),
  });
  // While scanning, browsing isn't primary, because a list may still turn up. After a failed scan
  // it is, and cloning is offered just for 'fresh' here and in the list's footer.
  const ways =
    mode === 'fresh'
      ? [clone('primary'), browse('ghost')]
      : [browse(mode === 'scanning' ? 'default' : 'primary')];
  return (
    <>
      <h1 ref={heading} tabIndex={-1} className={frame.heading}>
        {mode === 'fresh' ? "Let's get some code on this server" : "What's up next?"}
      </h1>
      <div className={styles.lead}>
        <p>{leadOf(mode, repos.length)}</p>
        {mode === 'list' && github?.authenticated && github.login && <GithubAccount login={github.login} />}
      </div>
      {mode === 'list' ? (
        <ScrollFrame
          className={styles.card}
          bodyClassName={styles.rows}
          footer={
            <div className={styles.footer}>
              <SetupFooter
                setup={setup}
                canSetUp={canName === true}
                otherWays={[browse('default'), clone('default'), scratch]}
              />
            </div>
          }
        >
          {repos.map(repo => (
            <RepoRow key={repo.path} repo={repo} setup={setup} fields={fields} />
          ))}
        </ScrollFrame>
      ) : (
        <div className={styles.ways}>
          {mode === 'scanning' && (
            <div className={styles.bars}>
              {['38%', '52%', '44%'].map(width => (
                <Placeholder key={width} width={width} />
              ))}
            </div>
          )}
          <ZeroStateActions actions={[...ways, scratch]} />
        </div>
      )}
    </>
  );
}

/**
 * `count` matters for 'list' alone, and zeroStateMode gives that mode only when there is at least
 * one repository. Without a default case, a new mode has to be given its text here to satisfy the
 * declared return type.
 */
function leadOf(mode: ReturnType<typeof zeroStateMode>, count: number): string {
  switch (mode) {
    case 'scanning':
      return 'Looking for repositories on your server…';
    case 'degraded':
      return "Couldn't scan for repositories. Point Brelo at a folder instead.";
    case 'fresh':
      return 'No repositories found. Clone one from GitHub, or point Brelo at a folder.';
    case 'list':
      return `Found ${countOf(count, 'repository', 'repositories')} on your server.`;
  }
}

const GithubAccount = ({ login }: { login: string }) => (
  <p className={styles.github}>
    <StatusDot tone="ok" />
    <span>
      GitHub connected as <b>@{login}</b>
    </span>
    <span className={styles.later} title="Not available yet">
      use a different account
    </span>
  </p>
);

interface Action {
  label: string;
  tone?: ButtonTone;
  disabled?: boolean;
  onClick: () => void;
}

/**
 * The label doubles as the React key, so two actions in one row must not share a label.
 */
const ZeroStateActions = ({ actions }: { actions: readonly Action[] }) => (
  <div className={styles.actions}>
    {actions.map(({ label, tone = 'default', ...button }) => (
      <Button key={label} tone={tone} {...button}>
        {label}
      </Button>
    ))}
  </div>
);

interface SetupFooterProps {
  setup: WorkspaceSetup;
  canSetUp: boolean;
  otherWays: Action[];
}

/**
 * Takes the footer through three states: the choices while `progress` is null, a busy line during
 * the work, and "Done" once it has settled with a failure. With one row ready and another in error
 * "Done" shows, and retrying the failed row brings the busy line back. When all rows are ready
 * there is no button, because the setup finishes by itself and dismisses the draft.
 */
function SetupFooter({ setup, canSetUp, otherWays }: SetupFooterProps) {
  const { progress, ...fields } = useStoreOf(setup.store);
  if (progress) {
    // "Done" gives up on the failed rows: `finish` lands on the first workspace that was made, if
    // any, and dismisses the draft. The arrow keeps a click event from arriving as its `land`
    // argument.
    return isSettled(progress) && hasFailed(progress) ? (
      <ZeroStateActions actions={[{ label: 'Done', tone: 'primary', onClick: () => setup.finish() }]} />
    ) : (
      <p className={styles.busy}>Setting up workspaces…</p>
    );
  }
  // Counts ticked paths that are still listed, not the ticks themselves. If a and b are ticked and
  // a newer scan finds just b, the count is 1, which is also what `setUp` will create.
  const count = tickedRepos(fields).length;
  const setUp: Action = {
    label: `Set up ${countOf(count, 'workspace')}`,
    tone: 'primary',
    disabled: count === 0 || !canSetUp,
    onClick: () => void setup.setUp(),
  };
  return <ZeroStateActions actions={[setUp, ...otherWays]} />;
}

interface RepoRowProps {
  repo: ProbedRepo;
  setup: WorkspaceSetup;
  fields: SetupFields;
}

/**
 * Once there is progress, every row turns into a status row, including those that weren't ticked,
 * so the choice can't change during the work. Freshly cloned folders carry just a path and a name,
 * so before that they show '—' for their age and their path as the title.
 */
function RepoRow({ repo, setup, fields: { ticked, progress, homeDir } }: RepoRowProps) {
  const { path, name, originUrl, lastCommitAt } = repo;
  if (progress) return <SetupRow name={name} row={progress[path]} onRetry={() => void setup.retry(path)} />;
  const toggle = () => setup.toggle(path);
  return (
    <ListRow
      leading={<Checkbox checked={ticked.has(path)} ariaLabel={`Set up ${name}`} onChange={toggle} />}
      name={name}
      secondary={describeRepoRow(repo, homeDir)}
      trailing={lastCommitAt == null ? '—' : formatAge(nowMs() - lastCommitAt)}
      title={originUrl ? undefined : path}
      pointerOnly
      onClick={toggle}
    />
  );
}

/**
 * The error text is blank because the row brings its own message, which SetupRow prefers.
 */
const PHASES: Record<RowProgress['phase'], { tone: DotTone; text: string }> = {
  queued: { tone: 'idle', text: 'queued' },
  creating: { tone: 'running', text: 'creating…' },
  ready: { tone: 'ok', text: 'ready' },
  error: { tone: 'error', text: '' },
};

interface SetupRowProps {
  name: string;
  /** Missing for a repository that nobody has ticked. */
  row: RowProgress | undefined;
  /**
   * May be called while other rows are still being created. The setup finishes only when all rows
   * have settled without an error.
   */
  onRetry: () => void;
}

/**
 * Without a `row` the dot is idle, as for a queued one, but no text stands beside it.
 */
function SetupRow({ name, row, onRetry }: SetupRowProps) {
  const phase = row && PHASES[row.phase];
  const text = row?.error ?? phase?.text;
  return (
    <ListRow
      leading={
        <span className={styles.dot}>
          <StatusDot tone={phase?.tone ?? 'idle'} />
        </span>
      }
      name={name}
      secondary={text && <span title={row?.error}>{text}</span>}
      trailing={
        row?.phase === 'error' && (
          <span className={styles.retry}>
            <Button tone="default" size="sm" ariaLabel={`Retry ${name}`} onClick={onRetry}>
              Retry
            </Button>
          </span>
        )
      }
    />
  );
}
