/** What can be chosen of shared knowledge, and which choices are asked about first. */
import type { KnowledgePatch, KnowledgeProject, KnowledgeSettings } from '../../../shared/knowledge.ts';

export interface Option {
  value: string;
  label: string;
  description?: string;
  /** It writes to the repository. */
  outward?: boolean;
  disabled?: boolean;
}

/**
 * Each name is a key of the settings and of a project alike. With "Override" added it is also the
 * project's flag for having its own choice.
 */
export type Aspect = 'repoRules' | 'sharing';
export type Defaults = Pick<KnowledgeSettings, Aspect>;

/** A project's choice to follow the default. */
export const DEFAULT_VALUE = 'default';

export const REPO_RULES_OPTIONS: readonly Option[] = [
  {
    value: 'box-only',
    label: 'Box only',
    description: 'Repos are never touched. Project rules reach sessions through the briefing.',
  },
  {
    value: 'pull-request',
    label: 'Pull request',
    description: 'Opens one knowledge pull request per repo. It never merges.',
    outward: true,
  },
  {
    value: 'direct',
    label: 'Direct',
    description: 'Commits to the default branch and pushes. A rejected push becomes a pull request.',
    outward: true,
  },
];

export const SHARING_OPTIONS: readonly Option[] = [
  {
    value: 'share-and-read',
    label: 'Share & read',
    description: 'Feeds shared notes, preferences and skills, and reads them.',
  },
  {
    value: 'read-only',
    label: 'Read only',
    description: "Reads shared notes but contributes nothing and stays out of other projects' search.",
  },
  { value: 'private', label: 'Private', description: 'Neither reads nor contributes shared knowledge.' },
];

/** From the narrowest to the widest. A value that isn't here ranks below all. */
const SHARING_RANK = ['private', 'read-only', 'share-and-read'];

/**
 * A value that the options don't list is shown as it stands.
 */
export const labelOf = (options: readonly Option[], value: string): string =>
  options.find(option => option.value === value)?.label ?? value;

/**
 * For the sharing options and 'private', the list opens with "Use default (Private)", whose value
 * is 'default'.
 */
export const withDefault = (options: readonly Option[], value: string): Option[] => [
  { value: DEFAULT_VALUE, label: `Use default (${labelOf(options, value)})` },
  ...options,
];

export function savedChoice(project: KnowledgeProject, aspect: Aspect, defaults: Defaults): string {
  // The flag decides when there is one, even when it is false. Without it, only a value that
  // differs from the default counts as the project's own: 'direct' against a default of 'box-only'
  // gives 'direct', but 'box-only' against 'box-only' gives 'default'.
  const isOwn = project[`${aspect}Override`] ?? project[aspect] !== defaults[aspect];
  return isOwn ? project[aspect] : DEFAULT_VALUE;
}

/** Whether the box's settings have this change in them. */
export function holdsPatch(settings: KnowledgeSettings, { projects = {}, ...own }: KnowledgePatch): boolean {
  // Null asks for a return to the default. The project's value alone can't show that, as it may
  // equal the default by choice, so savedChoice is asked. A project that the settings don't list
  // counts as not held.
  const isHeld = (slug: string, aspect: Aspect, wanted: string | null) => {
    const project = settings.projects.find(each => each.slug === slug);
    if (!project) return false;
    return wanted === null
      ? savedChoice(project, aspect, settings) === DEFAULT_VALUE
      : project[aspect] === wanted;
  };
  return (
    Object.entries(own).every(([key, wanted]) => settings[key as keyof typeof own] === wanted) &&
    Object.entries(projects).every(([slug, patch]) =>
      Object.entries(patch).every(([aspect, wanted]) => isHeld(slug, aspect as Aspect, wanted)),
    )
  );
}

export function outwardNote({ outwardAllowed, outwardReason, repoRules }: KnowledgeProject): string | null {
  // Only an explicit false brings a note; a missing flag doesn't. A project set to 'direct' then
  // reads "Acting as Box only." before the reason, while one already on 'box-only' gets the reason
  // alone.
  if (outwardAllowed !== false) return null;
  const why = outwardReason || "Pull request and Direct aren't available for this project.";
  return repoRules === 'box-only' ? why : `Acting as Box only. ${why}`;
}

/** Only a step that shares more is asked about. */
export function sharingConfirmText(saved: string, pending: string, what: string): string | null {
  // From 'private' to 'read-only' the ranks go from 0 to 1, so it is asked about; the way back is
  // not. DEFAULT_VALUE has no rank: pass the policy that it stands for, or a step to a wider
  // default would go unasked.
  if (SHARING_RANK.indexOf(pending) <= SHARING_RANK.indexOf(saved)) return null;
  if (pending === 'read-only') {
    return `${what} will start reading the shared how-tos, preferences and skills other projects contributed. It still contributes nothing and stays out of other projects' search.`;
  }
  if (pending !== 'share-and-read') return null;
  return `Notes, preferences and skills learned in ${what} will feed the shared knowledge, and its notes and past sessions will show up in other projects' search and briefings.`;
}

/**
 * Doesn't look at the saved choice, unlike sharing: both policies that write to the repository get
 * a text, and anything else gets null.
 */
export function repoRulesConfirmText(pending: string, what: string): string | null {
  if (pending === 'pull-request') {
    return `Brelo will open one pull request with its learned rules in the repository for ${what}. It never merges it.`;
  }
  if (pending !== 'direct') return null;
  return `Brelo will commit its learned rules straight to the default branch of the repository for ${what} and push. A rejected push becomes a pull request.`;
}
