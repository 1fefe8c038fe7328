/** Adds an endpoint: its details, a probe for its models, then the choice among them. */
import { type ChangeEvent, useEffect, useEffectEvent, useId, useState } from 'react';
import { carryOut } from '../../foundation/carry-out.ts';
import { Button, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { STAYS } from '../../foundation/kit/focus-trap.ts';
import { Field } from '../../foundation/kit/form.tsx';
import { Spin } from '../../foundation/kit/progress.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { useIsShown } from '../../foundation/use-is-shown.ts';
import { useWriting, writtenAt } from '../../foundation/writing.ts';
import { BoxLeftError, failureText, hidingSecret } from '../../rules/failures.ts';
import { countOf } from '../../rules/format.ts';
import { isEqual } from '../../rules/keep-same.ts';
import looks from '../looks.module.css';
import { OutcomeLine, QuestionInPlace, submitBy } from '../pieces.tsx';
import {
  isAnyTurnRunning,
  putRestartOff,
  restartChatEngine,
  SAVED_BUT_ENDS_TURNS,
} from '../restart-engine.ts';
import { slugifyProviderId } from '../sign-in/sign-in.ts';
import styles from './accounts.module.css';
import {
  customProviderDraftError,
  discoverModels,
  discoveryFailureWords,
  type EndpointDraft,
  readEndpoints,
  takenNameError,
  withModels,
  writeEndpoints,
} from './endpoints.ts';
import { ModelChecklist } from './model-checklist.tsx';

/** Where the new endpoint is written. */
const PLACE = 'new endpoint';
const EMPTY_DRAFT: EndpointDraft = { name: '', baseURL: '' };

/**
 * The keys are the stages that `work` can be in. While it is null, nothing is under way and the
 * fields can be edited.
 */
const WORK_LABELS = { probe: 'Probing…', save: 'Saving…', restart: 'Restarting opencode…' };

interface CustomProviderFormProps {
  /** The ids that an endpoint can't have. */
  subscriptions: readonly string[];
  /** It is waited for before the form empties itself. */
  onSaved: () => unknown;
}

/**
 * One submit button serves two steps: it probes while `found` is null and saves after that. Saving
 * can stop at two questions, one about replacing an endpoint with the same id and one about ending
 * running turns by a restart.
 */
export function CustomProviderForm({ subscriptions, onSaved }: CustomProviderFormProps) {
  const headingId = useId();
  const isShown = useIsShown();
  // The draft is kept under `PLACE`, where `probe` can look up what is typed by the time its
  // answer arrives.
  const writing = useWriting(PLACE, EMPTY_DRAFT);
  const draft = writing.value;
  // Held in this component's state and not in the draft, so the key goes when the form is
  // unmounted.
  const [apiKey, setApiKey] = useState('');
  // The models that the probe found, with all of them ticked at first. Null until a probe has
  // ended and again after a save.
  const [found, setFound] = useState<{ models: string[]; ticked: string[] } | null>(null);
  const [work, setWork] = useState<keyof typeof WORK_LABELS | null>(null);
  /** An endpoint is saved, and its user is asked whether the chat engine may restart. */
  const [restartDue, setRestartDue] = useState(false);
  /** The endpoint that has the same id, while the user is asked about it. */
  const [clash, setClash] = useState<string | null>(null);
  /**
   * Set when the endpoint was saved but the restart after it failed. Saving again then needs no question: it replaces
   * only what this form has saved.
   */
  const [savedId, setSavedId] = useState<string | null>(null);
  // Follows the name on every render. An edited name can therefore mean another id, which
  // `savedId` no longer matches.
  const id = slugifyProviderId(draft.name);
  const baseURL = draft.baseURL.trim();

  async function probe() {
    setWork('probe');
    const models = await discoverModels(baseURL, apiKey, discoveryFailureWords);
    // "Edit details" may have led to another address meanwhile: Enter would save these models for it.
    if (writtenAt<EndpointDraft>(PLACE)?.baseURL.trim() === baseURL) setFound({ models, ticked: models });
  }

  // Writes the endpoint, then restarts the chat engine or asks about it, then empties the form. A
  // failure on the way leaves the draft, the key and the ticked models in place for another try.
  async function save(enabledModels: string[], mayReplace: boolean) {
    setClash(null);
    setWork('save');
    // Read anew from the box, so that an endpoint added since the card was loaded is noticed as
    // well.
    const held = (await readEndpoints()).find(endpoint => endpoint.id === id);
    // Ends without an error: the question takes over, and its "Replace" runs the save again with
    // `mayReplace` set.
    if (held && !mayReplace && id !== savedId) return setClash(held.name || id);
    const told = { id, name: draft.name.trim(), baseURL, enabledModels };
    // True if laying what was sent over the endpoint changes nothing. Further fields that the box
    // tells, such as `hasApiKey`, therefore don't stand in the way.
    const isHeld = (endpoint: typeof told) => isEqual({ ...endpoint, ...told }, endpoint);
    const ending = await carryOut(
      () => writeEndpoints({ upsert: [{ ...told, apiKey }] }, "Couldn't save the provider."),
      {
        reload: readEndpoints,
        // The box never tells a key: whether that alone was replaced can't be seen.
        isDone: held && isHeld(held) ? undefined : endpoints => endpoints.some(isHeld),
      },
    );
    // A null message stands for the box having been left, which has an error of its own.
    if (!ending.done) throw ending.message === null ? new BoxLeftError() : new Error(ending.message);
    // Set before the restart, which may fail. At the end of a save that went through it is
    // cleared, so a later endpoint with this id is asked about again.
    setSavedId(id);
    // With no turn running, nobody is interrupted and the restart needs no question. It calls
    // `onSaved` itself, so the other branch has to do that on its own.
    if (!(await isAnyTurnRunning())) await restart();
    else {
      // The list may take a while to refresh. If the form is out of sight by then, there is nobody
      // to ask, and the restart is put off.
      await onSaved();
      if (isShown()) setRestartDue(true);
      else putRestartOff();
    }
    // "Edit details" may have led to the next endpoint meanwhile.
    writing.forget(draft);
    // Goes through the updater because `apiKey` is the value from when the save began: a key typed
    // since for the next endpoint stays.
    setApiKey(held => (held === apiKey ? '' : held));
    setFound(null);
    setSavedId(null);
  }

  // Takes back the question first, so that it doesn't stand beside the spinner.
  async function restart() {
    setRestartDue(false);
    setWork('restart');
    // The endpoint is already saved at this point, so the error says so and the restart is noted
    // as still due. Throwing skips `onSaved` and, within a save, the emptying of the form.
    await restartChatEngine().catch(error => {
      putRestartOff();
      throw new Error(`Provider saved, but restarting opencode failed: ${failureText(error)}`);
    });
    await onSaved();
  }

  // The save that led to the question is over and has reset `work`, so a restart from here has to
  // reset it by itself.
  const answerRestart = useAction(null, async (mayEndTurns: boolean) => {
    if (mayEndTurns) return restart().finally(() => setWork(null));
    setRestartDue(false);
    putRestartOff();
  });
  // Going away without an answer counts as "Later". The effect has no dependencies and its cleanup
  // runs at unmount; the effect event lets it see the `restartDue` of that moment and not that of
  // the first render.
  const leave = useEffectEvent(() => restartDue && putRestartOff());
  useEffect(() => () => void leave(), []);

  // A submit passes false, the "Replace" button true. Faults are thrown so that they show up as
  // the action's error.
  const next = useAction(null, async (mayReplace: boolean) => {
    // The details can still be edited after the probe.
    const fault =
      customProviderDraftError(draft, subscriptions) ??
      (found?.ticked.length === 0 && 'Select at least one model.');
    if (fault) throw new Error(fault);
    // `work` is reset however the step ends; otherwise a failed probe would leave the fields
    // disabled.
    await hidingSecret(apiKey, found ? save(found.ticked, mayReplace) : probe()).finally(() => setWork(null));
  });

  // Goes back to the first step: the models are dropped, so the next submit probes again. Name,
  // address and key stay. A probe under way isn't stopped, and its answer still counts if the
  // address is unchanged.
  const editDetails = () => {
    setFound(null);
    setWork(null);
    setClash(null);
    next.clearError();
  };
  // Does nothing once the models have been dropped.
  const tick = (models: string[], on: boolean) =>
    setFound(held => held && { ...held, ticked: withModels(held.ticked, models, on) });
  // What the three fields have in common. They are locked during work, and "Edit details" unlocks
  // them by clearing it.
  const field = (value: string, change: (typed: string) => void) => ({
    value,
    mono: false,
    disabled: work !== null,
    // Any edit withdraws the question about replacing, since it was asked about the details as
    // they were. That also frees the submit button, which is off while the question stands.
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => {
      change(target.value);
      setClash(null);
    },
  });

  const error = next.error ?? answerRestart.error;
  const taken = takenNameError(draft.name, subscriptions);
  const isWhole = customProviderDraftError(draft, subscriptions) === null;
  // Before a probe the count is undefined, which isn't 0, so probing is allowed. After one at
  // least one model must be ticked, so an endpoint that offers none can't be saved.
  const canGoOn = isWhole && found?.ticked.length !== 0;
  const isPastEditing = found !== null || work !== null;
  return (
    <form
      className={classes(looks.pile, styles.form)}
      aria-labelledby={headingId}
      onSubmit={submitBy(() => next.run(false))}
    >
      <h3 id={headingId} className={looks.heading}>
        Add endpoint
      </h3>
      <Field
        {...field(draft.name, name => writing.change({ ...draft, name }))}
        label="Name"
        invalid={taken !== null}
        placeholder="e.g. Lab server"
        footer={
          taken ? (
            <OutcomeLine ok={false} text={taken} />
          ) : (
            id && (
              <p className={classes(looks.line, looks.help)}>
                Provider id: <code className={looks.literal}>{id}</code>
                {isPastEditing && (
                  <button type="button" className={classes(LINK_BTN, looks.push)} onClick={editDetails}>
                    Edit details
                  </button>
                )}
              </p>
            )
          )
        }
      />
      <Field
        {...field(draft.baseURL, baseURL => writing.change({ ...draft, baseURL }))}
        label="Base URL"
        placeholder="https://api.example.com/v1"
      />
      <Field
        {...field(apiKey, setApiKey)}
        {...(apiKey && STAYS)}
        label="API key (optional)"
        placeholder="sk-…"
        type="password"
        autoComplete="off"
      />
      {error && <OutcomeLine ok={false} text={error} />}
      {found && !work && (
        <ModelChecklist
          models={found.models}
          checked={new Set(found.ticked)}
          onToggle={model => tick([model], !found.ticked.includes(model))}
          onBulkChange={tick}
        />
      )}
      {clash && (
        <QuestionInPlace
          text={`“${clash}” already has the id ${id}. Replace that endpoint and its key?`}
          label="Replace"
          tone="danger"
          onConfirm={() => void next.run(true)}
          onCancel={() => setClash(null)}
        />
      )}
      {restartDue && (
        <QuestionInPlace
          text={SAVED_BUT_ENDS_TURNS}
          label="Restart now"
          cancelLabel="Later"
          tone="primary"
          onConfirm={() => void answerRestart.run(true)}
          onCancel={() => void answerRestart.run(false)}
        />
      )}
      <Button
        tone={found ? 'primary' : 'default'}
        type="submit"
        ariaDisabled={next.busy || !canGoOn || clash !== null}
      >
        {work && <Spin />}
        {work
          ? WORK_LABELS[work]
          : found
            ? `Save ${countOf(found.ticked.length, 'model')}`
            : 'Probe endpoint'}
      </Button>
    </form>
  );
}
