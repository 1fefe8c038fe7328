/** The models to pick from: in the box's groups, or by provider until it has told them, or if it can't. */

import { useEffect, useMemo } from 'react';
import { create } from 'zustand';
import type { ModelsPickerResult, ProviderModel } from '../../shared/chat.ts';
import { installedApi } from '../foundation/api.ts';
import { ofBox } from '../foundation/box-left.ts';
import { isUnknownChannelError } from '../rules/failures.ts';
import { type ModelGroups, modelKey } from '../rules/models.ts';
import { sharedRead } from '../rules/shared-read.ts';

export interface PickerView {
  /** These lists are null until the models are loaded. */
  groups: ModelGroups | null;
  selectableModels: readonly ProviderModel[] | null;
  /** For delegated work. */
  delegateGroups: ModelGroups | null;
  /** Keys of models that show but can't be picked. */
  disabledKeys: readonly string[];
  /** The box is too old to group its models. */
  unsupported: boolean;
}

function groupByProvider(models: readonly ProviderModel[]): ModelGroups {
  const groups = new Map<string, ProviderModel[]>();
  for (const model of models) {
    const group = groups.get(model.providerID);
    if (group) group.push(model);
    else groups.set(model.providerID, [model]);
  }
  return [...groups].sort(([a], [b]) => a.localeCompare(b));
}

export function buildPickerView(
  models: readonly ProviderModel[] | null,
  picker?: ModelsPickerResult | null,
  unsupported = false,
): PickerView {
  if (!models) {
    return {
      groups: null,
      selectableModels: null,
      delegateGroups: null,
      disabledKeys: [],
      unsupported: false,
    };
  }
  if (!picker) {
    const enabled = models.filter(({ enabled }) => enabled !== false);
    const groups = groupByProvider(enabled);
    return { groups, selectableModels: enabled, delegateGroups: groups, disabledKeys: [], unsupported };
  }
  const byKey = new Map(models.map(model => [modelKey(model), model]));
  const find = (keys: string[]) => keys.flatMap(key => byKey.get(key) ?? []);
  const findGroups = (groups: ModelsPickerResult['groups']): ModelGroups =>
    groups
      .map(({ provider, keys }) => [provider, find(keys)] as const)
      .filter(([, found]) => found.length > 0);
  return {
    groups: findGroups(picker.groups),
    selectableModels: find(picker.selectable),
    delegateGroups: findGroups(picker.delegateGroups),
    disabledKeys: picker.locked,
    unsupported: false,
  };
}

/** An answer that lacks one of its lists is none: the models are then grouped by provider. */
function readPicker(answer: ModelsPickerResult | null): ModelsPickerResult | null {
  const areGroups = (groups: ModelsPickerResult['groups']) =>
    Array.isArray(groups) &&
    groups.every(group => typeof group?.provider === 'string' && Array.isArray(group.keys));
  return answer &&
    [answer.groups, answer.delegateGroups].every(areGroups) &&
    [answer.selectable, answer.locked].every(Array.isArray)
    ? answer
    : null;
}

/** The box's latest answer, for every menu of the page. */
const useAnswer = ofBox(create<{ picker?: ModelsPickerResult | null; unsupported?: boolean }>(() => ({})));

const picker = sharedRead(async () => {
  const { modelsPicker } = installedApi();
  if (!modelsPicker) return;
  try {
    useAnswer.setState({ picker: readPicker(await modelsPicker()), unsupported: false });
  } catch (error) {
    if (isUnknownChannelError(error)) useAnswer.setState({ picker: null, unsupported: true });
  }
});

/** To be called when the box may group its models otherwise. */
export const refreshModelsPicker = picker.refresh;

export function useModelsPicker(models: readonly ProviderModel[] | null): PickerView {
  useEffect(() => void picker.ensure(), []);
  const answer = useAnswer();
  return useMemo(() => buildPickerView(models, answer.picker, answer.unsupported), [models, answer]);
}
