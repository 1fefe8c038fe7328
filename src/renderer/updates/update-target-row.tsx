/*
 * Shows one updatable target as a row with a status dot, a label, a version or error, and the
 * action possible now. The app's own row is described on this side, while other rows prefer the
 * view that came with the target. The row keeps no state: a click hands the target to onUpdate,
 * and the result comes back through the props.
 */
import type { ReactNode } from 'react';
import type { UpdateTarget } from '../../shared/box-services.ts';
import { Button } from '../foundation/kit/buttons.tsx';
import { type DotTone, StatusDot } from '../foundation/kit/labels.tsx';
import { UpdateBoxNote } from '../foundation/kit/notes.tsx';
import { Spin } from '../foundation/kit/progress.tsx';
import { ExternalLink } from '../foundation/markdown/external-link.tsx';
import { type DesktopBusy, describeUpdateTarget, type RowState } from './targets.ts';
import styles from './update-target-row.module.css';

interface UpdateTargetRowProps {
  target: UpdateTarget;
  /** What the app's own update does at the moment. */
  desktopBusy: DesktopBusy | null;
  /** The app's update is on this machine and waits for a restart. */
  installReady: boolean;
  onUpdate: (target: UpdateTarget) => void;
  rowState: RowState;
  /** Why the target's last update failed. */
  error: string | null;
}

/**
 * A tone without an entry, such as "muted", falls back to the idle dot.
 */
const DOTS: Record<string, DotTone | undefined> = { ok: 'ok', action: 'accent', error: 'error' };

/**
 * For the desktop, 1.0.0 with 1.1.0 available reads "1.0.0 → 1.1.0", and an equal or absent latest
 * leaves just the current version. Other targets use the text of their view, then the current
 * version, then nothing.
 */
function versionText({ id, current, latest, view }: UpdateTarget): string {
  if (id !== 'desktop') return view?.versionText || current || '';
  return latest && latest !== current ? `${current ?? ''} → ${latest}` : (current ?? '');
}

export function UpdateTargetRow({
  target,
  desktopBusy,
  installReady,
  onUpdate,
  rowState,
  error,
}: UpdateTargetRowProps) {
  const isDesktop = target.id === 'desktop';
  const { tone, text } = (!isDesktop && target.view) || describeUpdateTarget(target);

  // The first case that matches wins, so a running update hides the button that would start it
  // again.
  const action = (): ReactNode => {
    // A box that can't describe its rows is too old to say what is to be done.
    if (!isDesktop && !target.view && target.ok) return <UpdateBoxNote />;
    if (isDesktop && desktopBusy) return desktopBusy.busyLabel;
    if (rowState.kind === 'updating') {
      return (
        <>
          <Spin />
          Updating…
        </>
      );
    }
    if (tone === 'action') {
      // A desktop update that waits for its restart needs no second download, so its row has no
      // button. Rows in state "busy" keep theirs, but disabled.
      return isDesktop && installReady ? null : (
        <Button tone="default" size="sm" disabled={rowState.kind === 'busy'} onClick={() => onUpdate(target)}>
          Update
        </Button>
      );
    }
    if (tone === 'muted') {
      return target.manualUrl && <ExternalLink href={target.manualUrl}>Update manually ↗</ExternalLink>;
    }
    return <span className={tone === 'error' ? styles.error : undefined}>{text}</span>;
  };

  // An error replaces the version and turns the dot red whatever the tone; its full text is also
  // the tooltip.
  return (
    <div className={styles.row}>
      <StatusDot tone={error ? 'error' : (DOTS[tone] ?? 'idle')} />
      <span className={styles.label}>{target.label}</span>
      <span className={error ? styles.error : styles.version} title={error ?? undefined}>
        {error ?? versionText(target)}
      </span>
      <span className={styles.action}>{action()}</span>
    </div>
  );
}
