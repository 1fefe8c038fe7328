/** What the agents of this box do when nobody wrote them a script: it depends on what the prompt asks for. */
import { bash, edit, glob, grep, read, type Step, todo } from '../script.ts';
import type { ChatSession, Prompt } from '../state.ts';
import { showThings } from './showing.ts';

/**
 * The counts in the hunk's head must fit its lines: two unchanged and one removed make 3 old
 * lines, two unchanged and two added make 4 new ones. Adding or dropping a line here means
 * changing them.
 */
export const ROUTES_DIFF = `--- services/billing/routes.ts
+++ services/billing/routes.ts
@@ -41,3 +41,4 @@
 router.get("/invoices/:id", async (req, res) => {
-  const row = await invoices.find(req.params.id);
+  const row = await invoices.find(req.params.id, { cutoff });
+  if (row && !isBackfilled(row)) return res.redirect(307, legacyUrl(row.id));
   if (!row) return res.sendStatus(404);
`;

/**
 * The backticks are escaped because the text is itself a template literal. A row whose migratedAt
 * is null counts as not backfilled, which is the case that the added line in ROUTES_DIFF redirects
 * to the old address.
 */
export const GUARD = `Both endpoints read the same table, so the old one can stay. The new route only has to send rows that the backfill has not reached yet to the old address. That is one guard:

\`\`\`ts
export const isBackfilled = (row: Invoice) =>
  row.migratedAt !== null && row.migratedAt <= cutoff();
\`\`\`
`;

const changeCode: Step[] = [
  {
    think:
      'The old endpoint reads the invoice table directly. If the migration moves a row while somebody has its page open, the next request has to find it at the new address. So the guard belongs in the route, not in the query.',
  },
  read('services/billing/routes.ts'),
  read('services/billing/invoices.ts'),
  grep('legacyUrl', ['services/billing/legacy.ts:7']),
  { todos: [todo('Guard the new route', 'in_progress'), todo('Run the tests'), todo('Migrate staging')] },
  { say: GUARD },
  edit('services/billing/routes.ts', ROUTES_DIFF),
  bash('npm test -- billing', 'running 12/41\r\x1b[K \x1b[32m41 passed\x1b[39m (41)\n', { takes: 2500 }),
  {
    todos: [
      todo('Guard the new route', 'completed'),
      todo('Run the tests', 'completed'),
      todo('Migrate staging'),
    ],
  },
  { say: 'The tests pass. Next I would migrate staging.\n' },
  bash(
    'npm run migrate -- --env staging',
    '0042_move_invoices      done in 1.8 s\n0043_add_cutoff         done in 0.2 s\n',
    {
      needs: { permission: 'bash', always: ['npm run migrate *'] },
      takes: 3000,
      refused: [{ say: "All right, I leave staging's database alone.\n" }],
    },
  ),
  {
    todos: [
      todo('Guard the new route', 'completed'),
      todo('Run the tests', 'completed'),
      todo('Migrate staging', 'completed'),
    ],
  },
  {
    say: 'Done. `services/billing/routes.ts` sends rows that are still to be moved to the old address, and everything else stays as it was.\n',
  },
];

/**
 * The quiet counterpart to changeCode: it reads and answers but edits nothing and asks for no
 * permission. answerTo switches between the two when no cue matches.
 */
const lookAround: Step[] = [
  { think: 'A short look should be enough to answer this.' },
  glob('services/**/*.ts', ['services/billing/routes.ts']),
  read('services/billing/routes.ts'),
  {
    say: 'Short answer: yes. The route reads the invoice **by its id** and answers 404 when there is none; nothing else depends on it.\n\n- `routes.ts` holds the address\n- `legacy.ts` knows the old one\n',
  },
];

/**
 * One step holds both questions, and the second accepts several answers. The last step's text is a
 * function because the answer is known only while the script plays.
 */
const form: Step[] = [
  { think: 'Two things are open that only the user can decide.' },
  {
    ask: [
      {
        header: 'Old address',
        question: 'How long should the old invoice address keep working?',
        options: [{ label: 'Until the backfill is through' }, { label: 'For 90 days' }],
      },
      {
        header: 'Who should know',
        question: 'Which teams do I tell about the new address?',
        multiple: true,
        options: [{ label: 'Support' }, { label: 'Storefront' }, { label: 'Finance' }],
      },
    ],
  },
  { say: answer => `Noted: ${answer}.\n` },
];

/**
 * Its six numbered lines are what PROPOSE_PLAN gives as its number of steps; the two are written
 * by hand and have to change together.
 */
const PLAN = `# Move billing to its own service

1. Copy the invoice tables
2. Send writes to both
3. Compare the sums
4. Switch reads over
5. Stop the old writes
6. Remove the old tables
`;

/**
 * Reached in two ways: through the word "plan" in a prompt, and for any prompt to the plan agent
 * that the app did not write itself. It changes no code; changeCode follows when the app sends the
 * prompt to build the plan.
 */
