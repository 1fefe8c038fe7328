/** Where the money went. Order, sums and shares are the box's: nothing is worked out here. */
import type { ReactNode } from 'react';
import type { LedgerView, Spend } from '../../../shared/models.ts';
import { boxApi } from '../../foundation/api.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { Pill } from '../../foundation/kit/labels.tsx';
import { useRead } from '../../foundation/use-read.ts';
import { listOf } from '../../rules/values.ts';
import styles from './cards.module.css';
import { money } from './figures.ts';
import { HistoryCard } from './history-card.tsx';
import spend from './spend.module.css';

/**
 * The read belongs to this component, and `HistoryCard` calls the function below only once a
 * supported reply with a view is there. `Ledger` therefore never has to deal with loading or a
 * missing history.
 */
export const ModelLedgerCard = () => (
  <HistoryCard title="Where your spend goes" read={useRead('ledger', () => boxApi().ledgerSummary())}>
    {view => <Ledger view={view} />}
  </HistoryCard>
);

/**
 * Draws the segments twice: as a list with names, and as a bar hidden from screen readers because
 * it repeats the same figures. A `pct` of 62 is both the text '62%' and the width, unclamped.
 * `kind` is the React key as well as the tone, so it has to be unique among the segments.
 */
function Ledger({ view }: { view: LedgerView }) {
  const segments = listOf(view.segments);
  return (
    <>
      <ul className={spend.keys}>
        {segments.map(({ kind, label, pct }) => (
          <li key={kind}>
            <i data-tone={kind} />
            {label}
            <b>{pct}%</b>
          </li>
        ))}
      </ul>
      <div className={spend.shares} aria-hidden="true">
        {segments.map(({ kind, pct, inline }) => (
          <span key={kind} data-tone={kind} style={{ width: `${pct}%` }}>
            {inline && `${pct}%`}
          </span>
        ))}
      </div>
      <p className={styles.help}>{view.caption}</p>
      <SpendTable
        of="Model"
        withSpeed
        rows={listOf(view.topModels).map(row => ({ ...row, name: row.key }))}
        empty={view.emptyModels}
      />
      <SpendTable
        of="Agent"
        rows={listOf(view.agents).map(row => ({
          ...row,
          name: (
            <span className={styles.line}>
              {row.label}
              {row.isChild && (
                <Pill border tone="neutral">
                  subagent
                </Pill>
              )}
            </span>
          ),
        }))}
        empty={view.emptyAgents}
      />
    </>
  );
}

interface SpendTableProps {
  of: string;
  withSpeed?: boolean;
  /**
   * `name` may be markup, which lets the agents' table set a pill beside the label.
   */
  rows: (Spend & { name: ReactNode; tokensPerSec?: number | null })[];
  /**
   * Fills a single row across the table when there are no rows.
   */
  empty: string;
}

/**
 * The speed column appears in the head, the body and the `colSpan` of the empty row (5 with it, 4
 * without), and the three must change together. A missing speed becomes a dash, but a speed of 0
 * is shown as 0. Rows are keyed by position, which will do as long as their cells hold no state.
 */
const SpendTable = ({ of, withSpeed, rows, empty }: SpendTableProps) => (
  <table className={classes(styles.table, spend.figures, !withSpeed && spend.wideEnd)}>
    <thead>
      <tr>
        <th>{of}</th>
        <th>Turns</th>
        <th>$/turn</th>
        {withSpeed && <th>tok/s</th>}
        <th>Total</th>
      </tr>
    </thead>
    <tbody>
      {rows.map((row, at) => (
        <tr key={at}>
          <td>{row.name}</td>
          <td>{row.turns?.toLocaleString()}</td>
          <td>{money(row.costPerTurn)}</td>
          {withSpeed && <td>{row.tokensPerSec ?? '—'}</td>}
          <td>{money(row.cost)}</td>
        </tr>
      ))}
      {rows.length === 0 && (
        <tr>
          <td colSpan={withSpeed ? 5 : 4} className={styles.faint}>
            {empty}
          </td>
        </tr>
      )}
    </tbody>
  </table>
);
