import {
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { createPortal } from 'react-dom';
import { classes } from './classes.ts';
import { firstFocusable, leavesByTab, MODAL } from './focus-trap.ts';
import { type Align, type Placed, type Placement, placeFloating } from './place-floating.ts';
import styles from './popover.module.css';
import { focusedField, restIn } from './take-focus.ts';

type ElementRef = RefObject<HTMLElement | null>;

/**
 * The open surfaces with their anchors. What opens from inside a surface belongs to it, wherever it is drawn: using
 * it leaves the outer surface open, and Escape closes the inner one first.
 */
const openSurfaces = new Map<Element, Element | null>();

const opensAnother = (surface: Element | null): boolean =>
  [...openSurfaces.values()].some(anchor => anchor && surface?.contains(anchor));

const latestSurface = () => [...openSurfaces.keys()].at(-1);

/** It has the keys, also where the focus has stayed outside it. */
export const isPopoverOpen = (): boolean => [...openSurfaces.keys()].some(({ role }) => role !== 'tooltip');

function belongsTo(layer: Element | null, target: Element): boolean {
  if (!layer || layer.contains(target)) return layer !== null;
  for (const [surface, anchor] of openSurfaces) {
    if (anchor && surface.contains(target)) return belongsTo(layer, anchor);
  }
  return false;
}

export interface PopoverProps {
  open: boolean;
  onClose: () => void;
  anchorRef: ElementRef;
  placement?: Placement;
  align?: Align;
  /** From the anchor, in pixels. */
  gap?: number;
  role?: string;
  ariaLabel?: string;
  id?: string;
  hook?: string;
  surfaceClassName?: string;
  /** Place and level stay the popover's own. */
  surfaceStyle?: CSSProperties;
  /** Set to the surface. */
  panelRef?: RefObject<HTMLDivElement | null>;
  /** Sees every key pressed inside the surface first. */
  onKeyDown?: (event: KeyboardEvent<HTMLDivElement>) => void;
  children?: ReactNode;
}

/** A surface next to its anchor. Opening it leaves the focus where it is; Tab goes from the anchor into it and back. */
export const Popover = ({ open, ...surface }: PopoverProps) =>
  open && createPortal(<Surface {...surface} />, document.body);

/** To the anchor, or to the control in it. */
const focusAnchor = (anchor: HTMLElement | null) => ((anchor && firstFocusable(anchor)) ?? anchor)?.focus();

const focusBack = (writtenIn: HTMLElement | null, anchor: HTMLElement | null) =>
  writtenIn?.isConnected && writtenIn.checkVisibility?.() !== false ? restIn(writtenIn) : focusAnchor(anchor);

function Surface({
  onClose,
  anchorRef,
  placement = 'below',
  align = 'end',
  gap,
  role = 'dialog',
  ariaLabel,
  id,
  hook,
  surfaceClassName,
  surfaceStyle,
  panelRef,
  onKeyDown,
  children,
}: Omit<PopoverProps, 'open'>) {
  const ownRef = useRef<HTMLDivElement>(null);
  const surfaceRef = panelRef ?? ownRef;
  const [placed, setPlaced] = useState<Placed & { inDialog: boolean }>();
  const around = useRef<DOMRect>(undefined);
  /** The text beside which it was opened with the mouse. */
  const [writtenIn] = useState(focusedField);

  const place = useEffectEvent(() => {
    const anchor = anchorRef.current;
    const surface = surfaceRef.current;
    if (!anchor?.isConnected || !surface) return;
    const { offsetWidth: width, offsetHeight: height } = surface;
    const viewport = { width: window.innerWidth, height: window.innerHeight };
    const now = anchor.getBoundingClientRect();
    const { left, top, bottom } = around.current ?? {};
    // Words that come or go at the anchor's end take the surface nowhere.
    if (left !== now.left || top !== now.top || bottom !== now.bottom) around.current = now;
    const next = placeFloating(around.current ?? now, { width, height }, viewport, placement, align, gap);
    setPlaced(last =>
      last?.top === next.top && last.left === next.left && last.side === next.side
        ? last
        : { ...next, inDialog: anchor.closest(MODAL) !== null },
    );
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: `place` reads them.
  useLayoutEffect(() => place(), [placement, align]);
  useEffect(() => {
    const listening = new AbortController();
    window.addEventListener('resize', () => place(), listening);
    window.addEventListener('scroll', () => place(), {
      capture: true,
      passive: true,
      signal: listening.signal,
    });
    const sizes = new ResizeObserver(() => place());
    if (surfaceRef.current) sizes.observe(surfaceRef.current);
    return () => {
      listening.abort();
      sizes.disconnect();
    };
  }, [surfaceRef]);

  useLayoutEffect(() => {
    const surface = surfaceRef.current!;
    const anchor = anchorRef.current;
    openSurfaces.set(surface, anchor);
    return () => {
      openSurfaces.delete(surface);
      if (surface.contains(document.activeElement)) focusBack(writtenIn, anchor);
    };
  }, [anchorRef, surfaceRef, writtenIn]);

  const closeByPress = useEffectEvent((event: Event) => {
    const target = event.target as Element;
    if (!belongsTo(surfaceRef.current, target) && !anchorRef.current?.contains(target)) onClose();
  });
  const closeByKey = useEffectEvent((event: globalThis.KeyboardEvent) => {
    const surface = surfaceRef.current;
    if (event.key !== 'Escape' || event.isComposing || surface !== latestSurface()) return;
    // A tooltip's owner hears the key itself, and leaves the focus alone.
    if (role === 'tooltip' || surface?.contains(event.target as Node)) return;
    // Whatever has the focus would close too, or stop its agent.
    event.preventDefault();
    event.stopPropagation();
    onClose();
    focusBack(writtenIn, anchorRef.current);
  });
  const closeUnderDialog = useEffectEvent(({ target }: Event) => {
    if ((target as Element).closest(MODAL)?.contains(anchorRef.current) === false) onClose();
  });
  const closeWithAnchor = useEffectEvent(() => anchorRef.current?.checkVisibility?.() === false && onClose());
  useEffect(() => {
    const anchor = anchorRef.current;
    const listening = new AbortController();
    document.addEventListener('mousedown', event => closeByPress(event), {
      capture: true,
      signal: listening.signal,
    });
    window.addEventListener('keydown', event => closeByKey(event), {
      capture: true,
      signal: listening.signal,
    });
    document.addEventListener('focusin', event => closeUnderDialog(event), listening);
    // Its screen may be left by a key.
    const sizes = new ResizeObserver(() => closeWithAnchor());
    if (anchor) sizes.observe(anchor);
    anchor?.addEventListener(
      'keydown',
      event => {
        const first =
          event.key === 'Tab' && !event.shiftKey && surfaceRef.current && firstFocusable(surfaceRef.current);
        if (!first) return;
        event.preventDefault();
        first.focus();
      },
      listening,
    );
    return () => {
      listening.abort();
      sizes.disconnect();
    };
  }, [anchorRef, surfaceRef]);

  const onSurfaceKey = (event: KeyboardEvent<HTMLDivElement>) => {
    if (!event.currentTarget.contains(event.target as Node)) return;
    onKeyDown?.(event);
    if (event.key === 'Escape') {
      if (opensAnother(event.currentTarget)) return;
      event.stopPropagation();
      if (!event.defaultPrevented) onClose();
      focusBack(writtenIn, anchorRef.current);
    } else if (event.key === 'Tab' && !event.defaultPrevented && leavesByTab(event, event.currentTarget)) {
      event.preventDefault();
      focusAnchor(anchorRef.current);
    }
  };

  return (
    // biome-ignore lint/a11y: the role is the owner's.
    <div
      ref={surfaceRef}
      id={id}
      role={role}
      aria-label={ariaLabel}
      tabIndex={-1}
      className={classes(hook, surfaceClassName, styles.surface)}
      style={{
        ...surfaceStyle,
        position: 'fixed',
        top: placed?.top,
        left: placed?.left,
        zIndex: `var(--level-${role === 'tooltip' ? role : placed?.inDialog ? 'dialog-popover' : 'popover'})`,
      }}
      data-side={placed?.side}
      onKeyDown={onSurfaceKey}
    >
      {children}
    </div>
  );
}
