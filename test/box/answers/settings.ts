/** What the settings ask beside the configuration: references, launch options, forge rules, the saved layout. */
import { type BoxCore, type Family, nextIndex } from '../core.ts';

export function settings(core: BoxCore): Family {
  const { state } = core;
  // The same object as in the state, so what the handlers below write to it is there for the next
  // call.
  const own = state.settings;

  // Flattens the saved layout to one entry for each window, compared with the projects as they are
  // at the moment of the call. No layout gives an empty list. A window counts as open only if its
  // session has one in the project of the same name.
  const savedWindows = () =>
    (own.layout?.projects ?? []).flatMap(saved => {
      const project = state.projects.find(({ tmuxSession }) => tmuxSession === saved.tmuxSession);
      return saved.windows.map(window => ({
        saved,
        window,
        tmuxSession: saved.tmuxSession,
        isOpen: project?.windows.some(open => open.opencodeSessionId === window.opencodeSessionId) ?? false,
      }));
    });

  return {
    calls: {
      'opencode:references': () => own.references,
      'opencode:set-references': ({ upsert }) => {
        for (const { alias, ...rest } of upsert) {
          // Taken out first and then appended, so a changed reference moves to the end and a name
          // occurs once. If one call brings the same alias twice, the later entry wins.
          own.references = [...own.references.filter(({ name }) => name !== alias), { name: alias, ...rest }];
        }
        return { ok: true };
      },

      'launchers:list': () =>
        own.launchers.map(launcher =>
          core.old ? { ...launcher, flags: launcher.flags.map(({ value: _, ...flag }) => flag) } : launcher,
        ),
      'launchers:set-flag': ({ id, key, value }) => {
        const launcher = own.launchers.find(each => each.id === id);
        const flag = launcher?.flags.find(each => each.key === key);
        if (!launcher || !flag) throw new Error(`no such flag: ${id} ${key}`);
        // Changes the launcher in the state itself, so the next list shows the new value.
        flag.value = value;
        return launcher;
      },

      'forge:rules-list': () => own.forgeRules,
      'forge:disconnect': () => {
        own.forgeDisconnected = true;
        return { ok: true };
      },

      'tmux:restore-preview': () => {
        // Gives one entry for each window and not for each project: three closed windows of one
        // project make three operations, and `restorable` is 3.
        const those = (open: boolean) =>
          savedWindows().flatMap(({ tmuxSession, isOpen }) => (isOpen === open ? [{ tmuxSession }] : []));
        return {
          available: own.layout !== null,
          restorable: those(false).length,
          capturedAt: own.layout?.capturedAt ?? null,
          ops: those(false),
          skipped: those(true),
        };
      },
      'tmux:restore-topology': () => {
        if (!own.layout) return { ok: false, error: 'There is no saved layout.' };
        // Settled before the loop starts, because each window that is put back would change what
        // counts as open; the message counts these as well.
        const closed = savedWindows().filter(({ isOpen }) => !isOpen);
        for (const { saved, window } of closed) {
          // Searched anew for each window, so that the second window of a missing project finds
          // the one that the first has just added.
          let project = state.projects.find(({ tmuxSession }) => tmuxSession === saved.tmuxSession);
          if (!project) {
            // Starts without windows although the saved project lists them; each is added below,
            // and only if it was closed.
            project = { ...saved, windows: [] };
            state.projects.push(project);
          }
          // Numbered by what the project holds now and not by its saved index, which may be taken.
          // It comes back inactive, so an open window keeps the focus.
          project.windows.push({ ...window, index: nextIndex(project.windows), active: false });
        }
        core.projectsChanged();
        return { ok: true, message: `Restored ${closed.length} window(s).` };
      },
    },
  };
}
