/** Saves a box's file into the user's downloads folder. */
import { rmSync } from 'node:fs';
import { type FileHandle, mkdir, open, rm } from 'node:fs/promises';
import { join, posix, win32 } from 'node:path';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { LocalConfig } from '../shared/config.ts';
import { boxUrl, openBox } from './box-http.ts';

const resolveDownloadDir = (configured: unknown, fallback: string): string =>
  typeof configured === 'string' && configured.trim() !== '' ? configured : fallback;

/** The part of a name from the box that may name a file here: never a folder, never a device. */
export function localFileName(wanted: string, platform: string): string {
  const name =
    platform === 'win32'
      ? win32
          .basename(wanted)
          // biome-ignore lint/suspicious/noControlCharactersInRegex: the system refuses them in names
          .replace(/[<>:"|?*\u0000-\u001f]/g, '_')
          .replace(/[. ]+$/, '')
          .replace(/^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i, '_$1')
      : posix.basename(wanted).replaceAll('\0', '_');
  return name === '' || name === '.' || name === '..' ? 'file' : name;
}

/** The name itself, then "plot (1).png", "plot (2).png" and so on. */
function nthFreeName(name: string, attempt: number): string {
  if (attempt === 0) return name;
  const dot = name.lastIndexOf('.');
  const stemEnd = dot > 0 ? dot : name.length;
  return `${name.slice(0, stemEnd)} (${attempt})${name.slice(stemEnd)}`;
}

/** Creates the file as well as choosing its name, so that two downloads never share one. */
async function createUnique(folder: string, name: string): Promise<{ path: string; file: FileHandle }> {
  for (let attempt = 0; ; attempt++) {
    const path = join(folder, nthFreeName(name, attempt));
    try {
      return { path, file: await open(path, 'wx') };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

const unfinished = new Set<string>();

/** When the host ends in the middle of a download, half a file must not pass for a whole one. */
export function dropUnfinished(): void {
  for (const path of unfinished) rmSync(path, { force: true });
}
process.on('exit', dropUnfinished);

/** Writes the reply into a new file and returns its path. Nothing is left of a file that breaks off. */
async function save(reply: Readable, folder: string, name: string): Promise<string> {
  await mkdir(folder, { recursive: true });
  const { path, file } = await createUnique(folder, name);
  unfinished.add(path);
  try {
    await pipeline(reply, file.createWriteStream());
    return path;
  } catch (error) {
    await rm(path, { force: true });
    throw error;
  } finally {
    unfinished.delete(path);
  }
}

/** Returns the saved file's path, or "" for every failure. */
export async function downloadFileToDownloads(
  { serverUrl, boxToken: token, downloadsDir }: LocalConfig,
  system: { downloads: string; platform: string },
  remotePath: string,
  filename: string,
): Promise<string> {
  if (!serverUrl || !token || !remotePath) return '';
  let reply: Readable | undefined;
  try {
    const url = boxUrl(serverUrl, `/api/download?path=${encodeURIComponent(remotePath)}`);
    if (!url) return '';
    const { status, body } = await openBox(url, { token });
    reply = body;
    if (status < 200 || status > 299 || status === 204) return '';
    const folder = resolveDownloadDir(downloadsDir, system.downloads);
    return await save(reply, folder, localFileName(filename || remotePath, system.platform));
  } catch (error) {
    console.warn('[download] A file could not be saved:', (error as Error).message);
    return '';
  } finally {
    reply?.destroy();
  }
}
