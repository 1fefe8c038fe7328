/** The forge in the header: the branch, its checks, and the offer to sign in. */
import { GitBranch } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Chip } from '../../foundation/kit/chips.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Tag } from '../../foundation/kit/labels.tsx';
import { Callout } from '../../foundation/kit/notes.tsx';
import { Popover } from '../../foundation/kit/popover.tsx';
import { late } from '../../foundation/late.tsx';
import styles from './chips.module.css';
import { ForgeMark } from './forge-mark.tsx';
import type { HeaderForge } from './header-forge.ts';

/**
 * Both panels come from one module, which is imported apart from the header, so that the chips can
 * be drawn before its code has arrived.
 */
const BranchPanel = late(() => import('./panels.tsx').then(code => code.BranchPanel));
const ChecksPanel = late(() => import('./panels.tsx').then(code => code.ChecksPanel));

interface OpenerProps {
  label: string;
  className?: string;
  tone?: string;
  open: boolean;
  setOpen: (open: boolean) => void;
  panel: ReactNode;
  children: ReactNode;
}

/**
 * The button and popover that both chips share. Whether it is open is kept by the chip, because
 * `BranchChip` has to know it, and may refuse to close.
 */
function Opener({ label, className, tone, open, setOpen, panel, children }: OpenerProps) {
  const anchor = useRef<HTMLButtonElement>(null);
  // So that the panel is there when it is asked for.
  useEffect(() => {
    // Runs once per mounted chip, before anyone has pressed it. Each opener fetches both panels,
    // whichever one it shows itself.
    BranchPanel.fetch();
    ChecksPanel.fetch();
  }, []);
  return (
    <>
      <button
        type="button"
        ref={anchor}
        className={classes(styles.chip, className)}
        data-tone={tone}
        title={label}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        {/* The face is short for the tooltip, which names the button. */}
        <span className={styles.face} aria-hidden="true">
          {children}
        </span>
      </button>
      <Popover
        open={open}
        onClose={() => setOpen(false)}
        anchorRef={anchor}
        ariaLabel={label}
        surfaceClassName={styles.popover}
      >
        {panel}
      </Popover>
    </>
  );
}

/**
 * Shows the branch, with the number of its pull request if it has one. The label becomes both the
 * tooltip and the name of the popover, so it changes from the branch to the title of the pull
 * request as soon as there is one.
 */
export function BranchChip({ branch, forge }: { branch: string; forge: HeaderForge }) {
  const { pr, shipBusy, onEnsureShipPreview } = forge;
  const [open, setOpen] = useState(false);
  // A proposal is asked for only while the panel is open, there is no pull request yet and the
  // branch is `ready` to ship. A closed chip thus causes no drafting.
  const wantsProposal = open && !pr && forge.view?.ship?.state === 'ready';
  // biome-ignore lint/correctness/useExhaustiveDependencies: each branch needs a proposal of its own.
  useEffect(() => {
    // This runs again when the branch changes under an open panel, and also when the callback is a
    // new function. So `onEnsureShipPreview` has to bear being called repeatedly for one branch.
    if (wantsProposal) onEnsureShipPreview();
  }, [wantsProposal, onEnsureShipPreview, branch]);
  // While `shipBusy` holds, a wish to close is turned into staying open: `false || true` is true.
  // The progress and any error of the creation thus stay in sight. `onLeave` sets the state
  // directly and closes in any case.
  return (
    <Opener
      label={pr ? `Pull request #${pr.number}: ${pr.title}` : `Current branch: ${branch}`}
      className={styles.branch}
      open={open}
      setOpen={wanted => setOpen(wanted || shipBusy)}
      panel={<BranchPanel branch={branch} forge={forge} onLeave={() => setOpen(false)} />}
    >
      <Tag icon={<GitBranch size={12} />}>
        <span className={styles.name}>{branch}</span>
        {pr && (
          <span className={styles.number}>
            <span className={styles.name}>· </span>#{pr.number}
          </span>
        )}
      </Tag>
    </Opener>
  );
}

/**
 * The caller supplies the label and tone already summed up; the list of single checks is read from
 * `forge` by the panel.
 */
export function ChecksChip({ label, tone, forge }: { label: string; tone: string; forge: HeaderForge }) {
  const [open, setOpen] = useState(false);
  return (
    <Opener
      label={`Checks: ${label}`}
      className={styles.checks}
      tone={tone}
      open={open}
      setOpen={setOpen}
      panel={<ChecksPanel forge={forge} />}
    >
      <ForgeMark kind={forge.kind} size={11} />
      <span>{label}</span>
    </Opener>
  );
}

/**
 * Keeps no state of its own: whether it is shown at all is up to the caller, so both buttons just
 * report the choice.
 */
export const ConnectOffer = ({ onConnect, onDismiss }: { onConnect: () => void; onDismiss: () => void }) => (
  <div className={styles.offer}>
    <Callout tone="info" size="note">
      <span>Connect GitHub to see checks and pull requests for this repo.</span>
      <Chip onClick={onConnect}>Connect</Chip>
      <Chip title="Dismiss" onClick={onDismiss}>
        ×
      </Chip>
    </Callout>
  </div>
);
