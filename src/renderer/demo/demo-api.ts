/** The API object of a page without a box. It reaches nothing outside the page, and has every member. */

import type { InstalledApi } from '../../shared/api.ts';
import type { Stop } from '../../shared/bridge.ts';
import type { Message } from '../../shared/transcript.ts';
import { boardIn, profileIn } from '../box/cto-answers.ts';
import { demoArtifactsList, demoPages } from './fixtures/artifacts.ts';
import { demoPermission, demoQuestion } from './fixtures/conversation.ts';
import { demoBackgroundJobs } from './fixtures/jobs.ts';
import { demoFindFiles, demoFsGitStatus, demoFsList, demoFsResolvePaths } from './fixtures/tree.ts';
import { FAILED_UPDATE, FAILED_UPGRADE } from './fixtures/troubles.ts';
import { demoActiveSessionId, demoAppConfig, demoFsListDirs, demoLaunchers } from './fixtures/workspace.ts';
import { createLiveStream } from './live-stream.ts';
import { NOT_AVAILABLE, refusals, tellNotAvailable } from './refusals.ts';
import { demoWorldAt } from './routines/moved-world.ts';
import { createRoutinesStore } from './routines/store.ts';
import { ofActive, scenarioOf } from './scenarios.ts';
import { DEMO_EXPLORER_CWD, DEMO_T0, type DemoState } from './states.ts';
import { annotateView } from './view/annotate.ts';

const PROVIDERS = [
  { id: 'anthropic', label: 'Claude', plan: 'Claude Pro / Max', console: null, connected: true },
  { id: 'openai', label: 'Codex', plan: 'ChatGPT Plus / Pro', console: null, connected: false },
  {
    id: 'kimi-for-coding',
    label: 'Kimi',
    plan: 'Kimi For Coding',
    console: 'https://www.kimi.com/code/console',
    connected: false,
  },
];

/**
 * Works both as a subscription that never calls back and as the source of the do-nothing stop
 * function that `tellingOnce` returns.
 */
const silent = (): Stop => () => {};
/**
 * Resolves with a failed result, for calls whose answer carries `ok`. The members in `refusals`
 * reject instead, so a caller of those has to catch.
 */
const refused = async () => ({ ok: false, error: NOT_AVAILABLE });

/** A subscription that calls back once, just after the subscriber has received its unsubscribe function. */
const tellingOnce =
  <T>(payload: T) =>
  (callback: (payload: T) => void): Stop => {
    queueMicrotask(() => callback(payload));
    // Each subscriber gets a call of its own, with the same payload object.
    return silent();
  };

/**
 * Builds the table of answers for one state. The methods are closures over the same routines
 * store, set of answered requests and live stream, so what one call changes shows in the next.
 * Another call of this function starts all three afresh.
 */
