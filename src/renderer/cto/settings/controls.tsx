/** How the overseeing agent behaves, and how it reports. */
import { type ComponentProps, type ReactNode, useState } from 'react';
import type { CtoSettings } from '../../../shared/cto-details.ts';
import { boxApi } from '../../foundation/api.ts';
import { LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { Field, INPUT_BASE, Toggle } from '../../foundation/kit/form.tsx';
import { LEFT_BY_CLICK } from '../../foundation/kit/keys-after-click.ts';
import { Callout, ErrorLine } from '../../foundation/kit/notes.tsx';
import { RadioCards } from '../../foundation/kit/radio-card.tsx';
import { SettingsRow } from '../../foundation/kit/settings-row.tsx';
import { useStore } from '../../foundation/store/store.ts';
import { useWriting } from '../../foundation/writing.ts';
import { numOrNull, textIn } from '../../rules/values.ts';
import { attempt } from '../attempt.ts';
import { Faint } from '../details/page.tsx';
import { tellFailure } from '../details/telling.ts';
import { twoDecimals, typedNumber } from '../details/wording.ts';
import { Section } from '../frame.tsx';
import { ActionButton } from '../overview/pieces.tsx';
import { pausedNow, ResumeButton } from '../paused-banner.tsx';
import styles from './settings.module.css';

/**
 * The values are saved as ctoTier just as they stand. Overnight work below shows only for 'high'.
 * The const assertion keeps them as literal types, from which Choices infers what onChange hands
 * over.
 */
const EFFORT_LEVELS = [
  {
    value: 'low',
    title: 'Low',
    sub: 'Background digest, work rollups, facts blackboard, Now / Just-finished rails and the activity ledger.',
  },
  { value: 'medium', title: 'Medium', sub: 'Adds suggestions and tool discovery probes — coming in P2.' },
  { value: 'high', title: 'High', sub: 'Adds overnight planning and veto-window actions — coming in P2.' },
] as const;

const CTO_STYLE_PRESETS = [
  {
    value: 'executive',
    title: 'Executive',
    sub: 'Concise, decides and reports outcomes; asks only when truly blocked. (Default.)',
  },
  { value: 'balanced', title: 'Balanced', sub: 'Explains briefly; asks when genuinely ambiguous.' },
  { value: 'handson', title: 'Hands-on', sub: 'Shows reasoning, proposes options, confirms before acting.' },
] as const;

interface ControlProps {
  settings: CtoSettings;
  /**
   * Resolves to true only once the box has confirmed the patch. The autonomy bar and the house
   * rules rely on this: on false they keep what the user typed.
   */
  save: (patch: CtoSettings) => Promise<boolean>;
}

/**
 * Generic, so that onChange gives back the union of the option values and not a plain string,
 * which save would not accept for a tier or a style. The label goes in twice: as a prop and as the
 * visible text.
 */
const Choices = <Value extends string>(props: ComponentProps<typeof RadioCards<Value>>) => (
  <RadioCards {...props} className={styles.radios}>
    <span>{props.label}</span>
  </RadioCards>
);

export function Behavior({
  settings,
  save,
  children,
  paused,
}: ControlProps & { paused: boolean; children: ReactNode }) {
  // The key serves as the element's id, which the row's htmlFor must match, and as the name of the
  // setting in the patch: switching on the first sends { ctoEnabled: true }. A setting that is
  // absent shows as off, since only true counts.
  const toggle = (key: 'ctoEnabled' | 'ctoDigestPush' | 'ctoOvernight', name: string) => (
    <Toggle id={key} ariaLabel={name} checked={settings[key] === true} onChange={on => save({ [key]: on })} />
  );
  return (
    <Section title="Behavior">
      <div className={styles.first}>
        <Faint>Autonomous work spends the one background work budget, independent of the effort dial.</Faint>
        {children}
      </div>
      <SettingsRow
        name="Enabled"
        htmlFor="ctoEnabled"
        help="Off = fully idle (event ingestion continues, nothing runs)."
      >
        {toggle('ctoEnabled', 'Adaptive CTO enabled')}
      </SettingsRow>
      <Choices
        label="Effort"
        options={EFFORT_LEVELS}
        value={settings.ctoTier ?? 'low'}
        onChange={ctoTier => save({ ctoTier })}
      />
      <AutonomyBar settings={settings} save={save} />
      <div>
        <SettingsRow
          name="Push digest to phone"
          htmlFor="ctoDigestPush"
          help="Also notify your phone when a digest is pre-generated."
        >
          {toggle('ctoDigestPush', 'Push digest to phone')}
        </SettingsRow>
      </div>
      {settings.ctoTier === 'high' && (
        <SettingsRow
          name="Overnight work"
          htmlFor="ctoOvernight"
          help="Let the CTO run queued work unattended in the quiet trough (you get a 30-min veto card first)."
        >
          {toggle('ctoOvernight', 'Overnight work enabled')}
        </SettingsRow>
      )}
      <div className={styles.last}>
        <PauseRow paused={paused} />
      </div>
    </Section>
  );
}

/**
 * True while a change in the store's list names this key. The settings passed in already have
 * these changes laid over them, so a value that looks saved may still lack the box's confirmation;
 * this tells the two apart.
 */
const useIsOnItsWay = (key: keyof CtoSettings): boolean =>
  useStore(state => state.configChanges.some(each => key in each));

/**
 * Used only in the wording. With no threshold held, the field stays empty and the default is
 * neither filled in nor sent.
 */
const DEFAULT_TAU = 0.7;

/**
 * Keeps a draft apart from the saved threshold. While typed is null, the field follows the
 * settings, also when another device changes them; once it is a string, the draft stands until a
 * save succeeds. With 0.7 held, typing 0.8 and leaving the field sends 0.8, and on success typed
 * returns to null.
 */
function AutonomyBar({ settings, save }: ControlProps) {
  const held = numOrNull(settings.ctoAutonomyThreshold);
  const [typed, setTyped] = useState<string | null>(null);
  const [isWriting, setWriting] = useState(false);
  const isOnItsWay = useIsOnItsWay('ctoAutonomyThreshold');
  const text = typed ?? String(held ?? '');
  const wanted = typedNumber(text);
  // The draft is compared in the rounded form in which it is sent. Otherwise one with more
  // decimals could never match the held value and would go on being called unsaved.
  const isSaved = typed === null || (wanted !== null && twoDecimals(wanted) === held);
  // The error line waits until typing has ended and no change to the bar is under way, so it
  // doesn't flash up during a normal save.
  const isUnsaved = !isSaved && !isWriting && !isOnItsWay;
  async function saveTau({ validity }: HTMLInputElement): Promise<void> {
    // Comes before the checks, so that a draft which is refused or fails to save gets its "Not
    // saved" line.
    setWriting(false);
    // Another device may have set it meanwhile. Letters, which read as nothing, were typed all the same.
    if (typed === null && !validity.badInput) return;
    // Both 0 and 1 are allowed. A refused draft such as 1.5 stays in the field to be corrected.
    // After a successful save the draft is dropped only if it is still the text that was sent, so
    // digits typed in the meantime survive.
    if (wanted === null || wanted < 0 || wanted > 1) tellFailure('Autonomy bar must be between 0 and 1.');
    else if (await save({ ctoAutonomyThreshold: twoDecimals(wanted) }))
      setTyped(now => (now === text ? null : now));
  }
  return (
    <SettingsRow
      name="Autonomy bar (τ)"
      htmlFor="ctoAutonomyThreshold"
      help={
        isUnsaved ? (
          <ErrorLine message={`Not saved: the bar is still at ${held ?? DEFAULT_TAU}.`} />
        ) : (
          `The CTO acts on its own when its confidence clears this bar (0–1, default ${DEFAULT_TAU}).`
        )
      }
    >
      <span className={styles.tau}>
        <input
          id="ctoAutonomyThreshold"
          type="number"
          min={0}
          max={1}
          step={0.05}
          className={INPUT_BASE}
          {...LEFT_BY_CLICK}
          aria-label="Autonomy threshold tau, between 0 and 1"
          value={text}
          onChange={event => {
            // Cleared again by leaving the field or by Enter, which both go through saveTau.
            setWriting(true);
            setTyped(event.target.value);
          }}
          onBlur={event => saveTau(event.currentTarget)}
          onKeyDown={event => event.key === 'Enter' && saveTau(event.currentTarget)}
        />
      </span>
    </SettingsRow>
  );
}

function PauseRow({ paused }: { paused: boolean }) {
  // Passing pausedNow(true) gives the attempt a way to find that the pause took hold even if the
  // answer was lost.
  const pause = () =>
    attempt('pause the CTO', () => boxApi().ctoPause(), { unknown: 'pause failed' }, pausedNow(true));
  // No state is kept here: the row changes over when the paused prop does, so it shows what the
  // box reports and not what was clicked.
  return paused ? (
    <SettingsRow name="Paused" help="Probes, jobs and analysis are stopped; digest data keeps accumulating.">
      <ResumeButton />
    </SettingsRow>
  ) : (
    <SettingsRow
      name="Pause everything now"
      help="Stops all autonomous work immediately. You can resume any time."
    >
      <ActionButton act={pause}>Pause now</ActionButton>
    </SettingsRow>
  );
}

/**
 * A style is saved as soon as it is picked, while house rules wait until their field is left. The
 * restart note stays for as long as the settings carry the pending flag, which each confirmed save
 * sets anew.
 */
export function Reporting({ settings, save }: ControlProps) {
  return (
    <Section title="How the CTO reports to you">
      <Faint>
        Governs tone, initiative and reporting only — it can never turn off the CTO’s read-only guardrails.
        Saving rewrites the CTO’s prompt and then restarts the box’s background agent service so the change
        takes effect — every project agent runs on that one service, so any agent turn in flight anywhere on
        the box is ended by the restart.
      </Faint>
      {settings.ctoDoctrineRestartPending === true && (
        <Callout tone="warn" size="note">
          Saved — it applies when the box is idle: the background agent service restarts automatically at the
          next quiet moment, ending any agent turn that happens to be running then.
        </Callout>
      )}
      <Choices
        label="Style"
        options={CTO_STYLE_PRESETS}
        value={settings.ctoStyle ?? 'executive'}
        onChange={ctoStyle => save({ ctoStyle })}
      />
      <HouseRules settings={settings} save={save} />
    </Section>
  );
}

/**
 * Rules are sent as the field is left. Those that were left in another way, or refused, wait here, and so do those that
 * would take the place of another device's.
 */
function HouseRules({ settings, save }: ControlProps) {
  const saved = textIn(settings.ctoHouseRules);
  // The draft carries, beside its text, the saved rules it started from. That second part is what
  // later shows whether someone else has changed them.
  const writing = useWriting('CTO house rules', { text: saved, from: saved });
  const { text, from } = writing.value;
  const isOnItsWay = useIsOnItsWay('ctoHouseRules');
  const [isWriting, setWriting] = useState(false);
  // The text this field last sent, so that its own save isn't mistaken for another device's.
  const [sent, setSent] = useState<string | null>(null);
  // True when the saved rules are neither the starting point, nor the draft, nor what was sent
  // from here. Begun at A and now reading B, a draft is overtaken once C is saved. If B was sent
  // from here and the user types on, saved B equals sent and nothing is overtaken.
  const isOvertaken = ![from, text, sent].includes(saved);

  async function send(): Promise<void> {
    // Set before the save is awaited, since the saved text can change to this one while the save
    // is still running.
    setSent(text);
    // A draft equal to the saved rules needs no sending, but it may equal them only because an
    // unconfirmed change is laid over the settings. It is then kept, so that the text isn't lost
    // if that change fails.
    const isSettled = text === saved ? !isOnItsWay : await save({ ctoHouseRules: text });
    if (isSettled) writing.forget(writing.value);
  }
  function leave(): void {
    setWriting(false);
    // An overtaken draft isn't sent on leaving, as it would overwrite the newer rules unasked. It
    // waits for "Save mine", which calls send directly, or "Discard mine".
    if (writing.isChanged && !isOvertaken) void send();
  }

  return (
    <Field
      {...LEFT_BY_CLICK}
      multiline
      mono={false}
      label="House rules"
      ariaLabel="CTO house rules"
      help="Your own standing instructions, applied on top of the style above — they can ask for more or less of something, never remove a guardrail."
      placeholder="e.g. Always name the affected environment."
      value={text}
      onFocus={() => setWriting(true)}
      onChange={event => writing.change({ text: event.target.value, from })}
      onBlur={leave}
      footer={
        isOvertaken ? (
          <Callout tone="warn" size="note">
            The rules have changed since you began, and yours aren’t saved.{' '}
            <button type="button" className={LINK_BTN} onClick={send}>
              Save mine
            </button>
            {' · '}
            <button type="button" className={LINK_BTN} onClick={() => writing.forget()}>
              Discard mine
            </button>
          </Callout>
        ) : (
          text !== saved &&
          !isWriting &&
          !isOnItsWay && (
            <ErrorLine message="Not saved. They are sent again when you next leave this field." />
          )
        )
      }
    />
  );
}
