import { BRELO_BUILTIN_COMMANDS } from '../rules/commands.ts';
import styles from './help-notice.module.css';

const SHORTCUTS = [
  ['⏎', 'send'],
  ['shift+⏎', 'newline'],
  ['esc', 'interrupt while running'],
  ['ctrl+o', 'toggle reasoning / verbose tool output'],
  ['@', 'file / reference mention typeahead'],
  ['@@', 'agent mention typeahead'],
  ['drag-drop', 'attach files'],
] as const;

export const buildHelpText = (): string =>
  [
    'Slash commands (brelo-local):',
    ...BRELO_BUILTIN_COMMANDS.map(({ name, description }) => `  /${name.padEnd(8)} — ${description}`),
    '',
    'Shortcuts:',
    ...SHORTCUTS.map(([keys, action]) => `  ${keys.padEnd(16)}${action}`),
  ].join('\n');

/** What a line begins with. The rest of it keeps to its column, also where it wraps. */
const KEY = /^ {2}\S+ +(?:— )?/;

export const HelpNotice = () => (
  <div className={styles.help}>
    {buildHelpText()
      .split('\n')
      .map((line, index) => {
        const indent = KEY.exec(line)?.[0].length ?? 0;
        return (
          <p key={index} style={{ paddingInlineStart: `${indent}ch`, textIndent: `-${indent}ch` }}>
            {line}
          </p>
        );
      })}
  </div>
);