function explicitMethods(state: DemoState, now: number): InstalledApi {
  const { projects, status, sessions, branch, models, transcript, versions } = scenarioOf(state);
  // The store gets a world laid out for `now`, the same instant that `createDemoApi` was given, so
  // that its times fit the page's clock.
  const routines = createRoutinesStore(demoWorldAt(now));
  // Null in every state but "stream", which is why later uses test for it or go through `?.`.
  const stream = state === 'stream' ? createLiveStream() : null;
  // Ids of permissions and questions alike. A reply's content is dropped and only its id is kept,
  // which is enough for `isOpen` to leave the request out of the next list.
  const answered = new Set<string>();
  // `void` keeps the Set that `add` returns from becoming the answer, so the promise resolves with
  // undefined.
  const noteAnswer = async (requestId: string) => void answered.add(requestId);
  const isOpen = ({ id }: { id: string }) => !answered.has(id);
  // The stream's transcript is worked out again on every call, so a read after `advance` sees the
  // newly revealed parts. Other states take theirs from the scenario.
  const messagesOf = (sessionId: string) =>
    stream ? ofActive(sessionId, stream.transcript()) : transcript(sessionId);
  // Annotation happens only when the query asks for a view; otherwise the messages go out as they
  // are.
  const viewed = (messages: Message[], view: boolean | undefined) =>
    view ? annotateView(messages) : messages;
  const version = async () => ({
    version: versions.box,
    minClient: versions.minClient,
    opencodeVersion: '0.0.0',
    capabilities: ['transcript-runs-1'],
  });

  // Order matters in this literal, since later entries win. The refusals come first so that an
  // explicit answer may replace one, and the spreads at the end add members only in their own
  // state. Spreading null or false adds nothing.
  return {
    ...refusals,
    // Resolves rather than rejects: the toast is the whole answer, and the caller has nothing to
    // handle.
    openExternal: async () => tellNotAvailable(),

    configGet: async () => demoAppConfig,
    syncSnapshot: async () => ({
      gen: 'demo',
      seq: 1,
      changed: { projects, config: demoAppConfig, stale: false },
    }),
    onStatusEvent: tellingOnce(status),
    // The client's version is separate from the box's in `version`, so a scenario can set the two
    // apart.
    getClientVersion: async () => ({ version: versions.client }),
    getServerVersion: version,
    apiVersion: version,
    upgradeStatus: async () => (state === 'upgrade-failed' ? FAILED_UPGRADE : null),
    upgradeRetry: refused,
    upgradeRollback: refused,
    authClaim: async () => ({ ok: false, kind: 'network', message: NOT_AVAILABLE }),

    opencodeMessages: async (sessionId, query) => viewed(messagesOf(sessionId), query?.view),
    // Searches the given session first and the opening chat second, and answers null if neither
    // has the id.
    opencodeMessage: async (sessionId, messageId, query) => {
      // The opening chat's messages are found under any session.
      const message = [sessionId, demoActiveSessionId]
        .flatMap(messagesOf)
        .find(({ info }) => info.id === messageId);
      // The message is noted before it is annotated, and only here. Reading the whole list through
      // `opencodeMessages` doesn't count as served.
      if (message) stream?.noteRead(message);
      // `viewed` works on lists, so the message is wrapped for it and taken out again.
      return message ? viewed([message], query?.view)[0]! : null;
    },
    opencodePermissions: async sessionId => ofActive(sessionId, [demoPermission]).filter(isOpen),
    opencodePermissionReply: noteAnswer,
    opencodeQuestions: async sessionId => ofActive(sessionId, [demoQuestion]).filter(isOpen),
    opencodeQuestionReply: noteAnswer,
    opencodeQuestionReject: noteAnswer,
    opencodeSearchMessages: async () => ({ supported: true, groups: [] }),
    opencodeVcsBranch: async () => branch,
    opencodeListSessions: async () => sessions,
    opencodeModels: async () => models,
    opencodeAgents: async () => [],
    opencodeDefaultModel: async () => demoAppConfig.defaultModel ?? null,
    // The argument is ignored: whatever action is asked for, the answer is the status, and no
    // provider's connection changes.
    opencodeProviderAuth: async () => ({ action: 'status', providers: PROVIDERS }),
    claudeLoginCancel: async () => ({ ok: true }),
    launchersList: async () => demoLaunchers,
    forgeStatus: async () => ({ connected: false }),
    servePageList: async () => demoPages,
    outboxList: async () => [],
    artifactsList: async ({ sessionId }) =>
      demoArtifactsList(state, sessionId, { activeSessionId: demoActiveSessionId }),

    fsListDirs: async partial => demoFsListDirs(partial),
    fsList: async input => demoFsList(input),
    fsResolvePaths: async input => demoFsResolvePaths(input),
    fsGitStatus: async input => demoFsGitStatus(input),
    // `||` rather than `??`, so an empty directory falls back to the explorer's folder as a
    // missing one does.
    opencodeFindFiles: async ({ query, directory }) => demoFindFiles(query, directory || DEMO_EXPLORER_CWD),
    gitListWorktrees: async () => [],
    // Nothing is created or remembered. The name "notes" just gives the path
    // /home/demo/projects/notes.
    projectCreateScratch: async ({ name }) => ({ path: `/home/demo/projects/${name}`, name }),

    routinesSummary: routines.summary,
    routinesGet: routines.get,
    routinesCreate: routines.create,
    routinesUpdate: routines.update,
    routinesDelete: routines.delete,
    routinesRunNow: routines.runNow,
    routinesRunGet: routines.runGet,
    routinesMarkRead: routines.markRead,
    routinesMemorySet: routines.memorySet,
    routinesKeepInSidebar: routines.keepInSidebar,
    routinesConvertPreview: routines.convertPreview,
    routinesConvertCommit: routines.convertCommit,
    routinesMoveToChat: routines.moveToChat,
    routinesMoveBack: routines.moveBack,

    // Without them the CTO's overview would greet a visitor with failures.
    ctoDigestGet: async () => ({ digest: null, stale: false }),
    ctoCardsGet: async () => ({ cards: [] }),
    ctoFinishedGet: async () => ({ items: [] }),
    // Listing works gives an empty list; every other tool gets the `ok: false` result.
    ctoWorkRun: async tool => (tool === 'work_list' ? { ok: true, data: { works: [] } } : refused()),
    // Nor would its drill-downs ever end their loading.
    ctoLedgerGet: async () => ({ rows: [], nextBefore: null }),
    ctoProfileGet: async () => profileIn({}),
    ctoFactsGet: async () => boardIn({}),
    ctoToolsGet: async () => ({ tools: [] }),

    ...(stream && { onStreamEvent: stream.subscribe }),
    ...(state.startsWith('routines') && { scheduleList: routines.scheduleList }),
    ...(state === 'background' && { delegateList: async () => demoBackgroundJobs }),
    ...(state === 'update-failed' && { onAutoUpdateError: tellingOnce(FAILED_UPDATE) }),
  };
}

/** Any other subscription stays silent, and any other call answers null. `now` is where the page's clock stands. */
export function createDemoApi(state: DemoState, now = DEMO_T0): InstalledApi {
  // With a `then` the object would pass for a promise, and whoever awaits it would wait for ever.
  const isMember = (name: string | symbol): name is string => typeof name === 'string' && name !== 'then';
  // Async, so that a caller can await it or chain on it as on a real call.
  const answerNull = async () => null;
  // The table is asked first, and the traps make up the rest by name. `webhookList` isn't in it
  // and becomes `answerNull`; `onUpgrade` matches the pattern and becomes `silent`.
  return new Proxy(explicitMethods(state, now), {
    // Makes `in` true for every string but "then", so a check for a feature finds it present.
    has: (_, name) => isMember(name),
    // `??` lets a null or undefined entry fall through to the made-up members. Symbols and "then"
    // end as undefined. The capital in the pattern matters: a name such as "once" is a call, not a
    // subscription.
    get: (table, name) =>
      Reflect.get(table, name) ??
      (isMember(name) ? (/^on[A-Z]/.test(name) ? silent : answerNull) : undefined),
  });
}
