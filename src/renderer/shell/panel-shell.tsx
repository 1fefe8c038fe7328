import { type ReactNode, useEffect, useRef } from 'react';
import { ErrorBoundary } from '../foundation/kit/error-boundary.tsx';
import styles from './shell.module.css';

/** Keeps a panel mounted while another is shown: its streams, its state and its place in the text go on. */
export function PanelShell({ active, children }: { active: boolean; children: ReactNode }) {
  const element = useRef<HTMLDivElement>(null);

  useEffect(() => {
    const panel = element.current;
    if (!active || !panel) return;
    panel.classList.add('panel-enter');
    // Animations of whatever lies within end here as well.
    const end = (event: AnimationEvent) => {
      if (event.target === panel) panel.classList.remove('panel-enter');
    };
    panel.addEventListener('animationend', end);
    return () => panel.removeEventListener('animationend', end);
  }, [active]);

  return (
    <div ref={element} className={styles.panel} hidden={!active}>
      <ErrorBoundary data={[active]} className={styles.lostPanel}>
        {children}
      </ErrorBoundary>
    </div>
  );
}
