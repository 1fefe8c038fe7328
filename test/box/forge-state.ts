/** What the box knows of GitHub, and what GitHub holds. */
import type {
  DiffFile,
  ForgeCheck,
  ForgeInboxItem,
  ForgeRepo,
  LineAnchor,
  PullRequest,
  ReviewVerdict,
} from '../../src/shared/forge.ts';

/** A checkout whose origin is on the forge. */
export interface Checkout {
  repoKey: string;
  /** Commits that the base lacks. */
  ahead: number;
  /** What an agent would call them. */
  title: string;
  files: DiffFile[];
}

export interface Pull extends Omit<PullRequest, 'unresolvedThreads'> {
  repoKey: string;
  files: DiffFile[];
  checks: ForgeCheck[];
  threads: {
    id: string;
    resolved: boolean;
    anchor?: LineAnchor;
    comments: { author: string; body: string }[];
  }[];
  draft: {
    comments: { id: string; body: string; anchor: LineAnchor }[];
    verdict?: ReviewVerdict;
    headSha: string;
  } | null;
  /** The verdicts of the reviews that were submitted. */
  verdicts: ReviewVerdict[];
}

export interface ForgeState {
  signedIn: boolean;
  /** Device grants that wait for their code. The user is quick: the first poll finds it entered. */
  grants: Set<string>;
  repos: ForgeRepo[];
  /** Names of repositories whose next clone breaks off. */
  failingClones: Set<string>;
  clones: Map<string, { name: string; dest: string; percent: number }>;
  /** By folder. */
  checkouts: Map<string, Checkout>;
  pulls: Pull[];
  inbox: ForgeInboxItem[];
}

const repo = (owner: string, name: string, description: string, hoursAgo?: number): ForgeRepo => ({
  owner,
  name,
  fullName: `${owner}/${name}`,
  description,
  ...(hoursAgo && { pushedAt: Date.now() - hoursAgo * 3_600_000 }),
  cloneUrl: `https://github.com/${owner}/${name}.git`,
});

export const emptyForge = (): ForgeState => ({
  signedIn: false,
  grants: new Set(),
  repos: [
    repo('acme', 'ledger', 'Double-entry books for all invoices', 2),
    repo('acme', 'storefront', 'The shop and its checkout', 5),
    repo(
      'acme',
      'mailer',
      'Sends receipts, reminders and the weekly summary to everybody who asked for it',
      72,
    ),
    repo('dev', 'design-tokens', '', 430),
    repo('dev', 'status-page', 'What is up and what is not'),
  ],
  failingClones: new Set(['storefront']),
  clones: new Map(),
  checkouts: new Map(),
  pulls: [],
  inbox: [],
});

/** A file's diff from the lines of one hunk, each with its sign, that begins at line `from`. */
export function diffFile(path: string, from: number, lines: string[]): DiffFile {
  let [oldLine, newLine] = [from - 1, from - 1];
  const rows = lines.map(line => {
    const kind = line[0] === '+' ? 'added' : line[0] === '-' ? 'removed' : 'context';
    const numbers = {
      ...(kind !== 'added' && { oldLine: ++oldLine }),
      ...(kind !== 'removed' && { newLine: ++newLine }),
    };
    const anchor =
      kind === 'removed' ? { path, line: oldLine, side: 'LEFT' } : { path, line: newLine, side: 'RIGHT' };
    return { kind, text: line.slice(1), ...numbers, anchor };
  });
  const count = (kind: string) => rows.filter(row => row.kind === kind).length;
  const hunk = { kind: 'hunk', text: `@@ -${from},${oldLine - from + 1} +${from},${newLine - from + 1} @@` };
  return {
    path,
    added: count('added'),
    removed: count('removed'),
    truncated: false,
    rowCount: rows.length + 1,
    rows: [hunk, ...rows],
  };
}

export const check = (name: string, conclusion: 'success' | 'failure'): ForgeCheck => ({
  name,
  status: 'completed',
  conclusion,
  tone: conclusion === 'success' ? 'ok' : 'error',
  url: `https://github.com/acme/checks/${name}`,
});

export function openPull(
  forge: ForgeState,
  checkout: Omit<Checkout, 'ahead'>,
  headRef: string,
  number: number,
): Pull {
  const { repoKey, title, files } = checkout;
  const pull: Pull = {
    repoKey,
    number,
    title,
    state: 'open',
    headRef,
    baseRef: 'main',
    headSha: `${number}f3a1c2`,
    reviewers: [],
    url: `https://github.com/${repoKey}/pull/${number}`,
    files,
    checks: [],
    threads: [],
    draft: null,
    verdicts: [],
  };
  forge.pulls.push(pull);
  return pull;
}
