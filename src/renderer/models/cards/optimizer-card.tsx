/** What the box's optimizer does to make a plan last. It is switched in the settings above; this only shows it. */
import { Fragment, type ReactNode, useState } from 'react';
import type {
  ConsumptionRange,
  ConsumptionSeries,
  ConsumptionView,
  OptimizerStat,
  OptimizerView,
  PacedWindow,
} from '../../../shared/models.ts';
import { boxApi } from '../../foundation/api.ts';
import { nowMs } from '../../foundation/clock.ts';
import { ChipGroup } from '../../foundation/kit/chips.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Pill } from '../../foundation/kit/labels.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { useStore } from '../../foundation/store/store.ts';
import { useRead } from '../../foundation/use-read.ts';
import { failureText, isUnanswered } from '../../rules/failures.ts';
import { formatClockTime } from '../../rules/format.ts';
import { formatResetAt } from '../../rules/reset-words.ts';
import { listOf } from '../../rules/values.ts';
import styles from './cards.module.css';
import { ConsumptionChart } from './consumption-chart.tsx';
import { HistoryCard, NoHistory, viewOf } from './history-card.tsx';
import spend from './spend.module.css';

/**
 * `as const` keeps the values as literals, so a chosen chip fits `ConsumptionRange`.
 */
const RANGE_OPTIONS = (['24h', '7d', '30d'] as const).map(value => ({ value, label: value }));

/** The last range's chart stays until the next one is there. */
function useSeries() {
  // The range is also the key of the read, so choosing another one asks the box again.
  const [range, setRange] = useState<ConsumptionRange>('24h');
  const read = useRead(range, () => boxApi().optimizerSeries(range));
  // A copy of the last finished read. Choosing '7d' makes `read` a loading one while this still
  // holds '24h'; when the answer comes, the line below swaps it in.
  const [shown, setShown] = useState(read);
  // Setting state while rendering makes React render again at once, before the old chart is
  // painted next to the new range. The comparison ends the loop, which needs `read` to stay the
  // same object as long as nothing changes.
  if (!read.loading && shown !== read) setShown(read);
  // Undefined is not read yet, null is failed, and `NoHistory` words the two differently. `shown`
  // can be loading only before the first answer, as later it takes in finished reads alone.
  const reply = shown.loading ? undefined : shown.error ? null : shown.data;
  // The error belongs to the chart shown, but `isOutdated` to the read under way: that is how an
  // old chart can be marked while its successor loads.
  return { range, setRange, reply, error: shown.error, isOutdated: read.loading };
}

/**
 * The series is read here, not inside `Optimizer`, so both reads start together and the chosen
 * range outlives an `Optimizer` that is taken down.
 */
export function OptimizerCard() {
  const series = useSeries();
  const read = useRead('optimizer', () => boxApi().optimizerSummary(), {
    changes: (_, changed) => [
      useStore.subscribe((now, before) => {
        // The store reports every change it has; only a flip of the optimizer's switch is passed
        // on.
        if (now.boxConfig.optimizerEnabled !== before.boxConfig.optimizerEnabled) changed();
      }),
    ],
  });
  return (
    <HistoryCard title="Token optimizer" read={read}>
      {view => <Optimizer view={view} series={series} />}
    </HistoryCard>
  );
}

/**
 * Draws from two replies that arrive independently: `view` is there from the start, while the
 * series may be missing, failed or older than the chosen range. Everything except the consumption
 * part has to work without it.
 */
function Optimizer({ view, series }: { view: OptimizerView; series: ReturnType<typeof useSeries> }) {
  const consumption = viewOf(series.reply);
  // The trimming row comes with the series, the others with the summary. Until a series is there
  // the list simply starts with the summary's rows.
  const features = [...(consumption?.trimming ? [consumption.trimming] : []), ...listOf(view.subrows)];
  const windows = listOf(view.windows);
  const metered = listOf(view.metered);
  const activity = listOf(view.activity);
  // The consumption part has three cases in this order: a chart if there is a view, even an
  // outdated one; the failure if the box didn't answer; otherwise `NoHistory`, which tells waiting
  // from unsupported. The windows and the metered endpoints vanish when empty, but the activity
  // keeps its heading and says so.
  return (
    <>
      <div className={styles.between}>
        <div>
          <b>Brelo optimized token usage</b>
          <p className={styles.help}>{view.switch?.body}</p>
        </div>
        <Pill border tone={view.switch?.on ? 'accent' : 'neutral'}>
          {view.switch?.label}
        </Pill>
      </div>
      <Triples
        rows={features.map(({ name, text, chip }) => [
          name,
          text,
          <Pill key="chip" border tone="neutral">
            {chip}
          </Pill>,
        ])}
      />

      {windows.length > 0 && (
        <Block title="Subscription windows" caption={view.windowsCaption}>
          <div className={spend.windows}>
            {windows.map(window => (
              <PlanWindow key={window.key} window={window} />
            ))}
          </div>
        </Block>
      )}

      <div className={classes(spend.block, styles.between)}>
        <b>{consumption?.heading ?? 'Token consumption — with & without optimization'}</b>
        <ChipGroup
          label="Consumption window"
          options={RANGE_OPTIONS}
          value={series.range}
          onChange={series.setRange}
        />
      </div>
      {consumption && series.reply ? (
        <div className={classes(spend.consumption, series.isOutdated && spend.outdated)}>
          <Consumption series={series.reply} view={consumption} />
          <Stats stats={[...listOf(consumption.stats), ...listOf(view.stats)]} />
        </div>
      ) : isUnanswered(series.error) ? (
        <ErrorLine message={failureText(series.error)} />
      ) : (
        <NoHistory reply={series.reply} />
      )}

      {metered.length > 0 && (
        <Block title="Metered endpoints" caption={view.meteredCaption}>
          <Triples
            rows={metered.map(({ name, role, price }) => [name, role, <code key="price">{price}</code>])}
          />
        </Block>
      )}

      <Block title="Activity" caption={view.activityCaption}>
        {activity.length === 0 && <p className={styles.faint}>{view.activityEmpty}</p>}
        {activity.map(({ id, ts, headline, detail, rolledBack }) => (
          <p key={id} className={spend.change}>
            <code>{formatClockTime(ts)}</code>
            <span>
              {rolledBack ? <s>{headline}</s> : headline} <span className={styles.faint}>{detail}</span>
            </span>
          </p>
        ))}
      </Block>
    </>
  );
}

