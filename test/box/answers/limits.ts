/** How much of a plan is used, the alerts that follow from it, and the conversations that a limit has stopped. */
import type { UsageResumeRow, UsageResumeView } from '../../../src/shared/accounts.ts';
import type { Seat, UsageAlertFrame } from '../../../src/shared/box-services.ts';
import type { Agents } from '../agents/agents.ts';
import { type BoxCore, type Family, findWindow } from '../core.ts';

const HOUR = 3_600_000;

/**
 * Tested from the top down, so each limit belongs to the higher tone: 69 is "under", 70 "warn", 90
 * "danger" and 100 "over".
 */
export const toneOf = (pct: number) =>
  pct >= 100 ? 'over' : pct >= 90 ? 'danger' : pct >= 70 ? 'warn' : 'under';

export class Limits {
  /**
   * Goes up with each alert message and is also given by usage:alerts, so a client can tell
   * whether a list or a message is the newer.
   */
  private revision = 1;
  /**
   * Null until a client first stamps it. Until then view marks unarmed conversations as new.
   */
  private lastLooked: number | null = null;
  private readonly agents: Agents;
  private readonly core: BoxCore;

  constructor(agents: Agents) {
    this.agents = agents;
    this.core = agents.core;
  }

  /** Sets the short window of a seat, by default of the first. From 90 % on there is an alert. */
  use(pct: number, seatId?: string) {
    const { state } = this.core;
    const seat = this.seats().find(({ id }) => !seatId || id === seatId);
    const window = seat?.windows[0];
    // An unknown seat, or one without windows, changes nothing and sends nothing.
    if (!seat || !window) return;
    Object.assign(window, { pct, tone: toneOf(pct) });
    this.core.send({ kind: 'usage.updated', payload: { snapshots: state.usage } });

    // There is at most one alert per key. The old one is taken out and its id sent as retired, so
    // clients can remove it when the new one comes or when usage has dropped.
    const key = `${seat.id}/session`;
    const retired = state.usageAlerts.filter(alert => alert.key === key).map(({ id }) => id);
    state.usageAlerts = state.usageAlerts.filter(alert => alert.key !== key);
    // Below 90 there is no new alert, but the message still goes out to withdraw the old one.
    if (pct < 90) return this.tellAlerts({ retired });
    // At 95 the level is "warn" and the text says "used 95% of". At 100 it is "limit" and says
    // "reached", and reminding and keeping going become possible.
    const isFull = pct >= 100;
    const alert = {
      id: this.core.id('alert'),
      key,
      level: isFull ? 'limit' : 'warn',
      text: `${seat.label} has ${isFull ? 'reached' : `used ${pct}% of`} its 5-hour limit`,
      resetsAt: window.resetsAt,
      canRemind: isFull,
      canKeepGoing: isFull,
    };
    // Stored before it is told, so a client that fetches the list on hearing of it finds it there.
    state.usageAlerts.push(alert);
    this.tellAlerts({ alert, retired });
  }

  /** The window begins anew, and what was armed goes on. */
  reset(seatId?: string) {
    const { state } = this.core;
    // The usage falls first, which also retires the seat's alert, and then the conversations go
    // on.
    this.use(0, seatId);
    for (const { conversation } of state.usageStopped.filter(({ armed }) => armed)) {
      const session = this.core.session(conversation);
      // The stop is lifted before the agent is asked to work again.
      session.stopped = false;
      this.agents.ask(session, 'Keep going.');
    }
    // Conversations that were not armed stay in the list for the user to decide on.
    state.usageStopped = state.usageStopped.filter(({ armed }) => !armed);
    this.core.send({ kind: 'usage-stopped.updated', payload: {} });
  }

