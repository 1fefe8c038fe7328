import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { startBox, type TestBox } from '../../../test/box/box.ts';
import { pairPage, startPairedPage } from '../../../test/support/paired-page.ts';
import { onPageEvent } from '../foundation/page-events.ts';
import { httpApi } from './http-api.ts';

/** Every call that the box answers, by family. A member has its channel's name, joined in camel case. */
const CHANNELS = `
config: get update
sync: snapshot
project: meta:delete create-scratch
tmux: new-session new-window rename-session rename-window kill-session kill-window select-window
tmux: restore-preview restore-topology config-status setup-config restore-config
sessions: propose-name close-preview close materialize window-status
git: list-worktrees add-worktree remove-worktree
fs: list-dirs resolve-paths list git-status
upload: files
outbox: list
serve-page: list
artifacts: list
forge: probe status pull-request diff inbox ship ship-preview merge rules-list disconnect draft-get
forge: draft-comment draft-submit thread-reply device-start device-poll device-cancel repos
forge: clone-start clone-status clone-cancel
auth: pair
clipboard: write-text read-image
push: register-apns
pty: spawn write resize kill
launchers: list set-flag
claude: login-cancel
opencode: messages message context cache open-stream close-stream prompt abort
opencode: inbox inbox-cancel inbox-set-delivery permissions permission-reply
opencode: questions question-reply question-reject list-sessions fork-session compact-session
opencode: create-ephemeral-session delete-session-raw vcs-branch session-agent commands agents
opencode: find-files references set-references search-messages run-command clear-session generate-title
opencode: models default-model model-catalog get-providers set-providers discover-models
opencode: get-subagents set-subagents sync-subagents restart provider-auth claude-cli-status set-model-cost
routing: choose
models: table picker set-default set-main set-sub retry-sub-sync opt-in set-override
models: unidentified declare set-price
model-prefs: get set seed
summary-model: status search set
ledger: summary
optimizer: summary series prices
accounts: list retry health row-states endpoint-probe set-mode set-active rename add-seat seat-status
accounts: add-seat-confirm cancel-seat resign-seat resign-status resign-cancel remove-seat session-seat
usage: list alerts remind-at-reset
usage-stopped: list arm disarm stamp-last-looked view apply
schedule: list delete create
routines: summary get create update delete run-now run-get mark-read memory-set keep-in-sidebar
routines: convert-preview convert-commit move-to-chat move-to-routines
progress: get
secrets: list set update session-info delete
webhook: list delete
delegate: list start stop open-session delete pending-approvals approve decline job-for-session
background: status
handoff: create list get start retry rewrite draft-consumed dismiss set-mode
knowledge: settings-get settings-set changes undo
server: version changelog update-check update-apply cli-update
plugins: registry
voice: transcribe list-notes
cto: conversation-open conversation-state conversation-submit conversation-interrupt
quota: read
`;

const OTHER_NAMES: Record<string, string> = {
  'accounts:health': 'accountHealth',
  'quota:read': 'ctoQuotaRead',
  'routines:move-to-routines': 'routinesMoveBack',
  'server:version': 'getServerVersion',
};

const memberOf = (channel: string): string =>
  OTHER_NAMES[channel] ?? channel.replace(/[:-](\w)/g, (_, letter: string) => letter.toUpperCase());

const channels = CHANNELS.trim()
  .split('\n')
  .flatMap(line => {
    const [family, ...actions] = line.split(/:? /);
    return actions.map(action => `${family}:${action}`);
  });