const Block = ({ title, caption, children }: { title: string; caption: string; children: ReactNode }) => (
  <div className={classes(spend.block, styles.stack)}>
    <p className={styles.line}>
      <b>{title}</b>
      <span className={styles.help}>{caption}</span>
    </p>
    {children}
  </div>
);

/**
 * Each row is a Fragment, so its three cells are direct children of the container and can line up
 * across rows. The tuple type keeps a row from having two cells or four.
 */
const Triples = ({ rows }: { rows: [name: string, words: string, figure: ReactNode][] }) => (
  <div className={spend.triples}>
    {rows.map(([name, words, figure], at) => (
      <Fragment key={at}>
        <b>{name}</b>
        <span className={styles.faint}>{words}</span>
        {figure}
      </Fragment>
    ))}
  </div>
);

/**
 * Keeps a bar or a mark inside its gauge: 130 gives '100%' and -5 gives '0%'. A missing value or
 * NaN becomes 0 first, as NaN would otherwise pass through both limits.
 */
const share = (pct: number): string => `${Math.min(100, Math.max(0, pct || 0))}%`;

/**
 * The tones a pill may take from the box; any other, or no pressure at all, falls back to neutral.
 */
const PRESSURE_TONES = ['ok', 'warn', 'danger'] as const;

/**
 * The checks against null let zero through: a forecast of 0 still gets its mark, at the left edge,
 * and one of 130 sits at the right end. The time to the reset is worked out from the clock at
 * render, so it moves on only when the card is drawn again.
 */
const PlanWindow = ({ window }: { window: PacedWindow }) => (
  <div className={spend.window}>
    <p className={styles.between}>
      <b>{window.title}</b>
      {window.resetsAt != null && (
        <span className={styles.help}>resets {formatResetAt(window.resetsAt, nowMs())}</span>
      )}
    </p>
    <div className={spend.gauge}>
      <i data-tone={window.band} style={{ width: share(window.pct) }} />
      {window.forecastPct != null && (
        <b data-tone={window.forecastWarn ? 'warn' : undefined} style={{ left: share(window.forecastPct) }} />
      )}
    </div>
    <p className={styles.between}>
      <span className={styles.line}>
        {window.pctLabel}
        <span className={styles.help}>{window.forecastLabel}</span>
      </span>
      <Pill tone={PRESSURE_TONES.find(tone => tone === window.pressure?.tone) ?? 'neutral'}>
        {window.pressure?.text}
      </Pill>
    </p>
  </div>
);

/**
 * Without activity there is only the box's text, no empty chart. The dashed entry in the key
 * depends on `hasCounterfactual`, the explanation of its absence on whether the legend has one.
 */
function Consumption({ series, view }: { series: ConsumptionSeries; view: ConsumptionView }) {
  if (view.noActivity) return <p className={styles.faint}>{view.emptyText}</p>;
  // The empty object lets a view without a legend through; its texts are then undefined and draw
  // nothing.
  const { sent, raw, noCounterfactual } = view.legend ?? {};
  return (
    <div className={styles.stack}>
      <ConsumptionChart series={series} view={view} />
      <ul className={spend.keys}>
        <li>
          <i className={spend.stroke} />
          {sent}
        </li>
        {view.hasCounterfactual && (
          <li>
            <i className={classes(spend.stroke, spend.dashed)} />
            {raw}
          </li>
        )}
        {noCounterfactual && <li className={styles.faint}>{noCounterfactual}</li>}
      </ul>
      {view.potentialLine && <p className={styles.help}>{view.potentialLine}</p>}
    </div>
  );
}

/**
 * Gets the series' and the summary's stats joined into one list, so an `id` has to be unique
 * across both. Tones other than 'ok' and 'warn' are left off and the figure keeps its plain look.
 */
const Stats = ({ stats }: { stats: OptimizerStat[] }) => (
  <div className={spend.stats}>
    {stats.map(({ id, label, value, detail, tone }) => (
      <p key={id} className={styles.help}>
        {label}
        <b data-tone={tone === 'ok' || tone === 'warn' ? tone : undefined}>{value}</b>
        {detail}
      </p>
    ))}
  </div>
);
