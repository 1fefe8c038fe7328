import { type ReactNode, useEffect, useRef } from 'react';
import styles from './github.module.css';

export const PanelHeader = ({ title, trailing }: { title: string; trailing?: ReactNode }) => (
  <div className={styles.header}>
    <h2>{title}</h2>
    {trailing}
  </div>
);

/** One step of a panel. It takes the focus when the button that led to it is gone; give each step its own key. */
export function PanelStep({ children }: { children: ReactNode }) {
  const step = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (document.activeElement === document.body) step.current?.focus();
  }, []);
  return (
    <div ref={step} tabIndex={-1} className={styles.step}>
      {children}
    </div>
  );
}
