/** What may be started from a draft, and what the screen says of it. */
import type { SessionDraft } from '../foundation/store/state.ts';
import { basename } from '../rules/paths.ts';

/** Where the box puts whoever names no folder. It never counts as a git repository. */
export const isHomeFolder = (cwd: string): boolean => cwd === '' || cwd === '~';

export const folderLabel = (cwd: string): string => (isHomeFolder(cwd) ? 'Home' : basename(cwd));

type Startable = Pick<SessionDraft, 'mode' | 'scratch' | 'input' | 'scratchName' | 'submitting'>;

/** A scratch project is worth making without a prompt. `canName`: the box can name a new project; null is unknown. */
export const mayStart = ({ mode, scratch, input, submitting }: Startable, canName: boolean | null): boolean =>
  !submitting && (mode !== 'new-project' || canName === true) && (scratch || input.trim() !== '');

/** `proposed` is the folder's name that the box would give a scratch project, if it has told. */
export function describeStart(draft: Startable, canName: boolean | null, proposed: string | undefined) {
  const { mode, scratch, input, scratchName, submitting } = draft;
  const label = scratch && input.trim() === '' ? 'Create workspace' : 'Start a session';
  const isChecking = mode === 'new-project' && canName === null;
  const hasName = !scratch || (proposed ?? scratchName.trim()) !== '';
  return {
    label,
    title: submitting ? 'Starting…' : isChecking ? 'Checking your box…' : label,
    disabled: !mayStart(draft, canName) || !hasName,
  };
}

/** What has been typed since a prompt went off: more of it, or another text. */
export const typedSince = (sent: string, now: string): string =>
  (now.startsWith(sent) ? now.slice(sent.length) : now).trimStart();

/** A typed name becomes part of a path on the box, and may not lead out of its folder there. */
const leadsElsewhere = (name: string): boolean => /(^|[\\/])\.\.([\\/]|$)|\p{Cc}/u.test(name);

/** Why the name can't be used, or null. The box judges the rest. */
export const projectNameProblem = (name: string): string | null =>
  leadsElsewhere(name) ? 'A project\'s name can\'t lead to another folder with "..".' : null;

/** What begins with a dash would be an option to git. */
export const branchNameProblem = (name: string): string | null =>
  name.trim() === '' || /^\s*[-/]|\.\./.test(name) || leadsElsewhere(name)
    ? 'The worktree needs a branch name that doesn\'t begin with "-" or "/", or contain "..".'
    : null;
