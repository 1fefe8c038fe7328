/** Renaming a project or a window in its row. */
import { useCallback, useRef, useState } from 'react';
import { renameProject, renameWindow } from '../../foundation/change-sessions.ts';
import { useStore } from '../../foundation/store/store.ts';
import { type PlaceOrProject, resolveSessionOwner } from '../../rules/place.ts';
import { showFailure } from './notices.ts';
import type { Renaming } from './session-row.tsx';

interface Target extends PlaceOrProject {
  old: string;
  /** The window's number may become another's while its name is being typed, and the project's name another. */
  sessionId: string | null;
}

function sessionAt({ project, window }: PlaceOrProject): string | null {
  const windows = useStore.getState().projects.find(each => each.tmuxSession === project)?.windows;
  const found = windows?.find(each =>
    window === undefined ? each.opencodeSessionId : each.index === window,
  );
  return found?.opencodeSessionId ?? null;
}

/** Null when its session has been closed. */
function placeNow({ sessionId, project, window }: Target): PlaceOrProject | null {
  const { projects } = useStore.getState();
  const isListed = window === undefined && projects.some(({ tmuxSession }) => tmuxSession === project);
  if (sessionId === null || isListed) return { project, window };
  const owner = resolveSessionOwner(projects, sessionId);
  return owner && window === undefined ? { project: owner.project } : owner;
}

export function useRename() {
  const [target, setTarget] = useState<Target | null>(null);
  const [value, setValue] = useState('');
  /** Its new name is on the way, and the field that loses the focus meanwhile doesn't send it again. */
  const sent = useRef<typeof target>(null);

  const startRename = useCallback((place: PlaceOrProject, old: string) => {
    setTarget({ ...place, old, sessionId: sessionAt(place) });
    setValue(old);
  }, []);

  const commitRename = async () => {
    const place = target && placeNow(target);
    if (!place || target === sent.current) return;
    sent.current = target;
    const name = value.trim();
    if (name && name !== target.old) {
      const { project, window } = place;
      try {
        if (window === undefined) await renameProject(project, name);
        else await renameWindow({ project, window }, name);
      } catch (error) {
        if (sent.current === target) sent.current = null;
        return showFailure(error);
      }
    }
    // Another name may be open by now.
    setTarget(open => (open === target ? null : open));
  };

  /** What the row of this window, or of this project, needs while its name is open. */
  const renamingOf = ({ project, window }: PlaceOrProject): Renaming | null => {
    const place = target && placeNow(target);
    return place?.project === project && place.window === window
      ? {
          value,
          isUntouched: value === target?.old,
          onChange: typed => {
            setValue(typed);
            // It stays open for the rest of a name that was sent too early, which would go to the agent.
            if (target === sent.current) setTarget({ ...target!, old: '' });
          },
          onCommit: commitRename,
          onCancel: () => setTarget(null),
        }
      : null;
  };

  return { isRenaming: target !== null, startRename, renamingOf };
}
