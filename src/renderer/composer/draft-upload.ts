import type { BlobLike } from '../../shared/api.ts';
import { boxApi } from '../foundation/api.ts';

/** The file's path on the box, or null when the box named none. */
export const uploadDraftAttachment = async (
  project: string,
  { file, filename }: { file: BlobLike; filename: string },
  signal: AbortSignal,
): Promise<string | null> =>
  (await boxApi().uploadBuffer({ projectName: project, filename, buffer: file, signal })) || null;
