/** Whom each secret belongs to, and which wider one it takes the place of. */
import type { SecretMeta, SecretScope, SecretSessionInfo } from '../../shared/box-services.ts';
import type { Project } from '../../shared/workspace.ts';
import { type Place, placeOf, resolveSessionOwner } from '../rules/place.ts';
import { strOrNull } from '../rules/values.ts';

export interface ChatWindow {
  sessionID: string;
  label: string;
  place: Place;
}

/**
 * Keeps the order of projects and windows. A window without a session id is skipped, and a session
 * open in two windows is listed twice.
 */
export const listChatWindows = (projects: Project[]): ChatWindow[] =>
  projects.flatMap(project =>
    project.windows.flatMap(window => {
      const [sessionID, place] = [window.opencodeSessionId, placeOf({ project, window })];
      return sessionID ? [{ sessionID, label: `${place.project} / ${window.name}`, place }] : [];
    }),
  );

const sessionProject = (projects: Project[], { sessionID }: SecretMeta): string | undefined =>
  resolveSessionOwner(projects, sessionID ?? '')?.project;

/**
 * Up to 14 characters stay whole. Longer ids become 8 + 1 + 4 = 13, so the short form is never the
 * longer one.
 */
const shortSessionId = (id: string): string => (id.length <= 14 ? id : `${id.slice(0, 8)}…${id.slice(-4)}`);

/** Only the box can tell whether these chats still exist. */
export function sessionsWithoutWindow(secrets: SecretMeta[], projects: Project[]): string[] {
  const ids = secrets.flatMap(({ scope, sessionID }) =>
    scope === 'session' && sessionID && !resolveSessionOwner(projects, sessionID) ? [sessionID] : [],
  );
  // A chat with several secrets is named once, and sorting makes the result independent of the
  // secrets' order.
  return [...new Set(ids)].sort();
}

/**
 * Missing and unknown chats share a rank, so they mix and are ordered by id alone.
 */
const KIND_RANK = { window: 0, found: 1, missing: 2, unknown: 2 };

export interface ChatGroup {
  sessionID: string;
  items: SecretMeta[];
  kind: keyof typeof KIND_RANK;
  window: ChatWindow | null;
  label: string;
  /** The label is a name, not an id. */
  titled: boolean;
}

const byName = new Intl.Collator('en', { sensitivity: 'base' }).compare;
const byId = new Intl.Collator('en').compare;

/**
 * Groups come in the order in which their owners first appear. A secret without an owner goes
 * under the empty string and isn't lost.
 */
function byOwner(secrets: SecretMeta[], scope: SecretScope, field: 'project' | 'sessionID') {
  const groups = new Map<string, SecretMeta[]>();
  for (const secret of secrets.filter(each => each.scope === scope)) {
    const owner = secret[field] ?? '';
    groups.set(owner, [...(groups.get(owner) ?? []), secret]);
  }
  return [...groups];
}

/**
 * Names decide only among chats with a window or found ones, as the others are labelled with ids.
 * The session id settles ties, so equal labels keep a fixed order.
 */
const compareChats = (a: ChatGroup, b: ChatGroup): number =>
  KIND_RANK[a.kind] - KIND_RANK[b.kind] ||
  (KIND_RANK[a.kind] < KIND_RANK.missing ? byName(a.label, b.label) : 0) ||
  byId(a.sessionID, b.sessionID);

/** While the store holds no project, a chat that the box has found may well have a window. */
export function groupSecrets(
  secrets: SecretMeta[],
  projects: Project[],
  info: ReadonlyMap<string, SecretSessionInfo | null> = new Map(),
) {
  const windowsKnown = projects.length > 0;
  // Reversed, so that a chat's first window counts.
  const windows = new Map(
    listChatWindows(projects)
      .reverse()
      .map(window => [window.sessionID, window]),
  );
  const chatGroup = ([sessionID, items]: [string, SecretMeta[]]): ChatGroup => {
    const window = windows.get(sessionID) ?? null;
    if (window) return { sessionID, items, window, kind: 'window', label: window.label, titled: true };
    const { state, title } = info.get(sessionID) ?? {};
    // "missing" holds in any case, but "found" only once windows are known. A chat with no entry,
    // or a null one, is unknown.
    const kind = state === 'missing' || (state === 'found' && windowsKnown) ? state : 'unknown';
    const name = kind === 'found' ? strOrNull(title) : null;
    return {
      sessionID,
      items,
      window,
      kind,
      label: name ?? shortSessionId(sessionID),
      titled: name !== null,
    };
  };
  return {
    shared: secrets.filter(({ scope }) => scope === 'shared'),
    projects: byOwner(secrets, 'project', 'project')
      .map(([project, items]) => ({ project, items }))
      .sort((a, b) => byName(a.project, b.project)),
    sessions: byOwner(secrets, 'session', 'sessionID').map(chatGroup).sort(compareChats),
  };
}

/** By id, the scope of the same-named secret that each one replaces. */
export function computeOverrides(secrets: SecretMeta[], projects: Project[]): Map<string, SecretScope> {
  // JSON keeps the parts apart whatever characters they hold, and writes undefined as null. A chat
  // whose project can't be found thus asks for a project slot ending in null, which no project
  // secret takes, since theirs ends in a string.
  const slot = (...parts: unknown[]) => JSON.stringify(parts);
  const taken = new Set(
    secrets.map(({ scope, project, key }) => slot(scope, key, scope === 'project' ? (project ?? '') : null)),
  );
  const overrides = new Map<string, SecretScope>();
  for (const secret of secrets) {
    const { id, scope, key } = secret;
    // The nearest wider scope wins: a chat's secret is compared with its project's first, and with
    // the shared one only if that fails. A project's secret goes straight to the second test.
    if (scope === 'session' && taken.has(slot('project', key, sessionProject(projects, secret))))
      overrides.set(id, 'project');
    else if (scope !== 'shared' && taken.has(slot('shared', key, null))) overrides.set(id, 'shared');
  }
  return overrides;
}

/** How many chats have a secret of their own in this one's place. */
export const overriddenInCount = (
  secrets: SecretMeta[],
  { scope, key, project }: SecretMeta,
  projects: Project[],
): number =>
  secrets.filter(
    other =>
      other.scope === 'session' &&
      other.key === key &&
      (scope === 'shared' || (scope === 'project' && sessionProject(projects, other) === project)),
  ).length;
