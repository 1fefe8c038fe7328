/** The user says which catalogue model an endpoint serves, what it costs there, and whether it caches. */
import { Search } from 'lucide-react';
import { type KeyboardEvent, useId, useState } from 'react';
import type { CatalogueEntry } from '../../../shared/catalogue.ts';
import type { DeclareForm } from '../../../shared/models.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ChipGroup } from '../../foundation/kit/chips.tsx';
import { Checkbox, Field, LABEL_CLS } from '../../foundation/kit/form.tsx';
import { LEFT_BY_CLICK } from '../../foundation/kit/keys-after-click.ts';
import { MenuOption } from '../../foundation/kit/menu.tsx';
import { ErrorLine } from '../../foundation/kit/notes.tsx';
import { useWriting } from '../../foundation/writing.ts';
import { moveMenuHighlight } from '../../rules/keyboard.ts';
import styles from './cards.module.css';

/**
 * Which slot of the editor shows the message hangs on `field`: 'catalogId' puts it under the
 * search, 'price' under the costs, and any other value, or none, just above the buttons.
 */
export interface SaveError {
  field?: string;
  message: string;
}

const PRICES = [
  { value: 'free', label: 'Free' },
  { value: 'custom', label: 'Custom' },
] as const;
const CACHING = [
  { value: 'none', label: 'None' },
  { value: 'custom', label: 'Custom' },
] as const;

/**
 * Holds the whole entry where the form has an id, because the editor also shows its name and
 * description. `price` may be null here, meaning nothing has been picked yet; the form that is
 * saved needs a real one.
 */
interface Writing extends Omit<DeclareForm, 'catalogId' | 'price'> {
  selected: CatalogueEntry | null;
  price: DeclareForm['price'] | null;
}

/**
 * No price is picked beforehand, so Save stays off until the user says what the model costs here.
 * `reads` and `writes` begin ticked, so switching caching to custom starts with both on.
 */
const UNTOUCHED: Writing = {
  selected: null,
  price: null,
  costIn: '',
  costOut: '',
  caching: 'none',
  reads: true,
  writes: true,
};

/** Where `writing.ts` keeps what is being said about this model of an endpoint. */
export const identityPlace = (key: string): string => `identity of ${key}`;

interface IdentifyEditorProps {
  /** From `identityPlace`. */
  place: string;
  entries: CatalogueEntry[];
  /**
   * The entry that is selected in the starting value; with null the search field starts out empty.
   */
  initial: CatalogueEntry | null;
  busy: boolean;
  error: SaveError | null;
  /**
   * Gets the hidden fields too: costs typed before switching back to 'free' are still in the form,
   * as are the cache ticks under 'none'. The receiver has to go by `price` and `caching` first.
   */
  onSave: (form: DeclareForm) => void;
  /**
   * Without it there is no Cancel button.
   */
  onCancel?: () => void;
}

/**
 * Keeps no state of its own. Every edit goes through `change` into the writing kept under `place`,
 * and Save turns that writing into a form for `onSave`. The outcome comes back as `busy` and
 * `error`.
 */
export function IdentifyEditor({
  place,
  entries,
  initial,
  busy,
  error,
  onSave,
  onCancel,
}: IdentifyEditorProps) {
  const writing = useWriting(place, { ...UNTOUCHED, selected: initial });
  // `form` is what remains: both costs, `caching`, `reads` and `writes`. Save spreads it, so a
  // field added to `Writing` is sent along unless it is taken out here.
  const { selected, price, ...form } = writing.value;
  // Merges into the value of this render, not into the latest one. Fields that must change
  // together belong in one call, since a second call from the same render starts from the old
  // value again.
  const change = (fields: Partial<Writing>) => writing.change({ ...writing.value, ...fields });
  // A custom price needs just one readable number: '3' with an empty output cost passes, and so
  // does '0', because zero is finite. Two empty fields both parse to NaN and keep Save off.
  const isPriced =
    price === 'free' ||
    (price === 'custom' &&
      [form.costIn, form.costOut].some(text => Number.isFinite(Number.parseFloat(text))));
  // Folds the error's field to one of three slots and draws it only in the slot asked for. An
  // error on 'costIn', say, becomes null and shows up at `errorAt(null)`, so no message is lost
  // for want of a place.
  const errorAt = (field: string | null) =>
    error &&
    (error.field === 'catalogId' || error.field === 'price' ? error.field : null) === field && (
      <ErrorLine message={error.message} />
    );

  // Save is `disabled` while something is missing, but only `ariaDisabled` during a save. The
  // `price &&` and the fallback for the id are there for the types: the button is off until both
  // are chosen.
  return (
    <div className={styles.identify}>
      <ModelSearch entries={entries} selected={selected} onSelect={selected => change({ selected })} />
      {errorAt('catalogId')}
      {selected?.description && <p className={styles.help}>{selected.description}</p>}
      <span className={LABEL_CLS}>Costs here</span>
      <div className={styles.inputs}>
        <ChipGroup label="Costs here" options={PRICES} value={price} onChange={price => change({ price })} />
        {price === 'custom' && (
          <>
            <Field
              type="number"
              min={0}
              placeholder="in / 1M"
              ariaLabel="Custom input cost per 1M tokens"
              value={form.costIn}
              onChange={event => change({ costIn: event.target.value })}
            />
            <Field
              type="number"
              min={0}
              placeholder="out / 1M"
              ariaLabel="Custom output cost per 1M tokens"
              value={form.costOut}
              onChange={event => change({ costOut: event.target.value })}
            />
          </>
        )}
      </div>
      {errorAt('price')}
      <span className={LABEL_CLS}>Caching</span>
      <div className={styles.inputs}>
        <ChipGroup
          label="Caching"
          options={CACHING}
          value={form.caching}
          onChange={caching => change({ caching })}
        />
        {form.caching === 'custom' && (
          <>
            <Checkbox
              label="reads"
              ariaLabel="Cache reads"
              checked={form.reads}
              onChange={reads => change({ reads })}
            />
            <Checkbox
              label="writes"
              ariaLabel="Cache writes"
              checked={form.writes}
              onChange={writes => change({ writes })}
            />
          </>
        )}
      </div>
      {errorAt(null)}
      <div className={styles.line}>
        <Button
          tone="primary"
          disabled={!selected || !isPriced}
          ariaDisabled={busy}
          onClick={() => price && onSave({ ...form, price, catalogId: selected?.id ?? '' })}
        >
          Save
        </Button>
        {onCancel && (
          <Button tone="ghost" disabled={busy} onClick={onCancel}>
            Cancel
          </Button>
        )}
      </div>
    </div>
  );
}

