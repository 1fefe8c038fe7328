/*
 * Draws a modal search field over a list whose query, selection and items belong to the owner, and
 * turns keys and clicks into picks and into one close. A pick by Enter or by a row goes through
 * the same function, which asks onPick and then closes unless told to stay. An Enter on outdated
 * items is remembered and carried out once they are current. Closing has two steps: the layer is
 * marked as closing, and onClose follows from a timer, so the owner goes on drawing the palette
 * until then.
 */
import { Search } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { classes } from './classes.ts';
import { useClickBeside } from './click-beside.ts';
import { useFocusTrap } from './focus-trap.ts';
import { Kbd } from './labels.tsx';
import { useSelectedIntoView } from './menu.tsx';
import styles from './palette-shell.module.css';

const CLOSE_MS = 100;

interface PaletteShellProps {
  /** The dialog's accessible name. */
  label: string;
  placeholder?: string;
  query: string;
  setQuery: (query: string) => void;
  /**
   * The arrows wrap at this count, so it has to match the rows drawn.
   */
  itemCount: number;
  /** The items still answer earlier words: an Enter waits for those that answer the query. */
  isOutdated?: boolean;
  sel: number;
  setSel: (index: number) => void;
  /** False keeps the palette open. */
  onPick: (index: number) => unknown;
  /** Called once, when the palette has closed. */
  onClose: () => void;
  footerExtra?: ReactNode;
  children: (pick: (index: number) => void) => ReactNode;
}

export function PaletteShell({
  label,
  placeholder,
  query,
  setQuery,
  itemCount,
  isOutdated = false,
  sel,
  setSel,
  onPick,
  onClose,
  footerExtra,
  children,
}: PaletteShellProps) {
  const [closing, setClosing] = useState(false);
  // Elements in state, not in refs: setting them draws again, and the hooks below then get the
  // panel.
  const [panel, setPanel] = useState<HTMLElement | null>(null);
  const [input, setInput] = useState<HTMLElement | null>(null);
  // A pick that leads elsewhere has closed every palette already.
  const isDone = useRef(false);
  // The ref changes at once, while the state only changes with the next render: two calls within
  // one render would otherwise set two timers.
  const close = () => {
    if (isDone.current) return;
    isDone.current = true;
    setClosing(true);
    setTimeout(onClose, CLOSE_MS);
  };
  useFocusTrap(panel, !closing, close);

  // Only a strict false keeps it open; an onPick that returns nothing closes it. While it is
  // closing, further picks are dropped.
  const pick = (index: number) => {
    if (!closing && onPick(index) !== false) close();
  };

  /** An Enter waits. */
  const [isWaiting, setWaiting] = useState(false);
  // An effect event, so that it reads the selection and count of the latest render, not those at
  // the time of the key. With no items the waiting Enter is spent without a pick.
  const pickAtLast = useEffectEvent(() => {
    setWaiting(false);
    if (itemCount) pick(sel);
  });
  useEffect(() => {
    if (isWaiting && !isOutdated) pickAtLast();
  }, [isWaiting, isOutdated]);

  const onKeyDown = (event: KeyboardEvent) => {
    // This comes before the check of the target, since Escape counts from any element in the
    // layer. A key that something inside has already taken closes nothing.
    if (event.key === 'Escape') {
      if (!event.defaultPrevented) close();
      event.preventDefault();
      return;
    }
    // A focused button keeps its own Enter, and an Enter that ends a composition picks nothing.
    if (event.target !== input || event.nativeEvent.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      event.preventDefault();
      // Adding the count keeps the remainder from going negative: (0 - 1 + 3) % 3 is 2. With no
      // items it would be NaN.
      if (itemCount) setSel((sel + step + itemCount) % itemCount);
    } else if (event.key === 'Enter') {
      event.preventDefault();
      if (isOutdated) setWaiting(true);
      else if (itemCount) pick(sel);
    }
  };

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears what its panel doesn't take.
    <div
      className={styles.layer}
      data-closing={closing ? '' : undefined}
      onKeyDown={onKeyDown}
      {...useClickBeside(panel, close)}
    >
      <div ref={setPanel} className={styles.panel} role="dialog" aria-modal="true" aria-label={label}>
        <div className={styles.header}>
          <Search size={16} />
          <input
            ref={setInput}
            className={styles.query}
            value={query}
            placeholder={placeholder}
            aria-label={placeholder ?? label}
            autoComplete="off"
            spellCheck={false}
            onChange={event => {
              // A new query calls off the Enter that waited for the old one.
              setWaiting(false);
              setQuery(event.target.value);
            }}
          />
          <button type="button" className={styles.close} title="Close (Esc)" onClick={close}>
            <Kbd>ESC</Kbd>
          </button>
        </div>
        <div className={styles.list}>{children(pick)}</div>
        <div className={styles.footer}>
          <span>
            <Kbd>↑↓</Kbd> navigate
          </span>
          <span>
            <Kbd>↵</Kbd> select
          </span>
          <span>
            <Kbd>esc</Kbd> close
          </span>
          {footerExtra && <span className={styles.extra}>{footerExtra}</span>}
        </div>
      </div>
    </div>,
    document.body,
  );
}

interface PaletteRowProps {
  /** It stands in a list box. */
  isOption?: boolean;
  selected: boolean;
  /** The pointer has moved onto the row; a row that scrolls under a resting pointer doesn't count. */
  onPoint?: () => void;
  onPick: () => void;
  hook?: string;
  children?: ReactNode;
}

/**
 * Once selected, a row no longer reports pointer moves, so onPoint isn't called over and over for
 * the same row.
 */
export const PaletteRow = ({ isOption, selected, onPoint, onPick, hook, children }: PaletteRowProps) => (
  <button
    type="button"
    ref={useSelectedIntoView<HTMLButtonElement>(selected)}
    className={classes(hook, styles.row, selected && styles.selected)}
    onPointerMove={selected ? undefined : onPoint}
    onClick={onPick}
    // The keys stay with the field above the list, also while it is empty.
    onMouseDown={event => event.preventDefault()}
    {...(isOption && { role: 'option', 'aria-selected': selected })}
  >
    {children}
  </button>
);
