/** What the desktop's host process talks to: presence, published plugins, and the jobs it runs for the box. */
import type { PluginRegistryRow } from '../../../src/shared/box-services.ts';
import type { BoxCore, Family, PathRequest } from '../core.ts';

/**
 * A job begins as "queued", goes to "running" when the desktop starts it and ends as "done" or
 * "failed". The same object stays in HostDesk.jobs throughout, so whoever holds it sees it change.
 */
export interface PluginJob {
  id: string;
  capability: string;
  input: Record<string, unknown>;
  status: 'queued' | 'running' | 'done' | 'failed';
  log: string;
  result?: unknown;
  error?: unknown;
}

export class HostDesk {
  /** The last report on how long the desktop has been idle. */
  presence: Record<string, unknown> | null = null;
  /**
   * Replaced as a whole by each publish, not merged.
   */
  plugins: PluginRegistryRow[] = [];
  /**
   * Jobs stay here after they end, so their log and result can still be fetched by id.
   */
  readonly jobs = new Map<string, PluginJob>();
  private readonly core: BoxCore;

  constructor(core: BoxCore) {
    this.core = core;
  }

  /** Queues a job for the desktop and tells it. */
  queueJob(capability: string, input: Record<string, unknown> = {}): PluginJob {
    // The job is stored before it is announced, so a desktop that asks for it at once finds it.
    // The event leaves out the input; that comes with GET /api/cap/:id.
    const job: PluginJob = { id: this.core.id('cap'), capability, input, status: 'queued', log: '' };
    this.jobs.set(job.id, job);
    this.core.send({ kind: 'capJob', payload: { id: job.id, capability, host: 'desktop' } });
    return job;
  }

  /**
   * Wraps an action into a handler for one job. An unknown id gives 404 without running the
   * action. An object from the action is the reply, even an empty one; undefined means that the
   * job's state does not allow it and gives 409.
   */
  private onJob = (act: (job: PluginJob, json: Record<string, unknown>) => object | undefined) => {
    return ({ id, json }: PathRequest) => {
      const job = this.jobs.get(id);
      if (!job) return { status: 404, json: { error: 'no such job' } };
      // The 409 message reads the status after the action ran, so an action that refuses must
      // leave the status alone.
      const reply = act(job, json);
      return reply ? { json: reply } : { status: 409, json: { error: `the job is ${job.status}` } };
    };
  };

  family(): Family {
    return {
      calls: { 'plugins:registry': () => this.plugins },
      paths: {
        'POST /push/desktop-presence': ({ json }) => {
          this.presence = json;
          return { json: { ok: true } };
        },
        'PUT /api/plugins/registry': ({ bytes }) => {
          // A body that is not valid JSON throws before the assignment, so the former list stays.
          this.plugins = JSON.parse(Buffer.from(bytes).toString('utf8'));
          return { json: { ok: true } };
        },
        'GET /api/cap': ({ query }) => {
          // Without a status in the query the list covers jobs in any state.
          const wanted = query.get('status');
          const jobs = [...this.jobs.values()].filter(({ status }) => !wanted || status === wanted);
          return { json: { jobs: jobs.map(({ id, capability }) => ({ id, capability })) } };
        },
        'GET /api/cap/:id': this.onJob(job => job),
        'POST /api/cap/:id/start': this.onJob(job => {
          // A job can be started once. A second start gets 409 with "the job is running", or its
          // final status.
          if (job.status !== 'queued') return undefined;
          job.status = 'running';
          return {};
        }),
        'POST /api/cap/:id/log': this.onJob((job, { chunk }) => {
          // Chunks are appended in the order they arrive; a request without one adds nothing.
          job.log += String(chunk ?? '');
          return {};
        }),
        'POST /api/cap/:id/done': this.onJob((job, { status, result, error }) => {
          // Any status other than "done" is recorded as "failed". Result and error are both
          // overwritten, with undefined where the request left one out.
          Object.assign(job, { status: status === 'done' ? 'done' : 'failed', result, error });
          return {};
        }),
      },
    };
  }
}
