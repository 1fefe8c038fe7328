/** The box client: the page's API object once a box is paired. */
import { version } from '../../../package.json';
import { type PlainKey, SUBSCRIPTIONS, type WindowApi } from '../../shared/api.ts';
import type { BoxArgs, BoxReply } from '../../shared/box-calls.ts';
import type { Stop } from '../../shared/bridge.ts';
import { BOX_CHANNELS } from '../../shared/channels.ts';
import { openableUrlOrNull } from '../../shared/outgoing-links.ts';
import { getBreloPreload } from '../foundation/bridge.ts';
import { PREVIEW_PATH_EVENT, raisePageEvent } from '../foundation/page-events.ts';
import { arrayBufferToBase64 } from '../rules/base64.ts';
import { isObj, listOf } from '../rules/values.ts';
import { ctoMembers } from './cto.ts';
import { connectionRetryNow, on } from './events.ts';
import { pathMembers } from './paths.ts';
import {
  boxUpgradingListeners,
  CTO_ADMISSION_TIMEOUT_MS,
  orAnswer,
  RPC_APPROVAL_TIMEOUT_MS,
  RPC_METADATA_TIMEOUT_MS,
  rpc,
  rpcOptional,
  rpcWithTimeout,
} from './rpc.ts';
import { normalizeUpgradeStatus } from './upgrade-status.ts';

/** These two have members of other names. */
const { accountsHealth, quotaRead, ...CALLS } = BOX_CHANNELS;

type Call<K extends PlainKey> = (typeof CALLS)[K];

/** An argument that is left out still takes its place, so a call that has such a one is written out below. */
type ForwardedKey = {
  [K in PlainKey]: BoxArgs<Call<K>> extends Required<BoxArgs<Call<K>>> ? K : never;
}[PlainKey];

const forwarded = Object.fromEntries(
  Object.entries(CALLS).map(([name, channel]) => [name, (...args: never) => rpc(channel, ...args)]),
) as unknown as Pick<WindowApi, ForwardedKey>;

const subscriptions = Object.fromEntries(
  Object.entries(SUBSCRIPTIONS).map(([name, kind]) => [name, (callback: () => void) => on(kind, callback)]),
) as unknown as Pick<WindowApi, keyof typeof SUBSCRIPTIONS>;

const silent: Stop = () => {};

/** Some boxes send the list bare, others as a field of a record. */
function listIn<T>(reply: T[] | Record<string, T[]>, field: string): T[] {
  return Array.isArray(reply) ? reply : listOf(isObj(reply) ? reply[field] : null);
}

