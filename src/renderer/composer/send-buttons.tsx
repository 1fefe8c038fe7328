import { Send } from 'lucide-react';
import { AnimatePresence, motion } from 'motion/react';
import type { ReactNode } from 'react';
import { MOTION_BASE, MOTION_EASE } from '../foundation/kit/motion.ts';
import { Spin } from '../foundation/kit/progress.tsx';
import { backgroundRequested } from '../rules/commands.ts';
import { type ComposerController, useComposerFields } from './controller.ts';
import { FrameButton } from './frame.tsx';
import styles from './send-buttons.module.css';

interface SendState {
  /** A send waits until the transcript has caught up. */
  held: boolean;
  /** The text is a command for the background. */
  background: boolean;
  running: boolean;
  /** The host can also send when the turn has ended. */
  afterTurn: boolean;
}

function describeSend({ held, background, running, afterTurn }: SendState): {
  label: string;
  title: string;
} {
  if (held) return { label: 'Waiting to send — click to cancel', title: 'Waiting to send — click to cancel' };
  if (background) return { label: 'Run in background', title: 'Run in background (Enter)' };
  if (!running) return { label: 'Send message', title: 'Send (Enter)' };
  return afterTurn
    ? { label: 'Send message', title: 'Send now (Enter)' }
    : { label: 'Queue message while running', title: 'Queue (Enter)' };
}

/** How a composer's host sends, and how far that is. */
export interface Sending {
  running: boolean;
  submit: () => void;
  /** Sends when the running turn has ended. */
  onSubmitAfterTurn?: () => void;
  abort: () => void;
  /** A send is under way. */
  sendBusy?: boolean;
  /** A send waits until the transcript has caught up. */
  sendHeld?: boolean;
  onCancelHeldSend?: () => void;
}

interface SendButtonsProps extends Sending {
  composer: ComposerController;
  takesCommands: boolean;
}

export function SendButtons({
  composer,
  takesCommands,
  running,
  submit,
  onSubmitAfterTurn,
  abort,
  sendBusy = false,
  sendHeld = false,
  onCancelHeldSend,
}: SendButtonsProps) {
  const blank = useComposerFields(composer, ({ input }) => !input.trim());
  const background = useComposerFields(
    composer,
    fields => takesCommands && backgroundRequested(fields.slash, fields.background),
  );
  const look = describeSend({ held: sendHeld, background, running, afterTurn: !!onSubmitAfterTurn });
  /** The buttons go when their work is done, and the focus must not go with them. */
  const thenWrite = (act: () => void) => () => {
    act();
    composer.inputRef.current?.focus();
  };
  const send = () => {
    composer.closeTypeahead();
    submit();
  };
  const words = sendHeld ? 'Waiting…' : 'Run in background';
  return (
    <div className={styles.buttons}>
      {running && <Send size={14} className={styles.place} />}
      <AnimatePresence initial={false}>
        {(!blank || sendHeld) && (
          <Appearing key="send">
            <FrameButton
              {...look}
              disabled={sendBusy && !sendHeld}
              onClick={thenWrite(sendHeld ? () => onCancelHeldSend?.() : send)}
            >
              {sendHeld && <Spin />}
              {background && <span className={styles.words}>{words}</span>}
              {!sendHeld && !background && <Send size={14} className={styles.filled} />}
            </FrameButton>
          </Appearing>
        )}
        {running && (
          <Appearing key="stop">
            <FrameButton
              tone="stop"
              label="Stop the running turn"
              title="Stop (Esc)"
              onClick={thenWrite(abort)}
            >
              <i className={styles.square} />
            </FrameButton>
          </Appearing>
        )}
      </AnimatePresence>
    </div>
  );
}

const Appearing = ({ children }: { children: ReactNode }) => (
  <motion.span
    className={styles.appearing}
    initial={{ opacity: 0, x: 8 }}
    animate={{ opacity: 1, x: 0 }}
    exit={{ opacity: 0, x: 8 }}
    transition={{ duration: MOTION_BASE, ease: MOTION_EASE }}
  >
    {children}
  </motion.span>
);
