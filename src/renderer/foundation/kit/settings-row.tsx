import type { ReactNode } from 'react';
import styles from './settings-row.module.css';

interface SettingsRowProps {
  name: ReactNode;
  help?: ReactNode;
  /** The control. */
  children?: ReactNode;
}

/** One setting. Rows that follow each other are zones of their card. */
export const SettingsRow = ({ name, help, children }: SettingsRowProps) => (
  <div className={styles.row}>
    <div className={styles.label}>
      <div className={styles.name}>{name}</div>
      {help != null && <div className={styles.help}>{help}</div>}
    </div>
    <div className={styles.control}>{children}</div>
  </div>
);
