/*
 * Shows what limits background work now and, when overnight work can run, how tonight's jobs are
 * forecast. The background status line stands above either view, while tonightBudgetMode picks
 * between the forecast and a short note on why nothing runs. The forecast is derived from the
 * budget and snapshots on each render and keeps no state of its own.
 */
import type { QuotaPayload } from '../../../shared/background-work.ts';
import { nowMs } from '../../foundation/clock.ts';
import { tonightBudgetMode } from '../cto.ts';
import { Section } from '../frame.tsx';
import styles from './budget.module.css';
import { bindingReserveFrac, forecastAccuracyRows, providerWindowNotes } from './forecast.ts';
import { BackgroundStatusLine } from './status-line.tsx';
import type { BudgetLoadState } from './use-background-status.ts';

interface TonightBudgetProps {
  tier: string;
  overnightOn: boolean;
  state: BudgetLoadState;
  onRetry: () => void;
  budget: QuotaPayload | null;
  snapshots: unknown;
}

export const TonightBudgetCard = (props: TonightBudgetProps) => (
  <Section title="Tonight's budget">
    <div className={styles.lines}>
      <BackgroundStatusLine state={props.state} onRetry={props.onRetry} subject="The CTO" />
      {tonightBudgetMode(props) === 'full' ? (
        <Forecast {...props} />
      ) : (
        <>
          <p className={styles.faint}>
            Overnight work is {props.overnightOn ? 'below the High tier' : 'off'} — nothing runs overnight.
          </p>
          <p className={styles.help}>Plan editing lives in the tonight drill-down.</p>
        </>
      )}
    </div>
  </Section>
);

/**
 * The lines share one paragraph and are parted by newlines, which HTML folds into spaces unless
 * the list style preserves them.
 */
const Column = ({ label, lines }: { label: string; lines: string[] }) => (
  <div>
    <div className={styles.name}>{label}</div>
    <p className={styles.list}>{lines.join('\n')}</p>
  </div>
);

function Forecast({ budget, snapshots }: TonightBudgetProps) {
  // Null means no reserve, which differs from a reserve of zero: 0 is shown as P0 and 0.8 as P80.
  // A plain truth test would lose that difference.
  const reserve = bindingReserveFrac(budget);
  // Measured against the time of this render, so the notes move on when the card renders again.
  // Without notes the column is left out, whereas the accuracy column stays and says that it is
  // still collecting.
  const windows = providerWindowNotes(snapshots, nowMs());
  const accuracy = forecastAccuracyRows(budget);
  return (
    <>
      <p className={styles.faint}>
        Each overnight job is checked against the budget before it starts; a job already running is never
        stopped mid-way.
      </p>
      <p className={styles.info}>
        <span className={styles.faint}>Forecast reserve (Health only):</span>{' '}
        {reserve === null
          ? 'no windowed reserve'
          : `P${Math.round(reserve * 100)} of the binding window held back`}
      </p>
      <div className={styles.columns}>
        {windows.length > 0 && <Column label="Provider windows" lines={windows} />}
        <Column
          label="Forecast accuracy · MAPE 14d"
          lines={accuracy.length > 0 ? accuracy : ['collecting — no provider forecast history yet']}
        />
      </div>
      <p className={styles.help}>Read-only — plan editing lives in the tonight drill-down.</p>
    </>
  );
}
