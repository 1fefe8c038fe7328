/** What opens under the branch and under its checks. */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { PullRequest } from '../../../shared/forge.ts';
import { Button, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { Chip } from '../../foundation/kit/chips.tsx';
import { StatusDot } from '../../foundation/kit/labels.tsx';
import { Callout, ErrorLine } from '../../foundation/kit/notes.tsx';
import { Placeholder, Spin } from '../../foundation/kit/progress.tsx';
import { keepUnpressed } from '../../foundation/kit/stray-presses.ts';
import { signsWrittenOut } from '../../rules/direction-signs.ts';
import { countOf } from '../../rules/format.ts';
import { isFiniteNum } from '../../rules/values.ts';
import { ForgeMark } from './forge-mark.tsx';
import type { HeaderForge } from './header-forge.ts';
import styles from './panels.module.css';

interface BranchPanelProps {
  branch: string;
  forge: HeaderForge;
  /** The user goes on elsewhere. */
  onLeave: () => void;
}

/**
 * Shows the pull request if the branch has one, or else the way to create it. The switch happens
 * in place when `pr` arrives, so this wrapper, which outlives both contents, is what looks after
 * stray presses and the focus.
 */
export function BranchPanel({ branch, forge, onLeave }: BranchPanelProps) {
  const { pr, proposal, shipBusy, mergeBusy } = forge;
  const panel = useRef<HTMLDivElement>(null);
  // The agent may check out another branch just before a press that was meant for this one.
  const subject = pr?.number ?? proposal?.head;
  // The subject of the last commit. It starts as the current one, so the first run of the effect
  // below finds no difference and does nothing.
  const readSubject = useRef(subject);
  // A layout effect runs before the browser paints, so the panel is dealt with before the user can
  // see the new subject. Going from pull request 12 to 15 counts as a change, and so does a
  // proposal with another `head`. The ref is updated last, since the comparison needs the old
  // value.
  useLayoutEffect(() => {
    if (readSubject.current !== subject) keepUnpressed(panel.current);
    readSubject.current = subject;
  }, [subject]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the button that was pressed may be gone when its work is done.
  useEffect(() => {
    // When a focused button is removed, the browser leaves the focus on the body, and the keyboard
    // user loses their place. Only then does the panel take it, so focus that is anywhere else
    // isn't stolen. The `tabIndex` of -1 is what lets a `div` be focused by script.
    if (document.activeElement === document.body) panel.current?.focus();
  }, [shipBusy, mergeBusy, pr]);
  // The key by number mounts `OpenPullRequest` afresh for another pull request. Without it the
  // `headSha` kept in its state would be carried over from the one before.
  return (
    <div ref={panel} tabIndex={-1} className={styles.panel}>
      {pr ? (
        <OpenPullRequest key={pr.number} pr={pr} forge={forge} onLeave={onLeave} />
      ) : (
        <Ship branch={branch} forge={forge} />
      )}
    </div>
  );
}

/**
 * States whose `copy` explains why there is nothing to create.
 */
const NOTHING_TO_SHIP = ['on-base', 'detached', 'unknown'];

/**
 * Falls through from the cases that only explain to the form itself. A branch gets as far as the
 * form when its state is `ready` and there is no `shipError`.
 */
function Ship({ branch, forge }: Omit<BranchPanelProps, 'onLeave'>) {
  const { proposal, shipBusy, shipError } = forge;
  // As long as the view hasn't come, the state counts as `unknown` and there is no `copy`, so just
  // the name of the branch is shown.
  const { state = 'unknown', copy } = forge.view?.ship ?? {};
  const headed = (line?: string) => (
    <div>
      <h2 className={styles.heading}>{branch}</h2>
      {line && <p className={styles.faint}>{line}</p>}
    </div>
  );
  if (copy && NOTHING_TO_SHIP.includes(state)) return headed(copy);
  // Whatever isn't `ready` ends here. Of these states only `no-commits` may still add its
  // explanation; for the others, such as `on-base` without a `copy`, the heading stands alone.
  if (state !== 'ready') return headed(state === 'no-commits' ? copy : undefined);
  // An error takes the place of the title and the button for as long as `shipError` is set.
  if (shipError) {
    return (
      <>
        {headed()}
        <ErrorLine message={shipError} />
      </>
    );
  }

  // The proposal is null while it is being drafted, and its count may be missing. In both cases
  // the heading ends after the base, which itself falls back to `forge.base` and then to a dash.
  const files = isFiniteNum(proposal?.fileCount) ? ` · ${countOf(proposal.fileCount, 'file')}` : '';
  return (
    <>
      {headed(`${branch} → ${proposal?.base ?? forge.base ?? '—'}${files}`)}
      <div className={styles.title}>
        <small>Title</small>
        {proposal?.title ?? ['85%', '40%'].map(width => <Placeholder key={width} width={width} />)}
      </div>
      <div className={styles.actions}>
        <Button tone="primary" ariaDisabled={shipBusy || !proposal} onClick={forge.onCreatePr}>
          {shipBusy ? <Spin /> : <ForgeMark kind={forge.kind} />}
          {shipBusy ? ' Creating…' : ' Create pull request'}
        </Button>
        {!shipBusy && !proposal && <span className={styles.faint}>Drafting title…</span>}
      </div>
    </>
  );
}

const PanelRow = ({ label, value, tone }: { label: string; value: string; tone?: string }) => (
  <div className={styles.fact}>
    <dt>{label}</dt>
    <dd title={value} data-tone={tone}>
      {value}
    </dd>
  </div>
);

/**
 * Details and actions of one pull request. The facts follow `pr` as it is refreshed, but the merge
 * is tied to the `headSha` kept at mounting.
 */
function OpenPullRequest({ pr, forge, onLeave }: { pr: PullRequest } & Omit<BranchPanelProps, 'branch'>) {
  const { kind, mergeBusy, mergeError } = forge;
  // The commits that are merged are those of the moment in which this was opened.
  const [headSha] = useState(pr.headSha);
  // Without a view all three are undefined: the row then says that mergeability is being computed,
  // and the Merge button is marked as disabled.
  const { can, reason, mergeable } = forge.view?.merge ?? {};
  // The panel is left before the review is asked for, so the popover is no longer in the way when
  // that opens.
  const review = () => {
    onLeave();
    forge.onReviewChanges();
  };
  // Suppose this was mounted at commit A and B has been pushed since. `pr.headSha` is then B, the
  // warning appears, and `onMerge` still gets A, because `headSha` is spread over `pr` last. So
  // nobody merges commits that they weren't shown.
  return (
    <>
      {forge.justShipped && (
        <Callout tone="ok" size="note">
          Opened #{pr.number}
        </Callout>
      )}
      <div>
        <h2 className={styles.heading}>
          #{pr.number} {signsWrittenOut(pr.title)}
        </h2>
        <p className={styles.faint}>{signsWrittenOut(`${pr.state} · ${pr.headRef} → ${pr.baseRef}`)}</p>
      </div>
      <dl>
        <PanelRow label="Reviewers" value={pr.reviewers.join(', ') || 'none'} />
        <PanelRow label="Unresolved threads" value={String(pr.unresolvedThreads ?? 0)} />
        <PanelRow
          label="Mergeable"
          value={mergeable?.text ?? 'computing…'}
          tone={mergeable?.tone ?? 'faint'}
        />
      </dl>
      {headSha !== pr.headSha && (
        <Callout tone="warn" size="note">
          New commits have come since you opened this. Open it again to merge them.
        </Callout>
      )}
      {mergeError && <ErrorLine message={mergeError} />}
      <div className={styles.actions}>
        <Button
          tone="primary"
          ariaDisabled={!can || mergeBusy}
          title={can ? 'Merge this pull request' : reason || 'not mergeable'}
          onClick={() => forge.onMerge({ ...pr, headSha })}
        >
          <ForgeMark kind={kind} />
          {mergeBusy ? 'Merging…' : ' Merge'}
        </Button>
        <Button tone="default" onClick={review}>
          Review changes
        </Button>
        <Button
          tone="default"
          hook={styles.toForge}
          title="Open on GitHub"
          ariaLabel="Open on GitHub"
          onClick={() => forge.onOpenExternal(pr.url)}
        >
          <ForgeMark kind={kind} />
        </Button>
      </div>
    </>
  );
}

/**
 * Lists the checks and offers what can be done about failures. The footer appears only if there is
 * something to put in it.
 */
export function ChecksPanel({ forge }: { forge: HeaderForge }) {
  const { checks, kind, onOpenExternal, onFillComposer } = forge;
  const { failuresPrompt, logsUrl } = forge.view?.checks ?? {};
  // A function only if there is both a prompt to send and a composer to fill; otherwise falsy,
  // which hides the chip. The arrow keeps the press event from being passed on as the text.
  const sendFailures = failuresPrompt && onFillComposer && (() => onFillComposer(failuresPrompt));
  // The rows are keyed by their position, so two checks of the same name don't clash. A check
  // without a tone counts as running, and one without a `url` is plain text instead of a button.
  // The tooltip prefers the conclusion, which a check that is still going on may lack, to the
  // status.
  return (
    <div className={styles.panel}>
      <div className={styles.checksHead}>
        <ForgeMark kind={kind} size={13} />
        <h2 className={styles.heading}>Checks</h2>
        <code>{checks.length}</code>
      </div>
      <ul className={styles.checks}>
        {checks.map(({ name, tone, url, conclusion, status }, index) => (
          <li key={index} title={conclusion ?? status ?? ''}>
            <StatusDot tone={tone ?? 'running'} />
            {url ? (
              <button type="button" onClick={() => onOpenExternal(url)}>
                {name}
              </button>
            ) : (
              <span>{name}</span>
            )}
          </li>
        ))}
      </ul>
      {(sendFailures || logsUrl) && (
        <div className={styles.footer}>
          {sendFailures && (
            <Chip on onClick={sendFailures}>
              ↻ Send failures to the agent
            </Chip>
          )}
          {logsUrl && (
            <button type="button" className={LINK_BTN} onClick={() => onOpenExternal(logsUrl)}>
              Open logs ↗
            </button>
          )}
        </div>
      )}
    </div>
  );
}
