/*
 * Lists model ids as checkboxes, with an optional filter and buttons that tick or untick what it
 * lets through. Only the filter text is held here: which ids are ticked comes from the parent, and
 * each change goes back to it through `onToggle` or `onBulkChange`. The visible ids and the count
 * of ticked ones among them are worked out on every render, and the buttons and the list both go
 * by them.
 */
import { Search } from 'lucide-react';
import { useState } from 'react';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Choice, Field } from '../../foundation/kit/form.tsx';
import { LongList } from '../../foundation/kit/long-list.tsx';
import { countOf } from '../../rules/format.ts';
import looks from '../looks.module.css';
import styles from './accounts.module.css';

/**
 * `LongList` is told this height for its rows, so it has to agree with how the `model` style lays
 * them out.
 */
const ROW_PX = 32;

interface ModelChecklistProps {
  /** Their ids. */
  models: readonly string[];
  /**
   * May be replaced at any time by the parent; a box shows as ticked only once its id is in here.
   */
  checked: ReadonlySet<string>;
  disabled?: boolean;
  /**
   * A few words on a model's state, shown at the end of its row. Undefined leaves the place blank.
   */
  stateOf?: (id: string) => string | undefined;
  onToggle: (id: string) => void;
  /** Given, the list can be filtered, and what shows can be ticked at once. */
  onBulkChange?: (ids: string[], on: boolean) => void;
}

export function ModelChecklist({
  models,
  checked,
  disabled,
  stateOf,
  onToggle,
  onBulkChange,
}: ModelChecklistProps) {
  const [typed, setTyped] = useState('');
  // Trimmed, so a filter of nothing but spaces counts as none and lets all models show.
  const query = typed.trim().toLowerCase();
  // Upper and lower case don't matter, and the text may stand anywhere in the id. `String` keeps
  // an id that isn't text from breaking the list.
  const visible = models.filter(id => String(id).toLowerCase().includes(query));
  // Counts within what shows, while the line above the list counts all. With five models of which
  // two match and are ticked, "All" is off although three hidden ones aren't ticked.
  const ticked = visible.filter(id => checked.has(id)).length;
  // The check is needed here because `aria-disabled` only announces the state: clicks and keys
  // still arrive.
  const toggle = (id: string) => disabled || onToggle(id);
  return (
    <div className={classes(looks.pile, looks.close)}>
      {onBulkChange && (
        <Field
          ariaLabel="Filter models"
          placeholder={`Filter ${countOf(models.length, 'model')}…`}
          mono={false}
          leading={<Search size={14} />}
          value={typed}
          onChange={event => setTyped(event.target.value)}
          // Enter here is not meant to save the form around it.
          onKeyDown={event => event.key === 'Enter' && event.preventDefault()}
        />
      )}
      <div className={looks.line}>
        <p className={looks.help}>
          {checked.size} of {models.length} selected{query && ` · ${visible.length} shown`}
        </p>
        {onBulkChange && (
          <>
            <Button
              tone="ghost"
              size="sm"
              hook={looks.push}
              ariaDisabled={disabled || ticked === visible.length}
              onClick={() => onBulkChange(visible, true)}
            >
              {query ? `All ${visible.length}` : 'All'}
            </Button>
            <Button
              tone="ghost"
              size="sm"
              hook={looks.flushEnd}
              ariaDisabled={disabled || ticked === 0}
              onClick={() => onBulkChange(visible, false)}
            >
              None
            </Button>
          </>
        )}
      </div>
      <div className={classes(looks.nest, styles.checklist)}>
        {visible.length === 0 && (
          <p className={classes(looks.help, styles.model)}>No model matches “{query}”.</p>
        )}
        <LongList rows={visible} rowPx={ROW_PX} keyOf={id => id}>
          {id => (
            <Choice
              type="checkbox"
              className={styles.model}
              title={id}
              aria-label={id}
              // Not `disabled`: the box would lose the focus at every tick.
              aria-disabled={disabled || undefined}
              checked={checked.has(id)}
              onChange={() => toggle(id)}
              onKeyDown={event => {
                // In a form, Enter on a checkbox would submit it. Here it ticks the model instead,
                // as a click does; other keys keep their usual effect.
                if (event.key !== 'Enter') return;
                event.preventDefault();
                toggle(id);
              }}
            >
              <code className={classes(looks.figure, looks.cut)}>{id}</code>
              <span className={classes(looks.help, looks.push)}>{stateOf?.(id)}</span>
            </Choice>
          )}
        </LongList>
      </div>
    </div>
  );
}
