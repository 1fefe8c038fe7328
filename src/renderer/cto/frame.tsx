/** What the dashboard and the pages behind it stand in. */
import { type KeyboardEvent, type MouseEvent, type ReactNode, useEffect, useRef } from 'react';
import { classes } from '../foundation/kit/classes.ts';
import { onlyFirstPress } from '../foundation/kit/first-press.ts';
import { dropHeldEnter } from '../foundation/kit/held-enter.ts';
import { SidebarRevealButton } from '../foundation/kit/sidebar-toggle.tsx';
import styles from './panel.module.css';

const isIn = ({ target }: MouseEvent | KeyboardEvent, selector: string) =>
  (target as Element).closest(selector) !== null;

/**
 * Most buttons here act at once and then leave, so that the next one moves under the pointer. Links and boxes to tick
 * act by themselves, and their views have to hear of it.
 */
const onePress = {
  onClickCapture: (event: MouseEvent) => isIn(event, 'a, input, label') || onlyFirstPress(event),
  onKeyDownCapture: (event: KeyboardEvent) => isIn(event, 'textarea') || dropHeldEnter(event),
};

interface FrameProps {
  bar: ReactNode;
  /** Of the column. */
  className?: string;
  children: ReactNode;
}

/** Its first heading takes the focus: the button that led here has gone, and the keyboard's place with it. */
export function Frame({ bar, className, children }: FrameProps) {
  const root = useRef<HTMLDivElement>(null);
  useEffect(() => root.current?.querySelector('h2')?.focus({ preventScroll: true }), []);
  return (
    <div ref={root} className={styles.page} {...onePress}>
      <div className={styles.bar}>
        <SidebarRevealButton />
        {bar}
      </div>
      <div className={styles.scroller}>
        <div className={classes(styles.measure, className)}>{children}</div>
      </div>
    </div>
  );
}
