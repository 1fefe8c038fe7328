/** Shared knowledge: its settings, and what was learned lately. */
import type { KnowledgeSettings } from '../../../src/shared/knowledge.ts';
import type { BoxCore, Family } from '../core.ts';

/**
 * Changes per page. It must be more than 1, or the next cursor would not move forward.
 */
const PAGE = 3;

export function knowledge({ state, now }: BoxCore): Family {
  // A reference into the state, so the writes below change the settings themselves.
  const own = state.settings.knowledge;
  // A project without a value of its own shows the general one, and the override flags tell the
  // two cases apart. Changing a general setting therefore reaches the projects that have not set
  // theirs.
  const read = (): KnowledgeSettings => ({
    enabled: own.enabled,
    repoRules: own.repoRules,
    sharing: own.sharing,
    sessionsWithoutBriefingThisWeek: 0,
    projects: own.projects.map(project => ({
      ...project,
      repoRules: project.repoRules ?? own.repoRules,
      sharing: project.sharing ?? own.sharing,
      repoRulesOverride: !!project.repoRules,
      sharingOverride: !!project.sharing,
    })),
  });

  return {
    calls: {
      'knowledge:settings-get': read,
      'knowledge:settings-set': ({ patch: { projects = {}, ...defaults } }) => {
        // The general settings are written after this loop, so an unknown slug throws while they
        // are still untouched.
        for (const [slug, patch] of Object.entries(projects)) {
          const project = own.projects.find(each => each.slug === slug);
          if (!project) throw new Error('invalid-setting');
          Object.assign(project, patch);
        }
        Object.assign(own, defaults);
        return read();
      },
      // Each page begins with the last change of the one before, as it does when a new change has come between.
      'knowledge:changes': ({ cursor }) => {
        const from = Number(cursor ?? 0);
        const isLast = from + PAGE >= own.changes.length;
        // The cursor steps by two, not three. Seven changes come as 0 to 2, 2 to 4 and 4 to 6, and
        // the last page has a null cursor. Clients must drop the repeated entry.
        return { items: own.changes.slice(from, from + PAGE), nextCursor: isLast ? null : from + PAGE - 1 };
      },
      'knowledge:undo': ({ id }) => {
        const change = own.changes.find(each => each.id === id);
        if (!change?.undoable || change.undoneAt) return { ok: false, reason: 'there is nothing to undo' };
        // A change that builds on this one blocks the undo until it has been undone itself.
        const later = own.changes.find(({ needs, undoneAt }) => needs === id && !undoneAt);
        if (later) return { ok: false, reason: 'the file has changed since', conflictWith: later.summary };
        // The mark does two things: it refuses a second undo, and it frees the change that this
        // one needs.
        change.undoneAt = now();
        return { ok: true };
      },
    },
  };
}
