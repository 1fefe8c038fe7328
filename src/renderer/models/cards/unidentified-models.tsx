/** Models of custom endpoints that the box can't place in the catalogue. Auto passes them over until the user has. */
import { useState } from 'react';
import type { CatalogueEntry } from '../../../shared/catalogue.ts';
import type { Declaration, UnidentifiedList, UnidentifiedRow } from '../../../shared/models.ts';
import { boxApi } from '../../foundation/api.ts';
import { LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { ChipGroup } from '../../foundation/kit/chips.tsx';
import { Eyebrow } from '../../foundation/kit/eyebrow.tsx';
import { Card } from '../../foundation/kit/layout.tsx';
import { ErrorLine, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { SettingsRow } from '../../foundation/kit/settings-row.tsx';
import { forgetWriting, writtenAt } from '../../foundation/writing.ts';
import { isUnknownChannelError } from '../../rules/failures.ts';
import { listOf } from '../../rules/values.ts';
import { useRoutingCatalog } from '../identity/routing-catalog.ts';
import styles from './cards.module.css';
import { IdentifyEditor, identityPlace, type SaveError } from './identify-editor.tsx';
import { type ModelList, useModelList } from './use-model-list.ts';

/**
 * The key names both the stored read and the row turns, so users of this hook share them.
 */
export const useUnidentifiedModels = () =>
  useModelList('modelsWeCouldntIdentify', () => boxApi().modelsUnidentified());

/**
 * Draws the list that `useUnidentifiedModels` reads and sends each row's declaration through its
 * `write`. Success and failure are kept here and not in the rows, because a row that has been
 * identified leaves the list and couldn't show its own success.
 */
export function ModelsWeCouldntIdentify({ data: list, error, busy, write }: ModelList<UnidentifiedList>) {
  const { entries } = useRoutingCatalog();
  const [notice, setNotice] = useState<string | null>(null);
  // Holds one failure, marked with the key of its row so that only that row shows it. A later
  // failure in another row takes its place.
  const [saveError, setSaveError] = useState<(SaveError & { key: string }) | null>(null);

  const declare = async (key: string, declaration: Declaration) => {
    // Must come before the state is touched: a second press would otherwise wipe messages although
    // no new write begins.
    if (busy.has(key)) return;
    // A new try clears the row's own error and leaves that of another row standing.
    setSaveError(held => (held?.key === key ? null : held));
    setNotice(null);
    // Should the reply be lost, the change counts as made once the reloaded list no longer has a
    // row with this key.
    const reply = await write(
      key,
      () => boxApi().modelsDeclare({ key, ...declaration }),
      held => !listOf(held.rows).some(row => row.key === key),
    );
    // The draft is dropped only on success, so a refused one can be corrected. A success found
    // through the reload has an empty message, which shows no notice. No reply at all means the
    // row was already being written, and nothing changes.
    if (reply?.ok) {
      forgetWriting(identityPlace(key));
      setNotice(reply.message);
    } else if (reply) setSaveError({ key, field: reply.field, message: reply.message });
  };

  const isTooOld = isUnknownChannelError(error);
  const rows = listOf(list?.rows);
  // Nothing to show hides the section, but a notice keeps it after the last row has gone, so the
  // user can still read that it worked. A list marked as unsupported stays too, for its
  // explanation.
  if (!isTooOld && (!list || (list.supported !== false && rows.length === 0 && !notice))) return null;
  return (
    <section>
      <Eyebrow>Models we couldn't identify</Eyebrow>
      <Card>
        {isTooOld || !list ? (
          <UpdateBoxNote />
        ) : (
          <div className={styles.stack}>
            <p className={styles.intro}>{list.intro}</p>
            {notice && (
              <p role="status" className={styles.ok}>
                {notice}
              </p>
            )}
            {list.supported !== false && rows.length > 0 && (
              <div className={styles.ruled}>
                {rows.map(row => (
                  <EndpointRow
                    key={row.key}
                    row={row}
                    entries={entries}
                    busy={busy.has(row.key)}
                    error={saveError?.key === row.key ? saveError : null}
                    onDeclare={declaration => void declare(row.key, declaration)}
                  />
                ))}
              </div>
            )}
            <p className={styles.help}>{list.supported === false ? list.unavailableText : list.footer}</p>
          </div>
        )}
      </Card>
    </section>
  );
}

interface EndpointRowProps {
  row: UnidentifiedRow;
  entries: CatalogueEntry[];
  busy: boolean;
  error: SaveError | null;
  onDeclare: (declaration: Declaration) => void;
}

/**
 * Shows one of three things: chips to pick from, the editor, or the Confirm and Change links.
 * Chips win over the editor, even while `editing` is set.
 */
function EndpointRow({ row, entries, busy, error, onDeclare }: EndpointRowProps) {
  const place = identityPlace(row.key);
  // A draft still held for this row reopens the editor on mount, so leaving the page in mid-edit
  // doesn't hide what was written.
  const [editing, setEditing] = useState(() => writtenAt(place) !== undefined);
  // The draft has to go as well, or the next mount would find it and open the editor again.
  const cancel = () => {
    forgetWriting(place);
    setEditing(false);
  };
  const offers = (action: UnidentifiedRow['actions'][number]) => listOf(row.actions).includes(action);
  const hasChips = offers('pick') && row.chips;
  // Such a row has no links to fall back on, so its editor gets no cancel and starts empty. One
  // opened through Change starts from the catalogue entry that the row now points to, if there is
  // one.
  const mustIdentify = offers('pick') || offers('identify');
  const link = (label: string, onClick: () => void) => (
    <button type="button" className={LINK_BTN} disabled={busy} onClick={onClick}>
      {label}
    </button>
  );
  return (
    <SettingsRow name={row.label} help={row.help}>
      {!hasChips && (mustIdentify || editing) ? (
        <IdentifyEditor
          place={place}
          entries={entries}
          initial={(!mustIdentify && entries.find(({ id }) => id === row.catalogId)) || null}
          busy={busy}
          error={error}
          onSave={form => onDeclare({ form })}
          onCancel={mustIdentify ? undefined : cancel}
        />
      ) : (
        <div className={styles.choices}>
          {hasChips ? (
            <ChipGroup
              label={`Which model is ${row.label}?`}
              options={listOf(row.candidates).map(({ id, name }) => ({ value: id, label: name || id }))}
              value={null}
              onChange={catalogId => onDeclare({ catalogId })}
            />
          ) : (
            <div className={styles.end}>
              {offers('confirm') && link('Confirm', () => onDeclare({ catalogId: row.catalogId ?? '' }))}
              {offers('change') && link('Change', () => setEditing(true))}
            </div>
          )}
          {error && <ErrorLine message={error.message} />}
        </div>
      )}
    </SettingsRow>
  );
}
