/** Work on its way to being merged, and what a session leaves beside it. */
import { demoArtifactsList } from '../../src/renderer/demo/fixtures/artifacts.ts';
import { DEMO_T0 } from '../../src/renderer/demo/states.ts';
import type { ArtifactItem } from '../../src/shared/box-services.ts';
import type { ForgeInboxItem } from '../../src/shared/forge.ts';
import type { BoxCore } from './core.ts';
import { check, diffFile, openPull } from './forge-state.ts';
import { type ChatSession, HOME } from './state.ts';

/**
 * Puts pull requests, an inbox and artifacts on a box whose projects already exist. `onTheForge`
 * registers a checkout for each project folder and opens the pulls from those same objects, so
 * titles and diffs agree. `withArtifacts` moves the demo's list into the present and writes a file
 * for each local entry, so that a link leads to something. It needs the session's first message,
 * so the turns are played before it.
 */
const HOUR = 3_600_000;
const ROUTES = 'services/billing/routes.ts';

const BILLING_DIFF = [
  diffFile(ROUTES, 41, [
    ' router.get("/invoices/:id", async (req, res) => {',
    '-  const row = await invoices.find(req.params.id);',
    '+  const row = await invoices.find(req.params.id, { cutoff });',
    '+  if (row && !isBackfilled(row)) return res.redirect(307, legacyUrl(row.id));',
    '   if (!row) return res.sendStatus(404);',
    '+  res.set("Cache-Control", "max-age=3600");',
    '   res.json(toInvoice(row));',
    ' });',
  ]),
  diffFile('services/billing/cutoff.ts', 1, [
    '+export const cutoff = () => new Date(process.env.BILLING_CUTOFF);',
    '+export const isBackfilled = (row: Invoice) => row.migratedAt !== null && row.migratedAt <= cutoff();',
  ]),
  { path: 'package-lock.json', added: 2140, removed: 1873, truncated: true, rowCount: 4013, rows: [] },
];
const EXPORT_DIFF = [
  diffFile('src/orders/export.ts', 1, ["+export const toCsv = (rows: Row[]) => rows.join('\\n');"]),
];

/**
 * The tone is looked up by `why`, so a reason without an entry, like "assigned to you", gets
 * undefined. `ledger` gets no localPath: spreading false adds no key. Hours may be fractions; 0.2
 * means twelve minutes ago.
 */
const waiting = (
  kind: 'pr' | 'issue',
  name: string,
  number: number,
  title: string,
  why: string,
  hours: number,
): ForgeInboxItem => ({
  kind,
  repoKey: `acme/${name}`,
  number,
  title,
  identifier: `${kind === 'pr' ? '!' : '#'}${number}`,
  secondary: `${name} · ${why}`,
  label: why,
  url: `https://github.com/acme/${name}/${kind === 'pr' ? 'pull' : 'issues'}/${number}`,
  updatedAt: Date.now() - hours * HOUR,
  tone: { 'review requested': 'warn', 'checks failing': 'danger' }[why],
  ...(name !== 'ledger' && { localPath: `${HOME}/projects/${name}` }),
  seed: `Look into "${title}".`,
});

/**
 * infra has an open pull request with threads; lumerant has a failing one with a stale draft, and is ready to ship from
 * any other branch than main.
 */
export function onTheForge({ state: { forge } }: BoxCore) {
  forge.signedIn = true;
  const infra = {
    repoKey: 'acme/infra',
    ahead: 4,
    title: 'Move billing to its own service',
    files: BILLING_DIFF,
  };
  const lumerant = { repoKey: 'acme/lumerant', ahead: 2, title: 'Add CSV export', files: EXPORT_DIFF };
  // The keys have to be the same paths that `addProject` uses as folders.
  forge.checkouts.set(`${HOME}/projects/infra`, infra).set(`${HOME}/projects/lumerant`, lumerant);

  const billing = openPull(forge, infra, 'feat/billing', 482);
  billing.reviewers = ['jonas', 'priya'];
  billing.checks = ['build', 'lint', 'types', 'unit', 'journeys', 'preview'].map(name =>
    check(name, 'success'),
  );
  billing.threads = [
    {
      id: 'rollback',
      resolved: true,
      comments: [{ author: 'jonas', body: 'Please say how we go back if the backfill fails.' }],
    },
    {
      id: 'mailer',
      resolved: false,
      anchor: { path: ROUTES, line: 43, side: 'RIGHT' },
      comments: [
        { author: 'priya', body: 'Does the mailer follow a 307? It fetches the invoice without a browser.' },
      ],
    },
  ];
  const csv = openPull(forge, lumerant, 'feat/csv', 311);
  csv.checks = [check('unit', 'failure'), check('lint', 'success')];
  const anchor = { path: 'src/orders/export.ts', line: 1, side: 'RIGHT' };
  // The draft counts as stale because its headSha isn't a real head; its comment still fits the
  // single line of EXPORT_DIFF.
  csv.draft = {
    headSha: 'an-older-one',
    comments: [{ id: 'quotes', body: 'Fields with a comma need quotes.', anchor }],
  };

  // Newest first, by the hours. The two pulls repeat the numbers given to `openPull`, 482 and 311,
  // and take their titles from the checkouts.
  forge.inbox = [
    waiting('pr', 'infra', 482, infra.title, 'review requested', 0.2),
    waiting('pr', 'lumerant', 311, lumerant.title, 'checks failing', 2),
    waiting('issue', 'ledger', 1207, 'Invoices above 10,000 are rounded twice', 'assigned to you', 30),
    waiting('issue', 'marketing', 96, 'The pricing page names the old plans', 'assigned to you', 150),
  ];
}

const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mOM6vj/HwAGiwLhQnOQVgAAAABJRU5ErkJggg==',
  'base64',
);

/** The demo's artifacts, moved to this week and given a little content, and two plans. */
export function withArtifacts({ state }: BoxCore, { id, directory, messages }: ChatSession) {
  const now = Date.now();
  const plan = (label: string, hoursAgo: number, plan: ArtifactItem['plan']): ArtifactItem => ({
    id: label,
    kind: 'plan',
    origin: 'agent',
    label,
    href: `${HOME}/.brelo/plans/${label}`,
    mime: 'text/markdown',
    at: now - hoursAgo * HOUR,
    plan,
  });
  // Keeps each item's distance to DEMO_T0 but measures it from now: one made an hour before
  // DEMO_T0 lands an hour ago. Hosted items keep their time. Without any message the messageId is
  // undefined.
  const moved = (item: ArtifactItem): ArtifactItem => ({
    ...item,
    href: item.href.replace(`${directory}/services/billing`, `${HOME}/.brelo`),
    at: item.isHosted ? item.at : (item.at ?? 0) - DEMO_T0 + now,
    messageId: messages[0]?.info.id,
  });
  const items = [
    ...demoArtifactsList('artifacts', id, { activeSessionId: id }).items.map(moved),
    plan('billing-split.md', 1, {
      status: 'building',
      steps: 6,
      pageUrl: 'https://plans.example.com/billing-split',
      fileAvailable: true,
    }),
    plan('invoice-archive.md', 60, { steps: 3, pageUrlReason: 'other-session' }),
  ];
  // Only hrefs that are absolute paths become files; web addresses are passed over. Images all get
  // the same bytes, anything else a heading with its label.
  for (const { kind, href, label } of items)
    if (href.startsWith('/')) state.files.set(href, kind === 'image' ? PIXEL : `# ${label}\n`);
  state.artifacts.set(id, items);
}
