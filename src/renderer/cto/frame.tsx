/** What the dashboard and the pages behind it stand in. */
import { type ReactNode, useEffect, useRef } from 'react';
import { classes } from '../foundation/kit/classes.ts';
import { SidebarRevealButton } from '../foundation/kit/sidebar-toggle.tsx';
import styles from './panel.module.css';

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
    <div ref={root} className={styles.page}>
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
