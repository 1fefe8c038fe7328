import { Check, Copy, X } from 'lucide-react';
import { type MouseEvent, useEffect, useState } from 'react';
import { getBreloPreload } from '../bridge.ts';
import { IconButton } from './buttons.tsx';

/** To this machine's clipboard, whichever box is paired. */
export const copyText = (text: string): Promise<void> =>
  getBreloPreload()?.clipboardWriteText?.(text) ?? navigator.clipboard.writeText(text);

const REST = { label: 'Copy', icon: <Copy /> };
const COPIED = { label: 'Copied', icon: <Check /> };
const FAILED = { label: 'Couldn’t copy', icon: <X /> };
const CONFIRM_MS = 1500;

export function CopyButton({ text, className }: { text: string; className?: string }) {
  const [face, setFace] = useState(REST);
  useEffect(() => {
    if (face === REST) return;
    const timer = setTimeout(() => setFace(REST), CONFIRM_MS);
    return () => clearTimeout(timer);
  }, [face]);

  const copy = (event: MouseEvent) => {
    // The button often stands in a header that opens and closes by a click.
    event.stopPropagation();
    copyText(text).then(
      () => setFace(COPIED),
      () => setFace(FAILED),
    );
  };
  return <IconButton {...face} hook={className} onClick={copy} />;
}
