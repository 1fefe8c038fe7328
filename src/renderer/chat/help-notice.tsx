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

/** What a line begins with. The rest of it has a column of its own, since some signs come from a wider font. */
const KEY = /^ {2}\S+ +(?:— )?/;

export const HelpNotice = () => (
  <div className={styles.help}>
    {buildHelpText()
      .split('\n')
      .map((line, index) => {
        const key = KEY.exec(line)?.[0] ?? '';
        return (
          <p key={index}>
            {key && <span style={{ width: `${key.length}ch` }}>{key}</span>}
            <span>{line.slice(key.length)}</span>
          </p>
        );
      })}
  </div>
);
