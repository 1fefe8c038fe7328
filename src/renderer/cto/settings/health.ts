/** How the overseeing agent is doing, from the box's figures. */
import type { CalibrationTable, HealthStat } from '../../../shared/cto-details.ts';
import { statDisplay } from '../cto.ts';

/**
 * Object.entries keeps the order in which these keys are written, so moving a line here moves its
 * row on the page.
 */
const HEALTH_ROW_ORDER = Object.entries({
  ambientSpendToday: 'Ambient spend today',
  digestOpens: 'Digest opens · 7d',
  pipelineLag: 'Pipeline lag (close → summary)',
  suggestionAcceptance: 'Suggestion acceptance · 30d',
  forecastAccuracy: 'Forecast accuracy · MAPE 14d',
  capHitsCaused: 'Cap-hits caused · 30d',
  reserveFractile: 'Reserve fractile',
  roi: 'ROI · self-report',
  autonomyResolvedUnaided: 'Resolved unaided · 30d',
  autonomyBlockerToResolve: 'Blocker → resolution · 30d',
});

export const healthRows = (stats: HealthStat[] = []) =>
  [
    ...HEALTH_ROW_ORDER.map(
      ([id, label]) => stats.find(stat => stat.id === id) ?? { id, label, n: 0, min: 1 },
    ),
    ...stats.filter(({ id }) => /^autonomy(Class|Calib)\./.test(id)),
  ].map(stat => ({ id: stat.id, label: stat.label, ...statDisplay(stat) }));

/**
 * A null table gives no rows and collecting true. A value of 0.834 with 5 of 6 successes reads
 * "0.83" and "5/6". A tau of 0 still gets its text, since only null leaves it out.
 */
export function calibrationTableDisplay(table: CalibrationTable | null) {
  const { classes = [], tau = null } = table ?? {};
  return {
    rows: classes.map(({ cls, value, successes, outcomes }) => ({
      cls,
      value: value.toFixed(2),
      outcomes: `${successes}/${outcomes}`,
    })),
    tauText: tau === null ? null : `τ ${tau.toFixed(2)}`,
    collecting: classes.length === 0,
  };
}
