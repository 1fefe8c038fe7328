/** Boxes with something on them. What their agents did before now is played, not written down. */

import type { DelegateJob, Seat } from '../../src/shared/box-services.ts';
import type { Agents } from './agents/agents.ts';
import { tellJob } from './agents/job-turn.ts';
import { GUARD, PROPOSE_PLAN, ROUTES_DIFF } from './agents/unscripted.ts';
import { keepSecrets } from './answers/secrets.ts';
import { hoursOfWork } from './answers/spend.ts';
import { busyCto } from './cto-desk.ts';
import { addCtoDetails } from './cto-details-fixture.ts';
import { onTheForge, withArtifacts } from './forge-fixture.ts';
import { bash, edit, grep, read, type Step, todo } from './script.ts';
import { settledIn } from './settings-fixture.ts';
import { type ChatSession, HOME } from './state.ts';

/**
 * Builds boxes by filling `core.state` in two ways. `addProject` lays out sessions and windows,
 * and `earlier` then plays scripted turns in them through `agents.ask`, so that transcripts and
 * jobs come out of the same path as live ones. What no script produces, such as seats, flags or a
 * failed launch, is written into the state afterwards. Order matters for that reason: the later
 * writes look up jobs, messages and times that the turns have left behind.
 */
const MINUTE = 60_000;

/** A box nobody has worked on yet, with three repositories on its disk. */
export function small({ core: { state } }: Agents) {
  // Each name becomes a file and a worktree, but no project, window or session, so the
  // repositories exist on disk and nowhere else.
  for (const name of ['infra', 'lumerant', 'marketing']) {
    const path = `${HOME}/projects/${name}`;
    state.files.set(`${path}/README.md`, `# ${name}\n`);
    state.worktrees.push({ path, branch: 'main', repository: path });
  }
}

/** What happened in a session so many minutes ago; it lasts until somebody must answer. */
function earlier(agents: Agents, minutes: number, session: ChatSession, text: string, steps: Step[]) {
  const { core } = agents;
  // The clock is set back only while `ask` is called: 13 minutes means 780,000 ms before now.
  // `ask` isn't awaited, so what runs after it returns sees `past` as null again.
  core.past = Date.now() - minutes * MINUTE;
  agents.ask(session, text, steps);
  core.past = null;
}

/** A project with a window and an idle session for each of these titles. */
export function addProject({ core }: Agents, name: string, branch: string, windows: string[]): ChatSession[] {
  const cwd = `${HOME}/projects/${name}`;
  // Sessions are made in the order of the titles and returned in that order, because callers take
  // them apart by position.
  const sessions = windows.map(title => core.createSession(cwd, { title }));
  core.state.folders.add(cwd);
  core.state.worktrees.push({ path: cwd, branch, repository: cwd });
  // A window's index is its place in the list, and only the first is active. The session id is
  // what ties a window to its conversation.
  core.state.projects.push({
    tmuxSession: name,
    defaultCwd: cwd,
    attached: true,
    windows: sessions.map(({ id, title }, index) => ({
      index,
      name: title,
      active: index === 0,
      paneCurrentPath: cwd,
      opencodeSessionId: id,
    })),
  });
  return sessions;
}

/**
 * `investigate` shows this picture and repeats its size, 640 by 360, so both places have to change
 * together.
 */
const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 360"><rect width="640" height="360" fill="#0b1020"/><path d="M40 300 L200 210 L340 240 L600 60" fill="none" stroke="#5a88ff" stroke-width="6"/></svg>`;

/**
 * A working day: three projects with twelve windows. Somebody waits for a permission, a job is at
 * 3 of 7, a conversation hit its plan's limit. `backfill` and `csv-export` hold what still runs.
 */
