import type { ReactNode } from 'react';
import styles from './eyebrow.module.css';

/** The label over a page's cards. */
export const Eyebrow = ({ children }: { children: ReactNode }) => (
  <div className={styles.eyebrow}>{children}</div>
);
