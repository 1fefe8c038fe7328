import { type MouseEvent, type ReactNode, use } from 'react';
import { dispatchOpenFile, useFileTargetActive } from '../../foundation/explorer-file.ts';
import { classes } from '../../foundation/kit/classes.ts';
import styles from './file-link.module.css';
import { type Lines, lineSuffix, type PathRef } from './find-paths.ts';
import {
  type ExplorerOwner,
  ExplorerOwnerContext,
  type FoundPath,
  usePathResolution,
} from './resolve-paths.ts';

interface FileLinkProps extends FoundPath, Lines {
  text: string;
  owner: ExplorerOwner;
  mono?: boolean;
}

/** Opens a file of the box beside the chat, or with Cmd or Ctrl in its place. */
export function FileLink({ abs, kind, text, line, endLine, owner, mono }: FileLinkProps) {
  const isShown = useFileTargetActive(owner.sessionId, abs, line, endLine);
  const suffix = lineSuffix({ line, endLine });
  const open = (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    dispatchOpenFile({ abs, line, endLine, owner, kind, expand: event.metaKey || event.ctrlKey });
  };
  return (
    // biome-ignore lint/a11y/useValidAnchor: it wraps and is selected like the words around it, which a button isn't.
    <a
      href="#"
      className={classes('brelo-file-link', styles.link, mono && styles.mono)}
      data-path={abs}
      aria-current={isShown || undefined}
      draggable={false}
      onClick={open}
      onAuxClick={event => event.preventDefault()}
    >
      {text}
      {suffix && <span>{suffix}</span>}
    </a>
  );
}

/** A link once the box has confirmed the path; until then, and else, its children. */
export function PathCandidate({ to, mono, children }: { to: PathRef; mono?: boolean; children?: ReactNode }) {
  const owner = use(ExplorerOwnerContext);
  const found = usePathResolution(owner, to.path);
  if (!owner || !found) return children;
  return <FileLink {...found} text={to.path} line={to.line} endLine={to.endLine} owner={owner} mono={mono} />;
}