export function workday(agents: Agents) {
  const { core } = agents;
  const { state } = core;
  // Comes before any turn, while no past time is set, so its times count from the present.
  // `strainBudget` builds on what this leaves.
  addCtoDetails(core);
  // The cast promises as many sessions as there are titles. The compiler can't check that, so a
  // removed title would leave a variable undefined without a type error.
  const [deploy, keys] = addProject(agents, 'infra', 'feat/billing', [
    'Deploy billing service',
    'Rotate database keys',
  ]) as [ChatSession, ChatSession];
  // The fourth session is left out of the destructuring on purpose of its title: it gets a window
  // but no prompt.
  const [csv, auth, errors] = addProject(agents, 'lumerant', 'main', [
    'Add CSV export',
    'Refactor auth middleware',
    'Investigate 500s in /api/v1/orders',
    'new session',
  ]) as [ChatSession, ChatSession, ChatSession];
  const [landing, letter, prices] = addProject(agents, 'marketing', 'main', [
    'Landing page copy',
    'Newsletter for March',
    'Price table',
  ]) as [ChatSession, ChatSession, ChatSession];

  // INFRA_FILES is declared further down as a constant. That works because this runs only once the
  // module has been loaded; at the top level it would throw. The files go in ahead of
  // `deployBilling`, whose script reads each of these paths.
  for (const [path, text] of Object.entries(INFRA_FILES))
    state.files.set(`${HOME}/projects/infra/${path}`, text);
  state.gitChanges.set(`${HOME}/projects/infra/services/billing/routes.ts`, 'M');
  state.files.set(`${HOME}/projects/lumerant/errors.svg`, PICTURE);

  // Replaces the whole configuration. The pinned entries have the form of a project name and a
  // window index, here the first window of each, "Add CSV export" and "Landing page copy".
  state.config = {
    chatAutoAllow: false,
    cacheTtl: '1h',
    pinnedWindows: ['lumerant/0', 'marketing/0'],
    cto: { enabled: true },
  };

  // Both calls play into the same session, so the older turn goes first: 40 minutes ago, then 1.3.
  // `planBilling` also expects its two jobs to be the first on the box.
  planBilling(agents, deploy);
  // This turn stops at the real migration, which needs a permission. The dry run before it needs
  // none, so its output is already in the transcript; the `refused` steps are there for a no.
  deployBilling(agents, deploy);
  earlier(agents, 13, keys, 'Rotate the keys of the staging database.', [
    bash('scripts/rotate-keys staging', 'rotated 2 keys\n'),
    { say: 'Both keys are new, and the services have picked them up.\n' },
  ]);

  // Twelve pairs of a test run and a sentence follow the hold. `flat` is needed because each pair
  // is an array of its own, and the script wants 24 single steps in a row.
  earlier(agents, 4, csv, 'Let people export their orders as CSV.', [
    { think: 'The list already has its filters; the export should respect them.' },
    read('src/orders/list.ts'),
    { say: 'The export takes the same filters as the list, so both always agree.\n' },
    { hold: 'csv-export' },
    ...Array.from({ length: 12 }, (_, i): Step[] => [
      bash(`npm test -- orders ${i + 1}`, 'passed\n', { takes: 9000 }),
      { say: `Part ${i + 1} of the export works.\n` },
    ]).flat(),
  ]);
  earlier(agents, 50, auth, 'Split the auth middleware into two.', [
    read('src/auth/middleware.ts'),
    { fail: 'The plan limit of "Work" is reached.' },
  ]);
  // The script only makes the turn fail. That the session counts as stopped by its plan is written
  // by hand, here and in `usageStopped`, and both have to name the same session.
  auth.stopped = true;
  // Built after the turn was played, so title and `updatedAt` are those the session has by then.
  state.usageStopped = [
    { conversation: auth.id, armed: false, provider: 'claude', title: auth.title, stoppedAt: auth.updatedAt },
  ];
  investigate(agents, errors);
  // Set after both turns, so nothing that they do to the session can overwrite it.
  errors.unseen = true;

  earlier(agents, 4, landing, 'Make the headline shorter.', [
    { say: '**Ship while you sleep.** Four words.\n' },
  ]);
  earlier(agents, 190, letter, 'Draft the newsletter.', [
    { say: 'The draft lies in `newsletter/march.md`.\n' },
  ]);
  earlier(agents, 900, prices, 'Check the price table.', [{ say: 'All prices match the plans.\n' }]);
  // Projects are pushed in the order of the `addProject` calls, so marketing is at index 2. One
  // more project ahead of it would send the extra window to the wrong place.
  const marketing = state.projects[2]!;
  // Index 3 follows the three windows made above. The null id makes it a window without a
  // conversation.
  marketing.windows.push({
    index: 3,
    name: 'logs',
    active: false,
    paneCurrentPath: marketing.defaultCwd,
    opencodeSessionId: null,
  });
  // The counterpart to the window above: a session that no window points to, tied to marketing
  // only through `listedIn`.
  core.createSession(marketing.defaultCwd, {
    title: 'Tidy the image names',
    listedIn: { project: 'marketing', outside: true },
  });

  // Has to follow the turns, since `withArtifacts` in there takes the id of the first message in
  // `deploy`.
  services(agents, deploy);
  keepSecrets(agents, deploy.id);
  state.work = hoursOfWork(720, core.now());
  settledIn(agents);
}

