/** A review from the inbox, over the whole window. */
import { X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import type { ForgeInboxItem } from '../../../shared/forge.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { useFocusTrap } from '../../foundation/kit/focus-trap.ts';
import { late } from '../../foundation/late.tsx';
import { IS_MAC } from '../../foundation/platform.ts';
import { TRAFFIC_LIGHT_INSET_PX } from '../../foundation/theme/title-bar.ts';
import styles from './inbox.module.css';

/**
 * `late` gets the component itself, so `then` picks the named export out of the module that the
 * dynamic import resolves to.
 */
export const ReviewPane = late(() => import('./review-pane.tsx').then(code => code.ReviewPane));

export function ReviewOverlay({ item, onClose }: { item: ForgeInboxItem; onClose: () => void }) {
  const { repoKey, number, title, url } = item;
  // State and not a ref: setting it renders once more as soon as the div exists, so that
  // `useFocusTrap` is called with the element. On the first render it is still null.
  const [layer, setLayer] = useState<HTMLElement | null>(null);
  useFocusTrap(layer, true, onClose);
  // By a class: `:has` on the body would restyle the whole page at every letter.
  useEffect(() => {
    document.body.classList.add(styles.covered!);
    // Runs when the overlay unmounts. Without it the body would keep the class after the review is
    // gone.
    return () => document.body.classList.remove(styles.covered!);
  }, []);
  // React events bubble along the component tree, even out of a portal. Unless Escape is stopped
  // here, it also reaches the key handlers of whatever rendered the overlay, though the div itself
  // hangs under the body.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    onClose();
  };
  return createPortal(
    <div
      ref={setLayer}
      role="dialog"
      aria-modal="true"
      aria-label={`Review of ${title}`}
      tabIndex={-1}
      className={styles.overlay}
      onKeyDown={onKeyDown}
    >
      <div className={styles.top} style={IS_MAC ? { paddingInlineStart: TRAFFIC_LIGHT_INSET_PX } : undefined}>
        <h2 className={styles.name} title={title}>
          <span className={styles.faint}>!{number}</span> <b>{title}</b>
        </h2>
        <Button tone="ghost" title="Back to inbox (Esc)" onClick={onClose}>
          <X size={14} /> Back to inbox
        </Button>
      </div>
      <ErrorBoundary>
        <ReviewPane target={{ repoKey, number }} prUrl={url} />
      </ErrorBoundary>
    </div>,
    document.body,
  );
}
