import type { ReactNode } from 'react';
import { classes } from './classes.ts';
import styles from './scroll-frame.module.css';

interface ScrollFrameProps {
  header?: ReactNode;
  footer?: ReactNode;
  className?: string;
  bodyClassName?: string;
  /** Any CSS length. */
  maxHeight?: string;
  children?: ReactNode;
}

/** A list between a header and a footer that stay where they are while it scrolls. */
export const ScrollFrame = ({
  header,
  footer,
  className,
  bodyClassName,
  maxHeight = '70vh',
  children,
}: ScrollFrameProps) => (
  <div className={classes(className, styles.frame)} style={{ maxHeight }}>
    {header && <div className={styles.edge}>{header}</div>}
    <div className={classes(bodyClassName, styles.body)}>{children}</div>
    {footer && <div className={styles.edge}>{footer}</div>}
  </div>
);
