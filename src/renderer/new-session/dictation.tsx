/** The draft's microphone: what is said goes to the end of its prompt. */
import { Mic } from 'lucide-react';
import type { RefObject } from 'react';
import { DictateButton, useVoiceEnabled } from '../composer/voice/late-views.ts';
import { IconButton } from '../foundation/kit/buttons.tsx';
import type { DraftStart } from './draft-start.ts';

interface DictationProps {
  start: DraftStart;
  promptRef: RefObject<HTMLTextAreaElement | null>;
  onRecording: (recording: boolean) => void;
}

export function Dictation({ start, promptRef, onRecording }: DictationProps) {
  if (!useVoiceEnabled()) {
    return (
      <IconButton
        label="Dictate"
        title="Dictation needs a Groq API key in Settings"
        icon={<Mic />}
        disabled
      />
    );
  }
  const append = (words: string) => {
    const held = start.draft?.input ?? '';
    start.update({ input: held + (/\S$/.test(held) ? ' ' : '') + words });
    start.store.setState({ error: null });
    requestAnimationFrame(() => {
      const field = promptRef.current;
      field?.focus();
      field?.setSelectionRange(field.value.length, field.value.length);
    });
  };
  return (
    <DictateButton
      keptAt={start.draftId}
      onWords={append}
      onError={error => start.store.setState({ error })}
      onRecording={onRecording}
      onTranscribing={start.awaitWords}
    />
  );
}
