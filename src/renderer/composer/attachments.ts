/**
 * Files on their way to the box, for a prompt that is still being written. No file is too large here: the box refuses
 * it, and its chip says so.
 */
import type { BlobLike } from '../../shared/api.ts';
import { onBoxLeft } from '../foundation/box-left.ts';
import type { ComposerAttachment } from '../foundation/store/state.ts';
import { failureText } from '../rules/failures.ts';
import { newId } from '../rules/ids.ts';
import { mimeToInputMode } from '../rules/models.ts';
import { previewExtension } from '../transcript/media/preview.ts';
import { uploadDraftAttachment } from './draft-upload.ts';

const MIME_BY_EXTENSION = new Map(
  Object.entries({
    'image/png': 'png',
    'image/jpeg': 'jpg jpeg',
    'image/gif': 'gif',
    'image/webp': 'webp',
    'image/svg+xml': 'svg',
    'application/pdf': 'pdf',
    'text/plain': 'txt',
    'text/markdown': 'md',
    'application/json': 'json',
    'text/yaml': 'yml yaml',
    'text/javascript': 'js jsx',
    'text/typescript': 'ts tsx',
    'text/x-python': 'py',
    'text/x-rust': 'rs',
    'text/x-go': 'go',
    'text/x-shellscript': 'sh',
    'text/html': 'html',
    'text/css': 'css',
  }).flatMap(([mime, extensions]) => extensions.split(' ').map(extension => [extension, mime] as const)),
);

const guessMime = (filename: string): string =>
  MIME_BY_EXTENSION.get(previewExtension(filename).slice(1)) ?? 'application/octet-stream';

/** The chip of a file that is about to be sent. What no model can look at goes along as a path. */
export function attachmentOf({ name, type }: Pick<File, 'name' | 'type'>): ComposerAttachment {
  const mime = type || guessMime(name);
  const asPathRef = mimeToInputMode(mime) === 'other';
  return { id: newId('att'), filename: name, mime, status: 'uploading', asPathRef };
}

/** The browser opens six connections to a box. Two stay free, so that stopping an agent never waits for files. */
const MAX_UPLOADS = 4;
let uploads = 0;
const waiting: (() => void)[] = [];

async function inTurn<T>(upload: () => Promise<T>): Promise<T> {
  if (uploads < MAX_UPLOADS) uploads += 1;
  else await new Promise<void>(resolve => waiting.push(resolve));
  try {
    return await upload();
  } finally {
    const next = waiting.shift();
    if (next) next();
    else uploads -= 1;
  }
}

/** By the ids of their chips. */
const underWay = new Map<string, AbortController>();

/** For a chip that goes. One without an upload under way may go, too. */
export const endUpload = (id: string): void => underWay.get(id)?.abort();

onBoxLeft(() => {
  for (const id of underWay.keys()) endUpload(id);
});

type Outcome = Pick<ComposerAttachment, 'status' | 'remotePath' | 'errorMsg'>;

/** Never fails: the chip tells how it went. */
export async function upload(
  project: string,
  { id, filename }: Pick<ComposerAttachment, 'id' | 'filename'>,
  file: BlobLike,
  noPathText: string,
): Promise<Outcome> {
  const abort = new AbortController();
  underWay.set(id, abort);
  try {
    const remotePath = await inTurn(() => uploadDraftAttachment(project, { file, filename }, abort.signal));
    return remotePath ? { status: 'ready', remotePath } : { status: 'error', errorMsg: noPathText };
  } catch (error) {
    return { status: 'error', errorMsg: failureText(error) };
  } finally {
    underWay.delete(id);
  }
}
