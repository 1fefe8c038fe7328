import type { Message } from '../../../shared/transcript.ts';

/** Changes with a new message or a new part, which may bring an artifact, and not with the text of a part. */
export function transcriptSignature(messages: readonly Message[] | undefined): string {
  const last = messages?.at(-1);
  return last ? `${last.info.id}:${last.parts?.length}` : '';
}
