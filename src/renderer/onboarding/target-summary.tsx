import { StatusDot } from '../foundation/kit/labels.tsx';
import { BreloLoader } from '../foundation/kit/progress.tsx';
import styles from './target-summary.module.css';

/** The line that stands for the card's form while a server is set up, and after. */
export const TargetSummary = ({ name, connected }: { name: string; connected: boolean }) => (
  <p className={styles.summary}>
    {connected ? <StatusDot tone="ok" /> : <BreloLoader />}
    <b>{connected ? `Connected to ${name}` : `Setting up ${name}`}</b>
  </p>
);
