/** Every model of the chat engine: which is the default, and which may be a main agent or a subagent. */
import { Pencil, Search } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { ModelsTableResult, ModelsTableRow, ModelsWriteReply } from '../../../shared/models.ts';
import { boxApi } from '../../foundation/api.ts';
import { IconButton, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Checkbox, Choice, Field } from '../../foundation/kit/form.tsx';
import { Pill, Tag } from '../../foundation/kit/labels.tsx';
import { ErrorLine, UPDATE_BOX_NOTE_TEXT, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { BreloLoader } from '../../foundation/kit/progress.tsx';
import { refreshModelCatalog } from '../../foundation/model-catalog.ts';
import { useStore } from '../../foundation/store/store.ts';
import { failureText, isUnknownChannelError } from '../../rules/failures.ts';
import { recordsIn, textIn } from '../../rules/values.ts';
import styles from './cards.module.css';
import { EditModelModal } from './edit-model-modal.tsx';
import { useModelList } from './use-model-list.ts';
import { useOneWrite, verdictOf } from './use-one-write.ts';

const RETRY_KEY = '__retry__';

type Feedback = { kind: 'ok' | 'partial' | 'error'; message: string; retry?: boolean };

function feedbackOf({ ok, outcome, message, retry }: ModelsWriteReply): Feedback {
  const kind = !ok ? 'error' : outcome && outcome !== 'applied' ? 'partial' : 'ok';
  return { kind, message: textIn(message), retry: kind === 'partial' && retry === true };
}

const rowsOf = (table: ModelsTableResult | null) => recordsIn(table?.rows);

/** Copies the new default model into the store, from where composers without a model of their own take it. */
function takeOver(table: ModelsTableResult): void {
  const row = rowsOf(table).find(({ key }) => key === table.defaultKey);
  useStore.setState({ defaultModel: row ? { providerID: row.providerID, modelID: row.modelID } : null });
  refreshModelCatalog();
}

export function ModelsCard() {
  const { list: table, loading, error, show } = useModelList('models', () => boxApi().modelsTable());
  const { busyKey, exclusively, toastIfGone } = useOneWrite();
  const [feedback, setFeedback] = useState<Feedback | null>(null);
  const [query, setQuery] = useState('');
  const [edited, setEdited] = useState<{ row: ModelsTableRow; open: boolean; opening: number } | null>(null);
  const latestEdited = useRef(edited);
  useEffect(() => {
    latestEdited.current = edited;
  });

  /** Nothing comes back when the write was dropped or got no answer. */
  const write = (key: string, call: () => Promise<ModelsWriteReply>, tellsErrors = () => true) =>
    exclusively(key, async () => {
      setFeedback(null);
      try {
        const reply = verdictOf(await call());
        if (reply.ok && reply.table) takeOver(reply.table);
        show(reply.ok ? reply.table : undefined);
        if (reply.ok || tellsErrors()) setFeedback(feedbackOf(reply));
        if (!reply.ok || reply.retry) toastIfGone(textIn(reply.message));
        return reply;
      } catch (failure) {
        show();
        const message = isUnknownChannelError(failure)
          ? UPDATE_BOX_NOTE_TEXT
          : `Couldn't save — ${failureText(failure)}`;
        if (tellsErrors()) setFeedback({ kind: 'error', message });
        toastIfGone(message);
      }
    });

  const wanted = query.trim().toLowerCase();
  const rows = rowsOf(table).filter(({ searchText }) => textIn(searchText).includes(wanted));
  const closeEditor = () => setEdited(held => held && { ...held, open: false });
  const legend = (
    <p className={styles.legend}>
      <b>Default</b> = the model new & cleared sessions start on (exactly one; must be Main-available).{' '}
      <b>Main</b> = selectable as the chat main agent (off hides it from the composer's model picker).{' '}
      <b>Sub</b> = dispatchable as a subagent.
    </p>
  );
  if (isUnknownChannelError(error)) {
    return (
      <>
        {legend}
        <UpdateBoxNote />
      </>
    );
  }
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
            onClick={() => write(RETRY_KEY, () => boxApi().modelsRetrySubSync())}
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
        <table className={classes(styles.table, styles.models)}>
          <thead>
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
          </thead>
          <tbody>
            {rows.map(row => (
              <Row
                key={row.key}
                row={row}
                busy={busyKey === row.key}
                write={call => void write(row.key, call)}
                onEdit={() => setEdited({ row, open: true, opening: (edited?.opening ?? 0) + 1 })}
              />
            ))}
            {rows.length === 0 && (
              <tr>
                <td colSpan={5} className={styles.faint}>
                  No models found
                </td>
              </tr>
            )}
          </tbody>
        </table>
      )}
      {edited && (
        <EditModelModal
          key={edited.opening}
          row={edited.row}
          open={edited.open}
          onCancel={closeEditor}
          onSave={async fields => {
            const { key } = edited.row;
            // The user may have left a save that hangs, and be editing another model by now.
            const isLeft = () => latestEdited.current !== edited;
            const reply = await write(key, () => boxApi().modelsSetOverride({ key, fields }), isLeft);
            if (!reply?.ok) return reply ?? { message: "Couldn't save — try again." };
            if (!isLeft()) closeEditor();
            return null;
          }}
        />
      )}
    </div>
  );
}

interface RowProps {
  row: ModelsTableRow;
  /** Its controls take no press meanwhile, but keep the focus. */
  busy: boolean;
  write: (call: () => Promise<ModelsWriteReply>) => void;
  onEdit: () => void;
}

function Row({ row, busy, write, onEdit }: RowProps) {
  const { key, name, tier, deprecatedLocked: locked } = row;
  return (
    <tr className={classes(locked && styles.locked)} aria-busy={busy}>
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
            onClick={() => write(() => boxApi().modelsOptIn({ keys: [key] }))}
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
          onChange={() => write(() => boxApi().modelsSetDefault({ key }))}
        />
      </td>
      <td>
        <Checkbox
          ariaLabel={`Main availability for ${name}`}
          checked={row.isMain}
          disabled={locked}
          onChange={on => write(() => boxApi().modelsSetMain({ key, on }))}
        />
      </td>
      <td>
        <Checkbox
          ariaLabel={`Sub availability for ${name}`}
          checked={row.isSub}
          disabled={locked}
          onChange={on => write(() => boxApi().modelsSetSub({ key, on }))}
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
    </tr>
  );
}