/** What travels when a member is called like this. The others send what they are given. */
const SENDS: Record<string, [given: unknown[], sent: unknown[]]> = {
  ptyResize: [
    ['term', 80, 24],
    ['term', 80, 24],
  ],
  syncSnapshot: [[{ sinceSeq: 3 }], [{ sinceSeq: 3 }]],
  accountsList: [[], [{}]],
  accountsRetry: [['acme'], [{ providerID: 'acme' }]],
  accountsEndpointProbe: [['eu'], [{ endpointKey: 'eu' }]],
  backgroundStatus: [[], [{}]],
  ctoConversationSubmit: [[{ id: 'a' }], [{ id: 'a' }]],
  ctoConversationInterrupt: [[{ id: 'a' }], [{ id: 'a' }]],
  delegateApprove: [['j1', ['rule']], [{ id: 'j1', tools: ['rule'] }]],
  delegateDecline: [['j1'], ['j1']],
  delegateJobForSession: [['s1'], [{ sessionId: 's1' }]],
  delegateList: [[], [null]],
  delegatePendingApprovals: [['s1'], ['s1']],
  forgeStatus: [[], [null]],
  handoffList: [[{ sessionId: 's1' }], [{ sessionId: 's1' }]],
  knowledgeChanges: [[], [{}]],
  knowledgeSettingsGet: [[], [{}]],
  ledgerSummary: [[], [null]],
  modelPrefsSet: [[], [{}]],
  modelPrefsSeed: [[], [{}]],
  opencodeOpenStream: [['s1'], ['s1']],
  opencodeCloseStream: [['s1'], ['s1']],
  opencodeCommands: [[undefined], []],
  opencodeMessage: [
    ['s1', 'm1', undefined],
    ['s1', 'm1'],
  ],
  opencodeMessages: [['s1'], ['s1', {}]],
  opencodePermissionReply: [['p1', 'once', 's1'], [{ requestId: 'p1', reply: 'once', sessionId: 's1' }]],
  opencodePrompt: [
    ['s1', 'Hi', undefined, undefined, undefined, undefined, { appGenerated: 'yes', messageID: '' }],
    [{ sessionId: 's1', text: 'Hi' }],
  ],
  opencodeQuestionReject: [['q1', 's1'], [{ requestId: 'q1', sessionId: 's1' }]],
  opencodeQuestionReply: [
    ['q1', [['yes']], 's1'],
    [{ requestId: 'q1', answers: [['yes']], sessionId: 's1' }],
  ],
  optimizerSeries: [['7d'], [{ range: '7d' }]],
  outboxList: [['s1'], ['s1']],
  routinesGet: [['r1'], ['r1', {}]],
  scheduleList: [[], [null]],
  secretsList: [['s1'], ['s1', null]],
  serverChangelog: [[], [{}]],
  serverCliUpdate: [['git'], [{ cliId: 'git' }]],
  summaryModelStatus: [[], [{}]],
  voiceListNotes: [['s1'], [{ sessionId: 's1' }]],
  voiceTranscribe: [
    [{ buffer: new Uint8Array([1, 2, 3]).buffer, mime: 'audio/webm' }],
    [{ buffer: 'AQID', mime: 'audio/webm' }],
  ],
  webhookList: [[], [null]],
};

const PATHS: [member: string, given: unknown, request: string][] = [
  ['authClaim', { serverUrl: '', code: '123456' }, 'POST /auth/claim'],
  ['uploadBuffer', { projectName: 'shop', filename: 'a.txt', buffer: new Blob(['a']) }, 'POST /api/upload'],
  ['apiVersion', undefined, 'GET /api/version'],
  ['upgradeStatus', undefined, 'GET /api/upgrade'],
  ['upgradeRetry', undefined, 'POST /api/upgrade/retry'],
  ['upgradeRollback', undefined, 'POST /api/upgrade/rollback'],
  ['upgradeReclaimStatus', undefined, 'GET /api/upgrade/reclaim'],
  ['upgradeReclaim', undefined, 'POST /api/upgrade/reclaim'],
  [
    'voiceUploadNote',
    { sessionId: 's1', buffer: new Blob(['a']), peaks: new Uint8Array() },
    'POST /api/voice',
  ],
  ['voiceRetryNote', 'n/1', 'POST /api/voice/n%2F1/retry'],
  ['voiceFetchNote', 'n1', 'GET /api/voice/n1'],
  ['ctoStateGet', undefined, 'GET /api/cto/state'],
  ['ctoDigestGet', undefined, 'GET /api/cto/digest'],
  ['ctoDigestNow', undefined, 'POST /api/cto/digest'],
  ['ctoDigestOpened', {}, 'POST /api/cto/digest/opened'],
  ['ctoCardsGet', undefined, 'GET /api/cto/cards'],
  ['ctoCardDismiss', 'c1', 'POST /api/cto/cards/dismiss'],
  ['ctoFinishedGet', undefined, 'GET /api/cto/finished'],
  ['ctoWorkRun', 'work_list', 'POST /api/cto'],
  ['ctoPause', undefined, 'POST /api/cto/pause'],
  ['ctoResume', undefined, 'POST /api/cto/resume'],
  ['ctoHealthGet', undefined, 'GET /api/cto/health'],
  ['ctoLedgerGet', undefined, 'GET /api/cto/ledger'],
  ['ctoVerdict', {}, 'POST /api/cto/verdict'],
  ['ctoHeldList', undefined, 'GET /api/cto/suggest/held'],
  ['ctoHeldVerdict', {}, 'POST /api/cto/suggest/held'],
  ['ctoTonightGet', undefined, 'GET /api/cto/tonight'],
  ['ctoTonightAct', {}, 'POST /api/cto/tonight'],
  ['ctoProfileGet', undefined, 'GET /api/cto/profile'],
  ['ctoProfileEdit', {}, 'POST /api/cto/profile/edit'],
  ['ctoProfileSuppress', {}, 'POST /api/cto/profile/suppress'],
  ['ctoJournalDelete', {}, 'POST /api/cto/journal/delete'],
  ['ctoFactsGet', {}, 'GET /api/cto/facts'],
  ['ctoFactsArchiveGet', undefined, 'GET /api/cto/facts/archive'],
  ['ctoFact', {}, 'POST /api/cto/facts'],
  ['ctoFactCorrect', {}, 'POST /api/cto/facts/correct'],
  ['ctoFactPin', {}, 'POST /api/cto/facts/pin'],
  ['ctoToolsGet', undefined, 'GET /api/cto/tools'],
];

