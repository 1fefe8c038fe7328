import { type DragEvent, type ReactNode, useState } from 'react';
import styles from './drop-zone.module.css';

interface DropZoneProps {
  onFiles: (files: File[]) => void;
  children: ReactNode;
}

/** Takes files that are dragged onto it from anywhere; a dragged text is none of its business. */
export function DropZone({ onFiles, children }: DropZoneProps) {
  // Each element that the pointer enters within says so, and so does each that it leaves.
  const [depth, setDepth] = useState(0);
  const whenFiles = (act: (event: DragEvent) => void) => (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    act(event);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the composer's attach button is the keyboard's way.
    <div
      className={styles.panel}
      onDragEnter={whenFiles(() => setDepth(held => held + 1))}
      onDragOver={whenFiles(event => {
        event.dataTransfer.dropEffect = 'copy';
      })}
      onDragLeave={whenFiles(() => setDepth(held => Math.max(0, held - 1)))}
      onDragEnd={whenFiles(() => setDepth(0))}
      onDrop={whenFiles(({ dataTransfer }) => {
        setDepth(0);
        if (dataTransfer.files.length > 0) onFiles([...dataTransfer.files]);
      })}
    >
      {depth > 0 && <div className={styles.drop}>Drop to attach</div>}
      {children}
    </div>
  );
}
