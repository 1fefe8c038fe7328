/*
 * Checks the texts and numbers that a background job's view is turned into. One full view, with
 * its times set relative to a fixed NOW, goes through the models for the card and for the details;
 * variants of it then cover an ended job and values at their limits. The box's time is passed in
 * as an argument, so no clock has to be faked.
 */
import { expect, test } from 'vitest';
import type { JobView } from '../../../shared/box-services.ts';
import { barFraction, detailsModel, plainLine, quietLabel, relativeAgo, runCardView } from './job-view.ts';

const MINUTE = 60_000;
const NOW = 100 * MINUTE;

/**
 * Each time sits on the side of its limit that shows: quiet for 4 minutes (from 3), 20 minutes
 * left (under 30), and a plan that grew 1 minute ago (within 2).
 */
const view: JobView = {
  rev: { epoch: 1, n: 1 },
  asOf: NOW,
  state: 'working',
  headline: '\n  \r\nMoving   the tests\nand more',
  startedAt: NOW - 65 * MINUTE,
  lastProgressAt: NOW - 4 * MINUTE,
  ceilingAt: NOW + 20 * MINUTE,
  live: { tool: 'bash', target: 'npm test', startedAt: NOW - 12_000 },
  steps: {
    done: 2,
    total: 5,
    current: 'Run them',
    grewAt: NOW - MINUTE,
    source: 'reported',
    items: [
      { text: 'Move', status: 'done' },
      { text: 'Run', status: 'current' },
      { text: 'Ship', status: 'later' },
    ],
  },
  milestones: [{ text: 'Branch made', at: NOW - 5000 }],
  files: { changed: 1 },
  usage: { tokens: 1200, costUsd: 0.5, costPartial: true },
};

test('a running job tells what it does and how far it is', () => {
  expect(runCardView(view, NOW)).toEqual({
    headline: 'Moving the tests',
    needsDecision: false,
    chip: '2/5',
    chipTitle: '2 of 5 steps done · now: Run them · plan grew',
    bar: 0.4,
    elapsed: '1h5m',
  });
  // 'later' is not a known status, so its mark falls back to ○.
  expect(detailsModel(view, NOW)).toEqual({
    items: [
      { text: 'Move', status: 'done', mark: '✓' },
      { text: 'Run', status: 'current', mark: '▸' },
      { text: 'Ship', status: 'later', mark: '○' },
    ],
    reportedLine: '2 of 5 steps done (reported by the job)',
    milestones: [{ text: 'Branch made', ago: 'just now' }],
    tool: { label: 'bash: npm test', age: '12s' },
    quiet: 'Quiet for 4 min',
    files: '1 file changed',
    usage: '1.2k tokens · $0.50+',
    timeLeft: 'time left 20m',
    planGrew: true,
  });
});

test('a finished job no longer counts the time', () => {
  // Started 65 minutes ago and ended 60 minutes ago: the elapsed time stays at 5m, however late it
  // is asked.
  const ended = { ...view, endedAt: NOW - 60 * MINUTE, state: 'done' };
  expect(runCardView(ended, NOW).elapsed).toBe('5m');
  expect(detailsModel(ended, NOW)).toMatchObject({ quiet: null, timeLeft: null });
});

test('texts at their edges', () => {
  // 121 characters are one too many: 119 are kept, and the ellipsis makes 120.
  expect(plainLine('x'.repeat(121))).toBe(`${'x'.repeat(119)}…`);
  expect(plainLine({ not: 'a text' })).toBe('');
  // Two and a half minutes round down to 2, and the label's floor lifts that to 3.
  expect(quietLabel(150_000)).toBe('Quiet for 3 min');
  expect([relativeAgo(9999), relativeAgo(10_000)]).toEqual(['just now', '10s ago']);
  expect(barFraction({ ...view, bar: 1.4 })).toBe(1);
  expect(barFraction({ ...view, steps: { done: 3, total: 0 } })).toBe(0);
});
