/** Above a file: where it lies, and what can be done with it. */
import { Check, Copy, Download, Ellipsis, Link } from 'lucide-react';
import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import type { FileTarget } from '../../foundation/explorer-layout.ts';
import { IconButton } from '../../foundation/kit/buttons.tsx';
import { copyText } from '../../foundation/kit/copy-button.tsx';
import { Dropdown, MenuItem, useMenuFocus } from '../../foundation/kit/menu.tsx';
import { once } from '../../foundation/kit/stray-presses.ts';
import { useStore } from '../../foundation/store/store.ts';
import { basename } from '../../rules/paths.ts';
import type { PeekResult } from '../../transcript/media/peek.ts';
import { saveToDownloads } from '../../transcript/media/save.ts';
import { pathWithin, relativeTo } from '../path-between.ts';
import styles from './explorer-viewer.module.css';

/**
 * Counted from the latest copy, not from the first.
 */
const COPY_CONFIRM_MS = 1500;

/**
 * One row for each status, and "loading" for no outcome yet. The text is the button's tooltip and
 * also disables it; undefined is what allows copying.
 */
const WHY_NO_COPY = {
  loading: 'Loading…',
  text: undefined,
  empty: 'This file is empty',
  'too-large': 'Too large to copy',
  binary: 'Binary files can’t be copied',
  media: 'Only text files can be copied',
  failed: 'Couldn’t load this file',
};

/** False, and a toast, when the clipboard refuses. */
async function copy(text: string): Promise<boolean> {
  // Awaited within the try, so that a refusal that comes later as a rejected promise is caught
  // too.
  try {
    await copyText(text);
    return true;
  } catch {
    useStore
      .getState()
      .pushAppToast({ tone: 'error', message: 'Couldn’t copy — the clipboard is unavailable' });
    return false;
  }
}

interface FileBarProps {
  /** With lines only where they are marked. */
  file: FileTarget;
  root: string;
  cwd: string;
  outcome: PeekResult | null;
  children?: ReactNode;
}

export function FileBar({ file: { abs, line, endLine = 0 }, root, cwd, outcome, children }: FileBarProps) {
  // The last part is the file's name, which is drawn in bold by itself. Empty parts, as from a
  // leading slash, are dropped: "/src/a/b.ts" gives "src" and "a".
  const folders = pathWithin(root, abs).split('/').filter(Boolean).slice(0, -1);
  const name = basename(abs);
  // Saving needs the path and not the text, so files that are too large to copy, or binary, can
  // still be downloaded.
  const canDownload = outcome !== null && outcome.status !== 'failed';
  const [menuOpen, setMenuOpen] = useState(false);
  const more = useRef<HTMLButtonElement>(null);
  return (
    <div className={styles.bar}>
      <span className={styles.where} title={abs}>
        <bdi dir="ltr">
          {folders.map(folder => `${folder} / `).join('')}
          <b>{name}</b>
          {line ? (endLine > line ? ` · lines ${line}–${endLine}` : ` · line ${line}`) : null}
        </bdi>
      </span>
      {children}
      <div className={styles.actions}>
        <CopyContents outcome={outcome} />
        <IconButton
          label="Download"
          title={canDownload ? `Download ${name}` : 'Nothing to download'}
          icon={<Download size={14} />}
          disabled={!canDownload}
          onClick={once(() => void saveToDownloads(abs))}
        />
        <IconButton
          label="More"
          icon={<Ellipsis size={14} />}
          buttonRef={more}
          ariaHaspopup="menu"
          ariaExpanded={menuOpen}
          onClick={() => setMenuOpen(!menuOpen)}
        />
      </div>
      {menuOpen && <PathsMenu abs={abs} cwd={cwd} anchorRef={more} onClose={() => setMenuOpen(false)} />}
    </div>
  );
}

/**
 * Copies are counted because each new count runs the effect again and restarts its timer. After a
 * second copy at 1000 ms the check mark stays until 2500 ms; a plain true set twice would leave
 * the first timer running.
 */
function CopyContents({ outcome }: { outcome: PeekResult | null }) {
  const [copies, setCopies] = useState(0);
  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), COPY_CONFIRM_MS);
    // Clears the timer before the next one starts, and when the bar goes away.
    return () => clearTimeout(timer);
  }, [copies]);
  const whyNot = WHY_NO_COPY[outcome?.status ?? 'loading'];
  return (
    <IconButton
      label={copies > 0 ? 'Copied' : 'Copy contents'}
      title={whyNot}
      icon={copies > 0 ? <Check size={14} className={styles.copied} /> : <Copy size={14} />}
      disabled={whyNot !== undefined}
      onClick={async () => {
        // Counts up from the latest value, as the state may have changed while the clipboard was
        // awaited. A refused copy leaves the icon as it was; its toast comes from copy.
        if (outcome?.status === 'text' && (await copy(outcome.text))) setCopies(count => count + 1);
      }}
    />
  );
}

interface PathsMenuProps {
  abs: string;
  cwd: string;
  anchorRef: RefObject<HTMLElement | null>;
  onClose: () => void;
}

function PathsMenu({ abs, cwd, anchorRef, onClose }: PathsMenuProps) {
  const item = (label: string, path: string) => (
    <MenuItem
      icon={<Link size={14} />}
      onSelect={async () => {
        // Closed before the clipboard is awaited, so the menu doesn't stand open meanwhile. The
        // toast goes through the store and therefore works after this component is gone.
        onClose();
        if (await copy(path)) useStore.getState().pushAppToast({ message: 'Path copied' });
      }}
    >
      {label}
    </MenuItem>
  );
  // The relative path starts from the working directory, whereas the bar shows the folders below
  // the root, so the two may differ.
  return (
    <Dropdown open width="narrow" onClose={onClose} anchorRef={anchorRef} {...useMenuFocus()}>
      {item('Copy path', abs)}
      {item('Copy relative path', relativeTo(cwd, abs))}
    </Dropdown>
  );
}
