/** The field itself. It owns its letters: React draws nothing of them, and other writers are copied into it. */
import { type KeyboardEvent, useLayoutEffect } from 'react';
import { classes } from '../foundation/kit/classes.ts';
import { caretRowInfo } from './caret-rows.ts';
import { type ComposerController, useComposerFields } from './controller.ts';
import { type ComposerKeyAction, composerKeyAction } from './keys.ts';
import type { Sending } from './send-buttons.tsx';
import { SlashHighlight } from './slash.tsx';
import styles from './text-field.module.css';
import { holdsQuery, isTypeaheadExactMatch } from './typeahead.ts';
import { typeaheadRowId } from './typeahead-popup.tsx';

/** So long a key waits for the files that answer its letters. */
const LONGEST_WAIT_MS = 2500;

interface TextFieldProps extends Pick<Sending, 'running' | 'submit' | 'onSubmitAfterTurn' | 'abort'> {
  composer: ComposerController;
  /** The text may begin with a command. */
  takesCommands: boolean;
  placeholder: string;
  ariaLabel?: string;
  /** The id of the list of completions. */
  listId: string;
}

export function TextField(props: TextFieldProps) {
  const { composer, takesCommands, placeholder, ariaLabel, listId } = props;
  const slash = useComposerFields(composer, fields => (takesCommands ? fields.slash : null));
  const selected = useComposerFields(composer, ({ typeahead }) => typeahead?.selectedIdx);

  useLayoutEffect(() => {
    const copy = ({ input }: { input: string }) => {
      const field = composer.inputRef.current;
      if (!field || field.value === input) return;
      const { value, selectionStart, selectionEnd } = field;
      field.value = input;
      // When words are put back above what is being typed, the caret stays at its place in the typed text.
      const shift = input.length - value.length;
      if (value && input.endsWith(value))
        field.setSelectionRange(selectionStart + shift, selectionEnd + shift);
    };
    copy(composer.fields);
    return composer.store.subscribe(copy);
  }, [composer]);

  const onKeyDown = (event: KeyboardEvent) => {
    // The field of a chat that has just been left keeps the focus until the next frame.
    if (event.currentTarget.closest('[hidden]')) return;
    const { nativeEvent } = event;
    const action = actionFor(nativeEvent, props);
    if (!action) return;
    event.preventDefault();
    const typeahead = ENDS_WORD.includes(action) && unanswered(composer);
    if (!typeahead) return ACTIONS[action](props);
    // Completing takes the focus, and its user may be elsewhere by now.
    const isHere = () => document.activeElement === composer.inputRef.current;
    const limit = setTimeout(() => {
      const files = composer.fields.files.filter(path => holdsQuery(typeahead, path));
      if (isHere()) composer.store.setState({ searching: false, files });
    }, LONGEST_WAIT_MS);
    const stop = composer.store.subscribe(now => {
      if (now.typeahead === typeahead && now.searching) return;
      stop();
      clearTimeout(limit);
      const late = now.typeahead === typeahead && actionFor(nativeEvent, props);
      if (late && (isHere() || late !== 'apply-row')) ACTIONS[late](props);
    });
  };

  return (
    <div className={styles.text}>
      {slash && <SlashHighlight composer={composer} token={slash} className={styles.overlay!} />}
      <textarea
        ref={composer.inputRef}
        className={classes(styles.field, slash && styles.unseen)}
        rows={1}
        dir="auto"
        spellCheck={false}
        placeholder={placeholder}
        aria-label={ariaLabel}
        aria-autocomplete="list"
        aria-controls={selected === undefined ? undefined : listId}
        aria-activedescendant={selected === undefined ? undefined : typeaheadRowId(listId, selected)}
        onInput={({ currentTarget }) => {
          composer.type(currentTarget.value, currentTarget.selectionStart);
          // Chosen, a command would go to the agent as a message.
          if (!takesCommands && composer.fields.typeahead?.mode === 'command') composer.closeTypeahead();
        }}
        onKeyDown={onKeyDown}
        onPaste={event => {
          if (composer.pasteImages(event.clipboardData)) event.preventDefault();
        }}
      />
    </div>
  );
}

/** What is typed, while the selected row was found by earlier letters or there is none. */
function unanswered({ fields: { typeahead, searching }, typeaheadRows: [first] }: ComposerController) {
  // Who has gone down the list takes what they saw there.
  if (typeahead?.mode !== 'file' || !searching || typeahead.selectedIdx > 0) return null;
  return first && holdsQuery(typeahead, first.key) ? null : typeahead;
}

function actionFor(
  press: globalThis.KeyboardEvent,
  { composer, running, onSubmitAfterTurn }: TextFieldProps,
): ComposerKeyAction | null {
  const { input, typeahead } = composer.fields;
  const rows = composer.typeaheadRows;
  return composerKeyAction(press, {
    planAvailable: composer.plan.available,
    // A Tab waits for the first row, and doesn't leave the field.
    typeaheadOpen: rows.length > 0 || (press.key === 'Tab' && unanswered(composer) !== null),
    typeaheadExactMatch: typeahead !== null && isTypeaheadExactMatch(input, typeahead, rows),
    afterTurnAvailable: onSubmitAfterTurn !== undefined,
    running,
    blank: !input.trim(),
    caretRows: () => caretRowInfo(composer.inputRef.current),
  });
}

const ENDS_WORD: readonly ComposerKeyAction[] = ['apply-row', 'submit', 'submit-after-turn'];

const ACTIONS: Record<ComposerKeyAction, (props: TextFieldProps) => void> = {
  'toggle-plan': ({ composer }) => composer.togglePlan(),
  'next-row': ({ composer }) => composer.moveTypeahead(1),
  'previous-row': ({ composer }) => composer.moveTypeahead(-1),
  'apply-row': ({ composer }) => composer.confirmTypeahead(),
  'close-typeahead': ({ composer }) => composer.closeTypeahead(),
  submit({ composer, submit }) {
    composer.closeTypeahead();
    submit();
  },
  'submit-after-turn'({ composer, onSubmitAfterTurn }) {
    composer.closeTypeahead();
    onSubmitAfterTurn?.();
  },
  'pop-pending': ({ composer }) => composer.popPending(),
  'history-back': ({ composer }) => composer.navigateHistory(-1),
  'history-forward': ({ composer }) => composer.navigateHistory(1),
  // The list may say that it has no rows, or none yet.
  abort: ({ composer, abort }) => (composer.fields.typeahead ? composer.closeTypeahead() : abort()),
};
