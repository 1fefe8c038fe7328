import type { ReactNode } from 'react';
import styles from './settings-row.module.css';

interface SettingsRowProps {
  name: ReactNode;
  /** The id of the box, switch or field that a click on the name reaches. */
  htmlFor?: string;
  help?: ReactNode;
  /** The control. */
  children?: ReactNode;
}

/** One setting. Rows that follow each other are zones of their card. */
export function SettingsRow({ name, htmlFor, help, children }: SettingsRowProps) {
  const Name = htmlFor ? 'label' : 'div';
  return (
    <div className={styles.row}>
      <div className={styles.label}>
        <Name className={styles.name} htmlFor={htmlFor}>
          {name}
        </Name>
        {help != null && <div className={styles.help}>{help}</div>}
      </div>
      <div className={styles.control}>{children}</div>
    </div>
  );
}
