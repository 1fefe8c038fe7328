/**
 * A chat with its explorer beside it. The explorer lies over the chat's right side and slides by a transform, so the
 * transcript is laid out once for each opening, and not at all when the explorer expands over it.
 */
import { type CSSProperties, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import {
  EXPLORER_MIN_PX,
  isEffectivelyExpanded,
  setNarrow,
  shouldAutoExpand,
  TRANSCRIPT_MIN_PX,
  useExplorerSession,
} from '../../foundation/explorer-layout.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { late } from '../../foundation/late.tsx';
import { useElementWidth } from '../../foundation/use-element-width.ts';
import styles from './explorer-split.module.css';
import { useSlide } from './use-slide.ts';

const ExplorerPanel = late(() => import('./explorer-panel.tsx').then(code => code.ExplorerPanel));

export interface ExplorerSplitProps {
  sessionId: string;
  cwd: string;
  /** The chat is the one on screen, and its window is known. */
  active: boolean;
  children: ReactNode;
}

export function ExplorerSplit({ sessionId, cwd, active, children }: ExplorerSplitProps) {
  const split = useRef<HTMLDivElement>(null);
  const splitWidth = useElementWidth(split);
  useLayoutEffect(() => {
    if (splitWidth > 0) setNarrow(sessionId, shouldAutoExpand(splitWidth));
  }, [sessionId, splitWidth]);

  const session = useExplorerSession(sessionId);
  const { open, ratio } = session.layout;
  const shown = active && open;
  // True when the explorer was closed while this chat was on screen: the user has opened it now, and not just come back
  // to the chat.
  const [wasShut, setWasShut] = useState(false);
  if (wasShut !== active && !shown) setWasShut(active);
  const fills = shown && isEffectivelyExpanded(session);
  const { pane, heldWidth } = useSlide(active, !shown ? 'closed' : fills ? 'expanded' : 'beside');
  const share = `clamp(${EXPLORER_MIN_PX}px, ${ratio}%, 100% - ${TRANSCRIPT_MIN_PX}px)`;

  return (
    <div ref={split} className={styles.split} style={{ '--explorer-share': share } as CSSProperties}>
      <div
        className={classes(styles.transcript, open && cwd !== '' && !session.narrow && styles.beside)}
        inert={fills}
      >
        {children}
      </div>
      {(shown || heldWidth !== undefined) && (
        <div
          ref={pane}
          className={classes(styles.pane, fills && styles.fills)}
          style={{ width: heldWidth }}
          data-sliding={heldWidth === undefined ? undefined : ''}
        >
          <ErrorBoundary>
            <ExplorerPanel sessionId={sessionId} cwd={cwd} splitWidth={splitWidth} takesFocus={wasShut} />
          </ErrorBoundary>
        </div>
      )}
    </div>
  );
}
