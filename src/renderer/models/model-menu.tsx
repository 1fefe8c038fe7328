/** The searchable list of models that opens wherever one is picked. */
import { SlidersHorizontal } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useEffect, useMemo, useRef, useState } from 'react';
import type { ProviderModel } from '../../shared/chat.ts';
import type { ModelRef } from '../../shared/config.ts';
import { LINK_BTN } from '../foundation/kit/buttons.tsx';
import { Tag } from '../foundation/kit/labels.tsx';
import { LongList, type LongListHandle } from '../foundation/kit/long-list.tsx';
import { Dropdown, MenuHeading, MenuItem, MenuOption, MenuSearch } from '../foundation/kit/menu.tsx';
import { raisePageEvent } from '../foundation/page-events.ts';
import { moveMenuHighlight } from '../rules/keyboard.ts';
import { type ModelGroups, modelKey, selectionKey } from '../rules/models.ts';
import { listModels } from './list-models.ts';
import styles from './model-menu.module.css';
import { filterModelGroups, formatModelContextSize } from './model-search.ts';

export interface ModelMenuProps {
  open: boolean;
  anchorRef: RefObject<HTMLElement | null>;
  /** Null while they load. */
  groups: ModelGroups | null;
  modelOverride?: ModelRef | null;
  defaultModel: ModelRef | null;
  /** Null is the default row. */
  onSelect: (selection: ModelRef | null) => void;
  onClose: () => void;
  /** Takes the place of the default row's own texts. */
  defaultRow?: { label: string; sub?: string };
  /**
   * Keys in the form that modelKey gives, such as 'a/old'. These models show as locked rows.
   */
  disabledKeys?: readonly string[];
  /**
   * Without it a locked row has no button to enable it.
   */
  onEnableDeprecated?: (key: string) => void;
  autoActive?: boolean;
  /** Without it there is no Auto row. */
  onSelectAuto?: () => void;
  presetLabel?: string | null;
  /**
   * Shown only while autoActive is set.
   */
  autoReason?: string | null;
  footerNote?: string;
}

/**
 * Given to LongList as the height of a row, and headings and locked models are rows too.
 */
const ROW_PX = 35;

interface Row {
  /** Unique in the menu. */
  id: string;
  label: string;
  sub?: string;
  tag?: string | null;
  selected: boolean;
  pick: () => void;
}

/**
 * Two kinds of rows share one way of drawing and picking: the fixed head rows, which the search
 * doesn't filter, and the models from listModels. Focus stays in the search field, whose key
 * handler moves a highlight kept as a row id; aria-activedescendant tells assistive technology
 * which row that is.
 */