  family(): Family {
    const { core } = this;
    const { state } = core;
    return {
      calls: {
        'usage:list': () => state.usage,
        'usage:alerts': () => ({ bootId: core.epoch, revision: this.revision, alerts: state.usageAlerts }),
        'usage:remind-at-reset': ({ key }) => ({
          ok: true,
          fireAt: state.usageAlerts.find(alert => alert.key === key)?.resetsAt ?? core.now() + HOUR,
        }),
        'usage-stopped:list': () => ({ records: state.usageStopped, lastLooked: this.lastLooked }),
        'usage-stopped:stamp-last-looked': () => {
          this.lastLooked = core.now();
        },
        'usage-stopped:view': () => this.view(),
        'usage-stopped:apply': ({ selected, dryRun }) => {
          // Picks the records whose armed flag differs from the selection. With A armed, B not,
          // and B alone selected, both change: A is disarmed and B armed. Calling it again with
          // the same selection finds nothing to do.
          const changes = state.usageStopped.filter(
            ({ conversation, armed }) => !armed === selected.includes(conversation),
          );
          // Worked out before the flags are turned, so a dry run and the real call give the same
          // title for the same selection.
          const title = state.usageStopped.some(({ armed }) => armed)
            ? 'Update'
            : `Resume ${selected.length} at reset`;
          if (!dryRun) {
            // Turning the flag is enough, because changes holds just the records that differ from
            // what is wanted.
            for (const record of changes) record.armed = !record.armed;
            core.send({ kind: 'usage-stopped.updated', payload: {} });
          }
          return { ok: true, failed: [], title, canApply: changes.length > 0 };
        },
      },
    };
  }

  /**
   * Flattened in the order of providers, accounts and seats. The first seat matters: use falls
   * back to it and view takes the reset time from it.
   */
  private seats(): Seat[] {
    return this.core.state.providers.flatMap(({ accounts }) => accounts.flatMap(({ seats }) => seats));
  }

  private tellAlerts(change: Pick<UsageAlertFrame, 'alert' | 'retired'>) {
    // Raised before sending, so the message and a list fetched right after it carry the same
    // number.
    this.revision += 1;
    this.core.send({
      kind: 'usage.alert',
      payload: { bootId: this.core.epoch, revision: this.revision, ...change },
    });
  }

  private view(): UsageResumeView {
    const { state } = this.core;
    const groups = new Map<string, UsageResumeRow[]>();
    for (const { conversation, armed = false, warm } of state.usageStopped) {
      const session = this.core.session(conversation);
      // Rows are grouped by the project whose window shows the conversation; those without a
      // window go under "Elsewhere".
      const workspace = findWindow(state, conversation)?.project.tmuxSession ?? 'Elsewhere';
      const row = {
        conversation,
        name: session.title,
        armed,
        isNew: !armed && this.lastLooked === null,
        snippet: session.messages[0]?.parts.flatMap(part => (part.type === 'text' ? part.text : []))[0],
        provider: 'claude',
        model: 'Opus 4.7',
        window: { label: '5-hour', resetsAt: this.seats()[0]?.windows[0]?.resetsAt ?? null },
        cost: warm
          ? { reReadTokens: 0, warm: true, label: 'cache warm' }
          : { reReadTokens: 84_000, warm: false, label: 're-reads 84k' },
      };
      // The Map keeps the order in which the workspaces first appear, and rows keep their order
      // within a group.
      groups.set(workspace, [...(groups.get(workspace) ?? []), row]);
    }
    const totalCount = state.usageStopped.length;
    return {
      title: 'Resume after limit reset',
      header: `${totalCount === 1 ? 'One conversation was' : `${totalCount} conversations were`} stopped by a provider limit.`,
      groups: [...groups].map(([workspace, rows]) => ({ workspace, rows })),
      coldNote: {
        one: 'One conversation will be cold by then and re-reads its history.',
        many: '{n} conversations will be cold by then and re-read their history.',
      },
      emptyText: 'Nothing is waiting for a reset.',
      hasArmed: state.usageStopped.some(({ armed }) => armed),
      totalCount,
    };
  }
}