const backfillPlan = [
  'January',
  'February',
  'Check the sums so far',
  'Copying March',
  'April',
  'May',
  'Compare the sums with the ledger',
];

/** The first turn hands two jobs over; one has come back since. */
function planBilling(agents: Agents, deploy: ChatSession) {
  const { core } = agents;
  earlier(agents, 40, deploy, 'Prepare the move of billing to its own service.', [
    { think: 'Copying the invoices takes longest, so that should start at once.' },
    {
      job: 'Backfill the invoices',
      plan: backfillPlan.map((line, i) => [
        line,
        [
          ...(i === 3 ? [{ hold: 'backfill' }] : []),
          bash(`npm run backfill -- --step ${i + 1}`, 'ok\n', { takes: 20_000 }),
        ],
      ]),
      result: 'All 41,000 invoices are copied, and the sums agree with the ledger.',
    },
    {
      job: 'Write the rollback runbook',
      plan: [
        [
          'Write the runbook',
          [read('docs/billing.md'), { call: 'write', input: { filePath: 'docs/rollback.md' } }],
        ],
      ],
      result:
        'The runbook is in docs/rollback.md. It has four steps: stop the writers, point the route back at the old address, replay the rows that were written since the cutoff, and start the writers again. I tried the first three on staging; the replay took two minutes for a day of invoices.',
    },
    { say: 'The backfill and the runbook are under way.\n' },
  ]);
  // A Map keeps the order of insertion, so the jobs come out as the script started them: backfill
  // first, runbook second. With an older job on the box, both names would point to the wrong ones.
  const [backfill, runbook] = [...core.state.jobs.values()] as [DelegateJob, DelegateJob];
  core.session(runbook.childSessionID).unseen = true;
  // Gives the held job the figures of one at work. 41,000 is the total that its result names too,
  // so they change together. It has run for 4 minutes 12 seconds, and its current call for 41
  // seconds.
  tellJob(core, backfill, {
    headline: 'Copying March, 18,400 of 41,000 rows',
    startedAt: Date.now() - 252_000,
    live: { tool: 'Bash', startedAt: Date.now() - 41_000 },
    files: { changed: 12 },
    usage: { tokens: 38_000, costUsd: 0.41 },
  });
}

