/*
 * Puts together the page of settings, calibration, health figures, tonight's budget and links to
 * the drill-downs. Four reads and the background status feed it, and a loading line stands in
 * until useFirstReads lets the whole page show. After that each section copes with data that is
 * absent, so one failed read doesn't empty the page. Changes made in the controls go through the
 * save of useCtoSettings.
 */
import { ChevronRight } from 'lucide-react';
import type { CalibrationTable } from '../../../shared/cto-details.ts';
import { boxApi } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useFirstReads } from '../../foundation/use-first-reads.ts';
import { useRead } from '../../foundation/use-read.ts';
import { CTO_WORK_TYPES } from '../budget/spent-words.ts';
import { BackgroundStatusLine } from '../budget/status-line.tsx';
import { TonightBudgetCard } from '../budget/tonight-budget-card.tsx';
import { useBackgroundStatus } from '../budget/use-background-status.ts';
import { Faint, Page, Unread } from '../details/page.tsx';
import { toldRead } from '../details/telling.ts';
import { Section } from '../frame.tsx';
import { PausedBanner } from '../paused-banner.tsx';
import { Behavior, Reporting } from './controls.tsx';
import { calibrationTableDisplay, healthRows } from './health.ts';
import styles from './settings.module.css';
import { useCtoSettings } from './use-cto-settings.ts';

/**
 * The first entry of each row is the name of the prop that opens it. The props type is built from
 * these names, so a row added here makes the compiler ask every caller for its opener.
 */
const INTERNALS = [
  ['onBlackboard', 'Blackboard', 'Facts per project — confidence, supersession, archive.'],
  ['onProfile', 'Profile & rhythm', 'What the CTO believes about you — skills, sleep window, journal.'],
  ['onTools', 'Tool integrations', 'External tools — role, engagement, access, probes.'],
  ['onLedger', 'Activity ledger', 'Reverse-chronological record of everything the CTO has done.'],
] as const;

interface SettingsViewProps extends Record<(typeof INTERNALS)[number][0] | 'onBack', () => void> {
  paused: boolean;
  pausedAt: number | null;
}

/**
 * What remains in open is the four openers, looked up by name when a link is clicked.
 */
export function SettingsView({ paused, pausedAt, onBack, ...open }: SettingsViewProps) {
  const config = useCtoSettings();
  const health = useRead(
    'cto-health',
    toldRead('the health stats', () => boxApi().ctoHealthGet()),
    {
      // The health answer also carries the calibration table with its current tau, so a new
      // autonomy bar makes it out of date. The returned list holds the function that ends the
      // subscription.
      changes: (_, changed) => [
        useStore.subscribe((now, before) => {
          // The listener runs on every store update; without this comparison, unrelated ones would
          // report a change too.
          if (now.boxConfig.ctoAutonomyThreshold !== before.boxConfig.ctoAutonomyThreshold) changed();
        }),
      ],
    },
  );
  const quota = useRead(
    'cto-quota',
    toldRead('the budget history', () => boxApi().ctoQuotaRead()),
  );
  const usage = useRead(
    'cto-usage',
    toldRead('the usage snapshots', () => boxApi().usageList()),
  );
  // Read once here and handed to both the status line and the budget card, so the two agree and
  // share one retry.
  const { state, refresh } = useBackgroundStatus(true);
  const { settings, save } = config;
  // The order decides which error is told when several reads fail: that of the settings comes
  // first.
  const reads = [config, health, quota, usage];
  // The background status has a kind in place of a loading flag, so it is put into the form of the
  // others.
  const isWhole = useFirstReads([...reads, { loading: state.kind === 'loading' }]);
  // One error and one retry for the whole page. It shows in place of the controls when there are
  // no settings, or as a line of its own when there are, but never both.
  const load = {
    error: reads.find(read => read.error)?.error ?? null,
    // Repeats all four reads, also those that succeeded. The background status isn't among them
    // and has its own refresh.
    reload: () => Promise.all(reads.map(read => read.reload())),
  };
  // The paused banner stands outside the loading check, so the CTO can be resumed before the reads
  // are in. Without health data the Health section still lists its rows, as healthRows takes
  // undefined for an empty list.
  return (
    <Page
      title="Settings & health"
      back={{ text: '← Back to CTO', name: 'Back to the CTO overview' }}
      onBack={onBack}
    >
      {paused && <PausedBanner pausedAt={pausedAt} />}
      {isWhole ? (
        <>
          {settings ? (
            <>
              <Behavior settings={settings} save={save} paused={paused}>
                <BackgroundStatusLine
                  state={state}
                  onRetry={refresh}
                  subject="The CTO"
                  share={{ workTypes: CTO_WORK_TYPES, noun: 'CTO work' }}
                />
              </Behavior>
              <Reporting settings={settings} save={save} />
            </>
          ) : (
            <Unread what="the CTO settings" {...load} />
          )}
          <Calibration table={health.data?.calibration ?? null} />
          {settings && load.error && <Unread what="everything" {...load} />}
          <Section title="Health">
            <dl className={styles.health}>
              {healthRows(health.data?.stats).map(({ id, label, text, ready }) => (
                <div key={id}>
                  <dt>{label}</dt>
                  <dd className={ready ? styles.figure : styles.collecting}>{text}</dd>
                </div>
              ))}
            </dl>
          </Section>
          {settings && (
            <TonightBudgetCard
              tier={settings.ctoTier ?? 'low'}
              overnightOn={settings.ctoOvernight === true}
              state={state}
              onRetry={refresh}
              budget={quota.data}
              snapshots={usage.data}
            />
          )}
          <Section title="Internals">
            {INTERNALS.map(([opener, title, text]) => (
              <button key={opener} type="button" className={styles.link} onClick={() => open[opener]()}>
                <span>
                  <b>{title}</b>
                  <small>{text}</small>
                </span>
                <ChevronRight size={14} aria-hidden="true" />
              </button>
            ))}
          </Section>
        </>
      ) : (
        <Faint>Loading…</Faint>
      )}
    </Page>
  );
}

/**
 * Null stands both for a table that couldn't be read and for one the box didn't send; either way
 * the section says it is collecting.
 */
function Calibration({ table }: { table: CalibrationTable | null }) {
  const { rows, tauText, collecting } = calibrationTableDisplay(table);
  // A tau of 0.7 ends the note with "· current τ 0.70."; without one that part is left out.
  const note = `Beta mean over each class’s last 30 outcomes${tauText ? ` · current ${tauText}` : ''}.`;
  return (
    <Section title="Autonomy calibration" note={collecting ? undefined : note}>
      {collecting ? (
        <Faint>Collecting — the per-class windows fill as the CTO resolves work.</Faint>
      ) : (
        <table className={styles.table}>
          <thead>
            <tr>
              <th>Class</th>
              <th>Calibration</th>
              <th>Outcomes</th>
            </tr>
          </thead>
          <tbody>
            {rows.map(({ cls, value, outcomes }) => (
              <tr key={cls}>
                <td>{cls}</td>
                <td className={styles.figure}>{value}</td>
                <td className={styles.figure}>{outcomes}</td>
              </tr>
            ))}
          </tbody>
        </table>
      )}
    </Section>
  );
}
