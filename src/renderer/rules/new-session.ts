/** What a new session starts from: its names, the repositories found on the box, the box's answer. */
import type { CreatedSession } from '../../shared/box-calls.ts';
import type { Project } from '../../shared/workspace.ts';
import { homeRelativePath } from './paths.ts';
import { ADJECTIVES, NOUNS } from './project-words.ts';

/** An adjective and two nouns, such as "quiet-harbor-finch". */
export function generateProjectName(random: () => number = Math.random): string {
  const draw = (words: readonly string[]) => words[Math.floor(random() * words.length)];
  return [draw(ADJECTIVES), draw(NOUNS), draw(NOUNS)].join('-');
}

/** A new window is named after the first word of its prompt. */
export function promptWindowName(prompt: string): string {
  const [first = ''] = prompt.trim().split(/\s/, 1);
  const name = first.toLowerCase().replace(/[^a-z0-9_-]/g, '');
  return name.slice(0, 24) || 'session';
}

export interface CreateResult {
  name: string | null;
  sessionId: string | null;
  windowIndex?: number;
  projects: Project[];
}

/** Older boxes answer with their projects alone, and name nothing. */
export const normalizeCreate = (reply: CreatedSession | Project[]): CreateResult =>
  Array.isArray(reply)
    ? { name: null, sessionId: null, projects: reply }
    : {
        name: reply.name ?? null,
        sessionId: reply.sessionId ?? null,
        windowIndex: reply.windowIndex,
        projects: reply.projects,
      };

/** What the first screen shows while, and after, the box looks for repositories. */
export function zeroStateMode(
  probePending: boolean,
  probeFailed: boolean,
  repos: readonly unknown[] | null | undefined,
): 'scanning' | 'degraded' | 'list' | 'fresh' {
  if (probePending) return 'scanning';
  if (probeFailed) return 'degraded';
  return repos?.length ? 'list' : 'fresh';
}

export function describeRepoRow(
  repo: { path: string; branch?: string | null; originUrl?: string | null },
  home: string | null | undefined,
): string {
  const branch = repo.branch ? `⎇ ${repo.branch}` : 'no branch';
  return repo.originUrl ? branch : `${branch} · ${homeRelativePath(repo.path, home)} · no remote`;
}
