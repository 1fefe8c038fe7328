/** Files that are dropped on a terminal go to the box, and their paths there to the prompt. */
import { boxApi } from '../../foundation/api.ts';
import { isNonEmptyText, listOf } from '../../rules/values.ts';
import { writeToPty } from './pty-queue.ts';

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
const CONTROL = /[\x00-\x1f\x7f]/;

const quoteForPrompt = (path: string): string =>
  /^[\w./~@-]+$/.test(path) ? path : `'${path.replaceAll("'", "'\\''")}'`;

/** The text is typed, so a control character would act as its key, inside quotes too. */
export function promptText(paths: string[]): string {
  if (paths.some(path => CONTROL.test(path))) {
    throw new Error('The file’s name holds a control character, so its path wasn’t typed');
  }
  return paths.map(path => `${quoteForPrompt(path)} `).join('');
}

async function upload(project: string, files: File[]): Promise<string[]> {
  const dropped = files.map(file => ({ file, localPath: boxApi().getPathForFile(file) }));
  const localPaths = dropped.map(({ localPath }) => localPath).filter(isNonEmptyText);
  const paths =
    localPaths.length > 0
      ? [...listOf(await boxApi().uploadFiles({ projectName: project, localPaths }))]
      : [];
  for (const { file, localPath } of dropped) {
    if (!localPath)
      paths.push(await boxApi().uploadBuffer({ projectName: project, filename: file.name, buffer: file }));
  }
  return paths.filter(isNonEmptyText);
}

export async function typeDroppedFiles(sessionKey: string, files: File[]): Promise<void> {
  const text = promptText(await upload(sessionKey, files));
  if (text) await writeToPty(sessionKey, text);
}
