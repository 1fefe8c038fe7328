/** A chat without its transcript: the cards, and the composer below them. */
import { useEffect, useMemo } from 'react';
import { ChatCards } from '../../../src/renderer/chat/cards/chat-cards.tsx';
import { PlanQuestion, QuestionCards } from '../../../src/renderer/chat/cards/tail-cards.tsx';
import { Sender } from '../../../src/renderer/chat/send/send.ts';
import { Composer } from '../../../src/renderer/composer/composer.tsx';
import { useComposerController } from '../../../src/renderer/composer/controller.ts';
import type { Place } from '../../../src/renderer/rules/place.ts';
import { useSseBus } from '../../../src/renderer/stream/session-stream.ts';
import { useTranscriptState } from '../../../src/renderer/stream/transcript.ts';
import { useLive } from '../../../src/renderer/stream/use-live.ts';
import styles from './cards.module.css';

interface SessionProps {
  sessionId: string;
  place: Place;
  cwd: string;
}

export function Session({ sessionId, place, cwd }: SessionProps) {
  const transcript = useTranscriptState({ sessionId, isActive: true });
  const composer = useComposerController({
    transcript,
    place,
    cwd,
    configDefaultModel: null,
  });
  const stream = useSseBus({ transcript, setPlanOn: composer.setPlanOn });
  const parts = useMemo(() => ({ transcript, stream, composer }), [transcript, stream, composer]);
  const sender = useMemo(() => new Sender(parts), [parts]);
  useEffect(() => {
    void stream.refreshQuestions();
    void stream.refreshPermissions();
    return sender.start();
  }, [stream, sender]);
  const running = useLive(stream.store, fields => fields.running);
  return (
    <section className={styles.session}>
      <div className={styles.tail}>
        <QuestionCards parts={parts} />
        <PlanQuestion parts={parts} writing={sender.writing} />
      </div>
      <ChatCards parts={parts} sender={sender} isActive kind="window" progress={null} pending={null} />
      <Composer
        composer={composer}
        isActive
        running={running}
        submit={() => void sender.submit()}
        abort={() => void sender.abort()}
      />
    </section>
  );
}