const KINDS: Record<string, string> = {
  onSyncDelta: 'sync',
  onStatusEvent: 'status',
  onAgentFileReady: 'agentFile',
  onScreenshotDetected: 'screenshot',
  onDesktopNotify: 'desktopNotify',
  onPtyEvent: 'pty',
  onOpencodeEvent: 'opencode',
  onStreamEvent: 'stream',
  onRunningSet: 'runningSet',
  onAppControl: 'appControl',
  onMedia: 'media',
  onWidget: 'widget',
  onModelsUpdated: 'models.updated',
  onModelPrefsUpdated: 'model-prefs.updated',
  onAccountsUpdated: 'accounts.updated',
  onAccountsMoved: 'accounts.moved',
  onUsageUpdated: 'usage.updated',
  onUsageAlert: 'usage.alert',
  onUsageStoppedUpdated: 'usage-stopped.updated',
  onRoutinesUpdated: 'routines.updated',
  onProgressUpdated: 'progress.updated',
  onDelegateUpdated: 'delegate.updated',
  onHandoff: 'handoff',
  onServerUpdateAvailable: 'serverUpdateAvailable',
  onServerUpdateProgress: 'serverUpdateProgress',
  onUpgrade: 'upgrade',
  onCtoState: 'ctoState',
};

/** Handed to the bridge, with what they answer when there is none. */
const HANDED_ON: [member: string, operation: string, alone: unknown][] = [
  ['openExternal', 'openExternal', undefined],
  ['revealInFolder', 'revealInFolder', undefined],
  ['downloadFileToDownloads', 'downloadFileToDownloads', ''],
  ['getClientVersion', 'clientVersion', { version: '1.5.0' }],
  ['autoUpdateDownload', 'autoUpdateDownload', undefined],
  ['autoUpdateInstall', 'autoUpdateInstall', undefined],
  ['autoUpdateCheck', 'autoUpdateCheck', { supported: false, available: false, version: null }],
  ['onAutoUpdateAvailable', 'onAutoUpdateAvailable', expect.any(Function)],
  ['onAutoUpdateDownloaded', 'onAutoUpdateDownloaded', expect.any(Function)],
  ['onAutoUpdateProgress', 'onAutoUpdateProgress', expect.any(Function)],
  ['onAutoUpdateError', 'onAutoUpdateError', expect.any(Function)],
];

const LOCAL = ['agentPullFile', 'onBoxUpgrading', 'connectionRetryNow', 'getPathForFile', 'peekRemoteFile'];

const api = httpApi as unknown as Record<string, (...args: unknown[]) => unknown>;
const call = async (member: string, ...args: unknown[]) => api[member]!(...args);

const open = vi.fn();
let box: TestBox;

beforeAll(async () => {
  box = await startPairedPage();
  Object.assign(window, { open });
});
afterEach(() => {
  vi.stubGlobal('__breloPreload', undefined);
});
afterAll(() => box.stop());

test('the client has these members and no others', () => {
  const members = [
    ...channels.map(memberOf),
    ...PATHS.map(([member]) => member),
    ...Object.keys(KINDS),
    ...HANDED_ON.map(([member]) => member),
    ...LOCAL,
  ];
  expect(Object.keys(httpApi)).toHaveLength(300);
  expect(Object.keys(httpApi).sort()).toEqual(members.sort());
});

test('every call speaks to its channel with its arguments', async () => {
  const sent: Record<string, unknown> = {};
  for (const member of channels.map(memberOf)) {
    const [given] = SENDS[member] ?? [[]];
    const before = box.calls.length;
    await call(member, ...given).catch(() => {});
    sent[member] = box.calls.slice(before).map(({ channel, args }) => [channel, args]);
  }
  const expected = channels.map(channel => {
    const member = memberOf(channel);
    return [member, [[channel, SENDS[member]?.[1] ?? []]]];
  });
  expect(sent).toEqual(Object.fromEntries(expected));
});

