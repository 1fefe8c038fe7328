/** Short notices, and the corner of the window that they stand in. */

import { X } from 'lucide-react';
import { AnimatePresence, motion, useIsPresent } from 'motion/react';
import { useEffect, useEffectEvent } from 'react';
import { createPortal } from 'react-dom';
import { everyInSight } from '../in-sight.ts';
import type { AppToast } from '../store/state.ts';
import { BANNER_BTN, IconButton } from './buttons.tsx';
import { classes } from './classes.ts';
import { styleForWords } from './endless-words.ts';
import { ErrorBoundary } from './error-boundary.tsx';
import { closeModals } from './focus-trap.ts';
import { MOTION_BASE, MOTION_EASE } from './motion.ts';
import { once, PRESSES_REPEAT } from './stray-presses.ts';
import styles from './toasts.module.css';

const MAX_TOASTS = 3;
const MAX_TOAST_ACTIONS = 2;
const TOAST_DEFAULT_TTL_MS = 6000;

/** Milliseconds, or null for a toast that stays: one with actions, or one that asks for it. */
function toastTtl({ actions, ttl }: AppToast): number | null {
  if (actions?.length || ttl === null) return null;
  return ttl ?? TOAST_DEFAULT_TTL_MS;
}

interface ToastProps {
  toast: AppToast;
  onDismiss: (id: string) => void;
}

export function Toast({ toast, onDismiss }: ToastProps) {
  const ttl = toastTtl(toast);
  const shown = useIsPresent();
  const expire = useEffectEvent(() => onDismiss(toast.id));
  useEffect(() => {
    if (ttl === null || !shown) return;
    const timer = setTimeout(() => expire(), ttl);
    return () => clearTimeout(timer);
  }, [ttl, shown]);

  return (
    <motion.div
      layout="position"
      role="status"
      className={classes(styles.toast, toast.tone === 'error' && styles.error)}
      initial={{ opacity: 0, y: 8 }}
      animate={{ opacity: 1, y: 0 }}
      exit={{ opacity: 0, y: 8 }}
      transition={{ duration: MOTION_BASE, ease: MOTION_EASE }}
    >
      <div className={styles.content}>
        <div className={styles.message} style={styleForWords(toast.message)}>
          <ErrorBoundary data={[toast.message]}>{toast.message}</ErrorBoundary>
        </div>
        {!!toast.actions?.length && (
          <div className={styles.actions}>
            {toast.actions.slice(0, MAX_TOAST_ACTIONS).map(({ label, onClick, disabled, leaves }, index) => (
              <button
                key={index}
                type="button"
                className={BANNER_BTN}
                disabled={disabled}
                onClick={once(() => (!leaves || closeModals()) && onClick())}
              >
                {label}
              </button>
            ))}
          </div>
        )}
      </div>
      <div className={styles.dismiss} {...PRESSES_REPEAT}>
        <IconButton label="Dismiss" icon={<X />} onClick={() => onDismiss(toast.id)} />
      </div>
    </motion.div>
  );
}

interface ToastStackProps {
  /** In the order of display. */
  toasts: AppToast[];
  onDismiss: (id: string) => void;
}

export const ToastStack = ({ toasts, onDismiss }: ToastStackProps) => (
  <div className={styles.stack}>
    <AnimatePresence initial={false}>
      {toasts.slice(0, MAX_TOASTS).map(toast => (
        <Toast key={toast.id} toast={toast} onDismiss={onDismiss} />
      ))}
    </AnimatePresence>
  </div>
);

const LOOK_EVERY_MS = 200;
/** To the window's edge and to the cards, as in the style sheet. */
const MARGIN = 12;
/** In a lower window the controls of any page but a chat reach into the corner. */
const LOW_WINDOW = 640;

/** Pages that were left are there too, but hidden. */
const shown = (selector: string): Element[] =>
  [...document.querySelectorAll(selector)].filter(element => element.checkVisibility?.() !== false);

/**
 * Keeps notices above the cards that somebody answers, which scroll: an anchor in the style sheet wouldn't follow. Where
 * they find no room, they go to what is marked with `data-gives-room`. A page of rows that end in their controls is
 * marked with `data-notices-on-left`, and has them in its other corner.
 */
function keepOffCards(overlay: HTMLElement | null) {
  if (!overlay) return;
  const place = () => {
    const stack = overlay.firstElementChild as HTMLElement;
    const areas = shown('[data-card-area]');
    const tops = areas
      .map(area => area.getBoundingClientRect())
      .flatMap(({ top, height }) => (height > 0 ? top : []));
    const top = Math.min(window.innerHeight, ...tops);
    overlay.style.setProperty('--asked', `${window.innerHeight - top}px`);
    const isCrowded =
      areas.length > 0
        ? top < window.innerHeight && stack.offsetHeight > top - 2 * MARGIN
        : window.innerHeight < LOW_WINDOW;
    // The last lies on top, and a dialog also on what would give room.
    const rows = shown('[data-notices-on-left]').at(-1);
    const room =
      isCrowded && !rows?.closest('[role="dialog"]')
        ? document.querySelector('[data-gives-room]')?.getBoundingClientRect()
        : undefined;
    overlay.toggleAttribute('data-aside', room !== undefined);
    overlay.toggleAttribute('data-on-left', rows !== undefined && room === undefined);
    overlay.style.setProperty('--rows', `${rows?.getBoundingClientRect().left ?? 0}px`);
    overlay.style.setProperty('--room', `${room?.width ?? 0}px`);
  };
  place();
  return everyInSight(place, LOOK_EVERY_MS);
}

export const ToastCorner = (props: ToastStackProps) =>
  createPortal(
    <div ref={props.toasts.length > 0 ? keepOffCards : null} className={styles.overlay}>
      <ToastStack {...props} />
    </div>,
    document.body,
  );
