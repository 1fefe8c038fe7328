/**
 * A box for development and tests: a real server on a loopback port that speaks as a box does.
 *
 *     const box = await startBox({ fixture: workday });
 *     const { serverUrl, boxToken } = box.pair();
 *
 * What it answers lies in `answers`, a file for each subject; what its agents do lies in `agents`.
 */

import type { BusEnvelope } from '../../src/shared/events.ts';
import { Agents } from './agents/agents.ts';
import { accounts } from './answers/accounts.ts';
import { artifacts } from './answers/artifacts.ts';
import { automation } from './answers/automation.ts';
import { VoiceCalls } from './answers/call.ts';
import { chat } from './answers/chat.ts';
import { cto } from './answers/cto.ts';
import { ctoConversation } from './answers/cto-conversation.ts';
import { ctoDetails } from './answers/cto-details.ts';
import { endpoints } from './answers/endpoints.ts';
import { files } from './answers/files.ts';
import { forge } from './answers/forge.ts';
import { github } from './answers/github.ts';
import { Handoffs } from './answers/handoffs.ts';
import { HostDesk } from './answers/host.ts';
import { jobs } from './answers/jobs.ts';
import { knowledge } from './answers/knowledge.ts';
import { Limits } from './answers/limits.ts';
import { modelCards } from './answers/model-cards.ts';
import { models } from './answers/models.ts';
import { Pairing } from './answers/pairing.ts';
import { reviews } from './answers/reviews.ts';
import { routines } from './answers/routines.ts';
import { secrets } from './answers/secrets.ts';
import { settings } from './answers/settings.ts';
import { SignIns } from './answers/sign-ins.ts';
import { spend } from './answers/spend.ts';
import { Terminals } from './answers/terminals.ts';
import { Upkeep } from './answers/upkeep.ts';
import { voice } from './answers/voice.ts';
import { WIDGET_PATH, widgets } from './answers/widgets.ts';
import { workspace } from './answers/workspace.ts';
import { type Answer, answered, Controls } from './controls.ts';
import { BoxCore, type Family, type Paths } from './core.ts';
import { Line, type LineReply, type LineRequest, reply } from './line.ts';
import type { Step } from './script.ts';
import type { BoxState } from './state.ts';

/** Fills a new box before it opens. */
export type Fixture = (agents: Agents) => void;

export interface BoxOptions {
  fixture?: Fixture;
  /** By default any free one. */
  port?: number;
  /** How fast scripted turns go: 1 is an agent's pace, 0 (the default) leaves every pause out. */
  pace?: number;
  /** Sends cross-origin headers, which a real box may not do. */
  crossOrigin?: boolean;
  /** Behaves like a box from before capabilities. */
  old?: boolean;
  /** The pairing code may be claimed more than once. */
  reusableCode?: boolean;
  heartbeatMs?: number;
}

/** Channels that boxes from before capabilities don't know. */
const NEWER_CHANNELS = new Set([
  'opencode:open-stream',
  'opencode:close-stream',
  'model-prefs:get',
  'model-prefs:set',
  'model-prefs:seed',
  'handoff:list',
  'handoff:create',
  'handoff:set-mode',
  'serve-page:list',
  'outbox:list',
  'sessions:close-preview',
  'sessions:close',
  'sessions:materialize',
  'sessions:window-status',
  'delegate:job-for-session',
  'opencode:inbox-cancel',
  'opencode:inbox-set-delivery',
  'models:picker',
  'models:table',
  'models:unidentified',
  'summary-model:status',
  'accounts:row-states',
  'usage-stopped:view',
  'optimizer:prices',
  'server:changelog',
  'tmux:restore-preview',
  'launchers:set-flag',
  'forge:rules-list',
  'knowledge:settings-get',
  'knowledge:changes',
  'cto:conversation-open',
  'cto:conversation-state',
  'cto:conversation-submit',
  'cto:conversation-interrupt',
  'background:status',
  'quota:read',
]);

const parse = (body: Buffer): Record<string, unknown> => {
  if (body[0] !== '{'.charCodeAt(0)) return {};
  try {
    return JSON.parse(body.toString('utf8'));
  } catch {
    return {};
  }
};

