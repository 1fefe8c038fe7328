/*
 * Fills a box with sessions that show tool calls in their different forms: failed, edited, very
 * long, and very many. Each entry of `turns` becomes one session, with the key as its title and as
 * the prompt, and the steps as what is played for it.
 */
import type { Agents } from '../../box/agents/agents.ts';
import { ROUTES_DIFF } from '../../box/agents/unscripted.ts';
import { bash, edit, read, type Step, type ToolCall } from '../../box/script.ts';

const numbered = (count: number, line: (n: number) => string) =>
  Array.from({ length: count }, (_, i) => line(i + 1)).join('\n');

/**
 * The count in the hunk header has to match the added lines: 3000 gives `+1,3000` and 3000 lines
 * with a plus.
 */
const newFile = (lines: number) =>
  `--- /dev/null\n+++ b/ledger.ts\n@@ -0,0 +1,${lines} @@\n${numbered(lines, n => `+export const entry${n} = ${n};`)}\n`;

/**
 * `more` is spread last, so it can replace the input or the output.
 */
const search = (call: string, output: string, more: Partial<ToolCall> = {}): ToolCall => ({
  call,
  input: { pattern: 'legacyUrl' },
  output,
  ...more,
});

/**
 * The page for these sessions looks for 'Two hundred calls' by name, so that key has to change in
 * both places. The `curl` output is about 88,000 characters on a single line.
 */
const turns: Record<string, Step[]> = {
  'A failed tool': [
    bash('npm run build', 'built in 2.1 s\n'),
    bash(
      'npm run migrate -- --env staging',
      `${numbered(31, n => `${String(n).padStart(4, '0')}_step`)}\n0042_move_invoices      done in 1.8 s\n0043_add_cutoff         failed\nerror: column "migrated_at" of relation "invoices" already exists\n\nnpm error code 1\n`,
      { fails: true },
    ),
    {
      ...read('services/billing/missing.ts'),
      output: 'File not found: services/billing/missing.ts',
      fails: true,
    },
  ],
  'One edit': [edit('services/billing/routes.ts', ROUTES_DIFF)],
  'Every body': [
    read('services/billing/routes.ts', 'one\ntwo'),
    search('grep', 'services/billing/legacy.ts:7\nservices/storefront/cart.ts:12'),
    search(
      'glob',
      numbered(25, n => `services/billing/part-${n}.ts`),
    ),
    { call: 'webfetch', input: { url: 'https://example.com/docs' }, output: numbered(40, n => `Line ${n}`) },
    edit('ledger.ts', newFile(3000)),
    bash('curl -s localhost/all.json', `{"rows":[${'{"id":1,"total":12.5},'.repeat(4000)}]}`),
    { call: 'mcp_linear_list-issues', output: numbered(60, n => `ISSUE-${n}`) },
  ],
  'Two hundred calls': Array.from({ length: 200 }, (_, i) => bash(`npm test -- part ${i}`, 'passed\n')),
};

export function everyTool(agents: Agents): void {
  const { core } = agents;
  // One hour ago, in milliseconds. It is set before the first session is made and cleared after
  // the last one, so it holds for the whole loop.
  core.past = Date.now() - 3_600_000;
  for (const [title, steps] of Object.entries(turns)) {
    agents.ask(core.createSession('/home/dev', { title }), title, steps);
  }
  core.past = null;
}