export function ModelMenu({
  open,
  anchorRef,
  groups,
  modelOverride,
  defaultModel,
  onSelect,
  onClose,
  defaultRow,
  disabledKeys = [],
  onEnableDeprecated,
  autoActive = false,
  onSelectAuto,
  presetLabel,
  autoReason,
  footerNote,
}: ModelMenuProps) {
  const [query, setQuery] = useState('');
  /** The id of the row that the arrow keys have reached. */
  const [highlighted, setHighlighted] = useState<string | null>(null);
  const search = useRef<HTMLInputElement>(null);
  // Lets the user type at once; preventScroll keeps the page from jumping to the field.
  useEffect(() => search.current?.focus({ preventScroll: true }), []);

  const list = useRef<LongListHandle>(null);
  // The search runs before the ids are given out, so the number in an id such as 'a/one 2' holds
  // for this query only. Null groups give an empty list.
  const listed = useMemo(
    () => listModels(groups && filterModelGroups(groups, query), disabledKeys),
    [groups, query, disabledKeys],
  );
  // Headings and locked models are left out here, which is why the arrow keys and Enter pass them
  // by.
  const free = listed.filter(row => row.kind === 'model');
  // Who types a name and presses Enter gets the first that bears it.
  const current = highlighted ?? (query.trim() && free[0] ? free[0].id : null);
  const overrideKey = modelOverride && selectionKey(modelOverride);

  // The default row is selected only with neither Auto nor an override. Under Auto an override
  // marks its own row as well, beside the Auto row.
  const headRows: Row[] = [
    {
      id: 'server-default',
      label: defaultRow?.label ?? 'Server default',
      sub: defaultRow?.sub ?? describeDefault(groups, defaultModel),
      selected: !autoActive && !modelOverride,
      pick: () => onSelect(null),
    },
  ];
  // Goes in front of the default row, and so becomes the first stop of the arrow keys.
  if (onSelectAuto) {
    headRows.unshift({
      id: 'auto',
      label: 'Auto — Brelo picks per task',
      sub: autoActive
        ? `${presetLabel || 'Auto'} · ${autoReason || 'chooses when the turn starts'}`
        : 'Chooses a model per task, never mid-turn',
      tag: 'auto',
      selected: autoActive,
      pick: onSelectAuto,
    });
  }
  // The id comes from the list, not from the model, so a model in two groups has two separate
  // rows. Both show as selected, since that goes by the model's key.
  const rowOf = ({ id, model }: { id: string; model: ProviderModel }): Row => ({
    id,
    label: model.name,
    tag: formatModelContextSize(model.limit?.context),
    selected: modelKey(model) === overrideKey,
    pick: () => onSelect({ providerID: model.providerID, modelID: model.id }),
  });

  // Clicks and Enter both end here, so either way the menu closes after the pick.
  const pick = (row: Row) => {
    row.pick();
    onClose();
  };
  const draw = (row: Row) => (
    <MenuOption
      key={row.id}
      id={row.id}
      label={row.label}
      sub={row.sub}
      selected={row.selected}
      active={row.id === current}
      trailing={
        row.tag && (
          <Tag size="sm" tone={row.selected ? 'accent' : 'default'}>
            {row.tag}
          </Tag>
        )
      }
      onSelect={() => pick(row)}
    />
  );

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes text, Enter and the arrow keys belong to it; without this,
    // confirming a word would pick a model.
    if (event.nativeEvent.isComposing) return;
    if (event.key === 'Escape') {
      event.preventDefault();
      onClose();
      return;
    }
    // Any other key has no step and returns before preventDefault, so it still types into the
    // field. For the arrow keys the default would move the text cursor.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step && event.key !== 'Enter') return;
    event.preventDefault();
    // Must follow the order on screen: head rows first, then the models. It has at least the
    // default row, so a step finds somewhere to go even when no model matches.
    const rows = [...headRows, ...free.map(rowOf)];
    // Starts from current, not highlighted, so after a search the arrow keys go on from the first
    // match. It is -1 when no row is reached, and Enter then does nothing.
    const at = rows.findIndex(({ id }) => id === current);
    if (step) highlight(rows[moveMenuHighlight(at, step, rows.length)]?.id ?? null);
    else if (rows[at]) pick(rows[at]);
  };
  // Looks the id up again because positions differ: with an Auto row, the first model is at 2
  // among the rows of the arrow keys, but at 1 in the list, after its heading. Head rows aren't in
  // the list, give -1 and need no scrolling.
  const highlight = (id: string | null) => {
    setHighlighted(id);
    const at = listed.findIndex(row => row.id === id);
    if (at >= 0) list.current?.show(at);
  };

  const manageModels = () => {
    raisePageEvent('brelo-open-settings', { section: 'models' });
    onClose();
  };

  return (
    <Dropdown
      open={open}
      onClose={onClose}
      anchorRef={anchorRef}
      placement="above"
      align="start"
      width="wide"
      role="listbox"
      ariaLabel="Models"
      hook="brelo-model-dropdown"
      search={
        <MenuSearch
          ref={search}
          value={query}
          placeholder="Search models"
          aria-label="Search models"
          aria-activedescendant={current ?? undefined}
          onChange={event => {
            // The highlight goes with the old query: its row may be gone, or its id may now belong
            // to another row of the same model.
            setQuery(event.target.value);
            setHighlighted(null);
          }}
          onKeyDown={onKeyDown}
        />
      }
      header={headRows.map(draw)}
      footer={
        <>
          {footerNote && <p className={styles.note}>{footerNote}</p>}
          <MenuItem role="button" icon={<SlidersHorizontal />} tabIndex={0} onSelect={manageModels}>
            Manage models…
          </MenuItem>
        </>
      }
    >
      {listed.length > 0 ? (
        <LongList ref={list} rows={listed} rowPx={ROW_PX} keyOf={({ id }) => id}>
          {row => (
            <div className={styles.row}>
              {row.kind === 'provider' && <MenuHeading>{row.name}</MenuHeading>}
              {row.kind === 'locked' && <LockedModel model={row.model} onEnable={onEnableDeprecated} />}
              {row.kind === 'model' && draw(rowOf(row))}
            </div>
          )}
        </LongList>
      ) : (
        <p className={styles.note}>{emptyText(groups, query)}</p>
      )}
    </Dropdown>
  );
}

/**
 * Also says 'opencode decides' while the groups load, or when the default model is in none of
 * them.
 */
function describeDefault(groups: ModelGroups | null, defaultModel: ModelRef | null): string {
  const key = defaultModel && selectionKey(defaultModel);
  const model = groups?.flatMap(([, models]) => models).find(candidate => modelKey(candidate) === key);
  return model ? `${model.name} · set in Settings` : 'opencode decides';
}

/**
 * Called only when no row is listed. A query of blanks counts as none.
 */
function emptyText(groups: ModelGroups | null, query: string): string {
  if (!groups) return 'Loading…';
  return query.trim() ? 'No models match' : 'No models';
}

interface LockedModelProps {
  model: ProviderModel;
  onEnable?: (key: string) => void;
}

/**
 * Takes no part in the highlight and doesn't go through pick, so enabling leaves the menu open.
 * The key it passes has the same form as those in disabledKeys.
 */
const LockedModel = ({ model, onEnable }: LockedModelProps) => (
  <div className={styles.locked}>
    {/* biome-ignore lint/a11y/useFocusableInteractive: it can't be picked. */}
    <span role="option" aria-selected={false} aria-disabled="true">
      {model.name}
    </span>
    <Tag size="sm">deprecated</Tag>
    {onEnable && (
      <button
        type="button"
        role="option"
        aria-selected={false}
        className={LINK_BTN}
        title={`Enable ${model.name} despite deprecation`}
        onClick={() => onEnable(modelKey(model))}
      >
        Enable deprecated
      </button>
    )}
  </div>
);