/** Finds the answer for a method and path, and what stands in the place of `:id`. */
function matchPath(paths: Paths, method: string, pathname: string) {
  const asked = pathname.split('/');
  for (const [key, handler] of Object.entries(paths)) {
    const [ownMethod, path = ''] = key.split(' ');
    const own = path.split('/');
    if (ownMethod !== method && !(method === 'HEAD' && ownMethod === 'GET')) continue;
    if (own.length !== asked.length || own.some((part, i) => part !== ':id' && part !== asked[i])) continue;
    return { handler, id: decodeURIComponent(asked[own.indexOf(':id')] ?? '') };
  }
}

export class TestBox extends Controls {
  readonly core: BoxCore;
  readonly agents: Agents;
  readonly pairing: Pairing;
  /** Updates and the major upgrade. */
  readonly upkeep: Upkeep;
  /** What the desktop's host process reports and runs. */
  readonly host: HostDesk;
  readonly terminals: Terminals;
  readonly signIns: SignIns;
  readonly limits: Limits;
  readonly handoffs: Handoffs;
  readonly voiceCalls: VoiceCalls;
  private readonly line: Line;
  private readonly family: Required<Family>;

  constructor(options: BoxOptions) {
    super();
    this.core = new BoxCore(options.pace ?? 0);
    this.core.old = options.old ?? false;
    this.agents = new Agents(this.core);
    this.pairing = new Pairing(options.reusableCode ?? false);
    this.upkeep = new Upkeep(this.core, () => this.restart());
    this.host = new HostDesk(this.core);
    this.terminals = new Terminals(this.core);
    this.signIns = new SignIns(this.core, this.terminals);
    this.limits = new Limits(this.agents);
    this.handoffs = new Handoffs(this.agents);
    this.voiceCalls = new VoiceCalls(this.core);
    const families: Family[] = [
      this.pairing.family(),
      this.upkeep.family(),
      this.host.family(),
      this.terminals.family(),
      workspace(this.agents),
      chat(this.agents),
      jobs(this.agents),
      files(this.core),
      models(this.core),
      accounts(this.core),
      endpoints(this.core),
      this.signIns.family(),
      this.limits.family(),
      this.handoffs.family(),
      automation(this.core),
      secrets(this.core),
      modelCards(this.core),
      spend(this.core),
      routines(this.agents),
      artifacts(this.core),
      forge(this.core),
      github(this.core),
      reviews(this.core),
      voice(this.core),
      widgets(this.core),
      cto(this.core),
      ctoConversation(this.agents),
      ctoDetails(this.core),
      settings(this.core),
      knowledge(this.core),
    ];
    this.family = {
      calls: Object.assign({}, ...families.map(({ calls }) => calls)),
      paths: Object.assign({}, ...families.map(({ paths }) => paths)),
    };
    this.line = new Line({
      ...(options.port !== undefined && { port: options.port }),
      crossOrigin: options.crossOrigin ?? false,
      heartbeatMs: options.heartbeatMs ?? 10_000,
      answer: request => this.respond(request),
      admit: token => {
        if (this.upkeep.restarting) return 502;
        return token !== null && this.pairing.tokens.has(token) ? 200 : 401;
      },
      greeting: () => this.runningSet(),
      call: socket => this.voiceCalls.take(socket),
    });
    this.core.deliver = frame => this.line.send(frame);
    this.core.backlog = () => this.line.backlog;
    this.core.address = () => this.url;
    options.fixture?.(this.agents);
  }

  get state(): BoxState {
    return this.core.state;
  }

  get url(): string {
    return `http://127.0.0.1:${this.line.port}`;
  }

  get pairingCode(): string {
    return this.pairing.code;
  }

  /** A pairing as a claim would have made it. */
  pair() {
    return { serverUrl: this.url, boxId: this.pairing.boxId, boxToken: this.pairing.newToken() };
  }

  /** Scripts the next prompt's turn, whatever it says. */
  script(steps: Step[]) {
    this.agents.next.push(steps);
  }

  /** Lets a script go on that waits at this `hold`. */
  release(name: string) {
    this.agents.release(name);
  }

