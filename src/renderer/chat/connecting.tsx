/** A chat whose messages are on their way. */
import { useEffect, useRef, useState } from 'react';
import { type ComposerController, useComposerFields } from '../composer/controller.ts';
import { useLettersInto } from '../composer/frame.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { INPUT_BASE } from '../foundation/kit/form.tsx';
import { BreloLoader } from '../foundation/kit/progress.tsx';
import { isSomebodyWriting } from '../foundation/kit/take-focus.ts';
import styles from './chat-panel.module.css';

/** With a composer, what is typed meanwhile stands in its field when that is there. */
export const Connecting = ({ composer }: { composer: ComposerController | null }) => (
  <div className={classes(styles.centre, styles.connecting)}>
    <BreloLoader size="screen" label="Connecting to session" />
    <p>Connecting to session…</p>
    {composer && <TypeAhead composer={composer} />}
  </div>
);

/** Unseen until somebody writes. */
function TypeAhead({ composer }: { composer: ComposerController }) {
  const field = useRef<HTMLTextAreaElement>(null);
  const input = useComposerFields(composer, fields => fields.input);
  const [isUsed, setUsed] = useState(false);
  useLettersInto(field);
  useEffect(() => {
    if (isSomebodyWriting()) return;
    field.current?.focus();
    field.current?.setSelectionRange(field.current.value.length, field.current.value.length);
  }, []);
  return (
    <textarea
      ref={field}
      className={classes(INPUT_BASE, styles.ahead, !isUsed && styles.unused)}
      tabIndex={-1}
      aria-label="Write while it connects"
      value={input}
      onChange={event => {
        setUsed(true);
        composer.setInput(event.target.value);
      }}
      onKeyDown={event => {
        // Nothing is sent to a chat that nobody has seen yet.
        if (event.key === 'Enter' && !event.shiftKey && !event.nativeEvent.isComposing)
          event.preventDefault();
      }}
    />
  );
}
