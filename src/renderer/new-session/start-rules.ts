/** What may be started from a draft, and what the screen says of it. */
import type { SessionDraft } from '../foundation/store/state.ts';
import { basename } from '../rules/paths.ts';

/** Where the box puts whoever names no folder. It never counts as a git repository. */
export const isHomeFolder = (cwd: string): boolean => cwd === '' || cwd === '~';

export const folderLabel = (cwd: string): string => (isHomeFolder(cwd) ? 'Home' : basename(cwd));

export interface StartSituation {
  draft: Pick<SessionDraft, 'mode' | 'scratch' | 'input' | 'projectName'>;
  /** The folder's name that the box proposes for a scratch project, while there is a proposal. */
  proposedName?: string;
  /** Whether the box can name a new project. Null until it has told. */
  canName: boolean | null;
  sending: boolean;
}

const isNamingClosed = ({ draft, canName }: Pick<StartSituation, 'draft' | 'canName'>): boolean =>
  draft.mode === 'new-project' && canName !== true;

/** A scratch project is worth making without a prompt. */
export const mayStart = (situation: StartSituation): boolean =>
  !situation.sending &&
  !isNamingClosed(situation) &&
  (situation.draft.scratch || situation.draft.input.trim() !== '');

export function describeStart(situation: StartSituation): {
  label: string;
  title: string;
  disabled: boolean;
} {
  const { draft, proposedName, canName, sending } = situation;
  const blank = draft.input.trim() === '';
  const label = draft.scratch && blank ? 'Create workspace' : 'Start a session';
  const isChecking = draft.mode === 'new-project' && canName === null;
  const hasName = (proposedName ?? draft.projectName.trim()) !== '';
  return {
    label,
    title: sending ? 'Starting…' : isChecking ? 'Checking your box…' : label,
    disabled: !mayStart(situation) || (draft.scratch && !hasName),
  };
}

/** What has been typed since the prompt went off: it may only add to that prompt, or be another text. */
export const typedSince = (sent: string, now: string): string =>
  (now.startsWith(sent) ? now.slice(sent.length) : now).trim();

/** A typed name becomes part of a path on the box, and may not lead out of its folder there. */
const leadsElsewhere = (name: string): boolean => /(^|[\\/])\.\.([\\/]|$)|\p{Cc}/u.test(name);

/** Why the name can't be used, or null. The box judges the rest. */
export const projectNameProblem = (name: string): string | null =>
  leadsElsewhere(name) ? 'A project name can\'t lead to another folder with "..".' : null;

/** What begins with a dash would be an option to git. */
export const branchNameProblem = (name: string): string | null =>
  name.trim() === '' || /^\s*[-/]|\.\./.test(name) || leadsElsewhere(name)
    ? 'The worktree needs a branch name that doesn\'t begin with "-" or "/", or contain "..".'
    : null;
