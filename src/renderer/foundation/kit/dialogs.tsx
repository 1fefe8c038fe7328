import { AnimatePresence, motion, useIsPresent } from 'motion/react';
import { type KeyboardEvent, type ReactNode, useState } from 'react';
import { createPortal } from 'react-dom';
import { Button, type ButtonTone } from './buttons.tsx';
import { classes } from './classes.ts';
import { useClickBeside } from './click-beside.ts';
import styles from './dialogs.module.css';
import { STAYS, useFocusTrap } from './focus-trap.ts';
import { MOTION_BASE, MOTION_EASE, MOTION_FAST } from './motion.ts';

interface ModalProps {
  size?: 'sm' | 'md' | 'lg';
  padded?: boolean;
  /** A column that clips its overflow, so that the owner scrolls inside. */
  tall?: boolean;
  /** Called by Escape and by a click beside the panel; without it neither does anything. */
  onDismiss?: () => void;
  /** Only the click does. */
  ignoresEscape?: boolean;
  /** Keys that lead elsewhere don't close it: what is under way in it would be lost. */
  stays?: boolean;
  /** The dialog's accessible name. */
  label: string;
  /** Owners keep the modal mounted and switch this, so that it can play its end. */
  open?: boolean;
  children?: ReactNode;
}

export const Modal = ({ open = true, ...layer }: ModalProps) =>
  createPortal(<AnimatePresence>{open && <ModalLayer {...layer} />}</AnimatePresence>, document.body);

function ModalLayer({
  size = 'md',
  padded = true,
  tall,
  onDismiss,
  ignoresEscape,
  stays,
  label,
  children,
}: ModalProps) {
  const open = useIsPresent();
  const [panel, setPanel] = useState<HTMLElement | null>(null);
  useFocusTrap(panel, open, onDismiss);
  const dismissOutside = useClickBeside(panel, onDismiss);

  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Escape') return;
    event.stopPropagation();
    if (!event.defaultPrevented && !ignoresEscape) onDismiss?.();
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keyboard's way out is Escape.
    <div
      className={styles.layer}
      data-closing={open ? undefined : ''}
      onKeyDown={onKeyDown}
      {...dismissOutside}
    >
      <motion.div
        className={styles.veil}
        initial={{ opacity: 0 }}
        animate={{ opacity: 1 }}
        exit={{ opacity: 0 }}
        transition={{ duration: MOTION_FAST }}
      />
      <motion.div
        ref={setPanel}
        role="dialog"
        aria-modal="true"
        aria-label={label}
        {...(stays && STAYS)}
        className={classes(styles.panel, styles[size], padded && styles.padded, tall && styles.tall)}
        initial={{ opacity: 0, scale: 0.98 }}
        animate={{ opacity: 1, scale: 1 }}
        exit={{ opacity: 0, scale: 0.98 }}
        transition={{ duration: MOTION_BASE, ease: MOTION_EASE }}
      >
        {children}
      </motion.div>
    </div>
  );
}

interface QuestionProps {
  title: string;
  body: ReactNode;
  /** The answers' buttons. */
  children: ReactNode;
}

/** What stands in a small dialog that asks something. */
export const Question = ({ title, body, children }: QuestionProps) => (
  <>
    <h2 className={styles.title}>{title}</h2>
    <div className={styles.text}>{body}</div>
    <div className={styles.actions}>{children}</div>
  </>
);

interface ConfirmModalProps {
  open: boolean;
  title: string;
  body: ReactNode;
  confirmLabel: ReactNode;
  confirmTone?: ButtonTone;
  confirmDisabled?: boolean;
  /** While it is being done, the dialog can only be closed. */
  cancelLabel?: string;
  /** Neither button closes the dialog: the owner does. */
  onConfirm: () => void;
  onCancel: () => void;
}

export const ConfirmModal = ({
  open,
  title,
  body,
  confirmLabel,
  confirmTone = 'danger',
  confirmDisabled,
  cancelLabel = 'Cancel',
  onConfirm,
  onCancel,
}: ConfirmModalProps) => (
  <Modal size="sm" open={open} label={title} onDismiss={onCancel}>
    <Question title={title} body={body}>
      <Button tone="default" onClick={onCancel}>
        {cancelLabel}
      </Button>
      <Button tone={confirmTone} disabled={confirmDisabled} onClick={onConfirm}>
        {confirmLabel}
      </Button>
    </Question>
  </Modal>
);
