/** A window's use as a bar: thin in the seat table, with its words in the settings. */
import type { UsageWindow } from '../../../shared/box-services.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { formatWindowReset } from '../../rules/reset-words.ts';
import { isFiniteNum } from '../../rules/values.ts';
import { clampPct, isWindowActive, windowProgress, windowResetState } from '../usage-windows.ts';
import styles from './meters.module.css';

/**
 * A missing or empty tone gets the neutral border colour. The last line is a catch-all: a tone not
 * named in these checks is drawn in the ok colour, so a new alarming tone needs a branch of its
 * own here.
 */
export function toneRingColor(tone: string | null | undefined): string {
  if (!tone) return 'var(--border-strong)';
  if (tone === 'over' || tone === 'danger') return 'var(--danger)';
  return tone === 'warn' ? 'var(--warn)' : 'var(--ok)';
}

const Fill = ({ pct, tone }: Pick<UsageWindow, 'pct' | 'tone'>) => (
  <i className={styles.fill} style={{ width: `${clampPct(pct)}%`, background: toneRingColor(tone) }} />
);

/** The dot tells how much of the window's time has gone. */
export function WindowBar({ w, nowMs }: { w: UsageWindow; nowMs: number }) {
  // Null means that no progress is known, and then both the title and the dot are left out. At 0.5
  // the title says 50% and the dot stands in the middle; at 0.01 the CSS clamp holds the dot at 4%
  // so that it isn't lost at the edge.
  const progress = windowProgress(w, nowMs);
  const title =
    progress === null ? undefined : `${Math.round(progress * 100)}% of the way through this window`;
  return (
    <div className={classes(styles.track, styles.thin)} title={title}>
      {windowResetState(w, nowMs) !== 'resetting' && <Fill pct={w.pct} tone={w.tone} />}
      {progress !== null && (
        <i className={styles.now} style={{ left: `clamp(4%, ${progress * 100}%, 96%)` }} />
      )}
    </div>
  );
}

/**
 * The order of the checks matters: an inactive window says so even when its figures are stale.
 * With used 1200, limit 5000 and pct 24 the result is "1,200 / 5,000 · 24%" in an English locale;
 * if either count isn't a finite number, only the percentage is left.
 */
function reading(window: UsageWindow): string {
  const { stale, used, limit } = window;
  if (!isWindowActive(window)) return 'not active';
  if (stale) return '—';
  const pct = `${clampPct(window.pct)}%`;
  return isFiniteNum(used) && isFiniteNum(limit)
    ? `${used.toLocaleString()} / ${limit.toLocaleString()} · ${pct}`
    : pct;
}

interface UsageWindowRowProps {
  usageWindow: UsageWindow;
  nowMs: number;
  blockedBy?: UsageWindow | null;
}

export function UsageWindowRow({ usageWindow, nowMs, blockedBy }: UsageWindowRowProps) {
  const { label, stale, pct, tone, resetsAt, binding } = usageWindow;
  const inactive = !isWindowActive(usageWindow);
  // A block replaces the window's own reset words, but an inactive window keeps them even when
  // blocked. The filter drops empty parts, so no stray dot separator appears, and an empty result
  // draws no paragraph.
  const footer =
    blockedBy && !inactive
      ? `not usable until the ${blockedBy.label} limit resets`
      : [formatWindowReset(resetsAt, nowMs), binding && 'binding limit'].filter(Boolean).join(' · ');
  // The trailing undefined leaves the attribute out instead of writing "false". The bar stays
  // empty for an inactive or stale window, to agree with the words from reading().
  return (
    <div className={styles.meter} aria-disabled={inactive || !!blockedBy || undefined}>
      <div className={styles.head}>
        <span>{label}</span>
        <span className={styles.reading}>{reading(usageWindow)}</span>
      </div>
      <div className={styles.track}>{!inactive && !stale && <Fill pct={pct} tone={tone} />}</div>
      {footer && <p className={styles.foot}>{footer}</p>}
    </div>
  );
}
