/** Runs the steps of one plugin with the inputs of one job. */
import {
  buildEnv,
  type Env,
  evalIf,
  expandEnv,
  type Machine,
  resolveCwd,
  type SuppliedInputs,
  validateSuppliedInputs,
} from './job-rules.ts';
import { formatErrors, type PluginManifest, type PluginStep, parseTimeout } from './manifest.ts';
import { type Exec, resolveShellInvocation } from './processes.ts';

export interface JobContext {
  jobId: string;
  input: SuppliedInputs;
  /** Adds a line to the job's log. */
  log: (line: string) => void;
  exec: Exec;
}

interface StepResult {
  name: string;
  code: number;
  skipped: boolean;
}

const stepLabel = (step: PluginStep): string => step.name || (step.run.trim().split(/\s/, 1)[0] ?? '');

/** The folder's commit, or "" where there is none; null when git refuses the question. */
async function headOf(folder: string, env: Env, exec: Exec): Promise<string | null> {
  const args = ['-C', folder, 'rev-parse', 'HEAD'];
  const { code, stdout } = await exec('git', args, { cwd: folder, env, quiet: true });
  return code === 0 ? stdout.trim() : null;
}

/** The working trees that the steps use, with the commit that each stands on. */
async function recordHeads(manifest: PluginManifest, env: Env, machine: Machine, { exec, log }: JobContext) {
  const heads = new Map<string, string>();
  const folders = new Set<string>();
  for (const { cwd } of manifest.steps) {
    const resolved = cwd ? resolveCwd(cwd, env, machine.home) : undefined;
    if (resolved && 'folder' in resolved) folders.add(resolved.folder);
  }
  for (const folder of folders) {
    const head = await headOf(folder, env, exec);
    if (!head) continue;
    heads.set(folder, head);
    log(`[integrity] HEAD at start ${folder}: ${head}`);
  }
  return heads;
}

/** A result that was built while somebody moved the sources is worth nothing. */
async function checkHeads(heads: Map<string, string>, env: Env, { exec, log }: JobContext): Promise<void> {
  for (const [folder, start] of heads) {
    const end = await headOf(folder, env, exec);
    if (end === null) continue;
    log(`[integrity] HEAD at end ${folder}: ${end}`);
    if (end !== '' && end !== start) {
      throw new Error(
        `working tree moved during the job: ${folder} was ${start} at start, ${end} after the build` +
          ' — result discarded (another process reset the clone)',
      );
    }
  }
}

/** Runs a script to its end, or to the end of the step's own time. */
async function runScript(
  step: PluginStep,
  manifest: PluginManifest,
  env: Env,
  machine: Machine,
  exec: Exec,
): Promise<{ code: number; timedOut: boolean }> {
  const cwd = step.cwd ? resolveCwd(step.cwd, env, machine.home) : undefined;
  if (cwd && 'error' in cwd) throw new Error(cwd.error);
  const shell = step.shell ?? manifest.shell ?? (machine.platform === 'win32' ? 'powershell' : 'sh');
  const invocation = resolveShellInvocation(shell, machine);
  if ('error' in invocation) throw new Error(invocation.error);
  const script =
    shell === 'powershell' ? `$ErrorActionPreference='Stop'; ${step.run} ; exit $LASTEXITCODE ` : step.run;

  const limit = parseTimeout(step.timeout);
  const overtime = new AbortController();
  const timer = 'ms' in limit ? setTimeout(() => overtime.abort(), limit.ms) : undefined;
  try {
    const { code } = await exec(invocation.program, [...invocation.args, script], {
      cwd: cwd?.folder,
      env: { ...env, ...expandEnv(step.env ?? {}, machine.home) },
      signal: overtime.signal,
    });
    return { code, timedOut: overtime.signal.aborted };
  } finally {
    clearTimeout(timer);
  }
}

export const makeManifestHandler =
  (manifest: PluginManifest, machine: Machine) => async (job: JobContext) => {
    const errors = validateSuppliedInputs(manifest, job.input);
    if (errors.length > 0) throw new Error(`supplied inputs: ${formatErrors(errors, '; ')}`);
    const env = buildEnv(manifest, job.input, job.jobId, machine);
    const heads = await recordHeads(manifest, env, machine, job);
    const steps: StepResult[] = [];
    for (const [index, step] of manifest.steps.entries()) {
      const i = index + 1;
      const name = stepLabel(step);
      if (step.if && !evalIf(step.if, job.input)) {
        job.log(`--- step ${i}: skipped (${step.if}) ---`);
        steps.push({ name, code: 0, skipped: true });
        continue;
      }
      job.log(`--- step ${i}: ${name} ---`);
      const { code, timedOut } = await runScript(step, manifest, env, machine, job.exec);
      if (timedOut) throw new Error(`step ${i} (${name}) timed out after ${step.timeout}`);
      if (code !== 0 && !step.continue_on_error) {
        throw new Error(`step ${i} (${name}) exited with code ${code}`);
      }
      steps.push({ name, code, skipped: false });
    }
    await checkHeads(heads, env, job);
    return { steps };
  };
