/** What all pages of the routines are laid out in. */
import type { ComponentProps, ReactNode } from 'react';
import { Eyebrow } from '../../foundation/kit/eyebrow.tsx';
import { SidebarRevealButton } from '../../foundation/kit/sidebar-toggle.tsx';
import { Crumbs } from '../pieces.tsx';
import styles from './frame.module.css';

interface RoutinesPageProps extends ComponentProps<typeof Crumbs> {
  /** The page's controls, at the header's end. */
  right?: ReactNode;
  children: ReactNode;
}

export const RoutinesPage = ({ path, right, children }: RoutinesPageProps) => (
  <div className={styles.page}>
    <header className={styles.header}>
      <SidebarRevealButton />
      <Crumbs path={path} />
      {right && <div className={styles.right}>{right}</div>}
    </header>
    {children}
  </div>
);

export const PageColumn = ({ children }: { children: ReactNode }) => (
  <div className={styles.scroller} data-notices-on-left="">
    <div className={styles.column}>{children}</div>
  </div>
);

/** Stands where something isn't there, or not yet. */
export const FaintLine = ({ children }: { children: ReactNode }) => (
  <p role="status" className={styles.faint}>
    {children}
  </p>
);

/** A page that has only one thing to say. */
export const PageLine = ({ children }: { children: ReactNode }) => (
  <PageColumn>
    <FaintLine>{children}</FaintLine>
  </PageColumn>
);

interface SectionHeadProps {
  title: string;
  count?: number;
  hint?: string;
  right?: ReactNode;
}

export const SectionHead = ({ title, count, hint, right }: SectionHeadProps) => (
  <div className={styles.sectionHead}>
    <Eyebrow>{title}</Eyebrow>
    {count !== undefined && <code>{count}</code>}
    {hint && <span>{hint}</span>}
    {right && <div className={styles.links}>{right}</div>}
  </div>
);

export const Section = ({ children, ...head }: SectionHeadProps & { children: ReactNode }) => (
  <section className={styles.section} aria-label={head.title}>
    <SectionHead {...head} />
    {children}
  </section>
);

/** Keeps its room once the report is read. */
export const UnreadDot = ({ on }: { on: boolean }) =>
  on ? <i role="img" aria-label="Unread" className={styles.unread} /> : <i className={styles.dot} />;
