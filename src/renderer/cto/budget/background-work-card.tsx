/*
 * Draws the settings card for the background work budget and saves what is changed on it. The
 * status comes from useBackgroundStatus, and the choice being saved is laid over it, so a control
 * shows its new value before the box has confirmed it. The level, the checkbox and the cap form
 * each hand a patch with one setting to the card's save, which runs saveBudget and shows the
 * notice it returns. The text typed as the cap is held by the card and not by the form. The card
 * also scrolls to itself and takes the focus when a link elsewhere asked for it.
 */
import { type FormEvent, useEffect, useEffectEvent, useId, useRef, useState } from 'react';
import type { BudgetLevel, BudgetSettings, BudgetStatus } from '../../../shared/background-work.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Checkbox, INPUT_BASE, Segmented } from '../../foundation/kit/form.tsx';
import { ErrorLine, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { SettingsRow } from '../../foundation/kit/settings-row.tsx';
import { usePageEvent } from '../../foundation/page-events.ts';
import { useAction } from '../../foundation/use-action.ts';
import { capInputText, parseApiKeyCap } from './amounts.ts';
import styles from './budget.module.css';
import { BACKGROUND_WORK_ANCHOR_ID, consumeBackgroundWorkFocus } from './budget-link.tsx';
import { planName } from './plan-names.ts';
import { LEVEL_OPTIONS, levelLabel, type Notice, RUN_WHEN_BUSY_LABEL, saveBudget } from './save-budget.ts';
import { paygUsageText } from './spent-words.ts';
import { BUDGET_UNREAD, READING_BUDGET } from './status-line.tsx';
import { showCapControl, showLevelControl, statusRows } from './status-rows.ts';
import { useBackgroundStatus } from './use-background-status.ts';

/**
 * Percentages of a week and of a 5-hour window. LEVEL_HELP states the same four figures in its own
 * text, so a change here has to be made there too.
 */
const LEVEL_SHARES = { light: { weekly: 2, short: 5 }, normal: { weekly: 5, short: 10 } };
const LEVEL_HELP =
  "Uses spare plan quota only: up to 5% of a week and 10% of a 5-hour window on Normal (2% and 5% on Light). Background work pauses while you're using a window heavily.";
const LEVEL_LIMITS_HELP =
  'Shares are estimated from token counts, so cached context counts in full and the figure errs on the high side. A window already in use when Brelo first sees it starts counting from zero.';
const CAP_HELP = '0 turns background work off on API keys.';

/**
 * A level other than light is described with the shares of Normal.
 */
function runWhenBusyHelp(shown: BudgetLevel): string {
  const level = shown === 'light' ? shown : 'normal';
  const { weekly, short } = LEVEL_SHARES[level];
  return `Background work still stays within its share (${weekly}% of a week and ${short}% of a 5-hour window on ${levelLabel(level)}), but no longer waits when your own usage is high.`;
}

type Patch = Partial<BudgetSettings>;

export function BackgroundWorkCard() {
  const budget = useBackgroundStatus(true);
  const { state } = budget;
  const [notice, setNotice] = useState<Notice | null>(null);
  // The patch being saved, laid over the box's status further down. It is empty when nothing is
  // under way.
  const [pending, setPending] = useState<Patch>({});
  /** What is typed as the cap outlasts a failed reading, which takes the field away. */
  const [typed, setTyped] = useState<string | null>(null);
  // A ref and not state, so that the loop in the running action sees a newer choice without
  // waiting for a render. It holds one patch, and a later one replaces it. The checkbox and the
  // cap are disabled during a save, so the level is the one setting that can be chosen meanwhile.
  const wanted = useRef<Patch | null>(null);
  const { run, busy } = useAction(null, async () => {
    // Each round overwrites it, so after several choices only the notice of the last is shown.
    let outcome: Notice | null = null;
    // What is chosen while another choice is being saved has its turn after that.
    for (let patch = wanted.current; patch; patch = wanted.current) {
      // Emptied before the save is awaited. Emptied afterwards, it would wipe out a choice made in
      // the meantime, and the loop would end without saving it.
      wanted.current = null;
      outcome = await saveBudget(patch, budget);
    }
    setNotice(outcome);
    // Cleared only after the last save, by which time a status that could be read again has been
    // adopted. Cleared sooner, the control would jump back to the old value for a moment. After a
    // failed save this is what returns the control to the box's value.
    setPending({});
    // So that it is told even when the card has gone meanwhile.
    if (outcome?.tone === 'error') throw new Error(outcome.text);
  });
  const save = (patch: Patch) => {
    // Has to be set before run is called, because the action takes its patch from the ref and not
    // from an argument.
    wanted.current = patch;
    setNotice(null);
    setPending(patch);
    // The cap form awaits this before it lets go of the typed text.
    return run();
  };

  const frame = useRef<HTMLDivElement>(null);
  const heading = useRef<HTMLHeadingElement>(null);
  function reveal(): void {
    // Asking also clears the request, so it is acted on once even if both the first effect and the
    // page event get here. Opening the settings in another way leaves the page where it is.
    if (!consumeBackgroundWorkFocus()) return;
    // The settings screen takes the focus as it opens, after its cards are drawn.
    requestAnimationFrame(() => {
      frame.current?.scrollIntoView?.({ block: 'start' });
      // The scroll has just put the top of the card in place; without preventScroll, focusing the
      // heading could move the page again.
      heading.current?.focus({ preventScroll: true });
    });
  }
  // Lets the effect below run once on mount with no dependencies, though reveal is a new function
  // on each render.
  const revealAtFirst = useEffectEvent(reveal);
  useEffect(() => revealAtFirst(), []);
  // Serves a card that is already drawn when the link is used, since the effect above won't run
  // again. The link sets its flag before it raises the event, so reveal finds it.
  usePageEvent('brelo-open-settings', request => request?.backgroundWork && reveal());

  // The cap is put back to the stored one after the pending patch is laid over. The field shows
  // the typed text by itself during a save, and the lines about spending keep to the cap that the
  // box really holds.
  const status =
    state.kind === 'ok' ? { ...state.status, ...pending, dailyCapUsd: state.status.dailyCapUsd } : null;
  // False without a readable status, so the hint about connecting an account also checks status
  // and doesn't appear while loading or after an error.
  const hasControls = status !== null && (showLevelControl(status) || showCapControl(status));
  const rows = status ? statusRows(status) : [];
  return (
    <div ref={frame} id={BACKGROUND_WORK_ANCHOR_ID} className={styles.card}>
      <div className={styles.lines}>
        <h3 ref={heading} tabIndex={-1} className={styles.heading}>
          Background work
        </h3>
        {state.kind === 'loading' && <p className={styles.faint}>{READING_BUDGET}</p>}
        {state.kind === 'unsupported' && <UpdateBoxNote />}
        {status && (
          <p className={styles.faint}>
            Shared knowledge and the background CTO use models on their own. This is the one budget for all of
            it; it never touches what you run yourself.
          </p>
        )}
        {state.kind === 'error' && (
          <div className={styles.between}>
            <ErrorLine message={BUDGET_UNREAD + state.message} />
            <Button tone="default" size="sm" onClick={budget.refresh}>
              Try again
            </Button>
          </div>
        )}
        {status && !hasControls && (
          <p className={styles.info}>
            No model accounts are connected yet. The budget appears here once you connect a plan or an API
            key.
          </p>
        )}
      </div>
      {status && showLevelControl(status) && <LevelBlock status={status} saving={busy} onSave={save} />}
      {status && showCapControl(status) && (
        <CapForm status={status} saving={busy} onSave={save} typed={typed} onType={setTyped} />
      )}
      {(rows.length > 0 || hasControls || notice) && (
        <div className={styles.lines}>
          {/* Above the controls it would move them from under the pointer. */}
          {notice && (
            <p role={notice.tone === 'ok' ? 'status' : 'alert'} className={styles[notice.tone]}>
              {notice.text}
            </p>
          )}
          {rows.map(({ id, tone, text }, index) => (
            <p key={`${id}-${index}`} className={styles[tone]}>
              {text}
            </p>
          ))}
          {hasControls && <p className={styles.help}>{LEVEL_LIMITS_HELP}</p>}
        </div>
      )}
    </div>
  );
}

interface ControlProps {
  status: BudgetStatus;
  saving: boolean;
  /**
   * Settles when the save has ended, which the cap form relies on.
   */
  onSave: (patch: Patch) => Promise<unknown>;
}

/**
 * The level in status may still be a pending one, so the buttons, the help and the checkbox follow
 * a click at once. The buttons stay usable during a save, and picking the level already shown
 * sends nothing.
 */
function LevelBlock({ status, saving, onSave }: ControlProps) {
  const helpId = useId();
  return (
    <div className={styles.block} aria-busy={saving}>
      <SettingsRow name="Background work on plans" help={status.plans.map(planName).join(', ')}>
        <Segmented
          label="Background work on plans"
          options={LEVEL_OPTIONS}
          value={status.level}
          onChange={level => level !== status.level && onSave({ level })}
        />
      </SettingsRow>
      <p className={styles.help}>{LEVEL_HELP}</p>
      {status.level !== 'off' && typeof status.runWhenBusy === 'boolean' && (
        <div>
          <Checkbox
            label={RUN_WHEN_BUSY_LABEL}
            checked={status.runWhenBusy}
            disabled={saving}
            describedBy={helpId}
            onChange={runWhenBusy => onSave({ runWhenBusy })}
          />
          <p id={helpId} className={styles.underBox}>
            {runWhenBusyHelp(status.level)}
          </p>
        </div>
      )}
    </div>
  );
}

interface CapFormProps extends ControlProps {
  /** Null while the field shows what the box holds. */
  typed: string | null;
  /**
   * Null gives the field back to the saved cap.
   */
  onType: (text: string | null) => void;
}

/**
 * Keeps only the error to itself. The text belongs to the card, so it survives when this form is
 * taken away and drawn again.
 */
function CapForm({ status, saving, onSave, typed, onType }: CapFormProps) {
  const id = useId();
  const field = useRef<HTMLInputElement>(null);
  const [error, setError] = useState<string | null>(null);
  const saved = capInputText(status.dailyCapUsd);
  // Compares text, not amounts. Typing the saved text back, even with spaces around it, counts as
  // no change and disables the button again.
  const dirty = typed !== null && typed.trim() !== saved;
  // Worked out anew on each render, so submitting and leaving the field judge the same text that
  // is on show.
  const parsed = parseApiKeyCap(typed ?? saved);
  const providers = status.payg.providers.join(', ');

  async function onCapSubmit(event: FormEvent): Promise<void> {
    event.preventDefault();
    setError(parsed.ok ? null : parsed.error);
    // A refused text is kept, and the focus returns to the field so that it can be corrected.
    if (!parsed.ok) return field.current?.focus();
    await onSave({ dailyCapUsd: parsed.value });
    // Done only once the save has ended. Earlier, the field would fall back to the old cap while
    // the new one was still on its way.
    onType(null);
    // The field lost the keyboard while it was disabled.
    requestAnimationFrame(() => document.activeElement === document.body && field.current?.focus());
  }

  return (
    <form className={styles.block} aria-label="API-key daily cap" onSubmit={onCapSubmit}>
      <SettingsRow name="API keys: daily cap" htmlFor={id} help={providers || null}>
        <span aria-hidden="true" className={styles.faint}>
          $
        </span>
        <span className={styles.cap}>
          <input
            ref={field}
            id={id}
            name="dailyCapUsd"
            className={INPUT_BASE}
            inputMode="decimal"
            autoComplete="off"
            spellCheck={false}
            value={typed ?? saved}
            disabled={saving}
            aria-invalid={error !== null}
            aria-describedby={error ? `${id}-help ${id}-error` : `${id}-help`}
            onChange={event => {
              onType(event.target.value);
              // The error goes as soon as typing resumes and is judged again on leaving the field,
              // so a half-typed amount isn't called wrong.
              setError(null);
            }}
            onBlur={() => dirty && !parsed.ok && setError(parsed.error)}
          />
        </span>
        <Button tone="default" type="submit" disabled={saving || !dirty}>
          Save cap
        </Button>
      </SettingsRow>
      <div className={styles.between}>
        <p id={`${id}-help`} className={styles.help}>
          {CAP_HELP}
        </p>
        {providers && <p className={styles.spend}>{paygUsageText(status)}</p>}
      </div>
      {error && (
        <p id={`${id}-error`} role="alert" className={styles.error}>
          {error}
        </p>
      )}
    </form>
  );
}
