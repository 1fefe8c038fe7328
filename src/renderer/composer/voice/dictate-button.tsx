/** Speaking where there is no session yet: the box only transcribes, and keeps no note. */
import { X } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { boxApi } from '../../foundation/api.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { holdWindow } from '../../foundation/unsent.ts';
import { failureText } from '../../rules/failures.ts';
import { textIn } from '../../rules/values.ts';
import { notesAt, type PendingVoiceNote } from '../../transcript/voice/notes.ts';
import { watchVoiceKeys } from './keys.ts';
import { MicButton } from './mic-button.tsx';
import { isTaking, VoiceRecorder } from './recorder.ts';

interface DictateButtonProps {
  /** Under this key the recordings that the box didn't take wait for Retry, also while the button is gone. */
  keptAt: string;
  onWords: (words: string) => void;
  onError: (message: string | null) => void;
  onRecording: (recording: boolean) => void;
  /** The words are on their way. Settles when they have been told, and with false when they wait for Retry. */
  onTranscribing: (isTold: Promise<boolean>) => void;
}

async function transcribe(take: PendingVoiceNote, { keptAt, onWords, onError }: DictateButtonProps) {
  const { blob, mime } = take.unsent!;
  try {
    const buffer = await blob.arrayBuffer();
    const reply = await holdWindow(boxApi().voiceTranscribe({ buffer, mime }));
    const words = textIn(reply?.text).trim();
    if (words) onWords(words);
    return true;
  } catch (error) {
    notesAt(keptAt).setState(({ pending }) => ({ pending: [...pending, take] }));
    onError(failureText(error));
    return false;
  }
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
        onComplete: ({ blob, mime, peaks, durationMs }) => {
          const take = { peaks, durationMs, unsent: { blob, mime, sends: false } };
          latest.current.onTranscribing(transcribe(take, latest.current));
        },
      }),
  );
  const { start, stop, cancel } = recorder;
  const phase = useStore(recorder.store, fields => fields.phase);
  useEffect(() => cancel, [cancel]);
  useEffect(() => onRecording(isTaking(phase)), [onRecording, phase]);
  useEffect(() => {
    const actions = { start, stop, send: stop, pause: stop, resume: stop, requestDiscard: cancel };
    // The dialog may send the prompt, or lead away from it: the words have to be in it by then.
    return watchVoiceKeys(() => recorder.phase, actions, stop);
  }, [recorder, start, stop, cancel]);
  return (
    <>
      <MicButton phase={phase} onStart={start} onStop={stop} onCancel={cancel} />
      <FailedTakes {...props} />
    </>
  );
}

function FailedTakes(props: DictateButtonProps) {
  const kept = notesAt(props.keptAt);
  const hasAny = useStore(kept, ({ pending }) => pending.length > 0);
  const takeAll = () => {
    const { pending } = kept.getState();
    kept.setState({ pending: [] });
    props.onError(null);
    return pending;
  };
  const retry = async () => {
    let isTold = true;
    for (const take of takeAll()) isTold = (await transcribe(take, props)) && isTold;
    return isTold;
  };
  return (
    hasAny && (
      <>
        <Button tone="default" size="sm" onClick={() => props.onTranscribing(retry())}>
          Retry dictation
        </Button>
        <IconButton label="Discard recording" icon={<X size={14} />} onClick={takeAll} />
      </>
    )
  );
}
