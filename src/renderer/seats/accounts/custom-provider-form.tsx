/** Adds an endpoint: its details, a probe for its models, then the choice among them. */
import { type ChangeEvent, useId, useState } from 'react';
import { boxApi } from '../../foundation/api.ts';
import { Button, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Field } from '../../foundation/kit/form.tsx';
import { Spin } from '../../foundation/kit/progress.tsx';
import { useAction } from '../../foundation/use-action.ts';
import { failureText } from '../../rules/failures.ts';
import { countOf } from '../../rules/format.ts';
import { listOf } from '../../rules/values.ts';
import looks from '../looks.module.css';
import { OutcomeLine, QuestionInPlace, submitBy } from '../pieces.tsx';
import { restartChatEngine } from '../restart-engine.ts';
import { slugifyProviderId } from '../sign-in/sign-in.ts';
import styles from './accounts.module.css';
import {
  customProviderDraftError,
  discoverModels,
  discoveryFailureWords,
  withModels,
  writeEndpoints,
} from './endpoints.ts';
import { ModelChecklist } from './model-checklist.tsx';

const EMPTY_DRAFT = { name: '', baseURL: '', apiKey: '' };

const WORK_LABELS = { probe: 'Probing…', save: 'Saving…', restart: 'Restarting opencode…' };

/** `onSaved` is waited for before the form empties itself. */
export function CustomProviderForm({ onSaved }: { onSaved: () => unknown }) {
  const headingId = useId();
  const [draft, setDraft] = useState(EMPTY_DRAFT);
  const [found, setFound] = useState<{ models: string[]; ticked: string[] } | null>(null);
  const [work, setWork] = useState<keyof typeof WORK_LABELS | null>(null);
  /** The endpoint that has the same id, while the user is asked about it. */
  const [clash, setClash] = useState<string | null>(null);
  /**
   * Set when the endpoint was saved but the restart after it failed. Saving again then needs no question: it replaces
   * only what this form has saved.
   */
  const [savedId, setSavedId] = useState<string | null>(null);
  const id = slugifyProviderId(draft.name);
  const baseURL = draft.baseURL.trim();

  async function probe() {
    setWork('probe');
    const models = await discoverModels(baseURL, draft.apiKey, discoveryFailureWords);
    setFound({ models, ticked: models });
  }

  async function save(enabledModels: string[], mayReplace: boolean) {
    setClash(null);
    setWork('save');
    if (!mayReplace && id !== savedId) {
      const held = listOf(await boxApi().opencodeGetProviders()).find(endpoint => endpoint?.id === id);
      if (held) return setClash(held.name || id);
    }
    const endpoint = { id, name: draft.name.trim(), baseURL, apiKey: draft.apiKey, enabledModels };
    await writeEndpoints({ upsert: [endpoint] }, "Couldn't save the provider.");
    setSavedId(id);
    setWork('restart');
    await restartChatEngine().catch(error => {
      throw new Error(`Provider saved, but restarting opencode failed: ${failureText(error)}`);
    });
    await onSaved();
    setDraft(EMPTY_DRAFT);
    setFound(null);
    setSavedId(null);
  }

  const next = useAction(null, async (mayReplace: boolean) => {
    // The details can still be edited after the probe.
    const fault =
      customProviderDraftError(draft) ?? (found?.ticked.length === 0 && 'Select at least one model.');
    if (fault) throw new Error(fault);
    await (found ? save(found.ticked, mayReplace) : probe()).finally(() => setWork(null));
  });

  const editDetails = () => {
    setFound(null);
    setWork(null);
    setClash(null);
    next.clearError();
  };
  const tick = (models: string[], on: boolean) =>
    setFound(held => held && { ...held, ticked: withModels(held.ticked, models, on) });
  const field = (name: keyof typeof draft) => ({
    value: draft[name],
    mono: false,
    disabled: work !== null,
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) => {
      setDraft({ ...draft, [name]: target.value });
      setClash(null);
    },
  });

  const canGoOn = found ? found.ticked.length > 0 : !customProviderDraftError(draft);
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
        {...field('name')}
        label="Name"
        placeholder="e.g. Lab server"
        footer={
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
        }
      />
      <Field {...field('baseURL')} label="Base URL" placeholder="https://api.example.com/v1" />
      <Field
        {...field('apiKey')}
        label="API key (optional)"
        placeholder="sk-…"
        type="password"
        autoComplete="off"
      />
      {next.error && <OutcomeLine ok={false} text={next.error} />}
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
