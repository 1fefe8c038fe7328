/** The optimizer trims only models whose prices it knows: here the user gives those that it lacks. */
import { useState } from 'react';
import type { ModelsSetPriceReply, PriceDraft, UnpricedGroup } from '../../../shared/accounts.ts';
import type { BoxReply } from '../../../shared/box-calls.ts';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { Field } from '../../foundation/kit/form.tsx';
import { Spin } from '../../foundation/kit/progress.tsx';
import { useAction } from '../../foundation/use-action.ts';
import type { Read } from '../../foundation/use-read.ts';
import { useWriting } from '../../foundation/writing.ts';
import { countOf } from '../../rules/format.ts';
import { listOf } from '../../rules/values.ts';
import looks from '../looks.module.css';
import { Fold, OutcomeLine, submitBy } from '../pieces.tsx';
import { ACCOUNTS_ERROR_FALLBACK } from '../seat-words.ts';
import styles from './accounts.module.css';

type OptimizerPrices = BoxReply<'optimizer:prices'>;
/**
 * Only the accepted branch of the reply, so a refusal can't be turned into a notice.
 */
type Saved = Extract<ModelsSetPriceReply, { ok: true }>;

/**
 * Handed down from the panel through a group to its rows. A row can't keep its own success
 * message: once a reload no longer lists the model as unpriced, the row unmounts and the message
 * would go with it.
 */
interface PriceList {
  reload: () => Promise<OptimizerPrices | null>;
  onSaved: (providerID: string, modelID: string, reply: Saved) => void;
}

interface UnpricedModelsPanelProps {
  /** By provider id. */
  names: ReadonlyMap<string, string>;
  prices: Read<OptimizerPrices>;
}

/**
 * Shows a fold for each provider with unpriced models, and below them what came of the prices
 * saved since the panel mounted.
 */
export function UnpricedModelsPanel({ names, prices: { data, reload } }: UnpricedModelsPanelProps) {
  const [notices, setNotices] = useState<(Saved & { key: string; modelID: string })[]>([]);

  const onSaved: PriceList['onSaved'] = (providerID, modelID, reply) => {
    const key = `${providerID}/${modelID}`;
    // A second save for the same model replaces its notice and moves it to the end, which also
    // keeps the React keys unique.
    setNotices(before => [...before.filter(notice => notice.key !== key), { ...reply, key, modelID }]);
  };

  // A null group would throw when it is destructured below, so empty entries are dropped here.
  const groups = listOf(data?.unpricedByProvider).filter(Boolean);
  // Notices count too: when the last unpriced model gets its price no group is left, yet its
  // message must still show.
  if (groups.length + notices.length === 0) return null;
  return (
    <div className={classes(looks.pile, looks.close)}>
      {groups.map(({ providerID, models }) => (
        <PriceGroup
          key={providerID}
          providerID={providerID}
          name={names.get(providerID) ?? providerID}
          models={listOf(models)}
          list={{ reload, onSaved }}
        />
      ))}
      {notices.map(({ key, modelID, message, warning }) => (
        <div key={key} role="status" className={looks.help}>
          <p className={looks.ok}>
            <code>{modelID}</code> · {message}
          </p>
          {warning && <p>{warning}</p>}
        </div>
      ))}
    </div>
  );
}

/**
 * Shutting the fold merely hides the rows. They stay mounted, so an open form and a save under way
 * outlast it.
 */
function PriceGroup({ providerID, name, models, list }: UnpricedGroup & { name: string; list: PriceList }) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <Fold open={open} onToggle={setOpen}>
        <span className={styles.unpriced}>
          <b>{name}</b> <span className={looks.warn}>No prices — the optimizer won't trim these models</span>{' '}
          <span className={looks.faint}>({countOf(models.length, 'model')})</span>
        </span>
      </Fold>
      <div hidden={!open} className={classes(looks.pile, looks.close, styles.folded)}>
        {models.map(modelID => (
          <ModelPriceRow key={modelID} providerID={providerID} modelID={modelID} list={list} />
        ))}
      </div>
    </>
  );
}

/**
 * Rates stay strings, just as typed: the draft goes to the box unparsed, and its reply may name
 * the rate that it refuses.
 */
const EMPTY_PRICE_DRAFT: PriceDraft = { input: '', output: '', cacheRead: '', cacheWrite: '' };

/**
 * Sets the order of the form's fields and also the names that a refusal may point at. The slug
 * ends the input's id.
 */
