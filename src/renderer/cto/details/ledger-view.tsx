/*
 * Lists the recorded activity in pages, narrowed by actor and by type. Both filters are part of
 * the key and of the request, so the box does the filtering and a change of either starts another
 * list. The type chips are gathered from the rows loaded so far, which means that more of them can
 * appear as further pages come in.
 */
import { useState } from 'react';
import type { LedgerCursor, LedgerRow } from '../../../shared/cto-details.ts';
import { boxApi } from '../../foundation/api.ts';
import { capitalized } from '../budget/plan-names.ts';
import { Section } from '../frame.tsx';
import styles from './page.module.css';
import { ChipRow, Faint, LoadMore, Page, Unread } from './page.tsx';
import { usePages } from './use-pages.ts';
import { formatTime } from './wording.ts';

/**
 * Sent to the box as they stand; only their chips are capitalized.
 */
const LEDGER_ACTORS = ['cto', 'user', 'job'];
const PAGE_SIZE = 100;

export function LedgerView({ onBack }: { onBack: () => void }) {
  // Empty means no filter, here and for the type, and is the value behind the "All" chip.
  const [actor, setActor] = useState('');
  const [kind, setKind] = useState('');
  // The cursor is absent for the first page and afterwards marks where the next one continues.
  const pages = usePages(`cto-ledger ${actor} ${kind}`, 'the ledger', (before?: LedgerCursor) =>
    boxApi().ctoLedgerGet({ before, actor, kind, limit: PAGE_SIZE }),
  );
  // The filter that is set keeps its chip, or an empty page would leave no way to clear it.
  const kinds = [...new Set([kind, ...pages.rows.map(row => row.kind)])].filter(Boolean).sort();
  // Used in the empty notice alone. Actor "job" with no type gives "job"; with type "plan" it
  // gives "job / plan".
  const filters = [actor, kind].filter(Boolean).join(' / ');
  // Pressing the chip that is already on clears its filter. The empty notice waits for data, so a
  // list still loading or failed is not called empty. Rows have no id of their own, so their
  // position is the key; an entry holds no state that could end up on another row.
  return (
    <Page title="Activity ledger" onBack={onBack}>
      <div className={styles.lines}>
        <ChipRow
          label="Actor"
          values={['', ...LEDGER_ACTORS]}
          current={actor}
          wording={value => capitalized(value) || 'All'}
          onPick={value => setActor(value === actor ? '' : value)}
        />
        {kinds.length > 0 && (
          <ChipRow
            label="Type"
            values={['', ...kinds]}
            current={kind}
            wording={value => (value ? <span className={styles.mono}>{value}</span> : 'All')}
            onPick={value => setKind(value === kind ? '' : value)}
          />
        )}
      </div>
      {!pages.data && <Unread what="the ledger" {...pages} />}
      {pages.data && pages.rows.length === 0 && (
        <Faint>No activity recorded yet{filters && ` for "${filters}"`}.</Faint>
      )}
      {pages.rows.length > 0 && (
        <Section>
          {pages.rows.map((row, index) => (
            <Entry key={index} {...row} />
          ))}
        </Section>
      )}
      <LoadMore {...pages} />
    </Page>
  );
}

/**
 * An empty type is shown as "entry", so the line has a beginning even when the reason is empty
 * too.
 */
const Entry = ({ ts, kind, reason, actor, sessionID }: LedgerRow) => (
  <div>
    <div className={styles.row}>
      <span className={styles.main} title={reason}>
        <span className={styles.mono}>{kind || 'entry'}</span>
        {reason && ` · ${reason}`}
      </span>
      <span className={styles.small}>{formatTime(ts)}</span>
    </div>
    <div className={styles.small}>
      {[actor && `by ${capitalized(actor)}`, sessionID].filter(Boolean).join(' · ')}
    </div>
  </div>
);
