/** What the pages of the settings are made of. */
import { ChevronRight } from 'lucide-react';
import type { ReactNode } from 'react';
import { classes } from '../foundation/kit/classes.ts';
import { ErrorBoundary } from '../foundation/kit/error-boundary.tsx';
import { Eyebrow } from '../foundation/kit/eyebrow.tsx';
import { Card } from '../foundation/kit/layout.tsx';
import styles from './page-parts.module.css';

interface Holder {
  children?: ReactNode;
}

interface GroupCardProps extends Holder {
  title?: string;
  danger?: boolean;
  /** It belongs under the heading of the card above. */
  joined?: boolean;
  /** Its parts already read. */
  hidden?: boolean;
}

/** In an error boundary, so that a failure inside leaves the rest of the page. */
export const GroupCard = ({ title, danger, joined, hidden, children }: GroupCardProps) => (
  <section className={classes(joined && styles.joined)} hidden={hidden}>
    {title && <Eyebrow>{title}</Eyebrow>}
    <Card danger={danger}>
      <div className={styles.stack}>
        <ErrorBoundary>{children}</ErrorBoundary>
      </div>
    </Card>
  </section>
);

/** A part of a group card, with a line between it and the one before. It has an error boundary of its own. */
export const Zone = ({ slim, children }: Holder & { slim?: boolean }) => (
  <div className={classes(styles.zone, styles.stack, slim && styles.slim)}>
    <ErrorBoundary>{children}</ErrorBoundary>
  </div>
);

/** A sentence with its one button. */
export const Offer = ({ text, children }: Holder & { text: ReactNode }) => (
  <div className={styles.offer}>
    <div>{text}</div>
    {children}
  </div>
);

export const Line = ({ children }: Holder) => <div className={styles.line}>{children}</div>;

/** What a card is for, or that it is empty. */
export const Intro = ({ children }: Holder) => <p className={styles.intro}>{children}</p>;

interface HelpProps extends Holder {
  tone?: 'ok' | 'warn' | 'danger';
  role?: 'status' | 'alert';
  id?: string;
}

export const Help = ({ tone, ...rest }: HelpProps) => (
  <p className={classes(styles.help, tone && styles[tone])} {...rest} />
);

export const Caps = ({ children }: Holder) => <h4 className={styles.caps}>{children}</h4>;

export const Literal = ({ children }: Holder) => <code className={styles.literal}>{children}</code>;

export const Fold = ({ title, small, children }: Holder & { title: string; small?: boolean }) => (
  <details className={classes(styles.fold, small && styles.small)}>
    <summary>
      <ChevronRight size={12} />
      {title}
    </summary>
    <div className={styles.folded}>{children}</div>
  </details>
);

/** For a button without a frame at a card's right edge: its text stands on the edge. */
export const FLUSH_END = styles.flush;