/** The second turn stands before the staging database and asks. */
const deployBilling = (agents: Agents, deploy: ChatSession) =>
  earlier(
    agents,
    1.3,
    deploy,
    'Billing has to run on staging before Friday. Keep the old invoice endpoint alive until the backfill is through, and show me every command that touches the database.',
    [
      { think: 'Both endpoints read one table. What differs is which rows have moved.' },
      ...Object.keys(INFRA_FILES).map(path => read(path)),
      grep('legacyUrl', ['services/billing/legacy.ts:7']),
      grep('migratedAt', ['services/billing/invoices.ts:3']),
      { say: GUARD },
      edit('services/billing/routes.ts', ROUTES_DIFF),
      { say: 'Now the staging database.\n' },
      bash('npm run migrate -- --env staging --dry-run', '2 migrations to run\n', { takes: 4000 }),
      bash(
        'npm run migrate -- --env staging',
        '0042_move_invoices      done in 1.8 s\n0043_add_cutoff         done in 0.2 s\n',
        {
          input: { command: 'npm run migrate -- --env staging', description: 'Running migrations' },
          needs: { permission: 'bash', always: ['npm run migrate *'] },
          takes: 6000,
          refused: [{ say: "All right, I leave staging's database alone.\n" }],
        },
      ),
      { say: 'Billing runs on staging. The old endpoint answers until the backfill is through.\n' },
    ],
  );

/** Everything a transcript can hold: thinking between calls, todos, a subagent, a picture, a reply cut off. */
function investigate(agents: Agents, errors: ChatSession) {
  // The cut comes right after a sentence that breaks off, so the turn ends in the middle of its
  // answer. The picture shown before it must already lie at that path, and `workday` puts it there
  // before calling this.
  earlier(agents, 30, errors, 'Orders answer with 500 now and then. Find out why.', [
    { think: 'Errors that come and go often hang on a connection.' },
    grep('status\\(500\\)', ['src/orders/get.ts:31']),
    { think: 'Only one place answers so. What does it wait for?' },
    read('src/orders/get.ts'),
    { think: 'A pool of five, and every request takes two.' },
    bash('npm test -- orders --parallel 6', 'error: timeout acquiring a connection\n', { fails: true }),
    {
      todos: [
        todo('Find the cause', 'completed'),
        todo('Take one connection each', 'in_progress'),
        todo('Watch it'),
      ],
    },
    {
      subagent: 'Find other callers of the pool',
      agent: 'explore',
      steps: [
        grep('pool.connect', ['src/mail/send.ts:9']),
        { say: 'Only the mailer uses it besides, and it takes one connection.' },
      ],
    },
    {
      say: 'Each request takes **two** connections from a pool of five. Here is how the errors follow the load:\n',
    },
    {
      show: {
        path: `${HOME}/projects/lumerant/errors.svg`,
        mime: 'image/svg+xml',
        title: 'Errors by load',
        width: 640,
        height: 360,
      },
    },
    {
      say: 'The second half of the table follows the same pattern, with one exception: rows that were written during the',
    },
    { cut: 'output-cap' },
  ]);
  // A turn of its own, ten minutes later, because the first one ended with the cut. The edit
  // removes the second connection that the first turn blames.
  earlier(agents, 20, errors, 'Go on.', [
    edit(
      'src/orders/get.ts',
      '--- src/orders/get.ts\n+++ src/orders/get.ts\n@@ -30,2 +30,1 @@\n-  const own = await pool.connect();\n   const row = await find(shared, id);\n',
    ),
    { say: 'Now it is one connection for each request, and six at once pass.\n' },
  ]);
}

