/** How full the session's context is, and whether its prompt cache has gone cold. */
import { ArrowLeftRight, Clock } from 'lucide-react';
import { useRef, useState } from 'react';
import type { ContextPayload } from '../../shared/chat.ts';
import { Button } from '../foundation/kit/buttons.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { Popover } from '../foundation/kit/popover.tsx';
import { Bar } from '../foundation/kit/progress.tsx';
import { useStore } from '../foundation/store/store.ts';
import { formatIdleDuration, formatTokenCount } from '../rules/format.ts';
import { describeSeatLine } from '../seats/places.ts';
import { ctxStageColor } from './context.ts';
import styles from './context-pill.module.css';

/**
 * The part of a session's prompt cache that the pill warns about. With `isStale` false the pill
 * looks just as it does with no `StaleCache` at all.
 */
export interface StaleCache {
  /** The next message is billed at the full rate again. */
  isStale: boolean;
  /** How long the cache had been idle when it went cold. */
  idleMs: number;
  /**
   * The tokens named in the pill, in its tooltip and in the offer to clear. They are formatted
   * once, in `cold`.
   */
  staleTokens: number;
}

interface ContextPillProps {
  sessionId: string | null;
  breakdown: ContextPayload;
  staleCache?: StaleCache | null;
  modelName?: string | null;
  onRequestClear?: () => void;
  /** Settles when the handoff has begun, or couldn't. */
  onHandOff?: () => Promise<unknown>;
}

/**
 * Draws the pill and the popover that it opens. A cold cache takes over the look: the `cold` class
 * replaces the stage colour, and the tooltip speaks of re-billing instead of usage. The popover's
 * two actions depend on the handlers: handing off needs `onHandOff`, while clearing needs both a
 * cold cache and `onRequestClear`.
 */
export function ContextPill({
  sessionId,
  breakdown,
  staleCache,
  modelName,
  onRequestClear,
  onHandOff,
}: ContextPillProps) {
  const [open, setOpen] = useState(false);
  const pill = useRef<HTMLButtonElement>(null);
  // Both the text and the flag: null means that nothing is cold. The class, the colour, the
  // tooltip, the extra label and the offer to clear all hang on it, so they can't disagree.
  const cold = staleCache?.isStale ? formatTokenCount(staleCache.staleTokens) : null;
  const title = cold
    ? `Cache cold — ${cold} tokens re-billed on your next message. Click for details`
    : 'Context usage — click for details';
  const close = () => setOpen(false);
  // Held here, since the popover may be closed and opened again meanwhile.
  const [preparing, setPreparing] = useState(false);
  // Shows the button as loading until the promise settles, then closes the popover. Without
  // `onHandOff` the optional chain skips the `catch` as well, and the `await` gets undefined.
  const handOff = async () => {
    setPreparing(true);
    // The chat tells what went wrong.
    await onHandOff?.().catch(() => {});
    // Reached after a rejection too, since that is caught above. Otherwise the button would go on
    // loading, even in a popover that is opened anew.
    setPreparing(false);
    close();
  };

  return (
    <>
      <button
        type="button"
        ref={pill}
        className={classes(styles.pill, cold && styles.cold)}
        style={{ color: cold ? undefined : stageColor(breakdown) }}
        title={title}
        aria-haspopup="dialog"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <SegmentedBar {...breakdown} />
        {breakdown.hasLimit && <span>{breakdown.pct}%</span>}
        {cold && <span>{cold} cold</span>}
      </button>
      <Popover
        open={open}
        onClose={close}
        anchorRef={pill}
        ariaLabel="Context usage"
        surfaceClassName={styles.context}
      >
        <Figures breakdown={breakdown} />
        <Basis sessionId={sessionId} modelName={modelName} />
        {onHandOff && <HandOff preparing={preparing} onClick={handOff} />}
        {staleCache && cold && onRequestClear && (
          <>
            <p className={styles.note}>
              <Clock size={14} />
              <span>
                Cache went stale after {formatIdleDuration(staleCache.idleMs)} idle — clearing saves{' '}
                <b>{cold}</b> tokens on your next message.
              </span>
            </p>
            <Button
              tone="default"
              block
              onClick={() => {
                // Closed first, so that the popover is not left open over whatever the request to
                // clear brings up.
                close();
                onRequestClear();
              }}
            >
              Clear session
            </Button>
          </>
        )}
      </Popover>
    </>
  );
}

