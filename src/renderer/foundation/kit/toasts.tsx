/** The short notices in the window's corner: a file that the agent hands over, a reference text, the screens' reports. */
import { X } from 'lucide-react';
import { AnimatePresence, motion, useIsPresent } from 'motion/react';
import { useEffect, useEffectEvent, useState } from 'react';
import { createPortal } from 'react-dom';
import type { AgentFile } from '../../../shared/box-services.ts';
import { formatBytes } from '../../rules/format.ts';
import { describeSavedFile } from '../../rules/paths.ts';
import { boxApi } from '../api.ts';
import type { AppToast, ToastAction } from '../store/state.ts';
import { useStore } from '../store/store.ts';
import { BANNER_BTN, IconButton } from './buttons.tsx';
import { classes } from './classes.ts';
import { MOTION_BASE, MOTION_EASE } from './motion.ts';
import styles from './toasts.module.css';

const MAX_TOASTS = 3;
const MAX_TOAST_ACTIONS = 2;
const TOAST_DEFAULT_TTL_MS = 6000;
const AGENT_FILE = 'agent-file';
const SYSTEM_NOTICE = 'system-notice';

/** Milliseconds, or null for a toast that stays: one with actions, or one that asks for it. */
function toastTtl({ actions, ttl }: AppToast): number | null {
  if (actions?.length || ttl === null) return null;
  return ttl ?? TOAST_DEFAULT_TTL_MS;
}

/** The newest on top: what is new comes first, in its own order, and the rest keeps its place. */
function displayOrder(shown: string[], live: string[]): string[] {
  const added = live.filter(id => !shown.includes(id));
  const kept = shown.filter(id => live.includes(id));
  return added.length || kept.length < shown.length ? [...added, ...kept] : shown;
}

interface ToastProps {
  toast: AppToast;
  onDismiss: (id: string) => void;
}

export function Toast({ toast, onDismiss }: ToastProps) {
  const ttl = toastTtl(toast);
  const shown = useIsPresent();
  const expire = useEffectEvent(() => onDismiss(toast.id));
  useEffect(() => {
    if (ttl === null || !shown) return;
    const timer = setTimeout(() => expire(), ttl);
    return () => clearTimeout(timer);
  }, [ttl, shown]);

  return (
    <motion.div
      layout="position"
      role="status"
      className={classes(styles.toast, toast.tone === 'error' && styles.error)}
      initial={{ opacity: 0, y: 8 }}
      animate={{ opacity: 1, y: 0 }}
      exit={{ opacity: 0, y: 8 }}
      transition={{ duration: MOTION_BASE, ease: MOTION_EASE }}
    >
      <div className={styles.content}>
        <div className={styles.message}>{toast.message}</div>
        {!!toast.actions?.length && (
          <div className={styles.actions}>
            {toast.actions.slice(0, MAX_TOAST_ACTIONS).map(({ label, onClick, disabled }, index) => (
              <button key={index} type="button" className={BANNER_BTN} disabled={disabled} onClick={onClick}>
                {label}
              </button>
            ))}
          </div>
        )}
      </div>
      <IconButton label="Dismiss" icon={<X />} hook={styles.dismiss} onClick={() => onDismiss(toast.id)} />
    </motion.div>
  );
}

interface ToastStackProps {
  /** In the order of display. */
  toasts: AppToast[];
  onDismiss: (id: string) => void;
}

export const ToastStack = ({ toasts, onDismiss }: ToastStackProps) => (
  <div className={styles.stack}>
    <AnimatePresence initial={false}>
      {toasts.slice(0, MAX_TOASTS).map(toast => (
        <Toast key={toast.id} toast={toast} onDismiss={onDismiss} />
      ))}
    </AnimatePresence>
  </div>
);

export function GlobalToasts() {
  const file = useStore(state => state.agentFileToast);
  const notice = useStore(state => state.systemNotice);
  const appToasts = useStore(state => state.appToasts);
  const fileActions = useAgentFileActions(file);

  const live = new Map<string, AppToast>();
  if (file)
    live.set(AGENT_FILE, { id: AGENT_FILE, message: <AgentFileText file={file} />, actions: fileActions });
  if (notice != null) live.set(SYSTEM_NOTICE, { id: SYSTEM_NOTICE, message: notice, ttl: null });
  for (const toast of appToasts) live.set(toast.id, toast);

  const [shown, setShown] = useState<string[]>([]);
  const order = displayOrder(shown, [...live.keys()]);
  if (order !== shown) setShown(order);

  const dismiss = (id: string) => {
    const store = useStore.getState();
    if (id === AGENT_FILE) store.setAgentFileToast(null);
    else if (id === SYSTEM_NOTICE) store.setSystemNotice(null);
    else store.dismissAppToast(id);
  };

  return createPortal(
    <div className={styles.overlay}>
      <ToastStack toasts={order.map(id => live.get(id)!)} onDismiss={dismiss} />
    </div>,
    document.body,
  );
}

function AgentFileText({ file: { name, size, autoPulled, localPath } }: { file: AgentFile }) {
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

function useAgentFileActions(file: AgentFile | null): ToastAction[] {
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
