/** What the page holds by a window's place or a project's name goes along when that changes, and ends with it. */

import type { Project } from '../../../shared/workspace.ts';
import { type Place, parsePinId, resolveSessionOwner, samePlace, windowPinId } from '../../rules/place.ts';
import { renamedProjects, type WindowChange, windowChanges } from '../../rules/window-changes.ts';
import { ofBox } from '../box-left.ts';
import { loadCollapsed, saveCollapsed } from '../folded-projects.ts';
import {
  moveHistories,
  moveSavedMode,
  readSavedActiveSession,
  readSavedDelegateModel,
  restoreHistory,
  writeSavedActiveSession,
  writeSavedDelegateModel,
} from '../preferences.ts';
import type { StoreFields } from './state.ts';

/** Where what stood at a place is now. */
function placeNow(changes: WindowChange[], place: Place): Place | null {
  const change = changes.find(({ from }) => samePlace(from, place));
  return change ? change.to : place;
}

/** Prompts of chats that the last list lacked, by session: a busy box may leave one out, and name it in the next. */
const lostHistories = ofBox(new Map<string, string>());

function restoreHistories(projects: Project[]): void {
  for (const [session, text] of lostHistories) {
    const place = resolveSessionOwner(projects, session);
    if (!place) continue;
    restoreHistory(place, text);
    lostHistories.delete(session);
  }
}

function followInStorage(changes: WindowChange[], names: ReadonlyMap<string, string>): void {
  for (const [{ session }, text] of moveHistories(changes)) if (session) lostHistories.set(session, text);
  for (const { session, successor } of changes) {
    if (session && successor && session !== successor) moveSavedMode(session, successor);
  }
  const saved = readSavedActiveSession();
  const savedNow = saved && placeNow(changes, saved);
  if (savedNow && !samePlace(saved, savedNow)) writeSavedActiveSession(savedNow);
  if (names.size > 0) saveCollapsed(new Set([...loadCollapsed()].map(name => names.get(name) ?? name)));
  for (const [project, name] of names) {
    writeSavedDelegateModel(name, readSavedDelegateModel(project));
    writeSavedDelegateModel(project, null);
  }
}

export function followWindows(state: StoreFields, projects: Project[]): Partial<StoreFields> {
  const changes = windowChanges(state.projects, projects, state.knownSessions);
  const names = renamedProjects(state.projects, projects);
  if (changes.length > 0) followInStorage(changes, names);
  restoreHistories(projects);
  if (changes.length === 0) return {};

  const { activeProjectName: active, activeWindowByProject, recentWindows, drafts } = state;
  const shown = Object.entries(activeWindowByProject).map(([project, window]) => {
    const place = { project, window };
    return { project, now: placeNow(changes, place) };
  });
  const inView = shown.find(({ project }) => project === active)?.now;
  return {
    windowChanges: changes,
    activeProjectName: inView?.project ?? names.get(active ?? '') ?? active,
    // The window in view comes last, and counts where another one has come to its project.
    activeWindowByProject: Object.fromEntries(
      [...shown.map(({ now }) => now), inView].flatMap(place =>
        place ? [[place.project, place.window]] : [],
      ),
    ),
    recentWindows: recentWindows.flatMap(pinId => {
      const place = parsePinId(pinId);
      const now = place && placeNow(changes, place);
      return now ? windowPinId(now) : [];
    }),
    drafts: drafts.map(draft => {
      const name = draft.mode !== 'new-project' && names.get(draft.mode.project);
      return name ? { ...draft, mode: { project: name } } : draft;
    }),
  };
}