  push(frame: BusEnvelope) {
    this.line.send(frame);
  }

  /** What was asked on paths beside the calls, such as "POST /api/upload". */
  get requests(): { name: string; json: Record<string, unknown>; at: number }[] {
    return this.calls
      .filter(({ channel }) => channel.includes(' /'))
      .map(({ channel: name, args, at }) => ({ name, json: args[0] as Record<string, unknown>, at }));
  }

  /** How many event sockets and streams are open. */
  get listeners(): number {
    return this.line.listening;
  }

  dropSockets() {
    this.line.drop();
  }

  /** The open sockets stay open and say nothing any more. */
  silenceSockets() {
    this.line.silence();
  }

  async goOffline() {
    await this.line.close();
  }

  async comeBack() {
    await this.line.open();
  }

  /** A new run of the box: sockets drop, and no number from before counts. The agents work on. */
  restart() {
    this.core.newRun();
    this.line.drop();
  }

  /** Knows no capabilities any more, nor the channels that came with them. */
  behaveOld(old = true) {
    this.core.old = old;
  }

  /** Takes every token away, as when a device is removed on the box. */
  revokeTokens() {
    this.pairing.tokens.clear();
    this.line.drop();
  }

  async stop() {
    this.agents.stopAll();
    this.terminals.stop();
    await this.line.close();
  }

  async start(): Promise<this> {
    await this.line.open();
    return this;
  }

  private runningSet(): BusEnvelope {
    const running = [...this.state.sessions.values()].filter(session => session.running);
    const sessions = running.map(({ id }) => ({ sessionId: id }));
    return { kind: 'runningSet', payload: { epoch: this.core.epoch, sessions } };
  }

  private respond(request: LineRequest): Promise<Answer> {
    const { method, url, body } = request;
    const json = parse(body);
    const isCall = method === 'POST' && url.pathname.startsWith('/rpc/');
    const channel = isCall
      ? decodeURIComponent(url.pathname.slice('/rpc/'.length))
      : `${method} ${url.pathname}`;
    const args = !isCall ? [json] : Array.isArray(json.args) ? json.args : [];
    return this.run({ channel, args, at: Date.now() }, async () => {
      const refusal = this.refusal(request, isCall);
      return refusal ?? (isCall ? this.onCall(channel, args) : this.onPath(request, json));
    });
  }

  private refusal({ url, token }: LineRequest, isCall: boolean): LineReply | null {
    if (this.upkeep.restarting) return reply(502, { error: 'bad gateway' });
    const known = token !== null && this.pairing.tokens.has(token);
    const isOpen = ['/auth/', WIDGET_PATH].some(path => url.pathname.startsWith(path));
    if (!known && !isOpen) return reply(401, { error: 'authentication required' });
    return isCall && this.upkeep.upgrading ? reply(503, { upgrade: true }) : null;
  }

  private async onCall(channel: string, args: unknown[]): Promise<LineReply> {
    const { calls } = this.family as { calls: Record<string, ((...args: unknown[]) => unknown) | undefined> };
    const handler = this.core.old && NEWER_CHANNELS.has(channel) ? undefined : calls[channel];
    if (!handler) return reply(404, { error: `unknown rpc channel ${channel}` });
    try {
      // An argument that was left out travels as null.
      return answered(await handler(...args.map(arg => arg ?? undefined)));
    } catch (error) {
      return reply(500, { error: error instanceof Error ? error.message : String(error) });
    }
  }

  private async onPath(
    { method, url, headers, token, body }: LineRequest,
    json: Record<string, unknown>,
  ): Promise<LineReply> {
    const found = matchPath(this.family.paths, method, url.pathname);
    if (!found || (this.core.old && url.pathname.startsWith('/api/cto')))
      return reply(404, { error: 'not found' });
    const { id, handler } = found;
    const answer = await handler({ id, query: url.searchParams, headers, token, bytes: body, json });
    const { status = 200, bytes } = answer;
    return bytes
      ? { status, headers: { ...answer.headers }, body: bytes }
      : reply(status, answer.json, answer.headers);
  }
}

export const startBox = (options: BoxOptions = {}): Promise<TestBox> => new TestBox(options).start();
