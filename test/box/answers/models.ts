/** Models, what each session prefers, and the rest of what the composer offers. */

import type { BoxCore, Family } from '../core.ts';
import { keyOf } from './model-cards.ts';

/**
 * The read calls hand out the state's own objects. `isMain` looks at the set on each call, so a
 * switch made on the model cards shows in the next picker.
 */
export function models(core: BoxCore): Family {
  const { state } = core;
  const isMain = (key: string) => !state.modelCards.notMain.has(key);
  const prefsChanged = () => core.send({ kind: 'model-prefs.updated', payload: {} });
  return {
    calls: {
      'opencode:models': () => state.models,
      'opencode:default-model': () => state.defaultModel,
      'models:picker': () => {
        // A set keeps the order of insertion, so each provider comes once, in the order in which
        // the models first mention it.
        const providers = [...new Set(state.models.map(({ providerID }) => providerID))];
        // Only the first letter is raised: `acme` becomes `Acme`. A provider whose models are all
        // off for Main keeps its group, with no keys in it.
        const groups = providers.map(provider => ({
          provider: provider.charAt(0).toUpperCase() + provider.slice(1),
          keys: state.models
            .filter(({ providerID }) => providerID === provider)
            .map(keyOf)
            .filter(isMain),
        }));
        const optedIn = state.config.optInModels ?? [];
        const locked = state.models
          .filter(({ status }) => status === 'deprecated')
          .map(keyOf)
          .filter(key => !optedIn.includes(key));
        // Stricter than the groups: a deprecated model that nobody opted in to is still listed in
        // its group, but can't be selected.
        const selectable = state.models.map(keyOf).filter(key => isMain(key) && !locked.includes(key));
        return { groups, locked, selectable, delegateGroups: groups, recents: [] };
      },
      'model-prefs:get': () => state.modelPrefs,
      'model-prefs:set': ({ sessionId, selection, recents }) => {
        // A session with a selection stores it, and a session without one forgets its preference.
        // Without a session only the recents can change.
        if (sessionId && selection) state.modelPrefs.sessions[sessionId] = selection;
        else if (sessionId) delete state.modelPrefs.sessions[sessionId];
        if (recents) state.modelPrefs.recents = recents;
        prefsChanged();
      },
      'model-prefs:seed': ({ sessions = {}, recents }) => {
        // The spread order lets existing choices win: seeding adds sessions that have none, and
        // overwrites nothing.
        state.modelPrefs.sessions = { ...sessions, ...state.modelPrefs.sessions };
        // Seeded recents count only while the list is still empty.
        if (recents && state.modelPrefs.recents.length === 0) state.modelPrefs.recents = recents;
        prefsChanged();
      },
      'routing:choose': ({ incumbent }) => {
        // The first model is the fallback when there is no incumbent; with no models at all the
        // answer is null.
        const [first, ...others] = state.models.map(({ providerID, id }) => ({ providerID, modelID: id }));
        return {
          model: (incumbent as typeof first) ?? first ?? null,
          alternatives: others,
          reason: 'strong at code',
          incumbentHealthy: true,
          incumbentStillEligible: true,
        };
      },
      'opencode:commands': () => state.commands,
      'opencode:agents': () => [
        { name: 'build', mode: 'primary', description: 'Changes code' },
        { name: 'plan', mode: 'primary', description: 'Plans first, changes nothing' },
        { name: 'explore', mode: 'subagent', description: 'Finds its way through a code base' },
        { name: 'general', mode: 'subagent', description: 'Takes a task off your hands' },
      ],
    },
  };
}
