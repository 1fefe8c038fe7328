/** Runs the plugin jobs that the box has for this desktop, one after another. */
import { mkdirSync, watch } from 'node:fs';
import { join } from 'node:path';
import { isSameBox } from '../pairing.ts';
import { createBusConsumer } from '../services/bus.ts';
import {
  type CapJob,
  type ConfigGetter,
  getJobFull,
  type JobReport,
  jobPath,
  postApi,
  postDone,
  postLog,
  queuedJobs,
  readJob,
} from './box-jobs.ts';
import { JobLog } from './job-log.ts';
import type { Machine } from './job-rules.ts';
import { readHost } from './manifest.ts';
import {
  handlePluginWrite,
  PLUGINS_DIR,
  publishRegistry,
  type Scan,
  scanPluginsDir,
} from './plugin-folder.ts';
import { makeExec } from './processes.ts';
import { type JobContext, makeManifestHandler } from './run-steps.ts';

/** The one ability that needs no manifest. No plugin can have this name. */
const PLUGIN_WRITE = 'plugin.write';
/** Holds for every job, whatever its manifest says. */
const EXECUTOR_JOB_TIMEOUT_MS = 25 * 60_000;
const RESCAN_DEBOUNCE_MS = 500;

type Handler = (job: JobContext) => Promise<unknown>;

function handlerFor(capability: string, plugins: Scan, machine: Machine): Handler | undefined {
  if (capability === PLUGIN_WRITE) {
    return job => handlePluginWrite(join(machine.home, PLUGINS_DIR), job.input);
  }
  const plugin = plugins.get(capability);
  return plugin?.valid ? makeManifestHandler(plugin.manifest, machine) : undefined;
}

/** Runs one job from its claim to its report. */
async function runOne(
  config: ConfigGetter,
  { id, capability }: CapJob,
  plugins: () => Scan,
  machine: Machine,
): Promise<void> {
  if (!config().serverUrl) return;
  const claim = await postApi(config, jobPath(id, '/start'), { method: 'POST' });
  if (!claim.ok) {
    console.error(`[cap] start ${id}: ${claim.error} — skipping`);
    return;
  }
  const installed = plugins();
  const handler = handlerFor(capability, installed, machine);
  if (!handler) {
    const names = [...installed.keys()].join(', ') || '(none)';
    const error = `unknown plugin "${capability}"; installed: ${names}`;
    await postApi(config, jobPath(id, '/done'), { method: 'POST', body: { status: 'failed', error } });
    return;
  }

  const bound = new AbortController();
  const timer = setTimeout(() => bound.abort(), EXECUTOR_JOB_TIMEOUT_MS);
  timer.unref();
  const log = new JobLog(chunk => postLog(config, id, chunk));
  let report: JobReport;
  try {
    const input = await getJobFull(config, id);
    const exec = makeExec(bound.signal, text => log.write(text), machine);
    const result = await handler({ jobId: id, input, log: line => log.line(line), exec });
    report = { status: 'done', result };
  } catch (error) {
    report = { status: 'failed', error: bound.signal.aborted ? 'job timed out' : (error as Error).message };
  }
  clearTimeout(timer);
  log.end();
  await postDone(config, id, report);
}

/** The configuration as long as it is paired with today's box, and none from the first look after that. */
function whilePairedAsNow(config: ConfigGetter): ConfigGetter {
  const paired = config();
  let left = false;
  return () => {
    left ||= !isSameBox(config(), paired);
    return left ? { projects: [] } : config();
  };
}

/** The switch counts at this moment only: a change takes effect at the next start. */
export function startCapExecutor(live: ConfigGetter, machine: Machine): { stop(): void } {
  if (live().pluginsEnabled !== true) return { stop: () => {} };
  const config = whilePairedAsNow(live);
  const folder = join(machine.home, PLUGINS_DIR);
  try {
    mkdirSync(folder, { recursive: true });
  } catch {
    // Then there are no plugins.
  }

  let stopped = false;
  let plugins = scanPluginsDir(folder);
  const known = new Set<string>();
  let queue = Promise.resolve();
  const enqueue = (job: CapJob) => {
    if (stopped || known.has(job.id)) return;
    known.add(job.id);
    queue = queue
      // What the box still has queued when the host ends waits there for the next start.
      .then(() => (stopped ? undefined : runOne(config, job, () => plugins, machine)))
      .catch(error => console.error(`[cap] job ${job.id}:`, error));
  };

  const publish = () => publishRegistry(config, plugins);
  const stopWatching = watchFolder(folder, () => {
    plugins = scanPluginsDir(folder);
    publish();
  });
  publish();
  const events = createBusConsumer({
    config,
    kind: 'capJob',
    onPayload: payload => {
      const job = readJob(payload);
      if (job && readHost((payload as { host?: unknown }).host) === 'desktop') enqueue(job);
    },
    onConnected: async () => {
      publish();
      for (const job of await queuedJobs(config)) enqueue(job);
    },
  });
  return {
    stop: () => {
      stopped = true;
      events.stop();
      stopWatching();
    },
  };
}

/** Tells of changes half a second after the first of them. */
function watchFolder(folder: string, changed: () => void): () => void {
  let pending: NodeJS.Timeout | undefined;
  const schedule = () => {
    pending ??= setTimeout(() => {
      pending = undefined;
      changed();
    }, RESCAN_DEBOUNCE_MS).unref();
  };
  try {
    const watcher = watch(folder, { persistent: false }, schedule);
    watcher.on('error', () => watcher.close());
    return () => {
      watcher.close();
      clearTimeout(pending);
    };
  } catch {
    return () => {};
  }
}
