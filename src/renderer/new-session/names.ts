/** What the page calls a project or a window that its user has not named. */
import { ADJECTIVES, NOUNS } from './project-words.ts';

/** An adjective and two nouns, such as "quiet-harbor-finch". */
export function generateProjectName(random: () => number = Math.random): string {
  const draw = (words: readonly string[]) => words[Math.floor(random() * words.length)];
  return [draw(ADJECTIVES), draw(NOUNS), draw(NOUNS)].join('-');
}

/** A new window is named after the first word of its prompt. */
export function promptWindowName(prompt: string): string {
  const [first = ''] = prompt.trim().split(/\s/, 1);
  const name = first.toLowerCase().replace(/[^a-z0-9_-]/g, '');
  return name.slice(0, 24) || 'session';
}
