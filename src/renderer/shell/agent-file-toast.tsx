/** A file that the agent hands over: what its toast says, and how it is saved. */
import { useState } from 'react';
import type { AgentFile } from '../../shared/box-services.ts';
import { boxApi } from '../foundation/api.ts';
import type { ToastAction } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { formatBytes } from '../rules/format.ts';
import { describeSavedFile } from '../rules/paths.ts';
import { truncateMiddle } from '../rules/text.ts';
import styles from './agent-file-toast.module.css';

/** Of a longer name, its beginning and its end with the file's type. */
const NAME_MAX = 100;
const NAME_HEAD = 60;
const NAME_TAIL = 30;

export function AgentFileText({ file: { name, size, autoPulled, localPath } }: { file: AgentFile }) {
  const sizeText = formatBytes(size ?? 0);
  const folder = describeSavedFile(localPath)?.dir || 'Downloads';
  return (
    <>
      {autoPulled ? '✓' : '↓'}{' '}
      <span className={styles.file}>{truncateMiddle(name, NAME_MAX, NAME_HEAD, NAME_TAIL)}</span>
      {sizeText && ` · ${sizeText}`}
      <span className={styles.aside}>{autoPulled ? ` · saved to ${folder}` : ' — AI sent you a file'}</span>
    </>
  );
}

export function useAgentFileActions(file: AgentFile | null): ToastAction[] {
  const [saving, setSaving] = useState(false);

  const save = async () => {
    if (!file || saving) return;
    setSaving(true);
    const { setAgentFileToast, pushAppToast } = useStore.getState();
    try {
      const localPath = await boxApi().agentPullFile(file.remotePath);
      // Another file may have taken its place meanwhile.
      if (useStore.getState().agentFileToast === file) {
        setAgentFileToast(localPath ? { ...file, autoPulled: true, localPath } : null);
      }
    } catch {
      pushAppToast({ tone: 'error', message: 'Download failed — tap Save to retry' });
    } finally {
      setSaving(false);
    }
  };

  const reveal = (localPath: string) => {
    boxApi()
      .revealInFolder(localPath)
      .catch(error => console.warn('revealInFolder failed', error));
    useStore.getState().setAgentFileToast(null);
  };

  const localPath = file?.localPath;
  if (!file?.autoPulled) return [{ label: saving ? 'Saving…' : 'Save', onClick: save, disabled: saving }];
  return localPath ? [{ label: 'Reveal', onClick: () => reveal(localPath) }] : [];
}