function services({ core }: Agents, deploy: ChatSession) {
  const { state } = core;
  // One reading for all seats and the usage, so their times agree. The session window began 200
  // minutes ago and ends in 100, which makes the 300 minutes of its "5h" label.
  const now = Date.now();
  // Only the seat with the id `work` is live, which has to match `activeSeatId` below.
  const seat = (id: string, label: string, pct: number): Seat => ({
    id,
    label,
    email: `${id}@example.com`,
    live: id === 'work',
    status: 'ok',
    conversations: 3,
    fetchedAt: now,
    windows: [
      {
        kind: 'session',
        label: '5h',
        pct,
        resetsAt: now + 100 * MINUTE,
        startedAt: now - 200 * MINUTE,
        tone: 'under',
      },
      { kind: 'weekly', label: 'Week', pct: 38, resetsAt: now + 4000 * MINUTE, tone: 'under' },
    ],
  });
  const seats = [seat('work', 'Work', 62), seat('spare', 'Spare', 8)];
  state.providers = [
    {
      provider: 'claude',
      mode: 'auto',
      activeSeatId: 'work',
      nextSeatId: 'spare',
      accounts: [{ id: 'acme', label: 'Acme', orgName: 'Acme', plan: 'Max 20x', seats }],
    },
  ];
  // Takes the very windows array of the first seat, not a copy, so the plan's usage and the live
  // seat can't show different numbers.
  state.usage = [
    {
      provider: 'claude',
      providerIDs: ['anthropic'],
      planLabel: 'Max 20x',
      windows: seats[0]!.windows,
      fetchedAt: now,
    },
  ];
  // One list feeds the endpoint and the catalogue. The failing model is keyed by endpoint id and
  // model id, whereas the catalogue puts `lab/` before the model id.
  const enabledModels = ['lab-coder-32b', 'lab-reasoner-70b'];
  state.access.endpoints = [
    { id: 'lab-server', name: 'Lab server', baseURL: 'https://models.example.com/v1', enabledModels },
  ];
  state.access.failingModels.add('lab-server/lab-reasoner-70b');
  state.access.catalogue = enabledModels.map(id => ({ id: `lab/${id}`, limit: { context: 128_000 } }));
  // Repeats the ids and labels of the provider above by hand: `deploy` runs on the live seat, Work
  // of Acme.
  state.sessionSeats.set(deploy.id, {
    provider: 'claude',
    seatId: 'work',
    accountLabel: 'Acme',
    seatLabel: 'Work',
  });
  busyCto(core, deploy);
  onTheForge(core);
  withArtifacts(core, deploy);
}

/**
 * Keys are paths relative to the infra project. Their order counts too, since `deployBilling`
 * reads the files in the order of the keys.
 */
const INFRA_FILES: Record<string, string> = {
  'services/billing/routes.ts':
    'router.get("/invoices/:id", async (req, res) => {\n  const row = await invoices.find(req.params.id);\n  if (!row) return res.sendStatus(404);\n  res.json(row);\n});\n',
  'services/billing/routes.test.ts': "test('an unknown invoice is a 404', () => {});\n",
  'services/billing/invoices.ts':
    'export interface Invoice {\n  id: string;\n  migratedAt: Date | null;\n}\n',
  'services/billing/legacy.ts': "export const legacyUrl = (id: string) => '/v1/invoices/' + id;\n",
  'services/storefront/src/routes/checkout.ts': "import { legacyUrl } from '../legacy';\n",
  'docs/billing.md': '# Billing\n\nInvoices live in one table.\n',
};

/**
 * Somebody must act everywhere: on a permission, a form, a plan, a job's approval and waiting
 * messages. The last session has a job in every state that shows a card; `rest` holds its turn.
 */
