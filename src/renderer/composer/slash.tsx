/** Shows in the text which command it begins with, and offers to run it in the background. */
import { useId, useLayoutEffect, useRef } from 'react';
import { CardMount } from '../foundation/kit/card-mount.tsx';
import { Checkbox } from '../foundation/kit/form.tsx';
import {
  BACKGROUND_HELPER_TEXT,
  BACKGROUND_LOCKED_TITLE,
  backgroundBoxVisible,
  backgroundRequested,
  overlaySegments,
  type SlashToken,
} from '../rules/commands.ts';
import { type ComposerController, useComposerFields } from './controller.ts';
import styles from './slash.module.css';

interface SlashHighlightProps {
  composer: ComposerController;
  token: SlashToken;
  className: string;
}

/** Lies over the field, whose own letters are unseen meanwhile: it has to wrap and scroll exactly as the field does. */
export function SlashHighlight({ composer, token, className }: SlashHighlightProps) {
  const overlay = useRef<HTMLDivElement>(null);
  // Read from the store, so the overlay is drawn again with each change of the text.
  const input = useComposerFields(composer, fields => fields.input);
  // A layout effect runs before the browser paints, so the overlay isn't seen at the wrong scroll
  // position first.
  useLayoutEffect(() => {
    const field = composer.inputRef.current;
    // Goes one way only: the field leads and the overlay copies its scrollTop.
    const follow = () => {
      if (field && overlay.current) overlay.current.scrollTop = field.scrollTop;
    };
    // The field may already be scrolled when the overlay appears, and no scroll event would tell
    // of that.
    follow();
    field?.addEventListener('scroll', follow);
    // Uses the element captured above, so the listener leaves the one it was added to even if the
    // ref has changed since.
    return () => field?.removeEventListener('scroll', follow);
  }, [composer]);
  return (
    <div ref={overlay} className={className} aria-hidden="true">
      {overlaySegments(input, token).map(({ text, command }, index) => (
        <span key={index} className={command ? styles.command : undefined}>
          {text}
        </span>
      ))}
      {/* Keeps the height of a last line that is still empty. */}
      {'\u200b'}
    </div>
  );
}

/**
 * Stays mounted for any text and lets CardMount show or hide the row. The helper text is hidden by
 * visibility, not removed: it keeps its room in the row, and the id in describedBy still points to
 * an element.
 */
export function BackgroundRunBox({ composer }: { composer: ComposerController }) {
  const token = useComposerFields(composer, fields => fields.slash);
  const wanted = useComposerFields(composer, fields => fields.background);
  const helper = useId();
  // What will really happen, which can differ from the stored wish. The send button asks the same
  // function, so box and button agree.
  const checked = backgroundRequested(token, wanted);
  // No token, or one without the flag, counts as not locked.
  const locked = token?.alwaysBackground === true;
  // The click took the focus out of the field; giving it back lets the user go on typing or send
  // with Enter.
  const choose = (background: boolean) => {
    composer.setBackground(background);
    composer.inputRef.current?.focus();
  };
  return (
    <div className={styles.background}>
      <CardMount show={backgroundBoxVisible(token)} k="background">
        <div className={styles.row}>
          <span title={locked ? BACKGROUND_LOCKED_TITLE : undefined}>
            <Checkbox
              checked={checked}
              disabled={locked}
              label="Run in background"
              describedBy={helper}
              onChange={choose}
            />
          </span>
          <span id={helper} className={styles.helper} style={{ visibility: checked ? undefined : 'hidden' }}>
            — {BACKGROUND_HELPER_TEXT}
          </span>
        </div>
      </CardMount>
    </div>
  );
}