/** Without a known window nothing can run full. */
const stageColor = ({ hasLimit, pct }: ContextPayload): string => ctxStageColor((hasLimit && pct) || 0);

/**
 * Turns percentages into shares of the bar. With a limit, a `fresh` segment of 30 and a
 * `cacheWrite` of 10 become shares of 0.3 and 0.1, and the rest of the bar belongs to no part.
 * Without a limit there is no whole to measure against, so one part fills the bar.
 */
function SegmentedBar(breakdown: ContextPayload) {
  // Fresh input takes the colour of the stage, so a nearly full context shows in the bar as well
  // as in the pill's text. Without a limit the stage is reckoned from 0 percent, which gives the
  // `--ok` colour.
  const fill = stageColor(breakdown);
  const colors: Record<string, string> = { fresh: fill, cacheWrite: 'var(--cache-write)' };
  // Segments with a missing, zero or negative `pct` are dropped before the division. A `kind` that
  // `colors` doesn't know is drawn in the colour of a cache read.
  const parts = (breakdown.segments ?? [])
    .filter(({ pct }) => pct && pct > 0)
    .map(({ kind, pct = 0 }) => ({ share: pct / 100, color: colors[kind] ?? 'var(--cache-read)' }));
  return <Bar parts={breakdown.hasLimit ? parts : [{ share: 1, color: fill }]} />;
}

/**
 * The popover's table of figures. `hasLimit` decides whether there is a percentage and a bar,
 * while the legend is shown either way, because token counts mean something without a window too.
 * If `hasLimit` is set but `limit` is missing or 0, the total stands alone, without a slash.
 */
function Figures({ breakdown }: { breakdown: ContextPayload }) {
  const { hasLimit, pct, totalInput, limit, freshInput, cacheWrite, cacheRead } = breakdown;
  const total = formatTokenCount(totalInput);
  // The colours must match those in `SegmentedBar`, for which this is the key. Fresh input
  // therefore asks `stageColor` again: at 95 percent both turn to `--danger`.
  const legend = [
    {
      label: 'Fresh input',
      count: freshInput,
      color: stageColor(breakdown),
      hint: 'Uncached — billed at the full input rate.',
    },
    {
      label: 'Cache write',
      count: cacheWrite,
      color: 'var(--cache-write)',
      hint: 'Warming the prompt cache — full input rate plus a surcharge.',
    },
    {
      label: 'Cache read',
      count: cacheRead,
      color: 'var(--cache-read)',
      hint: 'Served from the prompt cache — around a tenth of the input rate.',
    },
  ];
  return (
    <>
      {hasLimit ? (
        <>
          <p className={styles.total}>
            <b>{pct}%</b>
            <span>{limit ? `${total} / ${formatTokenCount(limit)} tokens` : `${total} tokens`}</span>
          </p>
          <SegmentedBar {...breakdown} />
        </>
      ) : (
        <b>No max context info for this model</b>
      )}
      <ul className={styles.legend}>
        {legend.map(({ label, count, color, hint }) => (
          <li key={label} title={hint}>
            <i style={{ background: color }} />
            {label}
            <span>{formatTokenCount(count)}</span>
          </li>
        ))}
      </ul>
    </>
  );
}

/** The model and the seat that the figures belong to. */
function Basis({ sessionId, modelName }: Pick<ContextPillProps, 'sessionId' | 'modelName'>) {
  const seat = useStore(state => describeSeatLine(state.accounts, state.sessionSeats[sessionId ?? '']));
  // Either line may be missing: the model name is optional, and the seat may have nothing to tell.
  // With neither, the whole block is left out, rather than an empty box being drawn.
  const lines = [modelName && `Model window · ${modelName}`, seat].filter(line => !!line);
  return (
    lines.length > 0 && (
      <div className={styles.basis}>
        {lines.map(line => (
          <p key={line} title={line ?? undefined}>
            {line}
          </p>
        ))}
      </div>
    )
  );
}

/**
 * `preparing` comes from `ContextPill` and not from state in here, since this button may be
 * unmounted with the popover while the handoff still runs.
 */
const HandOff = ({ preparing, onClick }: { preparing: boolean; onClick: () => void }) => (
  <Button
    tone="default"
    block
    loading={preparing}
    title="Write a handoff prompt for a fresh session"
    onClick={onClick}
  >
    <ArrowLeftRight size={14} />
    {preparing ? 'Preparing handoff…' : 'Hand off'}
  </Button>
);