export function askingForYou(agents: Agents) {
  const { core } = agents;
  const [permission, form, plan, jobs] = addProject(agents, 'billing', 'main', [
    'Wants to run a command',
    'Has three questions',
    'Has a plan',
    'Has jobs',
  ]) as [ChatSession, ChatSession, ChatSession, ChatSession];
  earlier(agents, 1, permission, 'Migrate staging.', [
    bash('npm run migrate -- --env staging', 'done\n', {
      needs: { permission: 'bash', always: ['npm run migrate *'] },
    }),
    { say: 'Staging is migrated.\n' },
  ]);
  // The three questions share this one array, and only the second lets somebody pick more than
  // one.
  const options = [{ label: 'Yes', description: 'As proposed' }, { label: 'No' }];
  earlier(agents, 2, form, 'Prepare the release.', [
    {
      ask: [
        { header: 'Version', question: 'Is this a major version?', options },
        { header: 'Notes', question: 'Which parts belong into the notes?', multiple: true, options },
        { header: 'Day', question: 'Shall it go out on Friday?', options },
      ],
    },
    { say: answer => `Then: ${answer}.\n` },
  ]);
  earlier(agents, 3, plan, 'Plan the move.', PROPOSE_PLAN);

  // With a hold, the job's only line waits on it and the job goes on running. Without one the line
  // has no steps, so nothing keeps the job from ending.
  const job = (name: string, hold?: string): Step => ({
    job: name,
    plan: [['Work', hold ? [{ hold }] : []]],
    result: 'Done.',
  });
  earlier(agents, 4, jobs, 'Do all of this in the background.', [
    job('Runs', 'job'),
    job('Perhaps runs', 'job'),
    job('Has just ended'),
    { hold: 'rest' },
    { say: 'That is all.\n' },
  ]);
  // The first two jobs in the order of the script, "Runs" and "Perhaps runs". Changing
  // `launchState` on the object itself is enough, since the map holds the same one.
  const [running, uncertain] = [...core.state.jobs.values()] as [DelegateJob, DelegateJob];
  uncertain.launchState = 'uncertain';
  const error = "The worktree couldn't be made: branch export is checked out elsewhere.";
  // Copied from the running job to get all its other fields, but with its own id and child
  // session, so that the two never share a transcript. The key in the map has to equal the id.
  const failed = { ...running, id: 'f0', name: 'Nightly export', childSessionID: core.createSession('').id };
  core.state.jobs.set('f0', { ...failed, status: 'failed', launchState: 'creating', error, view: null });
  core.state.approvals.push({
    id: 'a1',
    sessionId: jobs.id,
    name: 'Clean the old tables',
    prompt: 'Drop every table whose name ends in _old.',
    tools: [{ permission: 'bash', pattern: 'psql *' }],
  });
  // One message for each kind of delivery. `as const` keeps the two words as literal types, which
  // a plain array would widen to string.
  jobs.inbox = {
    rev: 1,
    waiting: (['steer', 'queue'] as const).map(delivery => ({
      sessionId: jobs.id,
      text: delivery === 'steer' ? "Use the ledger's clock for the cutoff" : 'Then update the docs',
      attachments: [],
      delivery,
      messageID: core.id('msg'),
    })),
  };
}

/** So many windows, spread over projects of twenty, each with one answered prompt. */
export const manySessions =
  (count: number) =>
  (agents: Agents): void => {
    // For a count of 45 this makes projects 1 and 2 with 20 windows each and project 3 with
    // min(20, 45 - 40) = 5, named Session 41 to 45. A count of 0 makes nothing.
    for (let from = 0; from < count; from += 20) {
      const names = Array.from({ length: Math.min(20, count - from) }, (_, i) => `Session ${from + i + 1}`);
      for (const [i, session] of addProject(agents, `project-${from / 20 + 1}`, 'main', names).entries()) {
        // Each session is a minute older than the one before, across projects as well, so no two
        // are played at the same minute.
        earlier(agents, from + i + 1, session, 'Is it done?', [{ say: 'Yes.\n' }]);
      }
    }
  };

/** One session whose transcript has at least so many messages. */
export const longTranscript =
  (messages: number) =>
  (agents: Agents): void => {
    const [session] = addProject(agents, 'archive', 'main', ['A long story']);
    // The length is read again after each turn, so the loop needn't know how many messages a turn
    // adds; the last turn may overshoot. A turn that added none would keep it from ending.
    for (let turn = 1; session!.messages.length < messages; turn += 1) {
      // The minutes shrink with each turn, so later questions are newer. They don't fall below
      // zero as long as each turn adds at least one message.
      earlier(agents, messages - turn, session!, `Question ${turn}: what is in chapter ${turn}?`, [
        { think: `Chapter ${turn} is short.` },
        read(`chapters/${turn}.md`, `Chapter ${turn}`),
        {
          say: `Chapter ${turn} tells how the ledger and the invoices came to **agree**.\n\n- \`chapters/${turn}.md\`\n`,
        },
        bash(`wc -w chapters/${turn}.md`, '1200\n'),
        { say: 'It has 1,200 words.\n' },
      ]);
    }
  };

/** A reply that streams for so many seconds, in 200 pieces a second. */
export const flood = (seconds: number): Step[] => [
  { say: 'All is well. '.repeat(Math.ceil((seconds * 200 * 6) / 13)), perSecond: 200 },
];
