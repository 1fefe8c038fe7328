/** A host for the composer: it sends what is written, and shows the conversation as plain text. */
import { type DragEvent, useState } from 'react';
import { Composer } from '../../../src/renderer/composer/composer.tsx';
import { useComposerController } from '../../../src/renderer/composer/controller.ts';
import { resolveAgentMentions } from '../../../src/renderer/composer/typeahead.ts';
import { boxApi } from '../../../src/renderer/foundation/api.ts';
import { GlobalToasts } from '../../../src/renderer/foundation/kit/toasts.tsx';
import { appendPromptHistory } from '../../../src/renderer/foundation/preferences.ts';
import { useStore } from '../../../src/renderer/foundation/store/store.ts';
import { splitSendableAttachments } from '../../../src/renderer/rules/models.ts';
import { useSseBus } from '../../../src/renderer/stream/session-stream.ts';
import { useTranscriptState } from '../../../src/renderer/stream/transcript.ts';
import { useLive } from '../../../src/renderer/stream/use-live.ts';
import type { Message } from '../../../src/shared/transcript.ts';
import styles from './chat.module.css';

interface ChatProps {
  sessionId: string;
  cwd: string;
  tmuxSession: string;
  windowIndex: number;
}

const textOf = ({ parts }: Message) =>
  parts
    .map(part => ('text' in part ? part.text : ''))
    .join('')
    .slice(-2000);

export function Chat({ sessionId, cwd, tmuxSession, windowIndex }: ChatProps) {
  const transcript = useTranscriptState({ sessionId, isActive: true });
  const configDefaultModel = useStore(state => state.defaultModel);
  const composer = useComposerController({
    transcript,
    historyScope: { tmuxSession, windowIndex },
    uploadProjectName: tmuxSession,
    cwd,
    configDefaultModel,
  });
  const stream = useSseBus({ transcript, setPlanOn: composer.setPlanOn });
  const running = useLive(stream.store, fields => fields.running);
  const messages = useLive(transcript.store, fields => fields.messages);
  const [panel, setPanel] = useState('');

  const [send] = useState(() => (delivery?: 'queue') => {
    const { input, attachments, agentMentions } = composer.fields;
    const { sent, media } = splitSendableAttachments(attachments);
    const paths = sent.filter(({ asPathRef }) => asPathRef).map(({ remotePath }) => `@${remotePath}`);
    const text = [input.trim(), ...paths].filter(Boolean).join(' ');
    if (!text) return;
    appendPromptHistory(tmuxSession, windowIndex, text);
    composer.setInput('');
    composer.removeAttachments(sent);
    const { modelOverride } = composer.model.fields;
    const mentions = resolveAgentMentions(text, agentMentions);
    void boxApi().opencodePrompt(
      sessionId,
      text,
      modelOverride ?? undefined,
      media,
      mentions,
      composer.plan.on ? composer.plan.agent : undefined,
      { delivery },
    );
  });
  const drop = (event: DragEvent) => {
    event.preventDefault();
    composer.addDroppedFiles(event.dataTransfer.files);
  };

  return (
    <main className={styles.chat} onDragOver={event => event.preventDefault()} onDrop={drop}>
      <div className={styles.transcript}>
        {messages
          ?.slice(-6)
          .toReversed()
          .map(message => (
            <p key={message.info.id} className={styles[message.info.role]}>
              {textOf(message)}
            </p>
          ))}
        {panel && <p className={styles.user}>{panel}</p>}
      </div>
      <Composer
        composer={composer}
        isActive
        running={running}
        submit={() => send()}
        onSubmitAfterTurn={() => send('queue')}
        abort={() => void boxApi().opencodeAbort(sessionId)}
        takesCommands
        optSavingPct={23}
        scheduleCount={0}
        onSchedules={() => setPanel('Schedules')}
        onSecrets={() => setPanel('Secrets')}
        onWebhooks={() => setPanel('Webhooks')}
      />
      <GlobalToasts />
    </main>
  );
}
