/*
 * Turns a pointer drag or an arrow key into a proposed column width. The handle keeps no width of
 * its own: it passes the wanted value, held within the bounds, to its owner and shows whatever
 * width comes back.
 */
import { useRef } from 'react';
import styles from './explorer-panel.module.css';

const KEY_STEP_PX = 16;

interface ResizeHandleProps {
  label: string;
  /** Of what lies to its left, in pixels. */
  width: number;
  min: number;
  max?: number;
  onChange: (width: number) => void;
  onReset?: () => void;
}

/** The line between two columns, moved by the pointer or by the arrow keys. */
export function ResizeHandle({ label, width, min, max, onChange, onReset }: ResizeHandleProps) {
  const grabbed = useRef({ x: 0, width });
  // The lower bound wins if the two ever cross. Without `max` only `min` holds.
  const propose = (wanted: number) => onChange(Math.max(min, Math.min(wanted, max ?? wanted)));
  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be moved.
    <div
      className={styles.handle}
      role="separator"
      tabIndex={0}
      aria-label={label}
      aria-orientation="vertical"
      aria-valuenow={width}
      aria-valuemin={min}
      aria-valuemax={max}
      onPointerDown={({ button, clientX, currentTarget, pointerId }) => {
        if (button !== 0) return;
        // Moves count from the press, not from each other: pressed at 300 with a width of 240, a
        // pointer at 350 proposes 290.
        grabbed.current = { x: clientX, width };
        currentTarget.setPointerCapture(pointerId);
      }}
      onPointerMove={({ clientX, currentTarget, pointerId }) => {
        if (currentTarget.hasPointerCapture(pointerId))
          propose(grabbed.current.width + clientX - grabbed.current.x);
      }}
      onDoubleClick={onReset}
      onKeyDown={event => {
        // Other keys give undefined and keep their usual effect.
        const step = { ArrowLeft: -KEY_STEP_PX, ArrowRight: KEY_STEP_PX }[event.key];
        if (!step) return;
        event.preventDefault();
        propose(width + step);
      }}
    />
  );
}
