/*
 * Draws running totals of tokens as an SVG: what was sent as a line with a filled area, and the
 * raw values as a second line when the view has a comparison. Points without a finite time are
 * dropped first. One maximum, never below 1, then scales both lines, which keeps their heights
 * comparable and avoids a division by zero. The path text and the choice of ticks come from the
 * figures module, and the component places them.
 */
import type { ConsumptionSeries, ConsumptionView } from '../../../shared/models.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { isFiniteNum, listOf } from '../../rules/values.ts';
import { axisTokens, buildCumulativePath, chartAxisTicks, sumOf, xOf } from './figures.ts';
import spend from './spend.module.css';

/**
 * The plot is 600 by 200 with its origin at 0 0. The view box starts 50 to the left for the token
 * labels and ends at 218, so the time labels at 214 fit below.
 */
const CHART = { width: 600, height: 200, viewBox: '-50 -6 656 224' };

/** Tokens sent, summed up over time, against what would have been sent. Both lines have one scale. */
export function ConsumptionChart({ series, view }: { series: ConsumptionSeries; view: ConsumptionView }) {
  const { width, height } = CHART;
  const points = listOf(series.series).filter(point => isFiniteNum(point?.t));
  const sent = points.map(({ tokensSent }) => tokensSent);
  const raw = listOf(view.rawValues);
  // What was sent counts too: without a comparison its line would leave the plot.
  const max = Math.max(sumOf(raw), sumOf(sent), 1);
  // A line of one point has no length to be seen by, so it is drawn as a dot.
  const isDot = points.length === 1;
  // A single value gives only a move, such as "M 0.00 100.00", which paints nothing. The added "h
  // 0" makes a segment of no length that a round line cap shows as a dot. An empty line stays
  // empty, as a path can't begin with "h".
  const lineOf = (values: unknown[]) => {
    const line = buildCumulativePath(values, width, height, max);
    return isDot && line ? `${line} h 0` : line;
  };
  // Used twice: the area is this line carried on to the bottom right and bottom left corners.
  const sentLine = lineOf(sent);
  return (
    <svg
      className={classes(spend.chart, isDot && spend.dots)}
      viewBox={CHART.viewBox}
      role="img"
      aria-label="Token consumption with and without optimization"
    >
      <path className={spend.grid} d={`M 0 0 V ${height} H ${width}`} />
      <path
        className={spend.grid}
        d={`M 0 0 H ${width} M 0 ${height / 2} H ${width}`}
        strokeDasharray="2 5"
        opacity={0.6}
      />
      <g textAnchor="end">
        <text x={-8} y={212}>
          0
        </text>
        <text x={-8} y={104}>
          {axisTokens(max / 2)}
        </text>
        <text x={-8} y={4}>
          {axisTokens(max)}
        </text>
      </g>
      {chartAxisTicks(
        points.map(({ t }) => t),
        series.bucket,
      ).map(({ index, label }) => (
        <text
          key={index}
          x={xOf(index, points.length, width)}
          y={214}
          textAnchor={index === 0 ? 'start' : index === points.length - 1 ? 'end' : 'middle'}
        >
          {label}
        </text>
      ))}
      {view.hasCounterfactual && <path className={spend.raw} d={lineOf(raw)} />}
      <path className={spend.sent} d={sentLine} />
      {points.length > 1 && (
        <path className={spend.area} d={`${sentLine} L ${width} ${height} L 0 ${height} Z`} />
      )}
      {view.savingLabel && (
        <text
          className={spend.saving}
          data-tone={view.savingLabel.tone === 'warn' ? 'warn' : 'ok'}
          x={width}
          y={24}
          textAnchor="end"
        >
          {view.savingLabel.text}
        </text>
      )}
    </svg>
  );
}
