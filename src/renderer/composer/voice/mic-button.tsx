/*
 * Turns presses of one button into starting, stopping and cancelling a take. Pressing toggles at
 * once; letting go then decides whether the take ends too. `pressedAt` links the two and sits in a
 * ref, so it outlasts the renders that a change of phase brings in between.
 */
import { Mic } from 'lucide-react';
import { type PointerEvent, useRef } from 'react';
import { classes } from '../../foundation/kit/classes.ts';
import { VOICE_SHORTCUT_LABEL, VOICE_TAP_HOLD_MS } from './keys.ts';
import { isTaking, type Phase } from './recorder.ts';
import styles from './voice.module.css';

interface MicButtonProps {
  phase: Phase;
  /** A tap records until the next one. Otherwise it records only while it is held. */
  toggled?: boolean;
  onStart: () => void;
  onStop: () => void;
  onCancel: () => void;
}

function labelOf(isLive: boolean, toggled: boolean): string {
  if (toggled) return isLive ? 'recording — tap to send' : 'hold to talk · tap to record';
  return `${isLive ? 'release · dictate' : 'hold to speak'} · ${VOICE_SHORTCUT_LABEL}`;
}

export function MicButton({ phase, toggled = false, onStart, onStop, onCancel }: MicButtonProps) {
  const pressedAt = useRef<number | null>(null);
  const isLive = phase === 'recording' || phase === 'requesting';
  const toggle = isTaking(phase) ? onStop : onStart;
  const press = (event: PointerEvent) => {
    // Other mouse buttons are ignored, and so is a second finger while the first is down.
    if (event.button !== 0 || pressedAt.current !== null) return;
    pressedAt.current = event.timeStamp;
    // With the capture, the release arrives here even when the pointer has left the button.
    event.currentTarget.setPointerCapture(event.pointerId);
    toggle();
  };
  const release = ({ timeStamp }: PointerEvent) => {
    if (pressedAt.current === null) return;
    // With `toggled`, a press of 100 ms leaves the take running and one of 250 ms ends it.
    if (!toggled || timeStamp - pressedAt.current >= VOICE_TAP_HOLD_MS) onStop();
    pressedAt.current = null;
  };
  return (
    <button
      type="button"
      className={classes(styles.mic, isLive && styles.live, phase === 'error' && styles.failed)}
      title={labelOf(isLive, toggled)}
      aria-label={labelOf(isLive, toggled)}
      onPointerDown={press}
      onPointerUp={release}
      onPointerCancel={() => {
        pressedAt.current = null;
        onCancel();
      }}
      // A click without a pointer comes from the keyboard.
      onClick={({ detail }) => detail === 0 && toggle()}
      onContextMenu={event => event.preventDefault()}
    >
      <Mic size={16} />
    </button>
  );
}
