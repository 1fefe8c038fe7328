import { type DragEvent, useState } from 'react';

/** For an element that takes files dragged onto it from anywhere; a dragged text is none of its business. */
export function useFileDrop(onFiles: (files: File[]) => unknown) {
  // Each element that the pointer enters within says so, and so does each that it leaves.
  const [depth, setDepth] = useState(0);
  const whenFiles = (act: (event: DragEvent) => void) => (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    act(event);
  };
  const dropProps = {
    onDragEnter: whenFiles(() => setDepth(held => held + 1)),
    onDragOver: whenFiles(event => {
      event.dataTransfer.dropEffect = 'copy';
    }),
    onDragLeave: whenFiles(() => setDepth(held => Math.max(0, held - 1))),
    onDragEnd: whenFiles(() => setDepth(0)),
    onDrop: whenFiles(({ dataTransfer }) => {
      setDepth(0);
      if (dataTransfer.files.length > 0) onFiles([...dataTransfer.files]);
    }),
  };
  return { isOver: depth > 0, dropProps };
}
