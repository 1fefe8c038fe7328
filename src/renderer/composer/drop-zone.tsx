import type { ReactNode } from 'react';
import { useFileDrop } from '../foundation/kit/use-file-drop.ts';
import styles from './drop-zone.module.css';

interface DropZoneProps {
  onFiles: (files: File[]) => void;
  children: ReactNode;
}

/** Takes files that are dragged onto it. The composer's attach button is the keyboard's way. */
export function DropZone({ onFiles, children }: DropZoneProps) {
  const { isOver, dropProps } = useFileDrop(onFiles);
  return (
    <div className={styles.panel} {...dropProps}>
      {isOver && <div className={styles.drop}>Drop to attach</div>}
      {children}
    </div>
  );
}
