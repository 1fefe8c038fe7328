/** The box's configuration: what it tells, and the one way to change it. */
import type { AppConfig } from '../../../shared/config.ts';
import { BoxLeftError, isUnanswered } from '../../rules/failures.ts';
import { isEqual, keepSame } from '../../rules/keep-same.ts';
import { boxApi } from '../api.ts';
import { applyTheme } from '../theme/theme.ts';
import { type ConfigPatch, isIn, layOver, valueAt, valuesOf, withValue } from './config-changes.ts';
import { mirrorOf } from './config-mirror.ts';
import type { Slice } from './slice.ts';
import { lastConfigReceived, noteReceived, restoredConfig } from './snapshot.ts';
import type { StoreFields } from './state.ts';

export const createConfig: Slice<'applyConfig' | 'saveConfig'> = (set, get) => {
  /** Goes up when the box tells its configuration by itself, or is asked for it. */
  let heard = 0;
  const endings = new WeakMap<ConfigPatch, Promise<unknown>>();

  function show(patch: Partial<StoreFields>): void {
    set(state => {
      const { boxConfig, configChanges } = { ...state, ...patch };
      const shown = {
        ...mirrorOf(layOver(boxConfig, configChanges)),
        // Agents may act unasked until the box has said that they no longer do.
        chatAutoAllow: [boxConfig, ...configChanges].some(({ chatAutoAllow }) => Boolean(chatAutoAllow)),
      };
      return { ...patch, ...keepSame(state, shown) };
    });
    applyTheme(get().theme);
  }

  /** The changes of one key go out one after the other, and end so. */
  const earlierOf = (patch: ConfigPatch) =>
    get()
      .configChanges.filter(change => Object.keys(change).some(key => key in patch))
      .map(change => endings.get(change));

  /** A change is forgotten with its box. */
  function mustBeOurs(change: ConfigPatch): void {
    if (!get().configChanges.includes(change)) throw new BoxLeftError();
  }

  async function takeReply(reply: AppConfig | null, sent: ConfigPatch, heardBefore: number): Promise<void> {
    const { boxConfig, refresh } = get();
    const saved = Object.entries(sent).map(([key, value]) => [key, valueAt(reply, key) ?? value] as const);
    const isAsTold = saved.every(([key, value]) => isEqual(valueAt(boxConfig, key), value));
    if (isAsTold) return;
    // Nothing in an answer says whether it is older or newer than what the box has told meanwhile.
    if (heard !== heardBefore) return refresh().catch(() => {});
    const into = (config: AppConfig) => saved.reduce((at, [key, value]) => withValue(at, key, value), config);
    noteReceived({ config: into(lastConfigReceived() ?? {}) });
    show({ boxConfig: into(boxConfig) });
  }

  async function send(change: ConfigPatch): Promise<AppConfig> {
    mustBeOurs(change);
    const buildsOnHeld = Object.values(change).some(wanted => typeof wanted === 'function');
    // Another device may have changed it since the last run.
    if (buildsOnHeld && restoredConfig() && lastConfigReceived() === restoredConfig()) {
      await get()
        .refresh()
        .catch(() => {});
      mustBeOurs(change);
    }
    const values = valuesOf(change, get().boxConfig);
    const heardBefore = heard;
    try {
      const reply = await boxApi().configUpdate(values);
      mustBeOurs(change);
      await takeReply(reply, values, heardBefore);
      return reply ?? get().boxConfig;
    } catch (error) {
      mustBeOurs(change);
      const isRead = await get()
        .refresh()
        .then(
          () => true,
          () => false,
        );
      mustBeOurs(change);
      if (isRead && isUnanswered(error) && isIn(get().boxConfig, change)) return get().boxConfig;
      throw error;
    }
  }

  return {
    applyConfig(config) {
      heard += 1;
      show({ boxConfig: config, loaded: true });
    },

    saveConfig(patch) {
      const change = { ...patch };
      const saved = Promise.all(earlierOf(change))
        .then(() => send(change))
        .finally(() => {
          const { configChanges } = get();
          if (configChanges.includes(change))
            show({ configChanges: configChanges.filter(other => other !== change) });
        });
      endings.set(
        change,
        saved.catch(() => {}),
      );
      show({ configChanges: [...get().configChanges, change] });
      return saved;
    },
  };
};
