/** A file that the agent hands over: what its toast says, and how it is saved. */
import type { AgentFile } from '../../shared/box-services.ts';
import { boxApi } from '../foundation/api.ts';
import type { ToastAction } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { useBusy } from '../foundation/use-busy.ts';
import { formatBytes } from '../rules/format.ts';
import { describeSavedFile } from '../rules/paths.ts';
import { truncateMiddle } from '../rules/text.ts';
import styles from './agent-file-toast.module.css';

/** Of a longer name, its beginning and its end with the file's type. */
const NAME_MAX = 100;
const NAME_HEAD = 60;
const NAME_TAIL = 30;

/** Into the folder that its user has chosen. While `mayShow` says no, the file's toast has become another's. */
export async function saveAgentFile(file: AgentFile, mayShow = () => true): Promise<void> {
  const { setAgentFileToast, pushAppToast } = useStore.getState();
  const show = (shown: AgentFile | null) => mayShow() && setAgentFileToast(shown);
  try {
    const localPath = await boxApi().agentPullFile(file.remotePath);
    // Without a path the browser saves it, and tells so itself.
    show(localPath ? { ...file, localPath } : null);
  } catch {
    show(file);
    pushAppToast({ tone: 'error', message: 'Download failed — tap Save to retry' });
  }
}

export function AgentFileText({ file: { name, size, localPath } }: { file: AgentFile }) {
  const sizeText = formatBytes(size ?? 0);
  const folder = describeSavedFile(localPath)?.dir || 'Downloads';
  return (
    <>
      {localPath ? '✓' : '↓'}{' '}
      <span className={styles.file}>{truncateMiddle(name, NAME_MAX, NAME_HEAD, NAME_TAIL)}</span>
      {sizeText && ` · ${sizeText}`}
      <span className={styles.aside}>{localPath ? ` · saved to ${folder}` : ' — AI sent you a file'}</span>
    </>
  );
}

export function useAgentFileActions(file: AgentFile | null): ToastAction[] {
  const { run: save, busy: saving } = useBusy(async () => {
    if (file) await saveAgentFile(file, () => useStore.getState().agentFileToast === file);
  });

  const reveal = (localPath: string) => {
    boxApi()
      .revealInFolder(localPath)
      .catch(error => console.warn('revealInFolder failed', error));
    useStore.getState().setAgentFileToast(null);
  };

  const localPath = file?.localPath;
  return localPath
    ? [{ label: 'Reveal', onClick: () => reveal(localPath) }]
    : [{ label: saving ? 'Saving…' : 'Save', onClick: save, disabled: saving }];
}
