import { AnimatePresence, motion, useIsPresent } from 'motion/react';
import type { ReactNode } from 'react';
import { MOTION_BASE, MOTION_EASE } from './motion.ts';

interface CardMountProps {
  show: boolean;
  /** The content's identity: with a new one the old content leaves while the new one enters. */
  k: string;
  children?: ReactNode;
}

/** Lets a block grow into place and shrink away. What is there when it is first drawn stands still. */
export const CardMount = ({ show, k, children }: CardMountProps) => (
  <AnimatePresence initial={false}>{show && <Block key={k}>{children}</Block>}</AnimatePresence>
);

const Block = ({ children }: { children?: ReactNode }) => (
  <motion.div
    // What leaves has been dealt with: a second press must not reach it.
    inert={!useIsPresent()}
    initial={{ height: 0, opacity: 0 }}
    animate={{ height: 'auto', opacity: 1 }}
    exit={{ height: 0, opacity: 0 }}
    transition={{ duration: MOTION_BASE, ease: MOTION_EASE }}
    // Not "hidden", which would cut a card's shadow and its focus ring.
    style={{ display: 'flow-root', overflow: 'clip', overflowClipMargin: 24 }}
  >
    {children}
  </motion.div>
);
