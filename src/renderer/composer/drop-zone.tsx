import type { ReactNode, RefObject } from 'react';
import { aroundField } from '../foundation/kit/around-field.ts';
import { useFileDrop } from '../foundation/kit/use-file-drop.ts';
import styles from './drop-zone.module.css';

interface DropZoneProps {
  /** Where its user writes. */
  fieldRef: RefObject<HTMLElement | null>;
  onFiles: (files: File[]) => void;
  /** Nothing can be attached here, so nothing is offered or taken. */
  closed?: boolean;
  children: ReactNode;
}

/** Takes files that are dragged onto it. The composer's attach button is the keyboard's way. */
export function DropZone({ fieldRef, onFiles, closed = false, children }: DropZoneProps) {
  const { isOver, dropProps } = useFileDrop(files => closed || onFiles(files));
  return (
    <div className={styles.panel} {...dropProps} {...aroundField(fieldRef)}>
      {isOver && !closed && <div className={styles.drop}>Drop to attach</div>}
      {children}
    </div>
  );
}
