import { boxApi } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { describeSavedFile } from '../../rules/paths.ts';

function savedToastMessage(localPath: string): string | null {
  const saved = describeSavedFile(localPath);
  return saved && (saved.dir ? `Saved ${saved.name} to ${saved.dir}` : `Saved ${saved.name}`);
}

/** A large file takes its time, and a second click would save it twice. */
const underWay = new Set<string>();

/** Copies a file of the box into the user's downloads and says how it went. Never fails. */
export async function saveToDownloads(path: string): Promise<void> {
  if (!path || underWay.has(path)) return;
  const { pushAppToast } = useStore.getState();
  underWay.add(path);
  try {
    const localPath = await boxApi().agentPullFile(path);
    const message = savedToastMessage(localPath);
    const reveal = () =>
      void boxApi()
        .revealInFolder(localPath)
        .catch(error => console.warn('revealInFolder failed', error));
    if (message) pushAppToast({ message, actions: [{ label: 'Reveal', onClick: reveal }] });
  } catch {
    pushAppToast({ tone: 'error', message: 'Couldn’t save the file — it’s still on the server, try again.' });
  } finally {
    underWay.delete(path);
  }
}
