/** The model chip under the composer: which model the next prompt goes to, its effort and its fast twin. */
import { ChevronDown, Sparkle, Zap, ZapOff } from 'lucide-react';
import { useRef, useState } from 'react';
import type { ModelSelection, ProviderModel } from '../../shared/chat.ts';
import type { ModelRef } from '../../shared/config.ts';
import { LINK_BTN } from '../foundation/kit/buttons.tsx';
import { SplitChip } from '../foundation/kit/chips.tsx';
import { classes } from '../foundation/kit/classes.ts';
import { Placeholder } from '../foundation/kit/progress.tsx';
import { titleCase } from '../rules/format.ts';
import { resolveActiveModel, resolveFastToggle, selectionKey } from '../rules/models.ts';
import { EffortMenu } from './effort-menu.tsx';
import { ModelMenu } from './model-menu.tsx';
import styles from './model-picker.module.css';
import { useModelsPicker } from './picker-view.ts';

/** The latest change of model by the router. */
export interface RoutedNotice {
  reason: string;
  /** The model it was routed away from. */
  incumbent: ModelRef | null;
}

/**
 * The owner holds the choice: each pick leaves through a callback and comes back as new props. The
 * picker itself keeps just which menu is open.
 */
export interface ModelPickerProps {
  /** Shown when the model isn't in the list. */
  modelLabel?: string | null;
  /** Null while they load. */
  models: ProviderModel[] | null;
  /**
   * Its variant is the effort shown in the right half; null means that neither model nor effort
   * was chosen.
   */
  modelOverride: ModelSelection | null;
  /**
   * Left out of the lookup while Auto is on, so the chip doesn't pass the default off as the
   * router's pick.
   */
  defaultModel: ModelRef | null;
  onOptInModel?: (key: string) => void;
  onSelect: (selection: ModelSelection | null) => void;
  /** A short name in place of the model's own. */
  labelOverride?: string | null;
  auto?: boolean;
  autoReason?: string | null;
  /** Without it the menu has no Auto row. */
  onSelectAuto?: () => void;
  routed?: RoutedNotice | null;
  onRoutedUndone?: () => void;
  /** Another effort, or the fast twin: this never turns Auto off. */
  onSelectEffort: (selection: ModelSelection) => void;
  presetLabel?: string | null;
}

/**
 * Stands at the foot of the model menu when the box doesn't know the call that groups its models.
 */
const OLD_BOX_NOTE = 'Update your box to hide models and manage deprecated ones.';

