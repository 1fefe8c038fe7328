/**
 * How the store keeps up with the box's projects and configuration: it asks for what has changed since the last answer,
 * takes what the box tells by itself, and forgets it all when the box is left.
 */
import type { AppConfig } from '../../../shared/config.ts';
import type { SyncPayload } from '../../../shared/workspace.ts';
import { isFiniteNum, isObj } from '../../rules/values.ts';
import { boxApi, installedApi } from '../api.ts';
import { tellBoxLeft } from '../box-left.ts';
import { clientToken, forgetCredentials, savedServer } from '../credentials.ts';
import { forgetBoxKeys } from '../preferences.ts';
import { isWritten } from '../unsent.ts';
import { mirrorOf } from './config-mirror.ts';
import { withoutBox } from './initial.ts';
import { placeProjects } from './place-projects.ts';
import { readProjects } from './read-projects.ts';
import type { Slice } from './slice.ts';
import {
  forgetSnapshot,
  noteReceived,
  removeSavedSnapshot,
  restoredConfig,
  schedulePersist,
} from './snapshot.ts';
import type { SessionDraft, StoreFields } from './state.ts';
import { withLiveRuns } from './status-rules.ts';

/** This page's own pairing wins over the copy that the box keeps. */
const mergeLocalPairing = (config: AppConfig): AppConfig => ({
  ...config,
  serverUrl: savedServer() || config.serverUrl,
  boxToken: clientToken() ?? config.boxToken,
});

/** Words, files or a send under way: nothing that may vanish because a list arrived. */
const holdsWork = (draft: SessionDraft): boolean => draft.submitting === true || isWritten(draft);

/** The draft that the shell opens while there are no projects goes once there are some. */
function draftsAfterFirstProject({ drafts, activeDraftId }: StoreFields): Partial<StoreFields> {
  const kept = drafts.filter(holdsWork);
  return { drafts: kept, activeDraftId: kept.some(({ id }) => id === activeDraftId) ? activeDraftId : null };
}

export const createSync: Slice<
  'refresh' | 'forgetSync' | 'applySyncPayload' | 'applyPairing' | 'clearPairing' | 'applyProjects'
> = (set, get) => {
  /** Goes up when the box changes: what the one before still answers no longer counts. */
  let pairing = 0;
  /** The configuration in use is the snapshot's, which has no credentials. */
  let lacksCredentials = false;
  /** The list in use is the snapshot's, and the box hasn't been heard yet. */
  let isSavedList = false;
  /**
   * Where the last answer ended, from the next question to its answer. A change that the box tells meanwhile brings
   * nothing of what came before it, so the next question must not begin there.
   */
  let missedSince: Pick<StoreFields, 'syncSeq' | 'syncGen'> | null = null;
  let questions = 0;
  /** At which number this run of the box has told each part. */
  let toldAt: Record<string, number> = {};

  /** The box sends its configuration only when that has changed since the snapshot. */
  async function readCredentials(): Promise<void> {
    const asked = pairing;
    const { groqApiKey, openaiApiKey } = mirrorOf(await boxApi().configGet());
    if (asked !== pairing || !lacksCredentials) return;
    lacksCredentials = false;
    // A key that has been changed meanwhile is newer.
    get().applyConfig({ groqApiKey, openaiApiKey, ...get().boxConfig });
  }

  function take({ gen, seq, changed }: SyncPayload): void {
    // Such a cursor would bar every payload after it.
    if (typeof gen !== 'string' || !isFiniteNum(seq)) throw new Error("The box's answer makes no sense.");
    const { syncGen, syncSeq } = get();
    const isSameRun = gen === syncGen;
    if (!isSameRun) toldAt = {};
    // A change may have overtaken an answer. What that has told stands, and the rest of the answer counts.
    const isNews = ([part]: [string, unknown]) => !(toldAt[part]! >= seq);
    const news: typeof changed = Object.fromEntries(Object.entries(changed).filter(isNews));
    for (const part of Object.keys(news)) toldAt[part] = seq;
    noteReceived(news);
    if (isObj(news.config)) {
      get().applyConfig(mergeLocalPairing(news.config));
      lacksCredentials = news.config === restoredConfig();
    }
    if (news.projects) get().applyProjects(news.projects);
    isSavedList = news.config === restoredConfig();
    set({
      syncGen: gen,
      syncSeq: isSameRun ? Math.max(seq, syncSeq ?? seq) : seq,
      ...('stale' in news && { boxStale: Boolean(news.stale) }),
    });
    schedulePersist(() => ({ ...get(), ...missedSince }));
  }

  return {
    async refresh() {
      const asked = pairing;
      if (installedApi().syncSnapshot) {
        const { syncSeq, syncGen } = get();
        missedSince ??= { syncSeq, syncGen };
        const since = missedSince;
        questions += 1;
        const question = questions;
        const payload = await boxApi().syncSnapshot({
          ...(since.syncSeq !== null && { sinceSeq: since.syncSeq }),
          ...(since.syncGen !== null && { sinceGen: since.syncGen }),
        });
        if (asked !== pairing) return;
        take(payload);
        if (question === questions) missedSince = null;
        // One that fails is made up for by the next refresh.
        if (lacksCredentials) readCredentials().catch(() => {});
      } else {
        const config = await boxApi().configGet();
        if (asked === pairing) get().applyConfig(config);
      }
    },

    forgetSync() {
      missedSince = null;
      removeSavedSnapshot();
      set({ syncGen: null, syncSeq: null, projects: [], status: {}, loaded: false });
    },

    applySyncPayload(payload) {
      const { syncGen, syncSeq } = get();
      if (payload.gen !== syncGen || syncSeq === null || payload.seq > syncSeq) take(payload);
      else isSavedList = false;
    },

    applyPairing({ serverUrl, boxId, boxToken }) {
      pairing += 1;
      get().applyConfig({ ...get().boxConfig, serverUrl, boxId, boxToken });
    },

    clearPairing() {
      pairing += 1;
      missedSince = null;
      lacksCredentials = false;
      forgetCredentials();
      forgetBoxKeys();
      forgetSnapshot();
      set(({ theme, boxSeq, appToasts }) => ({
        ...withoutBox(theme),
        boxSeq: boxSeq + 1,
        // Those with a way on lead to what was there.
        appToasts: appToasts.filter(({ actions }) => !actions),
      }));
      tellBoxLeft();
    },

    applyProjects(list) {
      set(state => {
        if (!Array.isArray(list)) return state;
        const projects = readProjects(list);
        const placed = placeProjects(state, projects, isSavedList);
        return {
          ...(state.projects.length === 0 && projects.length > 0 && draftsAfterFirstProject(state)),
          ...placed,
          status: withLiveRuns({ ...state, ...placed }),
        };
      });
    },
  };
};
