import { classes } from '../foundation/kit/classes.ts';
import { useSelectedIntoView } from '../foundation/kit/menu.tsx';
import { useModelCatalog } from '../foundation/model-catalog.ts';
import { useAgentCatalog } from './agent-catalog.ts';
import { type ComposerController, useComposerFields } from './controller.ts';
import { selectedRow, type TypeaheadRow, type TypeaheadTrigger } from './typeahead.ts';
import styles from './typeahead-popup.module.css';

const EMPTY_HINTS: Record<TypeaheadTrigger['mode'], string> = {
  command: 'No matching commands',
  agent: 'No matching agents',
  file: 'No matching files',
};

/** The id of a row, for the field to name the selected one to screen readers. */
export const typeaheadRowId = (listId: string, index: number): string => `${listId}-${index}`;

interface TypeaheadPopupProps {
  composer: ComposerController;
  id: string;
}

export function TypeaheadPopup({ composer, id }: TypeaheadPopupProps) {
  const { typeahead, searching } = useComposerFields(composer, fields => fields);
  // The rows are made of these too.
  useAgentCatalog();
  useModelCatalog();
  if (!typeahead) return null;
  const rows = composer.typeaheadRows;
  const selected = selectedRow(typeahead, rows);
  const hint = typeahead.mode === 'file' && searching ? 'Searching…' : EMPTY_HINTS[typeahead.mode];
  return (
    // The field keeps the focus, and with it the keys, while a row is pressed.
    <div
      role="listbox"
      aria-label="Suggestions"
      id={id}
      className={styles.popup}
      onMouseDown={event => event.preventDefault()}
    >
      {rows.length === 0 && <p className={styles.hint}>{hint}</p>}
      {rows.map((row, index) =>
        row.key ? (
          <TypeaheadRowButton
            key={`${row.kind} ${row.key}`}
            id={typeaheadRowId(id, index)}
            row={row}
            active={row === selected}
            onSelect={() => composer.applyTypeahead(row)}
            onHover={() => composer.selectTypeahead(index)}
          />
        ) : (
          <p key="notice" className={styles.notice}>
            {row.primary}
            <small>{row.secondary}</small>
          </p>
        ),
      )}
    </div>
  );
}

interface TypeaheadRowButtonProps {
  id: string;
  row: TypeaheadRow;
  active: boolean;
  onSelect: () => void;
  onHover: () => void;
}

/** A row that appears under a resting pointer is not pointed at, so it is the movement that counts. */
const TypeaheadRowButton = ({ id, row, active, onSelect, onHover }: TypeaheadRowButtonProps) => (
  <button
    type="button"
    role="option"
    id={id}
    tabIndex={-1}
    aria-selected={active}
    ref={useSelectedIntoView<HTMLButtonElement>(active)}
    className={classes(styles.row, active && styles.active)}
    onPointerMove={active ? undefined : onHover}
    onClick={onSelect}
  >
    <span>{row.primary}</span>
    {row.secondary && <small>{row.secondary}</small>}
  </button>
);