export function ModelPicker({
  modelLabel,
  models,
  modelOverride,
  defaultModel,
  onOptInModel,
  onSelect,
  labelOverride,
  auto = false,
  autoReason,
  onSelectAuto,
  routed,
  onRoutedUndone,
  onSelectEffort,
  presetLabel,
}: ModelPickerProps) {
  // One value for both menus, so opening one closes the other.
  const [open, setOpen] = useState<'models' | 'efforts' | null>(null);
  const modelSegment = useRef<HTMLButtonElement>(null);
  const effortSegment = useRef<HTMLButtonElement>(null);
  const view = useModelsPicker(models);

  // An empty list counts as loaded; only null puts a placeholder in the name's stead.
  const loading = models === null;
  const active = resolveActiveModel(models, modelOverride, auto ? null : defaultModel);
  const variants = active?.variants ?? [];
  // Taken from the override, not from the active model, so it may name a variant that this model
  // lacks; effortLabel then shows "Default".
  const effort = modelOverride?.variant ?? null;
  const fast = resolveFastToggle(view.selectableModels, active, effort);

  const autoName = active ? `Auto · ${active.name}` : 'Auto';
  // Because of ||, an empty label falls through like a missing one: with labelOverride '' and an
  // active model named "M" the chip reads "M". With Auto on, both labels are ignored and it reads
  // "Auto · M", or plain "Auto" while no model is resolved.
  const name = auto ? autoName : labelOverride || active?.name || modelLabel || 'opencode';
  const modelTitle =
    auto && active ? `Auto · ${active.name} (${active.providerID})` : 'Pick model for next prompt';
  const effortTitle = variants.length
    ? 'Pick effort / variant'
    : 'This model has no effort / variant setting';

  const close = () => setOpen(null);
  const toggleModels = () => setOpen(open === 'models' ? null : 'models');
  const toggleEfforts = () => {
    // The right half stays clickable for a model without variants, so the click has to be ignored
    // here; the segment's title says why nothing opens.
    if (variants.length) setOpen(open === 'efforts' ? null : 'efforts');
  };
  // Goes out through onSelectEffort rather than onSelect, so that Auto stays on.
  const toggleFast = () => {
    if (!fast.available || !fast.target) return;
    // An open effort menu belongs to the model being left, so it goes before the twin is handed
    // over.
    close();
    onSelectEffort(fast.target);
  };

  // Each menu is mounted just while it is open. The effort menu also needs an active model, since
  // the selection it sends is built from that model's ids; picking no variant leaves the key out
  // instead of sending an empty one.
  return (
    <div className={styles.picker}>
      <SplitChip
        hook="brelo-model-picker"
        loading={loading}
        popup
        leftBtnRef={modelSegment}
        left={
          <>
            <Sparkle size={14} />
            {loading ? (
              <Placeholder width={76} />
            ) : (
              <>
                {routed && <span>◆ </span>}
                <span className={styles.name}>{name}</span>
                {routed && <span> · routed</span>}
              </>
            )}
            <ChevronDown className={styles.chevron} size={12} />
          </>
        }
        leftTitle={loading ? 'Loading models…' : modelTitle}
        leftAccent={auto || Boolean(routed)}
        leftExpanded={open === 'models'}
        onLeftClick={toggleModels}
        rightBtnRef={effortSegment}
        right={
          <>
            {active ? (
              <span className={styles.effort}>{effortLabel(variants, effort)}</span>
            ) : (
              <Placeholder width={30} />
            )}
            <ChevronDown className={styles.chevron} size={12} />
          </>
        }
        rightTitle={active ? effortTitle : 'Loading models…'}
        rightAccent={variants.length > 0}
        rightExpanded={open === 'efforts'}
        onRightClick={toggleEfforts}
        extra={
          loading ? <i className={styles.square} /> : <FastSign on={fast.on} available={fast.available} />
        }
        extraTitle={loading ? 'Loading models…' : fast.title}
        extraLabel="Fast mode"
        extraPressed={fast.on}
        extraDisabled={!fast.available}
        onExtraClick={toggleFast}
      />

      {routed && !loading && (
        <p className={styles.routed}>
          {routed.reason}
          {routed.incumbent && (
            <button type="button" className={LINK_BTN} onClick={onRoutedUndone}>
              undo · keep {selectionKey(routed.incumbent)} here
            </button>
          )}
        </p>
      )}

      {open === 'models' && (
        <ModelMenu
          open
          anchorRef={modelSegment}
          groups={view.groups}
          disabledKeys={view.disabledKeys}
          modelOverride={modelOverride}
          defaultModel={defaultModel}
          onSelect={onSelect}
          onClose={close}
          onEnableDeprecated={onOptInModel}
          footerNote={view.unsupported ? OLD_BOX_NOTE : undefined}
          autoActive={auto}
          onSelectAuto={onSelectAuto}
          autoReason={autoReason}
          presetLabel={presetLabel}
        />
      )}
      {open === 'efforts' && active && (
        <EffortMenu
          anchorRef={effortSegment}
          variants={variants}
          selected={effort}
          onSelect={variant =>
            onSelectEffort({ providerID: active.providerID, modelID: active.id, ...(variant && { variant }) })
          }
          onClose={close}
        />
      )}
    </div>
  );
}

/** A model that has no efforts to choose from is shown with "High". */
function effortLabel(variants: { id: string }[], selected: string | null): string {
  if (!variants.length) return 'High';
  // With variants "low" and "high", a selected "high" is put in title case and shown, whereas a
  // "max" left over from another model gives "Default".
  return selected && variants.some(({ id }) => id === selected) ? titleCase(selected) : 'Default';
}

/**
 * A filled bolt means on, a plain one that it can be turned on, a struck-out one neither. Being on
 * wins, so a fast model is shown as such even when no switch is available.
 */
function FastSign({ on, available }: { on: boolean; available: boolean }) {
  if (!on && !available) return <ZapOff size={14} />;
  return <Zap size={14} className={classes(on && styles.filled)} />;
}
