/** The draft's microphone: what is said goes to the end of its prompt. */
import { Mic } from 'lucide-react';
import type { RefObject } from 'react';
import { DictateButton, useVoiceEnabled } from '../composer/voice/late-views.ts';
import { IconButton } from '../foundation/kit/buttons.tsx';
import { isSomebodyInMidText, takeFocus } from '../foundation/kit/take-focus.ts';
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
    const prompt = promptRef.current;
    // Whoever is in the middle of a sentence goes on there, before the words.
    const isWriting = prompt !== null && document.activeElement === prompt && isSomebodyInMidText(false);
    // The range is read now because the caret may move once the longer text is drawn.
    const selected = isWriting && { from: prompt.selectionStart, to: prompt.selectionEnd };
    const held = start.draft?.input ?? '';
    // "Fix" gets a space before the words; an empty prompt or one ending in a line break doesn't.
    // If the user is writing in the prompt, even "Fix " gets another, so the space before the
    // caret stays theirs.
    const gap = /\S$/.test(held) || (held && selected) ? ' ' : '';
    start.update({ input: held + gap + words });
    start.store.setState({ error: null });
    // Waits for a frame so that the field holds the new text and its length is the true end for
    // the caret. A writer's range lies before the added words, so its numbers still hold.
    requestAnimationFrame(() => {
      const field = promptRef.current;
      takeFocus(field);
      const end = field?.value.length ?? 0;
      const { from, to } = selected || { from: end, to: end };
      field?.setSelectionRange(from, to);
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
