/** Which models are switched on, which the box can't place, and which one writes its summaries. */
import type { ProviderModel } from '../../../src/shared/chat.ts';
import type { ModelRef } from '../../../src/shared/config.ts';
import type {
  ModelsTableResult,
  ModelsWriteReply,
  SummaryCandidate,
  SummaryModelStatus,
  UnidentifiedList,
  UnidentifiedRow,
} from '../../../src/shared/models.ts';
import type { BoxCore, Family } from '../core.ts';

/**
 * With a providerID of `acme` and an id of `m-1` the key is `acme/m-1`. The on/off sets, the
 * descriptions and the opted-in list are all looked up by this exact string, and `defaultKey`
 * below builds it by hand from a `modelID`, so the two formats must change together.
 */
export const keyOf = ({ providerID, id }: ProviderModel) => `${providerID}/${id}`;

/**
 * The sets and maps are taken out of the state once, when the family is made. They must therefore
 * be changed in place: putting a new set into `state.modelCards` would leave these handlers
 * working on the old one.
 */
export function modelCards(core: BoxCore): Family {
  const { state } = core;
  const { notMain, notSub, descriptions, declared } = state.modelCards;
  const find = (key: string | null) => state.models.find(model => keyOf(model) === key);
  // Read afresh on each call, because `models:set-default` replaces the whole object. Without a
  // default the empty value passes through, and no row's key equals it.
  const defaultKey = () =>
    state.defaultModel && `${state.defaultModel.providerID}/${state.defaultModel.modelID}`;
  const tell = () => core.send({ kind: 'models.updated', payload: {} });

  // Builds every row anew from the state and changes nothing, so a handler has to finish its own
  // changes before it asks for the table.
  function table(): ModelsTableResult {
    const rows = state.models.map(model => {
      const key = keyOf(model);
      const { providerID, id, name = id, limit, status } = model;
      const description = descriptions.get(key) ?? '';
      const deprecated = status === 'deprecated';
      // A limit of 200000 shows as `200k` and one of 128500 as `128.5k`, since nothing is rounded.
      // A limit of zero or none gets no label, yet `editable.context` keeps the zero and turns
      // only a missing limit into null. A deprecated model stays locked until its key is among the
      // opted-in ones.
      return {
        key,
        providerID,
        modelID: id,
        name,
        description,
        contextLabel: limit?.context ? `${limit.context / 1000}k` : undefined,
        tier: id.includes('opus') ? 'deep' : 'balanced',
        deprecated,
        deprecatedLocked: deprecated && !state.config.optInModels?.includes(key),
        isDefault: key === defaultKey(),
        canMakeDefault: !notMain.has(key),
        isMain: !notMain.has(key),
        isSub: !notSub.has(key),
        searchText: `${key} ${name} ${description}`.toLowerCase(),
        editable: { name, description, context: limit?.context ?? null },
      };
    });
    // The default line is the very row from the list, or null when the default names a model that
    // the list doesn't have.
    return { rows, defaultKey: defaultKey(), defaultLine: rows.find(row => row.isDefault) ?? null };
  }

  // The common end of a successful change: the event goes out, and the reply carries the table as
  // it is now. Call it last.
  function applied(message: string): ModelsWriteReply {
    tell();
    return { ok: true, outcome: 'applied', table: table(), message };
  }

  // The sets hold what is switched off, so switching on means deleting. A model in neither set is
  // on for both uses, and repeating a switch changes nothing.
  function turn(off: Set<string>, key: string, on: boolean): ModelsWriteReply {
    if (on) off.delete(key);
    else off.add(key);
    return applied(`${find(key)?.name} is ${on ? 'on' : 'off'}.`);
  }

  /** What the catalogue has under the model's first words fits it. */
  function unidentified(): UnidentifiedList {
    const { endpoints, catalogue } = state.access;
    const rows = endpoints.flatMap(({ id: endpoint, enabledModels }) =>
      enabledModels.flatMap((label): UnidentifiedRow[] => {
        // The endpoint's id stands where a provider's would. `models:declare` stores its answer
        // under the same key, which is what takes the row off this list.
        const key = `${endpoint}/${label}`;
        if (declared.has(key)) return [];
        // Cuts the last hyphen and what follows it: `nova-3-large` becomes `nova-3`. A label
        // without a hyphen stays whole. The stem may then occur anywhere in a catalogue id, but
        // upper and lower case must agree.
        const stem = label.replace(/-[^-]*$/, '');
        const candidates = catalogue
          .filter(({ id }) => id.includes(stem))
          .map(({ id, name = '' }) => ({ id, name }));
        const row = { key, label, candidates, chips: candidates.length > 1 };
        // The number of candidates picks the row: none asks the user to identify the model, two or
        // more offer chips to pick from, and exactly one is proposed for confirmation.
        if (candidates.length === 0)
          return [{ ...row, help: 'No match in the catalogue.', actions: ['identify'] }];
        if (row.chips)
          return [{ ...row, help: 'Several catalogue models fit this name.', actions: ['pick'] }];
        // Just one candidate can be left here, so the first element is sure to exist.
        return [
          {
            ...row,
            help: `Probably ${candidates[0]!.id}.`,
            catalogId: candidates[0]!.id,
            actions: ['confirm', 'change'],
          },
        ];
      }),
    );
    return {
      supported: true,
      rows,
      intro: 'Auto can only use a model when it knows what it is and what it costs.',
      footer: 'Until then you can still pick these models by hand.',
    };
  }

  // Kept in this closure and not in the state, so it lasts as long as this family does, and a
  // newly made one starts at `auto` again.
  let summarizer: ModelRef | 'auto' | 'none' = 'auto';
  // Follows the order of the models, and recommends the second of them; with fewer than two, none
  // is recommended. A cost of 3 in and 15 out reads `$3 / $15 per M`.
  const candidates = (): SummaryCandidate[] =>
    state.models.map(({ providerID, id, name = id, cost }, at) => ({
      providerID,
      modelID: id,
      name,
      priceLabel: cost ? `$${cost.input} / $${cost.output} per M` : '',
      recommended: at === 1,
      qualityKnown: true,
    }));
  function summaryStatus(): SummaryModelStatus {
    const all = candidates();
    if (summarizer === 'none') return { state: 'opted-out', candidates: all };
    // A constant keeps the narrowed type inside the callback below. TypeScript would forget there
    // that the variable, which can be reassigned, is no longer `none`.
    const chosen = summarizer;
    // On `auto` the first model writes the summaries while the second carries the recommendation,
    // which fits the `betterAvailable` that is reported for `auto`. If no model matches, `current`
    // stays undefined.
    const model = chosen === 'auto' ? all[0] : all.find(({ modelID }) => modelID === chosen.modelID);
    return {
      state: 'ok',
      current: model && { ...model, source: chosen === 'auto' ? 'auto' : 'user' },
      candidates: all,
      betterAvailable: chosen === 'auto',
    };
  }

  return {
    calls: {
      'models:table': table,
      'models:set-default': ({ key }) => {
        const model = find(key);
        // A model that is off for Main can't become the default, and `models:set-main` below won't
        // switch off the current default. Both checks are needed to keep the two settings in
        // agreement.
        if (!model || notMain.has(keyOf(model)))
          return { ok: false, message: 'The default must be Main-available.' };
        // The state and the configuration share this one object, and both have it before the
        // configuration change is announced.
        state.defaultModel = { providerID: model.providerID, modelID: model.id };
        state.config.defaultModel = state.defaultModel;
        core.configChanged();
        return applied(`${model.name} is the default now.`);
      },
      'models:set-main': ({ key, on }) =>
        key === defaultKey() && !on
          ? { ok: false, message: 'Choose another default first.' }
          : turn(notMain, key, on),
      'models:set-sub': ({ key, on }) => turn(notSub, key, on),
      'models:retry-sub-sync': () => applied('The subagents are up to date.'),
      'models:opt-in': ({ keys }) => {
        // Keys are appended without looking for doubles; the table only asks whether a key is
        // included, so a second copy has no effect there.
        state.config.optInModels = [...(state.config.optInModels ?? []), ...keys];
        return applied(`Enabled ${keys.join(', ')}`);
      },
      'models:set-override': ({ key, fields: { name, description, context } }) => {
        const model = find(key);
        if (!model) return { ok: false, message: 'No such model.' };
        // Checked before the first assignment, so a refused number leaves name and description
        // untouched too. An empty field passes, while `12.5` and `-1` don't.
        if (!/^\d*$/.test(context.trim()))
          return { ok: false, field: 'context', message: 'Enter a whole number of tokens.' };
        // A blank name or context keeps what the model had. A blank description is stored, and so
        // clears the old one.
        if (name.trim()) model.name = name.trim();
        if (context.trim()) model.limit = { ...model.limit, context: Number(context) };
        descriptions.set(key, description.trim());
        return applied(`Saved ${model.name}.`);
      },

      'models:unidentified': unidentified,
      'models:declare': ({ key, ...said }) => {
        // Only some declarations carry a form with prices. An empty price counts as 0 and passes.
        if ('form' in said && [said.form.costIn, said.form.costOut].some(cost => Number(cost) < 0)) {
          return { ok: false, field: 'price', message: "A price can't be negative." };
        }
        // Has to come before the list is built, so that the reply no longer shows the model just
        // declared.
        declared.set(key, said);
        tell();
        return { ok: true, list: unidentified(), message: `Auto can now use ${key}.` };
      },

      'summary-model:status': summaryStatus,
      'summary-model:search': ({ query }) => ({
        models: candidates().filter(({ name }) => name.toLowerCase().includes(query.toLowerCase())),
      }),
      'summary-model:set': choice => {
        // A choice with a `none` property opts out; any other is kept as the reference to a model.
        // The reply is worked out after that, and shows the new choice.
        summarizer = 'none' in choice ? 'none' : choice;
        return summaryStatus();
      },
    },
  };
}
