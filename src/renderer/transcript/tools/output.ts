/** What a tool printed for the agent, read for a person. */
import type { ToolState } from '../../../shared/transcript.ts';
import { resolveToolOutput } from '../../rules/text.ts';
import { numOrNull, recordOf, strOrNull } from '../../rules/values.ts';

/** Colours and cursor moves, titles and links, and the switch of character sets that follows a colour. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
const ESCAPES = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b\n]*(?:\x07|\x1b\\)|[()][0-9A-Z])/g;
const ENGINE_TAGS = /<shell_metadata>\n?|\n?<\/shell_metadata>/g;

/** As a terminal would leave it: a progress bar draws its line over and over. */
const asOnScreen = (printed: string): string =>
  printed
    .replace(ESCAPES, '')
    .replace(ENGINE_TAGS, '')
    .split('\n')
    .map(line => line.split('\r').findLast(Boolean) ?? '')
    .join('\n');

export const failureOf = ({ status, error }: ToolState): string | null =>
  status === 'error' ? strOrNull(error) : null;

/** The call's output, and last of all why it failed. */
export function toolText(tool: string, state: ToolState): string {
  const output = resolveToolOutput(state);
  const failure = failureOf(state);
  const text = failure && failure !== output ? `${output.trimEnd()}\n${failure}`.replace(/^\n/, '') : output;
  return tool === 'bash' ? asOnScreen(text) : text;
}

export const inkedLinesOf = (text: string): string[] => text.split('\n').filter(line => line.trim() !== '');

/** A file's lines or a folder's entries, without what the tool tells the agent around them. */
export const readContent = (output: string): string =>
  /<(content|entries)>\n?(.*?)\n?<\/\1>/s.exec(output)?.[2] ?? output;

/** Without a closing remark such as "(End of file - total 9 lines)". */
export function countLines(text: string): number {
  const lines = inkedLinesOf(text);
  return lines.length - (/^\(.*\)$/.test(lines.at(-1) ?? '') ? 1 : 0);
}

/** A search's output has headings and remarks too, so its own figure counts where it gives one. */
export const countFinds = ({ metadata }: ToolState, figure: 'matches' | 'count', output: string): number =>
  numOrNull(recordOf(metadata)[figure]) ?? countLines(output);
