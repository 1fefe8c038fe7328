/*
 * Draws a derived panel model: the target or its summary, the status line, the details, the
 * buttons and, below the card, the install log. The model chooses what appears, and button presses
 * go back to the caller as action names. The one state kept here is whether the log is open, which
 * starts from the model's wish and can then be changed by the user. A change in that wish
 * overrides the user's choice.
 */
import { type ReactNode, type Ref, useState } from 'react';
import { Button } from '../foundation/kit/buttons.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { renderHintSegments } from '../foundation/kit/hint-segments.tsx';
import { type DotTone, StatusDot } from '../foundation/kit/labels.tsx';
import styles from './connect-panel.module.css';
import {
  actionLabel,
  type ConnectPanelModel,
  type PanelAction,
  type PanelDetails,
  type PanelLog,
  type PanelStatus,
  type PanelTone,
} from './connect-panel-model.ts';
import { InstallLog } from './install-log.tsx';

/**
 * The dot has fewer looks than the panel has tones, so 'neutral' shares the idle one. As a full
 * record, it makes a new tone a type error until it is mapped.
 */
const DOTS: Record<PanelTone, DotTone> = {
  idle: 'idle',
  neutral: 'idle',
  running: 'running',
  attention: 'warn',
  ok: 'ok',
  error: 'error',
};

interface ConnectPanelProps {
  state: ConnectPanelModel;
  target: ReactNode;
  /** Stands in the target's place while it is folded. */
  targetSummary: ReactNode;
  /**
   * The log shows only when the model asks for one and there are lines here; either alone draws
   * nothing.
   */
  logLines: readonly string[];
  onAction: (action: PanelAction) => void;
  onCopyDiagnostics?: () => void;
  /**
   * Goes to the first button in the row, whichever action that is at the moment.
   */
  primaryRef?: Ref<HTMLButtonElement>;
  /** Takes the place of the model's details. */
  children?: ReactNode;
}

/** The card on which either way of pairing shows itself. It decides nothing. */
export function ConnectPanel({
  state,
  target,
  targetSummary,
  logLines,
  onAction,
  onCopyDiagnostics,
  primaryRef,
  children,
}: ConnectPanelProps) {
  const { status, details, log, actions, disabledActions, targetCollapsed } = state;
  // Called on every render, even when the log is null, because hooks must run in the same order
  // each time.
  const [logOpen, setLogOpen] = useLogOpen(log);
  return (
    <>
      <section className={styles.card}>
        <div>{targetCollapsed ? targetSummary : target}</div>
        {status && <Status {...status} />}
        {(children || details.kind !== 'none') && (
          <div className={styles.details}>{children ?? <Details details={details} />}</div>
        )}
        <div className={styles.actions}>
          {actions.map((action, position) => (
            <Button
              key={action}
              tone={position === 0 ? 'primary' : 'default'}
              size="lg"
              disabled={disabledActions?.includes(action)}
              buttonRef={position === 0 ? primaryRef : undefined}
              onClick={() => onAction(action)}
            >
              {actionLabel(action, position)}
            </Button>
          ))}
        </div>
      </section>
      {log && logLines.length > 0 && (
        <InstallLog
          lines={logLines}
          open={logOpen}
          onToggle={() => setLogOpen(!logOpen)}
          onCopyDiagnostics={log.showCopyDiagnostics ? onCopyDiagnostics : undefined}
        />
      )}
    </>
  );
}

/** The user's choice stands until the card asks for something else. */
function useLogOpen(log: PanelLog | null) {
  // Remembers the settings that `open` was last derived from, to tell a real change from a mere
  // re-render.
  const [asked, setAsked] = useState(log);
  const [open, setOpen] = useState(log?.defaultOpen ?? false);
  // Compared field by field, since the model is built anew for each derivation. By identity, each
  // new log line would reopen a log that the user had hidden.
  const isSame =
    asked?.defaultOpen === log?.defaultOpen && asked?.showCopyDiagnostics === log?.showCopyDiagnostics;
  // Setting state during render makes React render again before it shows anything, so the old fold
  // never flashes. `setAsked` makes the next pass equal; without it this would loop.
  if (!isSame) {
    setAsked(log);
    setOpen(log?.defaultOpen ?? false);
  }
  return [open, setOpen] as const;
}

/**
 * An error has the 'alert' role, which screen readers announce at once, while the other tones use
 * the quieter 'status'. The test against null keeps a bar for a progress of 0.
 */
const Status = ({ tone, text, meta, progress }: PanelStatus) => (
  <div className={classes(styles.status, styles[tone])} role={tone === 'error' ? 'alert' : 'status'}>
    <span className={styles.dot}>
      <StatusDot tone={DOTS[tone]} />
    </span>
    <span className={styles.text}>{renderHintSegments(text)}</span>
    {meta && <span className={styles.meta}>{meta}</span>}
    {progress !== null && (
      <span className={styles.progress}>
        <i style={{ width: `${Math.round(100 * progress)}%` }} />
      </span>
    )}
  </div>
);

/**
 * With 'hint' and 'none' dealt with, the type narrows to 'failures', so `items` can be read below.
 */
function Details({ details }: { details: PanelDetails }) {
  if (details.kind === 'hint') {
    return <p className={styles.hint}>{renderHintSegments(details.text)}</p>;
  }
  if (details.kind === 'none') return null;
  return (
    <>
      <ul className={styles.failures}>
        {details.items.map(({ cause, action }, index) => (
          <li key={index}>
            <b>{cause}</b>
            <p>{action}</p>
          </li>
        ))}
      </ul>
      <p className={styles.hint}>Nothing was installed or changed — the checks run before any write.</p>
    </>
  );
}
