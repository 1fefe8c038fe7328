/** A routine's settings, memory and instructions as the screens put them. */
import type { ModelSelection, ProviderModel } from '../../shared/chat.ts';
import type { Routine } from '../../shared/routines.ts';
import { resolveActiveModel } from '../rules/models.ts';
import { basename } from '../rules/paths.ts';
import { dotted } from './runs.ts';

/**
 * The first entry doubles as the fallback of `notifyOption`, so its place matters. Its `line` is
 * empty: `accessLine` has no words for the usual case.
 */
export const NOTIFY_OPTIONS = [
  { value: 'findings', label: 'When it finds something', chip: "Notify when there's news", line: '' },
  { value: 'always', label: 'Every run', chip: 'Notify on every run', line: 'tells you on every run' },
  {
    value: 'failures',
    label: 'Only if it fails',
    chip: 'Notify only on failure',
    line: 'tells you only on failure',
  },
  { value: 'never', label: 'Never', chip: 'Never notify', line: 'never tells you' },
] as const;

/**
 * A value that isn't listed counts as "findings", so the label functions have an option to read in
 * any case.
 */
const notifyOption = (notify: string) =>
  NOTIFY_OPTIONS.find(({ value }) => value === notify) ?? NOTIFY_OPTIONS[0];

export const tellMeLabel = (notify: string): string => notifyOption(notify).label;

export const notifyLabel = (notify: string): string => notifyOption(notify).chip;

export const rollUpLabel = (rollUp: boolean): string =>
  rollUp ? 'Updated in place until you read it' : 'A new report each run';

/**
 * Any access but "edit" reads as "Read-only".
 */
export const accessLine = ({ access, notify }: Routine): string =>
  dotted(access === 'edit' ? 'Can make changes · own branch' : 'Read-only', notifyOption(notify).line);

export const isInChat = ({ destination }: Routine): boolean => destination.type === 'session';

/**
 * Only a missing name falls back to the folder; an empty one is shown as it is.
 */
export const projectLabel = ({ projectName, directory }: Routine): string =>
  projectName ?? basename(directory);

/**
 * "/home/me/app" becomes "~/app". The pattern is tied to the start, so such a folder deeper in a
 * path stays.
 */
export const tildePath = (path: string): string => path.replace(/^\/(home|Users)\/[^/]+/, '~');

type Models = readonly ProviderModel[] | null;

/**
 * Falls back to the stored ID where the list yields no model.
 */
const modelName = (model: ModelSelection, models: Models): string =>
  resolveActiveModel(models, model, null)?.name ?? model.modelID;

/** In the editor, where the effort stands as it is stored. */
export const modelLabel = (model: ModelSelection | null, models: Models): string =>
  model ? dotted(modelName(model, models), model.variant) : 'Default';

/**
 * Unlike `modelLabel`, capitalises the effort, "high" to "High", and names the default in full.
 */
export function modelText(model: ModelSelection | null, models: Models): string {
  if (!model) return 'Default model';
  const effort = model.variant?.replace(/^./, first => first.toUpperCase());
  return dotted(modelName(model, models), effort);
}

/**
 * Takes "\r\n" as one break, so no stray "\r" stays at the end of a line.
 */
const linesOf = (text: string): string[] => text.split(/\r?\n/);

/**
 * Headings count, blank lines don't: "## A", an empty line and "b" make 2.
 */
export const memoryLineCount = (memory: string): number => linesOf(memory).filter(line => line.trim()).length;

export interface MemoryLine {
  text: string;
  kind: 'heading' | 'added' | 'plain';
}

/**
 * Lines are matched by their trimmed text, not their place, so each copy of an added line is
 * marked. Empty entries are dropped from the set, or every blank line would count as added.
 */
export function memoryLines(memory: string, added: readonly string[]): MemoryLine[] {
  const fresh = new Set(added.map(line => line.trim()).filter(Boolean));
  return linesOf(memory).map(text => {
    // Tested first, so an added heading stays a heading. The text isn't trimmed for this: an
    // indented "## " or a "### " is no heading here.
    if (text.startsWith('## ')) return { text, kind: 'heading' };
    return { text, kind: fresh.has(text.trim()) ? 'added' : 'plain' };
  });
}

/** A word that begins with "$" and a letter names a skill. */
export const splitInstructions = (prompt: string) =>
  prompt
    .split(/(\$[A-Za-z][\w-]*)/)
    .map((text, at) => ({ kind: at % 2 === 1 ? ('skill' as const) : ('text' as const), text }))
    .filter(({ text }) => text !== '');
