/**
 * Where the reader of a transcript is: at its tail, which moves on as the agent writes, or wherever their own
 * hands have taken them.
 */
import type { VirtuosoHandle } from 'react-virtuoso';
import { createStore } from 'zustand/vanilla';
import {
  classifyFollowOnScroll,
  createUserScrollIntent,
  FOLLOW_THRESHOLD_PX,
  hasUserScrollIntent,
  isAtTail,
  releaseUserScrollIntent,
  scrollElementToTail,
} from './follow.ts';

type Gesture = WheelEvent | KeyboardEvent | TouchEvent;

/** Rows that are further away are shown at once: on the way there would be nothing to read. */
const SMOOTH_ROWS = 100;

/** So long after a key or the wheel the browser may take to scroll. */
const LATE_SCROLL_MS = 250;

/** So long after a press what it opens or closes may take for that. */
const OPENING_MS = 500;
/** A line that opens by a press says so itself. Of the buttons in it that holds for the last. */
const OPENER = '[aria-expanded="false"], [data-opens] > :last-child';

function isOpener(target: Element): boolean {
  const control = target.closest('a, button');
  return control ? control.matches(OPENER) : target.closest('[data-opens]') !== null;
}

const UPWARD_KEYS = ['PageUp', 'ArrowUp', 'Home'];
/** A choice does so, too. */
const TAKES_ARROWS = 'input, textarea, select';

/** `touchDeltaY` is how far the finger has moved down. */
function isUpwardScrollGesture(event: Gesture, scroller: Element, touchDeltaY: number): boolean {
  if (scroller.scrollHeight - scroller.clientHeight <= FOLLOW_THRESHOLD_PX) return false;
  if (event.type === 'wheel') return (event as WheelEvent).deltaY < 0;
  if (event.type === 'keydown') return UPWARD_KEYS.includes((event as KeyboardEvent).key);
  return event.type === 'touchmove' && touchDeltaY > 0;
}

/** Whether something in the transcript takes the gesture: a field, or a long output with its own scroll bar. */
function isTakenInside({ target, type }: Event, scroller: Element): boolean {
  let element = target as Element | null;
  if (type === 'keydown') return element?.matches(TAKES_ARROWS) === true;
  for (; element && element !== scroller; element = element.parentElement) {
    if (element.scrollTop > 0) return true;
  }
  return false;
}

export class TranscriptScroll {
  readonly store = createStore(() => ({ isFollowing: true }));
  list: VirtuosoHandle | null = null;
  scroller: HTMLElement | null = null;
  private listeners: AbortController | undefined;
  /** It scrolls to a row. At the start that may be so close to the tail that it would count as being there. */
  private isJumping = false;
  /** The row that it was last scrolled to, counted from 0, until its reader scrolls on. */
  target: number | null = null;
  /** The last press on a row. */
  private press = { at: Number.NEGATIVE_INFINITY, opens: false };

  get isFollowing(): boolean {
    return this.store.getState().isFollowing;
  }

  follow(isFollowing: boolean): void {
    if (isFollowing !== this.isFollowing) this.store.setState({ isFollowing });
  }

  /** The reader goes elsewhere, whatever they have pressed before. */
  private letGo(): void {
    this.press.at = Number.NEGATIVE_INFINITY;
    this.follow(false);
  }

  toTail = (): void => {
    this.isJumping = false;
    this.target = null;
    this.press.at = Number.NEGATIVE_INFINITY;
    this.follow(true);
    this.keepToTail();
  };

  /** Once more with the next frame, when rows that have just come into view are measured. */
  keepToTail = (): void => {
    this.stayAtTail();
    requestAnimationFrame(() => this.stayAtTail());
  };

  private stayAtTail(): void {
    const { scroller, press } = this;
    if (!scroller) return;
    const isFresh = performance.now() - press.at < OPENING_MS;
    // What somebody opens stays where they have pressed, and the tail may be back when they close it.
    if (isFresh && (press.opens || isAtTail(scroller))) this.follow(isAtTail(scroller));
    else if (this.isFollowing) scrollElementToTail(scroller);
  }

  /** `index` counts the rows from 0. */
  toRow(index: number): void {
    this.letGo();
    this.isJumping = true;
    this.target = index;
    const drawn = this.scroller?.querySelector<HTMLElement>('[data-index]')?.dataset.index;
    const isNear = Math.abs(Number(drawn) - index) <= SMOOTH_ROWS;
    const isStill = window.matchMedia('(prefers-reduced-motion: reduce)').matches;
    this.list?.scrollToIndex({ index, align: 'center', behavior: isNear && !isStill ? 'smooth' : 'auto' });
  }