const RATES: { rate: keyof PriceDraft; slug: string; label: string; example: string }[] = [
  { rate: 'input', slug: 'input', label: 'Input', example: '3' },
  { rate: 'output', slug: 'output', label: 'Output', example: '15' },
  { rate: 'cacheRead', slug: 'cache-read', label: 'Cache read', example: '0.3' },
  { rate: 'cacheWrite', slug: 'cache-write', label: 'Cache write (optional)', example: '3.75' },
];

/**
 * One model's line and its price form. A submit sends the whole draft; success goes up to the
 * panel as a notice, while a failure keeps the form open with its text.
 */
function ModelPriceRow({
  providerID,
  modelID,
  list,
}: {
  providerID: string;
  modelID: string;
  list: PriceList;
}) {
  const [open, setOpen] = useState(false);
  // Provider and model together name the draft, since two providers may list the same model id.
  const writing = useWriting(`price of ${providerID}/${modelID}`, EMPTY_PRICE_DRAFT);
  const draft = writing.value;
  // Where the text of `save.error` belongs; undefined stands for no field in particular.
  const [refusedRate, setRefusedRate] = useState<keyof PriceDraft | undefined>();
  const save = useAction(
    null,
    async () => {
      // Reset first, so that a call which fails without naming a field isn't shown at the field
      // refused last time.
      setRefusedRate(undefined);
      const reply = await boxApi().modelsSetPrice({ providerID, modelID, draft });
      if (reply?.ok) return list.onSaved(providerID, modelID, reply);
      // A reply with field `cacheRead` puts the text at Cache read. A missing or unknown field
      // finds nothing here, and the text goes below the fields.
      setRefusedRate(RATES.find(({ rate }) => rate === reply?.field)?.rate);
      throw new Error(reply?.message || ACCOUNTS_ERROR_FALLBACK);
    },
    {
      reload: list.reload,
      // The saved rates aren't compared: it is enough that the model has left its provider's
      // unpriced list.
      isDone: ({ unpricedByProvider }: OptimizerPrices) =>
        !listOf(unpricedByProvider).some(
          group => group?.providerID === providerID && listOf(group.models).includes(modelID),
        ),
    },
  );
  const toggle = () => {
    // `open` still holds the value from before the click, so true means that the button read
    // Cancel and the typed rates are to be dropped.
    if (open) writing.forget();
    setOpen(!open);
  };
  // Model ids may hold characters such as `/` and `.`, which become `_`: provider `acme` with
  // model `x/y-1.5` gives `price-acme-x_y-1_5`, and its cache read field adds `-cache-read`.
  const fieldId = `price-${providerID}-${modelID}`.replace(/[^\w-]/g, '_');
  // Gives the error line only to the place that it belongs to. With `output` refused,
  // `errorAt('output')` shows it and `errorAt(undefined)`, below the fields, shows nothing.
  const errorAt = (rate: typeof refusedRate) =>
    save.error && refusedRate === rate && <OutcomeLine ok={false} text={save.error} />;

  return (
    <>
      <div className={looks.line}>
        <code className={classes(looks.figure, looks.cut)} title={modelID}>
          {modelID}
        </code>
        <Button tone="default" size="sm" hook={looks.push} ariaPressed={open} onClick={toggle}>
          {open ? 'Cancel' : 'Set prices'}
        </Button>
      </div>
      {open && (
        <form
          className={classes(looks.pile, looks.nest)}
          aria-label={`Prices of ${modelID}`}
          onSubmit={submitBy(async () => (await save.run()) && writing.forget(draft))}
        >
          <p className={looks.help}>
            Dollars per million tokens. Input, output and cache read are required. Leave cache write empty if
            the provider charges nothing extra to cache.
          </p>
          <div className={looks.halves}>
            {RATES.map(({ rate, slug, label, example }) => (
              <Field
                key={rate}
                id={`${fieldId}-${slug}`}
                label={label}
                placeholder={`e.g. ${example}`}
                inputMode="decimal"
                value={draft[rate]}
                disabled={save.busy}
                invalid={!!errorAt(rate)}
                footer={errorAt(rate)}
                onChange={({ target }) => {
                  writing.change({ ...draft, [rate]: target.value });
                  // The old refusal doesn't speak of the new text. `refusedRate` may stay as it
                  // is, for without an error it shows nothing.
                  save.clearError();
                }}
              />
            ))}
          </div>
          {errorAt(undefined)}
          <Button tone="primary" type="submit" ariaDisabled={save.busy}>
            {save.busy && <Spin />}
            {save.busy ? 'Saving…' : 'Save prices'}
          </Button>
        </form>
      )}
    </>
  );
}
