/** How the overseeing agent is doing, from the box's figures. */
import { isFiniteNum, isObj, listOf, recordOf, textIn } from '../../rules/values.ts';
import { statDisplay } from '../cto.ts';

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

export function healthRows(stats: unknown) {
  const sent = listOf(stats).filter(isObj);
  return [
    ...HEALTH_ROW_ORDER.map(
      ([id, label]) => sent.find(stat => stat.id === id) ?? { id, label, n: 0, min: 1 },
    ),
    ...sent.filter(({ id }) => /^autonomy(Class|Calib)\./.test(textIn(id))),
  ].map(stat => ({ id: textIn(stat.id), label: textIn(stat.label), ...statDisplay(stat) }));
}

const figure = (value: unknown): number => Number.parseFloat(String(value));

export function calibrationTableDisplay(table: unknown) {
  const { classes, tau } = recordOf(table);
  const rows = listOf(classes)
    .filter(isObj)
    .flatMap(({ cls, value, successes, outcomes }) =>
      typeof cls === 'string' && isFiniteNum(figure(value))
        ? [{ cls, value: figure(value).toFixed(2), outcomes: `${successes ?? 0}/${outcomes ?? 0}` }]
        : [],
    );
  return {
    rows,
    tauText: isFiniteNum(figure(tau)) ? `τ ${figure(tau).toFixed(2)}` : null,
    collecting: rows.length === 0,
  };
}
