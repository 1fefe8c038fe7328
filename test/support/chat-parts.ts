/*
 * Puts together one session's state for tests around a single transcript, which is made first and
 * handed to both the composer and the stream, so that the two work on the same object. Each call
 * asks for its writing under a fresh random id, even for a session id used before.
 */
import { ComposerController } from '../../src/renderer/composer/controller.ts';
import { ModelChoice } from '../../src/renderer/composer/model-choice.ts';
import { writingAt } from '../../src/renderer/composer/writing.ts';
import { SessionStream } from '../../src/renderer/stream/session-stream.ts';
import { TranscriptState } from '../../src/renderer/stream/transcript.ts';

/** What one open session is made of, before it has heard anything from its box. */
export function chatParts(sessionId: string) {
  const transcript = new TranscriptState(sessionId);
  const composer = new ComposerController(
    {
      transcript,
      place: { project: 'infra', window: 0 },
      cwd: '/home/dev/infra',
      configDefaultModel: null,
    },
    new ModelChoice(sessionId, { kind: 'server-default' }, null),
    writingAt(crypto.randomUUID()),
  );
  return { transcript, composer, stream: new SessionStream(transcript) };
}
