/*
 * Checks the rules that turn raw check results into rows, a banner, a plan for updating everything
 * and a busy label. They are plain functions from input to output, so most cases are table rows
 * and need neither a store nor an API. Short notations stand in for bulky objects: a string of
 * letters for the targets, and one line of text for a whole banner.
 */
import { expect, test } from 'vitest';
import type { UpdateTarget } from '../../shared/box-services.ts';
import { ENDS_TURNS } from '../seats/restart-engine.ts';
import {
  buildUpdateTargets,
  describeUpdateBanner,
  describeUpdateTarget,
  desktopUpdateBusy,
  planUpdateAll,
} from './targets.ts';

/**
 * By default a target has an update that can be installed from here, so a test names only what
 * differs.
 */
const target = (id: string, more: Partial<UpdateTarget> = {}): UpdateTarget => ({
  id,
  label: id,
  current: '1.0.0',
  latest: '1.1.0',
  available: true,
  ok: true,
  manual: false,
  disruption: 'none',
  ...more,
});

/** Letters are targets with an update; a dash before one means by hand, brackets that it is up to date. */
const parse = (row: string): UpdateTarget[] =>
  row
    .split(' ')
    .filter(Boolean)
    .map(word =>
      target(word.replace(/\W/g, ''), { manual: word.startsWith('-'), available: !word.startsWith('(') }),
    );

// The input is untidy on purpose: the null entry is dropped, and of the two `opencode` entries the
// first one wins. "Claude" comes before "codex" because capitals sort before small letters.
test('the app comes first, then the box, its chat engine and the other tools by name', () => {
  const view = { tone: 'ok' as const, text: 'Up to date', hasUpdate: false, versionText: '1.4' };
  const targets = buildUpdateTargets({
    clientVersion: '1.5.0',
    serverCheck: {
      version: '1.6.0',
      available: true,
      targets: [
        target('codex'),
        target('claude', { label: 'Claude' }),
        null as unknown as UpdateTarget,
        target('opencode'),
        target('opencode', { label: 'again' }),
      ],
      view: { targets: [{ id: 'server', ...view }] },
    },
  });
  expect(targets.map(({ label }) => label)).toEqual([
    'Brelo Desktop',
    'Brelo Server',
    'opencode',
    'Claude',
    'codex',
  ]);
  // The check carries no `ok` field, and only an explicit false would count as a failure.
  expect(targets[1]).toMatchObject({ latest: '1.6.0', available: true, ok: true, view });
  // Without a view from the box the property is absent, not merely undefined.
  expect(targets[2]).not.toHaveProperty('view');
});

// Silence means different things: an app without a check counts as fine, a box without one as not
// checked. In the last row, having to update by hand outranks the available update.
test.each([
  ['nobody answers', {}, 'Up to date', "Couldn't check"],
  [
    'both checks fail',
    {
      desktopCheck: { supported: true, available: false, version: null, error: 'offline' },
      serverCheck: { ok: false },
    },
    "Couldn't check",
    "Couldn't check",
  ],
  [
    'an app that can’t update itself',
    { desktopCheck: { supported: false, available: true, version: '1.6.0' }, serverCheck: {} },
    'Update manually',
    'Up to date',
  ],
])('%s', (_, checks, desktop, server) => {
  const texts = buildUpdateTargets(checks).map(row => describeUpdateTarget(row).text);
  expect(texts).toEqual([desktop, server]);
});

const MUST = 'Brelo Desktop must be updated to keep working with this server';

// Five targets show three names and "+2 more". A mandatory update needs no targets and can't be
// dismissed, but a failure outranks it and can. An empty failure text counts as none.
test.each([
  ['', {}, null],
  ['(a) -b', {}, null],
  ['a (b) -c', {}, 'a has an update available [Update] ×'],
  ['a b c', {}, '3 updates available · a, b, c [Update all] ×'],
  ['A B C D E', {}, '5 updates available · A, B, C +2 more [Update all] ×'],
  ['', { mandatory: true }, `${MUST} [Update]`],
  ['a b', { mandatory: true }, `${MUST} [Update]`],
  ['a', { mandatory: true, failure: 'no space' }, '! Update failed: no space [Download manually] ×'],
  ['a', { failure: '' }, 'a has an update available [Update] ×'],
])('the bar for "%s" with %o', (targets, options, expected) => {
  const banner = describeUpdateBanner(parse(targets), options);
  // Writes the banner as one line: "!" for danger, brackets around the action and "×" if it can be
  // dismissed. A null banner stays null.
  const shown =
    banner &&
    `${banner.tone === 'danger' ? '! ' : ''}${banner.text} [${banner.actionLabel}]${banner.dismissible ? ' ×' : ''}`;
  expect(shown).toBe(expected);
});

// Only the listed fields are compared. In the row with everything, the server and a tool together
// still give a single warning about turns.
test.each<[string, UpdateTarget[], object]>([
  [
    'quiet tools, which come with an update of the box',
    [target('codex')],
    { box: true, desktopInstall: false, needsConfirm: true, confirmBody: [ENDS_TURNS] },
  ],
  [
    'the app alone',
    [target('desktop', { disruption: 'app-restart' })],
    {
      box: false,
      desktopInstall: true,
      needsConfirm: true,
      confirmBody: ['Brelo Desktop will restart itself once Brelo Server is done.'],
    },
  ],
  [
    'everything',
    [
      target('desktop', { disruption: 'app-restart' }),
      target('server', { disruption: 'reconnect' }),
      target('opencode', { disruption: 'ends-turns' }),
    ],
    {
      box: true,
      desktopDownload: true,
      confirmBody: [ENDS_TURNS, expect.stringContaining('Brelo Desktop will restart')],
    },
  ],
  ['what is done by hand', [target('server', { manual: true })], { box: false, needsConfirm: false }],
])('the plan for %s', (_, targets, plan) => {
  expect(planUpdateAll(targets)).toMatchObject(plan);
});

// The percentage counts only while the app itself is the target, so 40 with the server updating
// gives no label. A restart outranks the download.
test.each([
  [{ updatingTargetId: 'server', desktopDownloadPercent: 40 }, undefined],
  [{ updatingTargetId: 'desktop', desktopDownloadPercent: 42.6 }, 'Downloading 43%'],
  [{ updatingTargetId: 'desktop', desktopDownloadPercent: Number.NaN }, 'Downloading…'],
  [
    { updatingTargetId: 'desktop', desktopDownloadPercent: 10, desktopRestarting: true },
    'Restarting Brelo Desktop…',
  ],
])('the app is busy: %o', (state, label) => {
  expect(desktopUpdateBusy(state)?.busyLabel).toBe(label);
});
