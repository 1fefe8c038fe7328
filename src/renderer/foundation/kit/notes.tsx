import type { ReactNode } from 'react';
import { LINK_BTN } from './buttons.tsx';
import { classes } from './classes.ts';
import styles from './notes.module.css';

interface CalloutProps {
  tone: 'info' | 'ok' | 'warn' | 'danger';
  /** "note" is for a place between lines, as in a diff. */
  size?: 'md' | 'note';
  children?: ReactNode;
}

export const Callout = ({ tone, size = 'md', children }: CalloutProps) => (
  <div className={classes(styles.callout, styles[tone], size === 'note' && styles.note)}>{children}</div>
);

/** Where a dialog opens with what was written in an earlier one. */
export const OldWords = ({ onStartAfresh }: { onStartAfresh: () => void }) => (
  <Callout tone="info" size="note">
    You wrote these words earlier and haven't saved them.{' '}
    <button type="button" className={LINK_BTN} onClick={onStartAfresh}>
      Start afresh
    </button>
  </Callout>
);

export const UPDATE_BOX_NOTE_TEXT = 'Update your box to use this';

interface UpdateBoxNoteProps {
  text?: string;
  /** Takes the place of the note's own look. */
  className?: string;
}

export const UpdateBoxNote = ({
  text = UPDATE_BOX_NOTE_TEXT,
  className = styles.update,
}: UpdateBoxNoteProps) => (
  <div role="note" className={className}>
    {text}
  </div>
);

/** What went wrong, under the thing that it went wrong with. */
export const ErrorLine = ({ message }: { message: string }) => (
  <p role="alert" className={styles.error}>
    {message}
  </p>
);
