/** The words and checks of plugins and references. */
import type { PluginRegistryRow } from '../../../shared/box-services.ts';
import type { OpencodeReference } from '../../../shared/extensions.ts';
import { countOf } from '../../rules/format.ts';
import { isFiniteNum, isObj, listOf, numOrNull } from '../../rules/values.ts';

/**
 * Rounds to the nearest unit rather than down: 1,500 ms gives "2s" and 90,000 ms gives "2m". Just
 * under a minute still counts in seconds, so 59,600 ms reads "60s".
 */
function formatTimeout(ms: number): string {
  if (ms < 1000) return `${ms}ms`;
  return ms < 60_000 ? `${Math.round(ms / 1000)}s` : `${Math.round(ms / 60_000)}m`;
}

export const pluginFigures = ({
  stepCount,
  timeoutMs,
}: Pick<PluginRegistryRow, 'stepCount' | 'timeoutMs'>): string =>
  countOf(numOrNull(stepCount) ?? 0, 'step') +
  (isFiniteNum(timeoutMs) ? ` · ${formatTimeout(timeoutMs)}` : '');

/**
 * Entries that aren't objects are dropped. Only an undefined default counts as none, so a default
 * of null, false or 0 is still shown: id `depth` with default 0 gives `depth=0`, and JSON puts
 * quotes round a string.
 */
export const pluginInputs = (inputs: unknown): string =>
  listOf(inputs)
    .filter(isObj)
    .map(input => (input.default === undefined ? input.id : `${input.id}=${JSON.stringify(input.default)}`))
    .join(', ');

export function referenceLine({ name, path, repository, branch }: OpencodeReference): string {
  // A path wins over a repository, and the branch appears only beside a repository.
  const target = path || (repository && (branch ? `${repository} (${branch})` : repository));
  return target ? `@${name} → ${target}` : `@${name}`;
}

export function validateReferenceAlias(alias: string): string | null {
  if (!alias.trim()) return 'Alias is required.';
  return /[/\s`,]/.test(alias.trim()) ? "Alias can't contain spaces, slashes, backticks, or commas." : null;
}

const LOCAL = /^(?:\.{1,2}|~)?\//;
const GIT_ADDRESS = /:\/\/|^git@|\.git$|^[^/\s]+:\S+$/;
const OWNER_AND_REPO = /^[\w.-]+\/[\w.-]+$/;

/**
 * LOCAL has to be asked first: `../docs` also fits OWNER_AND_REPO and would otherwise pass for a
 * repository. A bare `docs` fits no pattern and falls to 'path'.
 */
export const classifyReferenceTarget = (target: string): 'path' | 'repository' =>
  !LOCAL.test(target) && (GIT_ADDRESS.test(target) || OWNER_AND_REPO.test(target)) ? 'repository' : 'path';
