import type { ReactNode } from 'react';
import styles from './eyebrow.module.css';

/** The label over a page's cards. */
export const Eyebrow = ({ children }: { children: ReactNode }) => (
  <h3 className={styles.eyebrow}>{children}</h3>
);
