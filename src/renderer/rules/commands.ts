/** Slash commands: those the page answers itself, and those that the box runs, here or in the background. */

import type { SlashCommand } from '../../shared/chat.ts';

interface NamedCommand {
  name: string;
  description?: string;
}

export const BRELO_BUILTIN_COMMANDS: readonly Required<NamedCommand>[] = [
  { name: 'clear', description: 'Start a fresh chat in this window' },
  { name: 'fork', description: "Copy this session's history into a new window" },
  { name: 'compact', description: 'Summarize to free context' },
  { name: 'handoff', description: 'Write a handoff prompt for a fresh session [goal]' },
  { name: 'help', description: 'Show available commands' },
];

export const BRELO_BUILTIN_NAMES: ReadonlySet<string> = new Set(
  BRELO_BUILTIN_COMMANDS.map(({ name }) => name),
);

export const filterCommands = <C extends NamedCommand>(
  commands: readonly C[],
  query: string,
): readonly C[] =>
  query ? commands.filter(({ name }) => name.toLowerCase().includes(query.toLowerCase())) : commands;

export const dedupeAgainstBuiltins = <C extends NamedCommand>(
  commands: readonly C[],
  names: ReadonlySet<string>,
): C[] => commands.filter(({ name }) => !names.has(name));

/** The command that the composer's text begins with. */
export interface SlashToken {
  kind: 'brelo' | 'opencode';
  name: string;
  /** The place just after the command word. */
  end: number;
  alwaysBackground: boolean;
}

/** Null while the word names no command that is known. */
export function parseSlashToken(
  text: string,
  boxCommands: readonly SlashCommand[] | null | undefined,
): SlashToken | null {
  const name = /^\/(\S+)/.exec(text)?.[1];
  if (!name) return null;
  const token = { name, end: name.length + 1 };
  if (BRELO_BUILTIN_NAMES.has(name)) return { kind: 'brelo', ...token, alwaysBackground: false };
  const command = boxCommands?.find(own => own.name === name);
  return command ? { kind: 'opencode', ...token, alwaysBackground: command.background === true } : null;
}

export const BACKGROUND_LOCKED_TITLE = 'This command always runs in the background';
export const BACKGROUND_HELPER_TEXT =
  "runs in its own session, without this chat's history; the result comes back here";

export const backgroundBoxVisible = (token: SlashToken | null | undefined): boolean =>
  token?.kind === 'opencode';

export const backgroundRequested = (token: SlashToken | null | undefined, switchOn: boolean): boolean =>
  backgroundBoxVisible(token) && (switchOn || token!.alwaysBackground);

interface OverlaySegment {
  text: string;
  command: boolean;
}

/** The composer's text with its command word set apart, to be highlighted. */
export function overlaySegments(text: string, token: SlashToken | null | undefined): OverlaySegment[] {
  if (!token) return [{ text, command: false }];
  const command = { text: text.slice(0, token.end), command: true };
  const rest = text.slice(token.end);
  return rest ? [command, { text: rest, command: false }] : [command];
}

/** Null for what is no command. The arguments may span lines. */
export function splitSlashText(text: string): { name: string; args: string } | null {
  const [, name, args = ''] = /^\/(\S+)(?:\s+([\s\S]*))?$/.exec(text) ?? [];
  return name ? { name, args } : null;
}
