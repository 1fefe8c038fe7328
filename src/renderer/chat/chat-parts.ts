import type { ComposerController } from '../composer/controller.ts';
import type { SessionStream } from '../stream/session-stream.ts';
import type { TranscriptState } from '../stream/transcript.ts';

/** What one open session is made of. */
export interface ChatParts {
  transcript: TranscriptState;
  stream: SessionStream;
  composer: ComposerController;
}
