/** The file that a tool call works on. */
import type { ToolState } from '../../../shared/transcript.ts';
import { isInsideRoot } from '../../rules/paths.ts';
import { listOf, recordOf, strOrNull } from '../../rules/values.ts';

const FILE_TOOLS = new Set(['read', 'edit', 'write', 'multiedit', 'list']);
const PATCH_TOOLS = new Set(['apply_patch', 'patch']);

/**
 * Null for a tool outside both sets, whatever its input holds.
 */
export function toolArgPath(tool: string, { input, metadata }: ToolState): string | null {
  if (!FILE_TOOLS.has(tool) && !PATCH_TOOLS.has(tool)) return null;
  const named = strOrNull(recordOf(input).filePath) ?? strOrNull(recordOf(input).path);
  if (named || !PATCH_TOOLS.has(tool)) return named;
  const files = listOf(recordOf(metadata).files as unknown);
  // With several files no single one can stand for the patch, so none is named.
  if (files.length !== 1) return null;
  const { file, path, filePath } = recordOf(files[0]);
  // An entry may be the path itself or an object that holds it under one of three keys.
  return [files[0], file, path, filePath].map(strOrNull).find(Boolean) ?? null;
}

/** From the working folder, where it lies within. */
export function displayPath(path: string, cwd: string): string {
  // With cwd "/a/b/" the folder is "/a/b", and "/a/b/c.ts" gives "c.ts"; the 1 skips the slash.
  const folder = cwd.replace(/\/+$/, '');
  return isInsideRoot(folder, path) ? path.slice(folder.length + 1) || '.' : path;
}
