import type { ProviderModel } from '../../shared/chat.ts';
import { type ModelGroups, modelKey } from '../rules/models.ts';

/** A row of the model menu. Its id is unique: a model may stand in several groups. */
export type ListedRow = { id: string } & (
  | { kind: 'provider'; name: string }
  | { kind: 'model'; model: ProviderModel }
  /** Shows but can't be picked. */
  | { kind: 'locked'; model: ProviderModel }
);

export function listModels(groups: ModelGroups | null, lockedKeys: readonly string[]): ListedRow[] {
  const locked = new Set(lockedKeys);
  const counts = new Map<string, number>();
  const idOf = (key: string) => {
    const count = counts.get(key) ?? 0;
    counts.set(key, count + 1);
    return count > 0 ? `${key} ${count + 1}` : key;
  };
  return (groups ?? []).flatMap(([name, models]): ListedRow[] => [
    { id: `provider ${name}`, kind: 'provider', name },
    ...models.map(model => {
      const key = modelKey(model);
      return { id: idOf(key), kind: locked.has(key) ? 'locked' : 'model', model } as const;
    }),
  ]);
}
