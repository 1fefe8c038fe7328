/** The model that does the box's own writing: handoffs, titles, remembered instructions. */
import { ChevronDown } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useEffect, useRef, useState } from 'react';
import type { ModelRef } from '../../../shared/config.ts';
import type { SummaryCandidate, SummaryModelStatus } from '../../../shared/models.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Tag } from '../../foundation/kit/labels.tsx';
import { Dropdown, MenuOption, MenuSearch } from '../../foundation/kit/menu.tsx';
import { ErrorLine, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { useRead } from '../../foundation/use-read.ts';
import { failureText, isUnknownChannelError } from '../../rules/failures.ts';
import { moveMenuHighlight } from '../../rules/keyboard.ts';
import { listOf } from '../../rules/values.ts';
import styles from './cards.module.css';

const SEARCH_DEBOUNCE_MS = 150;
const NONE_LABEL = "None — use each conversation's own model";

/**
 * Both ids have to agree, because the comparison treats one modelID under two providers as two
 * models. With no `a` the first comparison fails, so `a.modelID` is never reached on null.
 */
const sameModel = (a: ModelRef | null | undefined, b: ModelRef): boolean =>
  a?.providerID === b.providerID && a.modelID === b.modelID;

/**
 * The same text serves as React key, as the `id` handed to each MenuOption and as the search
 * field's `aria-activedescendant`, so the three can't drift apart. The "none" for null has to
 * equal the id written out on the menu's header option.
 */
const optionId = (model: SummaryCandidate | null): string =>
  model ? `${model.providerID}/${model.modelID}` : 'none';

/**
 * Settles on one of four views, and the order of the checks matters. Loading comes first, then the
 * chooser if the answer really holds a candidates array. An answer without one and without an
 * error counts as a box that needs updating, just like an unknown channel. What is left is a real
 * failure, which gets its text and a button that reads again.
 */
export function SummaryModelCard() {
  const { data, loading, error, reload } = useRead('summary-model', () => boxApi().summaryModelStatus(), {
    changes: (api, changed) => [api.onModelsUpdated?.(changed)],
  });
  return (
    <div className={styles.stack}>
      <h4 className={styles.caps}>Summary model</h4>
      {loading ? (
        <p className={styles.faint}>Reading the model list…</p>
      ) : Array.isArray(data?.candidates) ? (
        <Chooser status={data} reload={reload} />
      ) : !error || isUnknownChannelError(error) ? (
        <UpdateBoxNote />
      ) : (
        <>
          <ErrorLine message={failureText(error, "Couldn't read the Summary model")} />
          <div>
            <Button tone="default" onClick={reload}>
              Try again
            </Button>
          </div>
        </>
      )}
    </div>
  );
}

interface ChooserProps {
  status: SummaryModelStatus;
  reload: () => Promise<SummaryModelStatus | null>;
}

/**
 * Shows the current choice and owns everything that outlives the menu: the open flag, the running
 * save and the notice of the last success. The menu only reports what was picked. `status` comes
 * from the read above and is never changed here, so the label on the button follows the box and
 * not the click.
 */
function Chooser({ status, reload }: ChooserProps) {
  const [notice, setNotice] = useState<string | null>(null);
  const [open, setOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  const { state, current, reason } = status;
  const isOff = state === 'opted-out';
  const isAuto = current?.source === 'auto';
  const recommended = listOf(status.candidates).find(each => each.recommended);

  // The menu takes the focus into its search field, so closing hands it back to the button.
  // Otherwise keyboard users would lose their place when the field goes away.
  const close = () => {
    setOpen(false);
    trigger.current?.focus();
  };
  const save = useAction(
    "Couldn't change the Summary model",
    async (model: SummaryCandidate | null) => {
      const reply = await boxApi().summaryModelSet(
        model ? { providerID: model.providerID, modelID: model.modelID } : { none: true },
      );
      // A reply without a state is turned into a failure, so that an empty or foreign answer can't
      // pass for a saved choice.
      if (typeof reply?.state !== 'string') throw new Error("The box didn't return the Summary model.");
    },
    {
      reload,
      // Looks for the change in a status. For a model, the ids alone don't do: if Auto had already
      // settled on model X and the user picks X, the ids agree before anything is saved, and only
      // a source other than "auto" shows that the pick was taken. Turning the model off is done
      // once the state is "opted-out".
      isDone: ({ state, current }: SummaryModelStatus, model) =>
        model ? sameModel(current, model) && current?.source !== 'auto' : state === 'opted-out',
    },
  );
  // Closes the menu before the write starts, so the focus is back on the button while "Saving…"
  // shows. The notice is set only when the run reports success; an older one stays in state but is
  // hidden during a save and behind an error.
  const choose = async (model: SummaryCandidate | null) => {
    close();
    if (await save.run(model))
      setNotice(model ? `Summary model set to ${model.name}.` : 'Summary model turned off.');
  };

  return (
    <>
      <p className={styles.faint}>
        Writes handoffs after a long break, session titles and remembered instructions. Conversation text is
        sent to this model.
      </p>
      <div className={styles.line}>
        <Button
          tone="default"
          hook="brelo-summary-model-trigger"
          buttonRef={trigger}
          ariaDisabled={save.busy}
          onClick={() => setOpen(!open)}
        >
          <span className={styles.cut}>{isOff ? NONE_LABEL : current?.name || 'Choose a model'}</span>
          {isAuto && !isOff && <Tag size="sm">auto</Tag>}
          <ChevronDown size={12} />
        </Button>
        {save.busy && <span className={styles.faint}>Saving…</span>}
      </div>
      {open && <Menu status={status} anchorRef={trigger} onChoose={choose} onClose={close} />}
      {state !== 'ok' && reason && <p className={isOff ? styles.faint : styles.warn}>{reason}</p>}
      {status.betterAvailable && isAuto && recommended && !sameModel(current, recommended) && (
        <p className={styles.line}>
          A cheaper capable model is available.
          <Button tone="default" size="sm" disabled={save.busy} onClick={() => choose(recommended)}>
            Switch to {recommended.name}
          </Button>
        </p>
      )}
      {save.error ? (
        <ErrorLine message={save.error} />
      ) : (
        notice &&
        !save.busy && (
          <p role="status" className={styles.ok}>
            {notice}
          </p>
        )
      )}
    </>
  );
}

interface MenuProps {
  status: SummaryModelStatus;
  anchorRef: RefObject<HTMLButtonElement | null>;
  /** Null for no model at all. */
  onChoose: (model: SummaryCandidate | null) => void;
  onClose: () => void;
}

/**
 * The focus stays in the search field throughout. The arrow keys move only `highlight`, an index
 * into `options`, and the field names the highlighted option to screen readers.
 */
function Menu({ status, anchorRef, onChoose, onClose }: MenuProps) {
  const [query, setQuery] = useState('');
  const [highlight, setHighlight] = useState(-1);
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => field.current?.focus({ preventScroll: true }), []);
  const wanted = query.trim();
  // A blank query gives a null key, and the rows then come from the candidates in the status.
  // Since `wanted` is trimmed, adding a space at the end doesn't change the key.
  const found = useRead(wanted || null, () => boxApi().summaryModelSearch({ query: wanted }), {
    debounceMs: SEARCH_DEBOUNCE_MS,
  });
  const rows = listOf(wanted ? found.data?.models : status.candidates);
  // "None" sits at 0 and the models follow, so a highlight of 2 means rows[1]. The header option
  // relies on this when it tests for 0.
  const options = [null, ...rows];
  // Undefined means that nothing is highlighted, by -1 or by an index past the end, while null is
  // the highlighted "None". Tests must therefore compare with undefined and not with truthiness.
  const highlighted = options[highlight];

  const onKeyDown = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // Enter has no step but is handled further down; other keys go on to the field as typing.
    if (!step && event.key !== 'Enter') return;
    // Keeps the arrows from moving the text cursor to either end of the query.
    event.preventDefault();
    // Until the models are there, "None" is all that could be chosen, and a step down leads to one that is yet to come.
    if (found.loading) setHighlight(Math.max(highlight + (step ?? 0), -1));
    else if (step) setHighlight(moveMenuHighlight(highlight, step, options.length));
    else if (highlighted !== undefined) onChoose(highlighted);
  };
  const emptyText = found.loading ? 'Searching…' : wanted ? 'No models match' : 'No models available';

  return (
    <Dropdown
      open
      onClose={onClose}
      anchorRef={anchorRef}
      placement="below"
      align="start"
      width="wide"
      role="listbox"
      ariaLabel="Summary models"
      hook="brelo-summary-model-dropdown"
      search={
        <MenuSearch
          ref={field}
          value={query}
          placeholder="Search models"
          aria-label="Search summary models"
          aria-activedescendant={highlighted === undefined ? undefined : optionId(highlighted)}
          onKeyDown={onKeyDown}
          onChange={event => {
            setQuery(event.target.value);
            // The index belongs to the old rows. Kept, it would let Enter choose whatever model
            // lands in that place in the new ones.
            setHighlight(-1);
          }}
        />
      }
      header={
        <MenuOption
          id="none"
          label={NONE_LABEL}
          selected={status.state === 'opted-out'}
          active={highlight === 0}
          onSelect={() => onChoose(null)}
        />
      }
      footer={
        rows.length === 0 && (
          <div className={classes(styles.faint, styles.padded)}>
            {found.error ? <ErrorLine message={failureText(found.error, "Couldn't search")} /> : emptyText}
          </div>
        )
      }
    >
      {rows.map(model => (
        <MenuOption
          key={optionId(model)}
          id={optionId(model)}
          label={model.name}
          sub={model.priceLabel}
          selected={status.state === 'ok' && sameModel(status.current, model)}
          active={model === highlighted}
          onSelect={() => onChoose(model)}
          trailing={
            <>
              {model.recommended && (
                <Tag size="sm" tone="accent">
                  recommended
                </Tag>
              )}
              {model.qualityKnown === false && <Tag size="sm">not rated</Tag>}
            </>
          }
        />
      ))}
    </Dropdown>
  );
}
