import { type DragEvent, useState } from 'react';

/** For an element that takes files dragged onto it from anywhere; a dragged text is none of its business. */
export function useFileDrop(onFiles: (files: File[]) => unknown) {
  const [isOver, setOver] = useState(false);
  const whenFiles = (act: (event: DragEvent) => void) => (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    act(event);
  };
  const dropProps = {
    onDragEnter: whenFiles(() => setOver(true)),
    onDragOver: whenFiles(event => {
      event.dataTransfer.dropEffect = 'copy';
    }),
    // Not counted against what was entered: an element that is drawn anew meanwhile is never left.
    onDragLeave: whenFiles(
      ({ currentTarget, relatedTarget }) =>
        currentTarget.contains(relatedTarget as Node | null) || setOver(false),
    ),
    onDragEnd: whenFiles(() => setOver(false)),
    onDrop: whenFiles(({ dataTransfer }) => {
      setOver(false);
      if (dataTransfer.files.length > 0) onFiles([...dataTransfer.files]);
    }),
  };
  return { isOver, dropProps };
}
