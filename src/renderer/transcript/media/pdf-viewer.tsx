/**
 * The browser's own viewer. It takes the focus to tell of a broken file, and no key comes out of it: so it keeps the
 * focus only when the user may have sent it there, by Tab or with the pointer.
 */
import { useEffect, useRef, useState } from 'react';
import { topModal } from '../../foundation/kit/focus-trap.ts';

/** The panel is too narrow for the viewer's thumbnails beside the page. */
const PDF_VIEW = '#navpanes=0&view=FitH';
/** The viewer may need this long to find that a file is broken. The user's pointer may still move from opening it. */
const OPENING_MS = 3000;

export function PdfViewer({ url, label }: { url: string; label: string }) {
  const viewer = useRef<HTMLEmbedElement>(null);
  const [hasPointer, setHasPointer] = useState(false);
  useEffect(() => {
    let loadedAt = performance.now();
    let sentBy: 'pointer' | 'tab' | undefined;
    const onPointer = () => {
      sentBy ??= 'pointer';
      setHasPointer(true);
    };
    const onKeyDown = ({ key }: KeyboardEvent) => {
      if (key === 'Tab') sentBy = 'tab';
    };
    const onLoad = () => {
      loadedAt = performance.now();
    };
    const takeBack = () => {
      const isWanted = sentBy === 'tab' || (sentBy && performance.now() > loadedAt + OPENING_MS);
      if (document.activeElement === viewer.current && !isWanted) topModal()?.focus();
    };
    const listening = new AbortController();
    for (const type of ['pointermove', 'pointerdown', 'wheel'])
      window.addEventListener(type, onPointer, listening);
    viewer.current?.addEventListener('load', onLoad, listening);
    window.addEventListener('keydown', onKeyDown, listening);
    window.addEventListener('blur', () => setTimeout(takeBack), listening);
    return () => listening.abort();
  }, []);
  return (
    <embed
      ref={viewer}
      src={url + PDF_VIEW}
      type="application/pdf"
      title={label}
      // The page hears nothing of a pointer over the viewer.
      style={hasPointer ? undefined : { pointerEvents: 'none' }}
    />
  );
}
