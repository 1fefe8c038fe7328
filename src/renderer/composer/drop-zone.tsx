import type { ReactNode } from 'react';
import { useFileDrop } from '../foundation/kit/use-file-drop.ts';
import styles from './drop-zone.module.css';

interface DropZoneProps {
  onFiles: (files: File[]) => void;
  /** Nothing can be attached here, so nothing is offered or taken. */
  closed?: boolean;
  children: ReactNode;
}

/** Takes files that are dragged onto it. The composer's attach button is the keyboard's way. */
export function DropZone({ onFiles, closed = false, children }: DropZoneProps) {
  const { isOver, dropProps } = useFileDrop(files => closed || onFiles(files));
  return (
    <div className={styles.panel} {...dropProps}>
      {isOver && !closed && <div className={styles.drop}>Drop to attach</div>}
      {children}
    </div>
  );
}
