/** Renaming a project or a window in its row. */
import { useCallback, useRef, useState } from 'react';
import { boxApi } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import type { PlaceOrProject } from '../../rules/place.ts';
import { showFailure } from './notices.ts';
import type { Renaming } from './session-row.tsx';

export function useRename() {
  const [target, setTarget] = useState<(PlaceOrProject & { old: string }) | null>(null);
  const [value, setValue] = useState('');
  /** Its new name is on the way, and the field that loses the focus meanwhile doesn't send it again. */
  const sent = useRef<typeof target>(null);

  const startRename = useCallback((place: PlaceOrProject, old: string) => {
    setTarget({ ...place, old });
    setValue(old);
  }, []);

  const commitRename = async () => {
    if (!target || target === sent.current) return;
    sent.current = target;
    const name = value.trim();
    if (name && name !== target.old) {
      const { project, window } = target;
      try {
        if (window === undefined)
          await boxApi().tmuxRenameSession({ oldName: project, newName: name, returnName: true });
        else await boxApi().tmuxRenameWindow({ sessionName: project, windowIndex: window, newName: name });
        await useStore.getState().refresh();
      } catch (error) {
        sent.current = null;
        return showFailure(error);
      }
    }
    // Another name may be open by now.
    setTarget(open => (open === target ? null : open));
  };

  /** What the row of this window, or of this project, needs while its name is open. */
  const renamingOf = ({ project, window }: PlaceOrProject): Renaming | null =>
    target?.project === project && target.window === window
      ? { value, onChange: setValue, onCommit: commitRename, onCancel: () => setTarget(null) }
      : null;

  return { isRenaming: target !== null, startRename, renamingOf };
}
