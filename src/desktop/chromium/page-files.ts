/** The built page, as its browser asks for it. */
import { readFile } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.wasm': 'application/wasm',
  '.mp3': 'audio/mpeg',
  '.wav': 'audio/wav',
};

export interface PageFile {
  type: string;
  bytes: Uint8Array;
}

/** Null for what isn't a file of the page. */
export async function readPageFile(folder: string, pathname: string): Promise<PageFile | null> {
  try {
    // Decoded before joining, so that "..%2Fkey" under /app/page becomes /app/key here and fails
    // the next check.
    const path = join(folder, decodeURIComponent(pathname));
    // The separator keeps out a neighbour such as /app/page-old. The folder has to come normalized
    // and without a separator at its end, or no path would match.
    if (!path.startsWith(folder + sep)) return null;
    return { type: TYPES[extname(path)] ?? 'application/octet-stream', bytes: await readFile(path) };
  } catch {
    // Malformed escapes, folders and missing files all end here.
    return null;
  }
}