test('every request goes to its path', async () => {
  const asked: unknown[] = [];
  for (const [member, given] of PATHS) {
    const before = box.requests.length;
    const input = member === 'authClaim' ? { ...(given as object), serverUrl: `${box.url}/` } : given;
    await call(member, input).catch(() => {});
    asked.push([member, given, ...box.requests.slice(before).map(({ name }) => name)]);
  }
  expect(asked).toEqual(PATHS);
});

test('every subscription hears its own kind of frame, until it ends', async () => {
  // The other box may still be telling of what the calls above have set off.
  const quiet = await startBox();
  pairPage(quiet);
  onTestFinished(() => {
    pairPage(box);
    return quiet.stop();
  });
  const heard: string[] = [];
  const stops = Object.keys(KINDS).map(member => api[member]!(() => heard.push(member)) as () => void);
  await vi.waitFor(() => expect(heard).toEqual(['onRunningSet']));
  heard.length = 0;

  const pushAll = () => {
    for (const kind of Object.values(KINDS)) quiet.push({ kind, payload: { state: 'idle' } });
  };
  quiet.push({ kind: 'upgrade', payload: { state: 'dancing' } });
  pushAll();
  await vi.waitFor(() => expect(heard).toEqual(Object.keys(KINDS)));

  for (const stop of stops.slice(1)) stop();
  pushAll();
  await vi.waitFor(() => expect(heard).toHaveLength(28));
  expect(heard.at(-1)).toBe('onSyncDelta');
  stops[0]!();
});

test.each(HANDED_ON)('%s is handed to the host, if there is one', async (member, operation, alone) => {
  expect(await call(member, 'https://a.example/')).toEqual(alone);
  vi.stubGlobal('__breloPreload', { [operation]: async () => 'from the host' });
  expect(await call(member, 'https://a.example/', 'b')).toBe('from the host');
});

test('a link that neither the web nor mail knows opens nowhere', async () => {
  open.mockClear();
  const openExternal = vi.fn(async () => {
    throw new Error('no browser');
  });
  vi.stubGlobal('__breloPreload', { openExternal });
  await httpApi.openExternal('file:///etc/passwd');
  await httpApi.openExternal('javascript:alert(1)');
  expect(openExternal).not.toHaveBeenCalled();
  expect(open).not.toHaveBeenCalled();
  await httpApi.openExternal('https://a.example');
  expect(open).toHaveBeenCalledWith('https://a.example/', '_blank', 'noopener,noreferrer');
});

test('a pulled file is saved by the host, and an empty answer is a failure', async () => {
  const download = vi.fn(async () => '/home/me/Downloads/a.txt');
  vi.stubGlobal('__breloPreload', { downloadFileToDownloads: download });
  expect(await httpApi.agentPullFile('/out/a.txt')).toBe('/home/me/Downloads/a.txt');
  expect(download).toHaveBeenLastCalledWith('/out/a.txt', 'a.txt');
  download.mockResolvedValue('');
  await expect(httpApi.agentPullFile('/out/')).rejects.toThrow('download failed');
  expect(download).toHaveBeenLastCalledWith('/out/', 'file');
});

test('a box file is shown by whoever previews files, and dropped files have no path', async () => {
  const shown = vi.fn();
  const stop = onPageEvent('brelo-preview-path', shown);
  await httpApi.peekRemoteFile('/srv/a.png');
  stop();
  expect(shown).toHaveBeenCalledWith({ path: '/srv/a.png' });
  expect(httpApi.getPathForFile(new File([], 'a'))).toBe('');
});

test('an older box gives empty lists instead of errors, and lists in either shape are lists', async () => {
  const old = await startBox({ old: true });
  pairPage(old);
  expect(await httpApi.modelPrefsGet()).toEqual({ sessions: {}, recents: [] });
  expect(await httpApi.handoffList({ sessionId: 's1' })).toEqual({
    records: [],
    links: null,
    continuation: null,
  });
  expect(await httpApi.servePageList()).toEqual([]);
  const job = { id: 'j1', status: 'done', childSessionID: 's2' };
  for (const reply of [[job], { jobs: [job] }]) {
    const stop = old.answer('delegate:list', () => reply);
    expect(await httpApi.delegateList()).toEqual([job]);
    stop();
  }
  old.answer('delegate:list', () => null as never);
  expect(await httpApi.delegateList()).toEqual([]);
  old.fail('quota:read', 'no figures');
  expect(await httpApi.ctoQuotaRead()).toBeNull();
  await old.stop();
});
