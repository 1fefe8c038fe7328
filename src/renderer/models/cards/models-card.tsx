/** Every model of the chat engine: which is the default, and which may be a main agent or a subagent. */
import { Search } from 'lucide-react';
import { useDeferredValue, useEffect, useRef, useState } from 'react';
import type {
  ModelOverride,
  ModelsTableResult,
  ModelsTableRow,
  ModelsWriteReply,
} from '../../../shared/models.ts';
import { boxApi } from '../../foundation/api.ts';
import { LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { Field } from '../../foundation/kit/form.tsx';
import { ErrorLine, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { BreloLoader } from '../../foundation/kit/progress.tsx';
import { refreshModelCatalog } from '../../foundation/model-catalog.ts';
import { useStore } from '../../foundation/store/store.ts';
import { failureText, isUnknownChannelError } from '../../rules/failures.ts';
import { recordsIn, textIn } from '../../rules/values.ts';
import styles from './cards.module.css';
import { EditModelModal } from './edit-model-modal.tsx';
import { type IsDone, ModelsTable } from './models-table.tsx';
import { useModelList } from './use-model-list.ts';

/**
 * The key for a write that concerns no single row. It takes the place of a model's key in `write`,
 * so it must not be equal to one.
 */
const RETRY_KEY = '__retry__';

type Feedback = { kind: 'ok' | 'partial' | 'error'; message: string; retry?: boolean };

/**
 * A reply that isn't ok is an error whatever its outcome. An ok reply is 'partial' if it names an
 * outcome other than 'applied', and plain 'ok' if it says 'applied' or nothing. Only a partial one
 * can offer the retry.
 */
function feedbackOf({
  ok,
  outcome,
  message,
  retry,
}: Pick<ModelsWriteReply, 'ok' | 'outcome' | 'message' | 'retry'>): Feedback {
  const kind = !ok ? 'error' : outcome && outcome !== 'applied' ? 'partial' : 'ok';
  return { kind, message, retry: kind === 'partial' && retry === true };
}

const rowsOf = (table: ModelsTableResult | null) => recordsIn(table?.rows);

export function ModelsCard() {
  const models = useModelList('models', () => boxApi().modelsTable());
  const { data: table, loading, error, busy } = models;
  const [feedback, setFeedback] = useState<Feedback | null>(null);
  const [query, setQuery] = useState('');
  // `row` is the row as it was when the editor opened. `open` is separate, so that closing leaves
  // the modal mounted. `opening` goes up by one each time and is the modal's key: going from 2 to
  // 3 mounts a fresh one, without the fields typed before.
  const [edited, setEdited] = useState<{ row: ModelsTableRow; open: boolean; opening: number } | null>(null);
  // A save in flight sees the `edited` of the render it began in; through this ref it can also see
  // the present one.
  const latestEdited = useRef(edited);
  useEffect(() => {
    latestEdited.current = edited;
  });

  /** `isDone` judges the row with this key. */
  const write = async (
    key: string,
    call: () => Promise<ModelsWriteReply>,
    isDone: IsDone,
    tellsErrors = () => true,
  ) => {
    // A press on a row that is still busy leaves the message standing; any other press clears it.
    if (!busy.has(key)) setFeedback(null);
    // The last argument looks the key up in whatever table it is handed, and `isDone` then judges
    // that row. A key without a row, like the retry's, never counts as done.
    const reply = await models.write(key, call, held =>
      rowsOf(held).some(row => row.key === key && isDone(row)),
    );
    // Without a reply there is nothing to tell here; the editor puts its own words to that case.
    if (!reply) return;
    const next = feedbackOf(reply);
    // What another row has to say of a failure stays until the next press.
    if (reply.ok || tellsErrors())
      setFeedback(held => (next.kind === 'ok' && held && held.kind !== 'ok' ? held : next));
    // Partial outcomes come through here too, since their `ok` is true. The refresh isn't waited
    // for, and its failure is swallowed so that it doesn't look like a failure of the write.
    if (reply.ok) {
      refreshModelCatalog();
      // Composers without a model of their own take the default one from the configuration.
      void useStore
        .getState()
        .refresh()
        .catch(() => {});
    }
    return reply;
  };

  // With thousands of models the letters show before the rows.
  const wanted = useDeferredValue(query).trim().toLowerCase();
  // Only the query is put in lower case, so `searchText` has to arrive that way for a match. An
  // empty query is contained in every text and keeps all rows.
  const rows = rowsOf(table).filter(({ searchText }) => textIn(searchText).includes(wanted));
  const closeEditor = () => setEdited(held => held && { ...held, open: false });
  const legend = (
    <p className={styles.legend}>
      <b>Default</b> = the model of every session that hasn't chosen its own (exactly one; must be
      Main-available). <b>Main</b> = selectable as the chat main agent (off hides it from the composer's model
      picker). <b>Sub</b> = dispatchable as a subagent.
    </p>
  );
  // The box doesn't know this call, so there is no table to show. The return has to stay below the
  // hooks, which must run in the same order on every render.
  if (isUnknownChannelError(error)) {
    return (
      <>
        {legend}
        <UpdateBoxNote />
      </>
    );
  }
  // The feedback is keyed by its kind, so a change from status to alert mounts a new element with
  // the new role. The editor looks its row up in the whole table rather than the filtered `rows`,
  // so a search can't take it away, and falls back on the row it was opened with.
  return (
    <div className={styles.stack}>
      {legend}
      <p className={styles.line}>
        <span className={styles.caps}>Default</span>
        {table?.defaultLine ? (
          <>
            <b>{table.defaultLine.name}</b>
            <span className={styles.faint}>{table.defaultLine.providerID}</span>
          </>
        ) : (
          !loading && <i className={styles.faint}>No default set — opencode default (server decides)</i>
        )}
      </p>
      {error && <ErrorLine message={failureText(error)} />}
      {/* Its room is always there, so that no row moves under the pointer. */}
      <p
        key={feedback?.kind}
        role={feedback?.kind === 'error' ? 'alert' : 'status'}
        className={styles.feedback}
        data-kind={feedback?.kind}
      >
        {feedback?.message}{' '}
        {feedback?.retry && (
          <button
            type="button"
            className={LINK_BTN}
            onClick={() =>
              write(
                RETRY_KEY,
                () => boxApi().modelsRetrySubSync(),
                () => false,
              )
            }
          >
            Try again
          </button>
        )}
      </p>
      <div className={styles.search}>
        <Field
          ariaLabel="Search models"
          placeholder="Search models by name, provider, capability…"
          mono={false}
          leading={<Search size={14} />}
          value={query}
          onChange={event => setQuery(event.target.value)}
        />
      </div>
      {loading ? (
        <BreloLoader size="inline" label="Loading models" />
      ) : (
        <ModelsTable
          rows={rows}
          busy={busy}
          write={(key, call, isDone) => void write(key, call, isDone)}
          onEdit={row => setEdited({ row, open: true, opening: (edited?.opening ?? 0) + 1 })}
        />
      )}
      {edited && (
        <EditModelModal
          key={edited.opening}
          row={rowsOf(table).find(({ key }) => key === edited.row.key) ?? edited.row}
          open={edited.open}
          onCancel={closeEditor}
          onSave={async fields => {
            // Taken from the render in which Save was pressed, so the write stays with that model
            // whatever is opened later.
            const { key } = edited.row;
            // The user may have left a save that hangs, and be editing another model by now.
            const isLeft = () => latestEdited.current !== edited;
            // The test above compares objects, not keys: closing the editor, or opening it again
            // even for the same model, makes a new `edited` and counts as leaving.
            const save = () => boxApi().modelsSetOverride({ key, fields });
            // `isLeft` goes in as `tellsErrors`: as long as the editor is up, a failure is shown
            // there alone; once the user has left it, the card has to tell it.
            const reply = await write(key, save, row => isSaved(row, fields), isLeft);
            if (!reply?.ok) return reply ?? { message: "Couldn't save — try again." };
            // Without the check a late answer would shut the editor of the next model.
            if (!isLeft()) closeEditor();
            return null;
          }}
        />
      )}
    </div>
  );
}

/** Of a blank field the box keeps the provider's own, which can't be told from what stood there before. */
const isSaved = ({ editable }: ModelsTableRow, fields: ModelOverride): boolean =>
  (['name', 'description', 'context'] as const).every(
    field => fields[field].trim() === String(editable?.[field] ?? ''),
  );
