/*
 * Draws the models as a virtualised table whose rows send their changes upwards. The parent hands
 * in rows and the set of busy keys, and the table passes each row to `Cells`, binding its key to
 * `write` and the row to `onEdit`. Each control gives `write` two things: the call to the box, and
 * a test that tells from a later row whether the change took hold. What is ticked comes from the
 * row alone, so a change becomes visible when new rows arrive. The headings, the cells and the
 * empty row all have to agree on five columns.
 */
import { Pencil } from 'lucide-react';
import { type TableComponents, TableVirtuoso } from 'react-virtuoso';
import type { ModelsTableRow, ModelsWriteReply } from '../../../shared/models.ts';
import { boxApi } from '../../foundation/api.ts';
import { IconButton, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Checkbox, Choice } from '../../foundation/kit/form.tsx';
import { Pill, Tag } from '../../foundation/kit/labels.tsx';
import { FIRST_ROWS, useScroller } from '../../foundation/kit/long-list.tsx';
import styles from './cards.module.css';

/**
 * A first guess at a row's height, before rows are measured. It also sets how far beyond the
 * visible part rows are drawn: 6 × 50 = 300 pixels.
 */
const ROW_PX = 50;

/** Looks for a change whose answer was lost. */
export type IsDone = (row: ModelsTableRow) => boolean;

interface ModelsTableProps {
  rows: ModelsTableRow[];
  /** The rows whose controls take no press, but keep the focus. */
  busy: ReadonlySet<string>;
  /**
   * The key goes along separately, as it names the row to mark busy and the row `isDone` is to
   * judge.
   */
  write: (key: string, call: () => Promise<ModelsWriteReply>, isDone: IsDone) => void;
  onEdit: (row: ModelsTableRow) => void;
}

/** Draws only the rows in sight: some providers have thousands of models. */
export function ModelsTable({ rows, busy, write, onEdit }: ModelsTableProps) {
  // The table waits for the scroller, but the element with `place` must be there from the first
  // render, because the scroller is found through it.
  const { scroller, place } = useScroller();
  // Rows are keyed by model, not by position, so a search that shifts them keeps each element with
  // its model. The first render draws at most `FIRST_ROWS`, and no more than there are: an index
  // past the end would have no row.
  return (
    <div ref={place}>
      {scroller && (
        <TableVirtuoso
          customScrollParent={scroller}
          data={rows}
          context={{ busy }}
          components={PARTS}
          defaultItemHeight={ROW_PX}
          increaseViewportBy={6 * ROW_PX}
          initialItemCount={Math.min(rows.length, FIRST_ROWS)}
          skipAnimationFrameInResizeObserver
          computeItemKey={(_, row) => row.key}
          fixedHeaderContent={() => HEADINGS}
          itemContent={(_, row) => (
            <Cells
              row={row}
              busy={busy.has(row.key)}
              write={(call, isDone) => write(row.key, call, isDone)}
              onEdit={() => onEdit(row)}
            />
          )}
        />
      )}
    </div>
  );
}

/**
 * The last cell is empty because the edit buttons below it need no heading, but it has to be there
 * to fill the fifth column.
 */
const HEADINGS = (
  <tr>
    <th>Model</th>
    <th>
      Default<small>main</small>
    </th>
    <th>
      Main<small>agent</small>
    </th>
    <th>
      Sub<small>agent</small>
    </th>
    <td />
  </tr>
);

/**
 * Has to stay outside the component. Parts created during a render would be new component types
 * each time, and React would mount the whole table anew, losing focus. For the same reason `busy`
 * reaches the rows through `context` and not through a closure.
 */
const PARTS: TableComponents<ModelsTableRow, Pick<ModelsTableProps, 'busy'>> = {
  Table: ({ children }) => <table className={classes(styles.table, styles.models)}>{children}</table>,
  // Without the style that would keep it in sight.
  TableHead: ({ ref, children }) => <thead ref={ref}>{children}</thead>,
  // The remaining props must land on the `tr`, since the virtual list measures and identifies its
  // rows by the attributes among them. `context` and `item` are taken out because they are no
  // attributes of an element.
  TableRow: ({ context, item, ...row }) => (
    <tr
      {...row}
      className={classes(item.deprecatedLocked && styles.locked)}
      aria-busy={context.busy.has(item.key)}
    />
  ),
  /** In the place of the rows out of sight. */
  FillerRow: ({ height }) => (
    <tr aria-hidden className={styles.filler}>
      <td style={{ height }} />
    </tr>
  ),
  // Shown when `rows` is empty, which includes a search that matches nothing.
  EmptyPlaceholder: () => (
    <tbody>
      <tr>
        <td colSpan={5} className={styles.faint}>
          No models found
        </td>
      </tr>
    </tbody>
  ),
};

interface CellsProps {
  row: ModelsTableRow;
  busy: boolean;
  /**
   * Already bound to this row's key by `ModelsTable`.
   */
  write: (call: () => Promise<ModelsWriteReply>, isDone: IsDone) => void;
  onEdit: () => void;
}

/**
 * `locked` switches the controls off, except the link that lifts the lock. `busy` is weaker: it
 * disables that link and stops the edit button, while the radio and the checkboxes stay enabled
 * and pass their press on to `write`. Each test compares with the value asked for, so switching
 * Main off is done when `held.isMain` is false. Tiers without a tone of their own are neutral.
 */
function Cells({ row, busy, write, onEdit }: CellsProps) {
  const { key, name, tier, deprecatedLocked: locked } = row;
  return (
    <>
      <td>
        <p className={styles.line}>
          <b>{name}</b>
          <span className={styles.faint}>{row.providerID}</span>
          {row.contextLabel && <Tag size="sm">{row.contextLabel}</Tag>}
          {row.deprecated && <Tag size="sm">deprecated</Tag>}
          {tier && (
            <Pill
              border
              tone={tier === 'fast' ? 'ok' : tier === 'balanced' || tier === 'deep' ? 'accent' : 'neutral'}
            >
              {tier}
            </Pill>
          )}
        </p>
        {row.description && <p className={styles.help}>{row.description}</p>}
        {locked && (
          <button
            type="button"
            className={LINK_BTN}
            disabled={busy}
            onClick={() =>
              write(
                () => boxApi().modelsOptIn({ keys: [key] }),
                held => !held.deprecatedLocked,
              )
            }
          >
            Enable deprecated (also registers as a subagent)
          </button>
        )}
      </td>
      <td>
        <Choice
          type="radio"
          name="default-model"
          aria-label={`Make ${name} the default`}
          title={row.defaultHint || 'Set as default main model'}
          checked={row.isDefault}
          disabled={locked || !row.canMakeDefault}
          onChange={() =>
            write(
              () => boxApi().modelsSetDefault({ key }),
              held => held.isDefault,
            )
          }
        />
      </td>
      <td>
        <Checkbox
          ariaLabel={`Main availability for ${name}`}
          checked={row.isMain}
          disabled={locked}
          onChange={on =>
            write(
              () => boxApi().modelsSetMain({ key, on }),
              held => held.isMain === on,
            )
          }
        />
      </td>
      <td>
        <Checkbox
          ariaLabel={`Sub availability for ${name}`}
          checked={row.isSub}
          disabled={locked}
          onChange={on =>
            write(
              () => boxApi().modelsSetSub({ key, on }),
              held => held.isSub === on,
            )
          }
        />
      </td>
      <td>
        <IconButton
          label={`Edit ${name}`}
          title="Edit name / description / context"
          icon={<Pencil />}
          disabled={locked}
          onClick={() => busy || onEdit()}
        />
      </td>
    </>
  );
}