export const httpApi: WindowApi = {
  ...forwarded,
  ...subscriptions,
  ...pathMembers,
  ...ctoMembers,

  configGet: () => rpcWithTimeout(CALLS.configGet, RPC_METADATA_TIMEOUT_MS),
  syncSnapshot: cursor => rpcWithTimeout(CALLS.syncSnapshot, RPC_METADATA_TIMEOUT_MS, cursor),
  delegateApprove: (id, tools) =>
    rpcWithTimeout(CALLS.delegateApprove, RPC_APPROVAL_TIMEOUT_MS, { id, tools }),
  delegateDecline: id => rpcWithTimeout(CALLS.delegateDecline, RPC_APPROVAL_TIMEOUT_MS, id),
  ctoConversationSubmit: input =>
    rpcWithTimeout(CALLS.ctoConversationSubmit, CTO_ADMISSION_TIMEOUT_MS, input),
  ctoConversationInterrupt: input =>
    rpcWithTimeout(CALLS.ctoConversationInterrupt, CTO_ADMISSION_TIMEOUT_MS, input),

  // An older box doesn't know these.
  modelPrefsGet: () => rpcOptional(CALLS.modelPrefsGet, { sessions: {}, recents: [] }),
  modelPrefsSet: (input = {}) => rpcOptional(CALLS.modelPrefsSet, undefined, input),
  modelPrefsSeed: (input = {}) => rpcOptional(CALLS.modelPrefsSeed, undefined, input),
  handoffList: input =>
    rpcOptional(CALLS.handoffList, { records: [], links: null, continuation: null }, input),
  servePageList: () => rpcOptional(CALLS.servePageList, []),
  outboxList: sessionId => rpcOptional(CALLS.outboxList, [], sessionId),
  // There the event socket carries every open session anyway.
  opencodeOpenStream: sessionId => rpcOptional(CALLS.opencodeOpenStream, undefined, sessionId),
  opencodeCloseStream: sessionId => rpcOptional(CALLS.opencodeCloseStream, undefined, sessionId),

  opencodeMessages: (sessionId, query = {}) => rpc(CALLS.opencodeMessages, sessionId, query),
  opencodeMessage: (sessionId, messageId, query) =>
    rpc(CALLS.opencodeMessage, sessionId, messageId, ...(query ? [query] : [])),
  opencodeCommands: scope => rpc(CALLS.opencodeCommands, ...(scope ? [scope] : [])),
  opencodePrompt: (sessionId, text, model, attachments, mentions, agent, options) => {
    const { delivery, messageID, appGenerated } = options ?? {};
    return rpc(CALLS.opencodePrompt, {
      sessionId,
      text,
      model,
      attachments,
      mentions,
      agent,
      delivery,
      ...(messageID && { messageID }),
      ...(appGenerated === true && { appGenerated }),
    });
  },
  opencodePermissionReply: (requestId, reply, sessionId) =>
    rpc(CALLS.opencodePermissionReply, { requestId, reply, sessionId }),
  opencodeQuestionReply: (requestId, answers, sessionId) =>
    rpc(CALLS.opencodeQuestionReply, { requestId, answers, sessionId }),
  opencodeQuestionReject: (requestId, sessionId) =>
    rpc(CALLS.opencodeQuestionReject, { requestId, sessionId }),

  accountHealth: () => rpc(accountsHealth),
  accountsList: () => rpc(CALLS.accountsList, {}),
  accountsRetry: providerID => rpc(CALLS.accountsRetry, { providerID }),
  accountsEndpointProbe: endpointKey => rpc(CALLS.accountsEndpointProbe, { endpointKey }),

  delegateList: async sessionId => listIn(await rpc(CALLS.delegateList, sessionId), 'jobs'),
  delegatePendingApprovals: async sessionId =>
    listIn(await rpc(CALLS.delegatePendingApprovals, sessionId), 'approvals'),
  delegateJobForSession: sessionId => rpc(CALLS.delegateJobForSession, { sessionId }),

  forgeStatus: input => rpc(CALLS.forgeStatus, input),
  ledgerSummary: options => rpc(CALLS.ledgerSummary, options),
  optimizerSeries: range => rpc(CALLS.optimizerSeries, { range }),
  scheduleList: sessionId => rpc(CALLS.scheduleList, sessionId),
  secretsList: (sessionId, all) => rpc(CALLS.secretsList, sessionId, all),
  webhookList: sessionId => rpc(CALLS.webhookList, sessionId),
  routinesGet: (id, query = {}) => rpc(CALLS.routinesGet, id, query),
  backgroundStatus: () => rpc(CALLS.backgroundStatus, {}),
  knowledgeSettingsGet: () => rpc(CALLS.knowledgeSettingsGet, {}),
  knowledgeChanges: (input = {}) => rpc(CALLS.knowledgeChanges, input),
  serverChangelog: () => rpc(CALLS.serverChangelog, {}),
  serverCliUpdate: cliId => rpc(CALLS.serverCliUpdate, { cliId }),
  summaryModelStatus: () => rpc(CALLS.summaryModelStatus, {}),
  voiceTranscribe: ({ buffer, mime }) =>
    rpc(CALLS.voiceTranscribe, { buffer: arrayBufferToBase64(buffer), mime }),
  ctoQuotaRead: () => orAnswer<BoxReply<'quota:read'> | null>(rpc(quotaRead), () => null),

  /** A stray frame must not change what the upgrade gate shows. */
  onUpgrade: callback =>
    on('upgrade', payload => {
      const status = normalizeUpgradeStatus(payload);
      if (status) callback(status);
    }),
  onBoxUpgrading: callback => {
    boxUpgradingListeners.add(callback);
    return () => void boxUpgradingListeners.delete(callback);
  },
  connectionRetryNow,

  /** Always none, so that dropped files travel as bytes: their paths mean nothing to the box. */
  getPathForFile: () => '',
  peekRemoteFile: async path => raisePageEvent(PREVIEW_PATH_EVENT, { path }),

  openExternal: async address => {
    const url = openableUrlOrNull(address);
    if (url === null) return;
    const bridge = getBreloPreload();
    try {
      if (bridge?.openExternal) return await bridge.openExternal(url);
    } catch {
      // Then the browser opens it.
    }
    window.open(url, '_blank', 'noopener,noreferrer');
  },
  revealInFolder: async localPath => getBreloPreload()?.revealInFolder?.(localPath),
  downloadFileToDownloads: async (remotePath, filename) =>
    (await getBreloPreload()?.downloadFileToDownloads?.(remotePath, filename)) ?? '',
  getClientVersion: async () => {
    const asked = getBreloPreload()?.clientVersion?.();
    return (await asked?.catch(() => undefined)) ?? { version };
  },
  autoUpdateDownload: async () => getBreloPreload()?.autoUpdateDownload?.(),
  autoUpdateInstall: async () => getBreloPreload()?.autoUpdateInstall?.(),
  autoUpdateCheck: async () =>
    (await getBreloPreload()?.autoUpdateCheck?.()) ?? { supported: false, available: false, version: null },
  onAutoUpdateAvailable: callback => getBreloPreload()?.onAutoUpdateAvailable?.(callback) ?? silent,
  onAutoUpdateDownloaded: callback => getBreloPreload()?.onAutoUpdateDownloaded?.(callback) ?? silent,
  onAutoUpdateProgress: callback => getBreloPreload()?.onAutoUpdateProgress?.(callback) ?? silent,
  onAutoUpdateError: callback => getBreloPreload()?.onAutoUpdateError?.(callback) ?? silent,
};