export const PROPOSE_PLAN: Step[] = [
  { think: 'The move has to work without a pause, so writes go to both places for a while.' },
  read('services/billing/routes.ts'),
  { say: 'Here is how I would do it.\n' },
  {
    plan: {
      title: 'Move billing to its own service',
      text: PLAN,
      steps: 6,
      files: 14,
      pageUrl: 'https://plans.build-box.internal/billing-split',
    },
  },
];

/**
 * The map turns each line of the job's plan into a pair of the line and its own steps. Here that
 * is one backfill command for each of the three lines, with the line as its argument and 6000 as
 * its duration. The closing words are a step of this script, not of the job, so they don't carry
 * its result.
 */
const delegateWork: Step[] = [
  {
    subagent: 'Find callers of the old endpoint',
    agent: 'explore',
    steps: [
      grep('invoices/', ['services/storefront/cart.ts:12'], { takes: 1500 }),
      { say: 'The storefront calls it from two places.' },
    ],
  },
  {
    job: 'Backfill the invoices',
    plan: ['January and February', 'March', 'Compare the sums with the ledger'].map(line => [
      line,
      [bash(`npm run backfill -- "${line}"`, 'ok\n', { takes: 6000 })],
    ]),
    result: 'All 41,000 invoices are copied, and the sums agree with the ledger.',
  },
  { say: 'The backfill runs in the background. I will tell you when it is through.\n' },
];

/**
 * A single step with one long string, not forty steps. The entry in CUES speaks of forty
 * paragraphs, so the length and that text belong together. Like the other scripts it is a constant
 * that CUES reads while the module loads, and so must be defined before it.
 */
const longProse: Step[] = [
  {
    say: Array.from(
      { length: 40 },
      (_, i) =>
        `Paragraph ${i + 1}. The ledger keeps every booking once, and what the invoices say is derived from it. Where the two differ, the ledger is right.\n\n`,
    ).join(''),
  },
];

/** What a prompt must mention for each script; the first match counts. */
export const CUES: [cue: RegExp, words: string, what: string, steps: Step[]][] = [
  [/\bplan\b/i, 'plan', 'proposes a plan', PROPOSE_PLAN],
  [/\bask\b|\bquestions?\b/i, 'ask, question', 'asks two questions', form],
  [
    /\bbackground\b|\bjob\b|\bsubagent\b/i,
    'background, job, subagent',
    'uses a subagent and a background job',
    delegateWork,
  ],
  [/\bpicture\b|\bwidget\b/i, 'picture, widget', 'shows a picture and a widget; a film fails', showThings],
  [
    /\bexport\b/i,
    'export',
    'hands over a file',
    [
      { handOver: 'invoices.csv', content: 'id,sum\n1,12.50\n2,80.00\n' },
      { say: 'The invoices lie in `invoices.csv`.\n' },
    ],
  ],
  [
    /\bhand ?off\b/i,
    'hand off',
    'asks for a fresh session',
    [
      { say: 'My context is nearly full, so a fresh session should go on.\n' },
      { handoff: 'Migrate staging.' },
    ],
  ],
  [
    /\bcontext\b/i,
    'context',
    'fills its context: the box hands off as the mode says',
    [read('docs/billing.md'), { say: 'I have read all of it, and that was a lot.\n' }, { outgrown: true }],
  ],
  [/\blong\b/i, 'long', 'writes forty paragraphs', longProse],
  [/\bcut\b/i, 'cut', 'is cut off', [{ say: 'Rows that were written during the' }, { cut: 'output-cap' }]],
  [
    /\bfail\b/i,
    'fail',
    'ends with an error',
    [
      { think: 'Let me see.' },
      { fail: 'The sign-in of "Work" has expired.', reconnect: { providerID: 'anthropic', label: 'Claude' } },
    ],
  ],
  [
    /\bretry\b/i,
    'retry',
    'waits for its provider',
    [{ retry: { attempt: 1, message: 'The provider is overloaded.', next: 0 } }, { say: 'There we are.\n' }],
  ],
];

export function answerTo({ text, agent, appGenerated }: Prompt, session: ChatSession): Step[] {
  // The app writes only one kind of prompt itself: a plan that shall be built.
  if (appGenerated) return changeCode;
  // Comes before the cues: a prompt to this agent gets the plan even if it mentions, say, an
  // export.
  if (agent === 'plan') return PROPOSE_PLAN;
  // The order of CUES settles prompts with several cues: "ask me about the plan" proposes the
  // plan, as that entry stands first. The patterns match whole words, so "planning" is no cue.
  // They have no g flag, which would make test remember its position between prompts.
  const cue = CUES.find(([cue]) => cue.test(text));
  if (cue) return cue[3];
  // The prompt being answered is already among the messages, because the turn delivers it before
  // it asks for a script. So the first prompt counts 1 and gets changeCode, the second counts 2
  // and gets lookAround, and so on in turn. Prompts that matched a cue count as well.
  const prompts = session.messages.filter(({ info }) => info.role === 'user').length;
  return prompts % 2 === 1 ? changeCode : lookAround;
}
