/** Which repositories to clone, and where to. */

import { Search } from 'lucide-react';
import { type KeyboardEvent, memo, useDeferredValue, useMemo, useRef, useState } from 'react';
import { useStore as useStoreOf } from 'zustand';
import type { ForgeRepo } from '../../../shared/forge.ts';
import { nowMs } from '../../foundation/clock.ts';
import { Button, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { Checkbox, Field } from '../../foundation/kit/form.tsx';
import { LEFT_BY_CLICK } from '../../foundation/kit/keys-after-click.ts';
import { ListRow } from '../../foundation/kit/layout.tsx';
import { Callout } from '../../foundation/kit/notes.tsx';
import { BreloLoader } from '../../foundation/kit/progress.tsx';
import { ScrollFrame } from '../../foundation/kit/scroll-frame.tsx';
import { Select } from '../../foundation/kit/select.tsx';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import { countOf, formatAge } from '../../rules/format.ts';
import { isFiniteNum } from '../../rules/values.ts';
import { type Cloning, filterRepos, ownersOf } from './cloning.ts';
import styles from './github.module.css';
import { PanelHeader } from './panel-parts.tsx';

/**
 * Holds no choices itself: list, search, owner, ticks and folder are in the Cloning's store. They
 * are therefore still there when the user comes back from a failed clone or from another session.
 */
export function RepoPicker({ cloning, onBack }: { cloning: Cloning; onBack: () => void }) {
  const { repos, listError, search, owner, ticked, root } = useStoreOf(cloning.store);
  // Merges, so each handler below names just the field that it changes.
  const set = cloning.store.setState;
  const owners = useMemo(() => ownersOf(repos ?? []), [repos]);
  // The field shows `search` at once, while the rows follow with this deferred value. Typing stays
  // quick in a long list, and the rows may lag behind by a moment.
  const query = useDeferredValue(search);
  // The elements are built anew when the list, the filter or the ticks change. A tick gives every
  // row new props to compare, but only the row whose `ticked` differs is drawn again, because the
  // repository and the toggle function are the same objects as before.
  const rows = useMemo(
    () =>
      filterRepos(repos ?? [], owner, query).map(repo => (
        <RepoRow
          key={repo.fullName}
          repo={repo}
          ticked={ticked.has(repo.fullName)}
          onToggle={cloning.toggle}
        />
      )),
    [repos, owner, query, ticked, cloning],
  );
  // Counts ticked repositories that the filter hides, too, because run clones those as well. With
  // two ticked and one of them filtered out, the button still says 2.
  const count = cloning.selected.length;

  // The empty value stands for all owners, just as filterRepos reads it.
  const ownerFilter = (
    <div className={styles.owners}>
      <Select
        label="Filter by owner"
        options={[
          { value: '', label: 'All owners' },
          ...owners.map(name => ({ value: name, label: `@${name}` })),
        ]}
        value={owner}
        onChange={name => set({ owner: name })}
      />
    </div>
  );
  // The list has three states besides its rows: loading while there is neither a list nor an
  // error, an error in the header, and a note when the list is there but nothing in it matches.
  // Cloning needs at least one tick and a folder that isn't blank.
  return (
    <ScrollFrame
      bodyClassName={styles.rows}
      header={
        <>
          <PanelHeader title="Clone a repository" trailing={ownerFilter} />
          <div className={styles.search}>
            <Field
              ariaLabel="Search repositories"
              placeholder={`Search ${repos ? countOf(repos.length, 'repository', 'repositories') : 'repositories'}…`}
              mono={false}
              leading={<Search size={14} />}
              inputRef={takeFocus}
              value={search}
              onChange={event => set({ search: event.target.value })}
            />
            {listError && <Callout tone="danger">{listError}</Callout>}
          </div>
        </>
      }
      footer={
        <div className={styles.footer}>
          <CloneRoot root={root} onChange={next => set({ root: next })} />
          <div className={styles.actions}>
            <Button tone="primary" disabled={count === 0 || !root.trim()} onClick={() => void cloning.run()}>
              Clone {count} selected
            </Button>
            <Button tone="ghost" onClick={onBack}>
              Back
            </Button>
          </div>
        </div>
      }
    >
      {!repos && !listError && (
        <p className={styles.note}>
          <BreloLoader /> Loading repositories…
        </p>
      )}
      {repos && rows.length === 0 && <p className={styles.note}>No repositories match.</p>}
      {rows}
    </ScrollFrame>
  );
}

interface RepoRowProps {
  repo: ForgeRepo;
  ticked: boolean;
  onToggle: (fullName: string) => void;
}

/**
 * The memo pays off as long as the props keep their identity, so `onToggle` must be a stable
 * function that takes the name, not a closure made for each row.
 */
const RepoRow = memo(
  ({ repo: { name, fullName, description, pushedAt }, ticked, onToggle }: RepoRowProps) => (
    <ListRow
      className={styles.row}
      leading={<Checkbox checked={ticked} ariaLabel={`Clone ${name}`} onChange={() => onToggle(fullName)} />}
      name={name}
      secondary={description || '—'}
      trailing={isFiniteNum(pushedAt) ? formatAge(nowMs() - pushedAt) : '—'}
      title={fullName}
      pointerOnly
      onClick={() => onToggle(fullName)}
    />
  ),
);

/**
 * Each keystroke goes straight to the store, so there is nothing to confirm or undo: leaving the
 * field just ends the editing. A blank folder shows the warning here and disables the clone button
 * of the picker.
 */
function CloneRoot({ root, onChange }: { root: string; onChange: (root: string) => void }) {
  const [editing, setEditing] = useState(false);
  // The button that takes the focus after Enter. It is drawn in both states, so it is there when
  // the field goes.
  const change = useRef<HTMLButtonElement>(null);
  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter accepts its suggestion and must not end the
    // editing.
    if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
    // Without this, the same Enter could press the button that is focused next and open the field
    // again.
    event.preventDefault();
    // Moving the focus blurs the field, and its onBlur ends the editing. The focus would be lost
    // if the field were removed while it had it.
    change.current?.focus();
  };
  return (
    <div className={styles.root}>
      <span>Clone into</span>
      {editing ? (
        <Field
          {...LEFT_BY_CLICK}
          ariaLabel="Clone into"
          inputRef={takeFocus}
          value={root}
          onChange={event => onChange(event.target.value)}
          onKeyDown={onKeyDown}
          onBlur={() => setEditing(false)}
        />
      ) : (
        root.trim() && (
          <button
            type="button"
            className={styles.cut}
            title="Change clone root"
            onClick={() => setEditing(true)}
          >
            <code>{root}</code>
          </button>
        )
      )}
      <button type="button" ref={change} className={LINK_BTN} onClick={() => setEditing(true)}>
        change
      </button>
      {!editing && !root.trim() && <span className={styles.warning}>Set a clone folder</span>}
    </div>
  );
}
