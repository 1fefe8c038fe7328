/** What the composer offers to complete: commands after "/", agents after "@@", references and files after "@". */
import type { AgentInfo, ResolvedMention, SlashCommand } from '../../shared/chat.ts';
import {
  BRELO_BUILTIN_COMMANDS,
  BRELO_BUILTIN_NAMES,
  dedupeAgainstBuiltins,
  filterCommands,
} from '../rules/commands.ts';

export interface TypeaheadTrigger {
  mode: 'command' | 'agent' | 'file';
  query: string;
  /** The part of the text that a chosen row takes the place of. */
  anchorStart: number;
  anchorEnd: number;
}

export interface TypeaheadState extends TypeaheadTrigger {
  selectedIdx: number;
}

export interface TypeaheadRow {
  kind: 'command' | 'agent' | 'reference' | 'file';
  /** What is inserted. Empty for a row that only tells something. */
  key: string;
  primary: string;
  secondary?: string;
}

export interface Reference {
  name: string;
  description?: string;
  hidden?: boolean;
}

const MAX_NAMES = 12;
const MAX_FILES = 20;

/** A loop, because a pattern anchored at the end tries a long word anew from each of its letters. */
function wordStart(text: string, caret: number): number {
  let start = caret;
  while (start > 0 && !/\s/.test(text.charAt(start - 1))) start -= 1;
  return start;
}

export function detectTypeaheadTrigger(text: string, position: number): TypeaheadTrigger | null {
  const caret = Math.min(Math.max(position, 0), text.length);
  const command = /^\/([\p{L}\p{N}_-]*)/u.exec(text);
  if (command && caret <= command[0].length) {
    return { mode: 'command', query: command[1]!, anchorStart: 0, anchorEnd: command[0].length };
  }
  const anchorStart = wordStart(text, caret);
  const [, marks, query = ''] = /^(@@?)([^@]*)$/.exec(text.slice(anchorStart, caret)) ?? [];
  if (!marks) return null;
  const rest = text.slice(caret).search(/\s/);
  const anchorEnd = rest < 0 ? text.length : caret + rest;
  return { mode: marks === '@@' ? 'agent' : 'file', query, anchorStart, anchorEnd };
}

export interface Completions {
  commands: readonly SlashCommand[] | null;
  agents: readonly AgentInfo[] | null;
  references: readonly Reference[];
  files: readonly string[];
  /** The current model's name, when it takes no attachments. */
  textOnlyModel: string | null;
}

export function typeaheadRows({ mode, query }: TypeaheadTrigger, offered: Completions): TypeaheadRow[] {
  const wanted = query.toLowerCase();
  const isWanted = ({ name }: { name: string }) => name.toLowerCase().includes(wanted);
  const row = (kind: TypeaheadRow['kind'], key: string, secondary?: string): TypeaheadRow => ({
    kind,
    key,
    primary: (kind === 'command' ? '/' : '@') + key,
    secondary,
  });
  switch (mode) {
    case 'command': {
      const own = filterCommands(BRELO_BUILTIN_COMMANDS, query);
      const box = dedupeAgainstBuiltins(filterCommands(offered.commands ?? [], query), BRELO_BUILTIN_NAMES);
      return [...own, ...box]
        .slice(0, MAX_NAMES)
        .map(({ name, description }) => row('command', name, description));
    }
    case 'agent':
      return (offered.agents ?? [])
        .filter(isWanted)
        .slice(0, MAX_NAMES)
        .map(({ name, description }) => row('agent', name, description));
    case 'file': {
      if (offered.textOnlyModel !== null) {
        const primary = `⚠ ${offered.textOnlyModel} doesn't support file attachments`;
        const secondary = 'Pick a model with attachment support to enable @-mentions';
        return [{ kind: 'file', key: '', primary, secondary }];
      }
      const references = offered.references.filter(each => !each.hidden && isWanted(each));
      return [
        ...references.map(({ name, description }) => row('reference', name, description)),
        ...offered.files.map(path => row('file', path)),
      ].slice(0, MAX_FILES);
    }
  }
}

/** The rows may have become fewer since one was selected. */
export const selectedRow = ({ selectedIdx }: TypeaheadState, rows: readonly TypeaheadRow[]) =>
  rows[Math.min(selectedIdx, rows.length - 1)];

/** What earlier letters have found may still be meant by now. */
export const holdsQuery = ({ query }: TypeaheadTrigger, key: string): boolean =>
  key.toLowerCase().includes(query.toLowerCase());

/** What is typed is already the selected row, so there is nothing to complete. Agents have to be picked. */
export const isTypeaheadExactMatch = (
  text: string,
  state: TypeaheadState,
  rows: readonly TypeaheadRow[],
): boolean => state.mode !== 'agent' && selectedRow(state, rows)?.primary === text.trim();

/** An agent picked from the list. Whether the text still names it is seen when it is sent. */
export interface AgentMention {
  id: string;
  name: string;
}

const isWordCharacter = (character: string): boolean => /[\p{L}\p{N}_]/u.test(character);

function findWord(text: string, word: string): number {
  let at = text.indexOf(word);
  while (
    at >= 0 &&
    (isWordCharacter(text.charAt(at - 1)) || isWordCharacter(text.charAt(at + word.length)))
  ) {
    at = text.indexOf(word, at + 1);
  }
  return at;
}

export const resolveAgentMentions = (text: string, mentions: readonly AgentMention[]): ResolvedMention[] =>
  mentions.flatMap(({ name }) => {
    const value = `@${name}`;
    const start = findWord(text, value);
    return start < 0 ? [] : [{ name, source: { value, start, end: start + value.length } }];
  });
