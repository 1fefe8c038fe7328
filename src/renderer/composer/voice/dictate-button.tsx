/** Speaking where there is no session yet: the box only transcribes, and keeps no note. */
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { boxApi } from '../../foundation/api.ts';
import { failureText } from '../../rules/failures.ts';
import { textIn } from '../../rules/values.ts';
import { watchVoiceKeys } from './keys.ts';
import { MicButton } from './mic-button.tsx';
import { isTaking, VoiceRecorder } from './recorder.ts';

interface DictateButtonProps {
  onWords: (words: string) => void;
  onError: (message: string) => void;
  onRecording: (recording: boolean) => void;
}

export function DictateButton(props: DictateButtonProps) {
  const { onRecording } = props;
  const latest = useRef(props);
  useLayoutEffect(() => {
    latest.current = props;
  });
  const [recorder] = useState(
    () =>
      new VoiceRecorder({
        onError: message => latest.current.onError(message),
        async onComplete({ blob, mime }) {
          const { onWords, onError } = latest.current;
          try {
            const reply = await boxApi().voiceTranscribe({ buffer: await blob.arrayBuffer(), mime });
            const words = textIn(reply?.text).trim();
            if (words) onWords(words);
          } catch (error) {
            onError(failureText(error));
          }
        },
      }),
  );
  const { start, stop, cancel } = recorder;
  const phase = useStore(recorder.store, fields => fields.phase);
  useEffect(() => cancel, [cancel]);
  useEffect(() => onRecording(isTaking(phase)), [onRecording, phase]);
  useEffect(() => {
    const actions = { start, stop, send: stop, pause: stop, resume: stop, requestDiscard: cancel };
    return watchVoiceKeys(() => recorder.phase, actions);
  }, [recorder, start, stop, cancel]);
  return <MicButton phase={phase} onStart={start} onStop={stop} onCancel={cancel} />;
}
