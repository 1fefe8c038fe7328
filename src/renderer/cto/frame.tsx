/** What the dashboard and the pages behind it stand in, and their sections. */
import { type ReactNode, type Ref, useEffect, useRef } from 'react';
import { classes } from '../foundation/kit/classes.ts';
import { ErrorBoundary } from '../foundation/kit/error-boundary.tsx';
import { Eyebrow } from '../foundation/kit/eyebrow.tsx';
import { Card } from '../foundation/kit/layout.tsx';
import { SidebarRevealButton } from '../foundation/kit/sidebar-toggle.tsx';
import styles from './panel.module.css';

interface FrameProps {
  bar: ReactNode;
  /** Of the column. */
  className?: string;
  columnRef?: Ref<HTMLDivElement>;
  children: ReactNode;
}

/** Its first heading takes the focus: the button that led here has gone, and the keyboard's place with it. */
export function Frame({ bar, className, columnRef, children }: FrameProps) {
  const root = useRef<HTMLDivElement>(null);
  useEffect(() => root.current?.querySelector('h2')?.focus({ preventScroll: true }), []);
  return (
    <div ref={root} className={styles.page}>
      <div className={styles.bar}>
        <SidebarRevealButton />
        {bar}
      </div>
      <div className={styles.scroller} data-notices-on-left="">
        <div ref={columnRef} className={classes(styles.measure, className)}>
          {children}
        </div>
      </div>
    </div>
  );
}

interface SectionProps {
  title?: string;
  /** Beside the title. */
  end?: ReactNode;
  note?: string;
  /** The content brings its own cards; else it stands in one. */
  bare?: boolean;
  children?: ReactNode;
}

export function Section({ title, end, note, bare, children }: SectionProps) {
  const content = <ErrorBoundary>{children}</ErrorBoundary>;
  return (
    <section className={styles.section}>
      {title && (
        <div className={styles.between}>
          <Eyebrow>{title}</Eyebrow>
          {end}
        </div>
      )}
      {note && <p className={styles.note}>{note}</p>}
      {bare ? (
        content
      ) : (
        <Card>
          <div className={styles.inCard}>{content}</div>
        </Card>
      )}
    </section>
  );
}
