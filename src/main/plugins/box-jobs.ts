/** What the desktop asks the box about plugin jobs, and what it reports. */
import type { LocalConfig } from '../../shared/config.ts';
import { isObj, recordOf } from '../../shared/records.ts';
import { type BoxRequest, boxUrl, callBox } from '../box-http.ts';

/** `capability` is a plugin's name, or one of the desktop's own abilities. */
export interface CapJob {
  id: string;
  capability: string;
}

/** `status` is 0 when the box could not be reached. */
export type ApiResult =
  { ok: true; status: number; data: unknown } | { ok: false; status: number; error: string };

export type JobReport = { status: 'done'; result: unknown } | { status: 'failed'; error: string };

/** Asked anew for each call, so that a pairing made meanwhile is used at once. */
export type ConfigGetter = () => LocalConfig;

const DONE_RETRY_MS = 5_000;
/** A batch of log that the box leaves lying for so long is lost, rather than holding the job up. */
const LOG_PATIENCE_MS = 30_000;

/** Never fails: that the box can't be reached is an answer too. */
export async function postApi(
  config: ConfigGetter,
  path: string,
  request: Pick<BoxRequest, 'method' | 'body' | 'silenceMs'> = {},
): Promise<ApiResult> {
  const { serverUrl, boxToken } = config();
  const url = boxUrl(serverUrl, path);
  if (!url) return { ok: false, status: 0, error: 'no box is paired' };
  try {
    const { status, data } = await callBox(url, { ...request, token: boxToken });
    if (status >= 200 && status <= 299) return { ok: true, status, data };
    const { error } = recordOf(data);
    return {
      ok: false,
      status,
      error: error ? String(error) : `${request.method ?? 'GET'} ${path}: HTTP ${status}`,
    };
  } catch (error) {
    return { ok: false, status: 0, error: (error as Error).message };
  }
}

/** Ids come with the event stream: one must not lead an authorised request to another path. */
export function jobPath(id: string, step = ''): string {
  if (id === '' || id === '.' || id === '..') throw new Error(`"${id}" is no job id`);
  return `/api/cap/${encodeURIComponent(id)}${step}`;
}

export function readJob(value: unknown): CapJob | null {
  const { id, capability } = recordOf(value);
  return typeof id === 'string' && typeof capability === 'string' ? { id, capability } : null;
}

/** The jobs that wait for this desktop. */
export async function queuedJobs(config: ConfigGetter): Promise<CapJob[]> {
  const reply = await postApi(config, '/api/cap?host=desktop&status=queued');
  if (!reply.ok) {
    if (reply.status === 0) console.error('[cap] catch-up threw', reply.error);
    else console.error('[cap] catch-up GET failed', reply.status);
    return [];
  }
  const jobs = isObj(reply.data) ? (reply.data.jobs ?? []) : undefined;
  if (!Array.isArray(jobs)) return [];
  const readable = jobs.map(readJob).filter(job => job !== null);
  console.log(
    `[cap] catch-up: ${readable.length} queued jobs`,
    readable.map(job => job.id),
  );
  return readable;
}

/** The inputs that the job was given. */
export async function getJobFull(config: ConfigGetter, id: string): Promise<Record<string, unknown>> {
  const reply = await postApi(config, jobPath(id));
  if (!reply.ok) throw new Error(reply.error);
  const input = isObj(reply.data) ? (reply.data.input ?? {}) : undefined;
  if (!isObj(input)) throw new Error('malformed job payload');
  return input;
}

export const postLog = (config: ConfigGetter, id: string, chunk: string): Promise<ApiResult> =>
  postApi(config, jobPath(id, '/log'), { method: 'POST', body: { chunk }, silenceMs: LOG_PATIENCE_MS });

/** Reports a job's end, and tries once more when the box doesn't take it. */
export async function postDone(config: ConfigGetter, id: string, report: JobReport): Promise<void> {
  const send = () => postApi(config, jobPath(id, '/done'), { method: 'POST', body: report });
  const first = await send();
  if (first.ok) return;
  console.error(`[cap] done ${id} first attempt failed: ${first.error} — retrying in 5s`);
  await new Promise(resolve => setTimeout(resolve, DONE_RETRY_MS));
  const second = await send();
  if (second.ok) return;
  console.error(`[cap] done ${id} retry failed (${second.error}) — dropping; server sweep will time out`);
}
