/** A file that the agent hands over: what its toast says, and how it is saved. */
import { useState } from 'react';
import type { AgentFile } from '../../shared/box-services.ts';
import { boxApi } from '../foundation/api.ts';
import type { ToastAction } from '../foundation/store/state.ts';
import { useStore } from '../foundation/store/store.ts';
import { formatBytes } from '../rules/format.ts';
import { describeSavedFile } from '../rules/paths.ts';
import styles from './agent-file-toast.module.css';

export function AgentFileText({ file: { name, size, autoPulled, localPath } }: { file: AgentFile }) {
  const sizeText = formatBytes(size ?? 0);
  const folder = describeSavedFile(localPath)?.dir || 'Downloads';
  return (
    <>
      {autoPulled ? '✓' : '↓'} <span className={styles.file}>{name}</span>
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
