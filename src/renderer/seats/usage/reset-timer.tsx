import { memo, useEffect, useEffectEvent, useId, useRef, useState } from 'react';
import { Popover } from '../../foundation/kit/popover.tsx';
import { formatResetDistance } from '../../rules/reset-words.ts';
import looks from '../looks.module.css';
import { formatResetTooltip } from '../usage-windows.ts';
import styles from './seat-table.module.css';

const OPEN_DELAY_MS = 150;
/** Long enough for the pointer to cross over to the tooltip. */
const CLOSE_DELAY_MS = 120;

interface ResetTimerProps {
  resetsAt: number;
  startedAt?: number | null;
  nowMs: number;
}

/**
 * How long until a window resets; pointed at or focused, it tells the day and the hour. Its time goes on with the dial's
 * (`usage-dial.tsx`).
 */
export const ResetTimer = memo(function ResetTimer({ resetsAt, startedAt, nowMs }: ResetTimerProps) {
  const anchor = useRef<HTMLSpanElement>(null);
  const descriptionId = useId();
  const [pointed, setPointed] = useState(false);
  const [focused, setFocused] = useState(false);
  const [open, setOpen] = useState(false);
  const held = pointed || focused;
  const tip = formatResetTooltip(resetsAt, startedAt, nowMs);

  useEffect(() => {
    if (held === open) return;
    const timer = setTimeout(setOpen, held ? OPEN_DELAY_MS : CLOSE_DELAY_MS, held);
    return () => clearTimeout(timer);
  }, [held, open]);

  const close = () => {
    setPointed(false);
    setFocused(false);
    setOpen(false);
  };
  const closeByKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.stopImmediatePropagation();
    close();
  });
  useEffect(() => {
    if (!open) return;
    const listener = (event: KeyboardEvent) => closeByKey(event);
    document.addEventListener('keydown', listener, true);
    return () => document.removeEventListener('keydown', listener, true);
  }, [open]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only shows more of itself, to pointer and keyboard alike.
    <span
      ref={anchor}
      className={styles.timer}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: see above.
      tabIndex={0}
      aria-describedby={tip ? descriptionId : undefined}
      // To React the tooltip is a child, so the pointer on it counts as on this.
      onPointerEnter={() => setPointed(true)}
      onPointerLeave={() => setPointed(false)}
      onFocus={() => {
        setFocused(true);
        setOpen(true);
      }}
      onBlur={() => setFocused(false)}
    >
      {formatResetDistance(resetsAt - nowMs)}
      {tip && (
        <>
          <span id={descriptionId} hidden>{`${tip.title}. ${tip.sub}`}</span>
          <Popover
            open={open}
            onClose={close}
            anchorRef={anchor}
            role="tooltip"
            placement="above"
            align="center"
            gap={8}
            surfaceClassName={styles.tip}
          >
            <b>{tip.title}</b>
            <p className={looks.faint}>{tip.sub}</p>
          </Popover>
        </>
      )}
    </span>
  );
});