/**
 * Keeps the catalogue's own order; there is no ranking, so the limits cut off whatever stands
 * later in `entries`.
 */
function searchCatalogue(entries: CatalogueEntry[], query: string): CatalogueEntry[] {
  const wanted = query.trim().toLowerCase();
  // With nothing typed, the first 30 entries serve as a list to browse.
  if (!wanted) return entries.slice(0, 30);
  // The query is one piece of text, not separate words. With id 'a-1' and name 'Alpha' the text
  // searched is 'a-1 alpha' plus the family: '1 al' matches, 'alpha a-1' doesn't.
  return entries
    .filter(({ id = '', name = '', family = '' }) => `${id} ${name} ${family}`.toLowerCase().includes(wanted))
    .slice(0, 50);
}

interface ModelSearchProps {
  entries: CatalogueEntry[];
  selected: CatalogueEntry | null;
  /**
   * Called with null as soon as the user types, which undoes the selection.
   */
  onSelect: (entry: CatalogueEntry | null) => void;
}

/**
 * The selection belongs to the parent; only the list's opening, the typed query and the highlight
 * live here. The field shows the selected entry's name in preference to the query, and the
 * handlers below have to allow for that.
 */
function ModelSearch({ entries, selected, onSelect }: ModelSearchProps) {
  const listId = useId();
  const [open, setOpen] = useState(false);
  // Stays as typed when an entry is chosen, so opening the list again shows the results of that
  // query and not those of the chosen name.
  const [query, setQuery] = useState('');
  // An index into `results`; -1 is no highlight, and then Enter finds no entry to choose.
  const [highlight, setHighlight] = useState(-1);
  // Empty while closed, which hides the list, clears the `data-esc-owned` mark and leaves Enter
  // nothing to pick, even if the highlight still has an old index.
  const results = open ? searchCatalogue(entries, query) : [];
  const choose = (entry: CatalogueEntry) => {
    onSelect(entry);
    setOpen(false);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Undefined for any key but the two arrows, so the branches below decide about the rest.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const entry = results[highlight];
    if (step) {
      setOpen(true);
      setHighlight(moveMenuHighlight(highlight, step, results.length));
    } else if (event.key === 'Enter' && entry) choose(entry);
    else if (event.key === 'Escape') setOpen(false);
    else return;
    // Reached only by keys handled above: an arrow doesn't move the caret in the text and Enter
    // does nothing besides choosing. Other keys have returned by now and type as usual.
    event.preventDefault();
  };
  return (
    <div className={styles.finder} data-esc-owned={results.length > 0 ? '' : undefined}>
      <Field
        {...LEFT_BY_CLICK}
        ariaLabel="Search the catalogue"
        placeholder="Search the catalogue…"
        mono={false}
        leading={<Search size={14} />}
        value={selected ? selected.name || selected.id : query}
        onFocus={() => setOpen(true)}
        onBlur={() => setOpen(false)}
        onKeyDown={onKeyDown}
        onChange={event => {
          // The selection must go first in importance: while there is one the field shows its name
          // and would ignore the query. Typing 's' after a selected 'Alpha' drops the entry and
          // searches for 'Alphas'.
          onSelect(null);
          setQuery(event.target.value);
          // The old index would point at some other entry in the new results, and Enter would
          // choose it.
          setHighlight(-1);
          // The focus may still be in the field after Escape or a choice closed the list, so no
          // focus event would open it again.
          setOpen(true);
        }}
      />
      {results.length > 0 && (
        // A press leaves the focus in the field, so that the list is still there for the click.
        <div
          role="listbox"
          aria-label="Catalogue"
          tabIndex={-1}
          className={styles.results}
          onMouseDown={event => event.preventDefault()}
        >
          {results.map((entry, at) => (
            <MenuOption
              key={at}
              id={`${listId}-${at}`}
              label={entry.name || entry.id}
              sub={entry.id}
              active={at === highlight}
              onSelect={() => choose(entry)}
            />
          ))}
        </div>
      )}
    </div>
  );
}
