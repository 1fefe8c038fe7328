/** For what may go between the look and the reading: a process, or a file of a browser that is still at work. */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

export function ifThere<T>(read: () => T, otherwise: T): T {
  try {
    return read();
  } catch {
    return otherwise;
  }
}

/** Every file below the folder that holds the text, in either of the browser's encodings. */
export const filesWith = (folder: string, text: string): string[] =>
  ifThere(() => readdirSync(folder, { withFileTypes: true }), []).flatMap(entry => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return filesWith(path, text);
    if (!entry.isFile()) return [];
    const bytes = ifThere(() => readFileSync(path), Buffer.alloc(0));
    return bytes.includes(text) || bytes.includes(text, 0, 'utf16le') ? path : [];
  });
