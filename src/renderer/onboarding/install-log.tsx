/*
 * Shows the installer's output under a header with a Show/Hide button. It holds no state: the
 * caller owns the fold and supplies the lines. The lines are mounted only while open, so unfolding
 * the log also scrolls it to the end.
 */
import { useLayoutEffect, useRef } from 'react';
import { LINK_BTN } from '../foundation/kit/buttons.tsx';
import { OutputWell } from '../foundation/kit/layout.tsx';
import styles from './connect-panel.module.css';

interface InstallLogProps {
  lines: readonly string[];
  open: boolean;
  onToggle: () => void;
  /**
   * Without it, the copy button isn't drawn.
   */
  onCopyDiagnostics?: () => void;
}

export function InstallLog({ lines, open, onToggle, onCopyDiagnostics }: InstallLogProps) {
  return (
    <section className={styles.log}>
      <header>
        <span>Install log</span>
        {onCopyDiagnostics && (
          <button type="button" className={LINK_BTN} onClick={onCopyDiagnostics}>
            Copy diagnostics
          </button>
        )}
        <button type="button" className={LINK_BTN} aria-expanded={open} onClick={onToggle}>
          {open ? 'Hide' : 'Show'}
        </button>
      </header>
      {open && <Lines lines={lines} />}
    </section>
  );
}

/** Always at its newest line. */
function Lines({ lines }: { lines: readonly string[] }) {
  // Refers to the text and not to the box around it. The parent is what scrolls, so `OutputWell`
  // must keep its children directly inside its scrolling element.
  const text = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: new lines make the text longer.
  useLayoutEffect(() => {
    // Browsers clamp `scrollTop`, so the full height lands on the last line. A layout effect does
    // this before painting.
    text.current!.parentElement!.scrollTop = text.current!.scrollHeight;
  }, [lines]);
  return (
    <OutputWell variant="standalone" maxHeight={150}>
      <div ref={text} className={styles.lines}>
        {lines.map((line, index) => (
          <div key={index}>{line}</div>
        ))}
      </div>
    </OutputWell>
  );
}