  /** Watches what scrolls the transcript, until it is given another element or null. */
  attach = (scroller: HTMLElement | null): void => {
    this.listeners?.abort();
    this.scroller = scroller;
    if (!scroller) return;
    this.listeners = new AbortController();
    const options = { passive: true, signal: this.listeners.signal };
    const intent = createUserScrollIntent();
    const sizesNow = () => ({
      top: scroller.scrollTop,
      height: scroller.scrollHeight,
      window: scroller.clientHeight,
    });
    let before = sizesNow();
    let touchY = 0;
    /** When the user last turned upwards, until it has moved the transcript. */
    let turnedAt = Number.NEGATIVE_INFINITY;
    /** Where the tail was when the user last went on. The agent may write on before the browser gets there. */
    let tailAhead = Number.POSITIVE_INFINITY;

    const onGesture = (event: Gesture) => {
      intent.lastInputAt = performance.now();
      this.isJumping = false;
      this.target = null;
      const y = 'touches' in event ? (event.touches[0]?.clientY ?? touchY) : touchY;
      const isUpward = isUpwardScrollGesture(event, scroller, y - touchY) && !isTakenInside(event, scroller);
      turnedAt = isUpward ? intent.lastInputAt : Number.NEGATIVE_INFINITY;
      tailAhead = isUpward ? Number.POSITIVE_INFINITY : scroller.scrollHeight - scroller.clientHeight;
      if (isUpward) this.letGo();
      touchY = y;
    };
    for (const name of ['wheel', 'touchstart', 'touchmove', 'keydown'] as const) {
      scroller.addEventListener(name, onGesture, options);
    }
    scroller.addEventListener(
      'pointerdown',
      () => {
        intent.pointerDown = true;
        tailAhead = Number.POSITIVE_INFINITY;
        this.target = null;
        intent.pointerScrolled = false;
      },
      options,
    );
    scroller.addEventListener(
      'click',
      ({ target }) => {
        this.press = { at: performance.now(), opens: isOpener(target as Element) };
        // It may come from a key, and bring earlier rows.
        tailAhead = Number.POSITIVE_INFINITY;
      },
      { ...options, capture: true },
    );
    // Tab may come from the composer, and the browser scrolls to where it leads.
    scroller.addEventListener(
      'focusin',
      ({ relatedTarget }) => {
        if (relatedTarget) intent.lastInputAt = performance.now();
      },
      options,
    );
    const release = () => releaseUserScrollIntent(intent, performance.now());
    window.addEventListener('pointerup', release, options);
    window.addEventListener('pointercancel', release, options);
    const onScroll = () => {
      // A hidden panel has no height, which would look like the tail.
      if (scroller.clientHeight === 0) return;
      if (intent.pointerDown) intent.pointerScrolled = true;
      const now = sizesNow();
      // Over a widget the wheel is heard only there. The page itself scrolls up only when something has another height.
      // Even the first pixel counts: what is still taken for the tail would be scrolled back to it.
      const isOnlyScrolled = now.height === before.height && now.window === before.window;
      const isUp = now.top < before.top;
      const follow =
        isOnlyScrolled && isUp
          ? false
          : classifyFollowOnScroll(scroller, before.top, hasUserScrollIntent(intent, performance.now()));
      const hasArrived =
        !this.isFollowing && now.top > before.top && now.top >= tailAhead - FOLLOW_THRESHOLD_PX;
      before = now;
      // It may tell of the way to the tail that was taken before the key. The key's own way is still to come.
      const isLate = !isUp && performance.now() - turnedAt < LATE_SCROLL_MS;
      if (isUp) turnedAt = Number.NEGATIVE_INFINITY;
      if (isLate || this.isJumping) return;
      if (hasArrived) this.toTail();
      else if (follow !== undefined) this.follow(follow);
    };
    scroller.addEventListener('scroll', onScroll, options);
    scroller.addEventListener(
      'scrollend',
      () => {
        this.isJumping = false;
        onScroll();
        // Whatever moves the reader from now on, such as earlier rows, isn't their own way to the tail.
        tailAhead = Number.POSITIVE_INFINITY;
      },
      options,
    );
  };
}
