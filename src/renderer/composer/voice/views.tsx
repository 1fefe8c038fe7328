/** Speaking, in a composer's three places: the row in its frame, the button among its chips, the line below. */
import { Mic, Pause, Play, Send, Trash2 } from 'lucide-react';
import { useEffect, useLayoutEffect } from 'react';
import { useStore } from 'zustand';
import { IconButton } from '../../foundation/kit/buttons.tsx';
import { once } from '../../foundation/kit/stray-presses.ts';
import { takeFocus } from '../../foundation/kit/take-focus.ts';
import { formatClock } from '../../transcript/voice/peaks.ts';
import type { ComposerController } from '../controller.ts';
import { FrameButton } from '../frame.tsx';
import { watchVoiceKeys } from './keys.ts';
import type { VoiceHost } from './late-views.ts';
import { MicButton } from './mic-button.tsx';
import { isTaking, nearLimitAt, VOICE_MAX_DURATION_MS } from './recorder.ts';
import styles from './voice.module.css';
import { type Voice, voiceOf } from './voice.ts';
import { VoiceWaveform } from './waveform.tsx';

interface PieceProps {
  composer: ComposerController;
}

/** Stands before the text field, which the frame hides for as long as a take lasts. */
export function VoiceTake({ composer, host, isActive }: PieceProps & { host: VoiceHost; isActive: boolean }) {
  const voice = voiceOf(composer);
  const phase = useStore(voice.recorder.store, fields => fields.phase);
  const taking = isTaking(phase);
  const lastError = useStore(voice.recorder.store, fields => fields.lastError);
  const announcement = useStore(voice.store, fields => fields.announcement);
  // The voice reads its host only when a take ends or fails, so it must hold the one from the
  // latest render. Nothing clears it on unmount, because `leave` still asks it whether the take is
  // kept.
  useLayoutEffect(() => {
    voice.host = host;
  }, [voice, host]);
  // Handed over as the cleanup, not called here. It depends on the voice alone: with `host` or
  // `phase` among the dependencies, an ordinary render would end the take.
  useEffect(() => voice.leave, [voice]);
  useEffect(() => {
    // The phase is passed as a function, so a key press sees the current one without the listener
    // being set up again at each change.
    if (isActive) return watchVoiceKeys(() => voice.recorder.phase, voice);
  }, [voice, isActive]);
  // Only pausing happens here. When the composer becomes active again the take stays paused until
  // the user resumes it.
  useEffect(() => {
    // Nothing is recorded where nobody sees it, even if the microphone comes after the user has left.
    if (!isActive && phase === 'recording') voice.pause();
  }, [voice, isActive, phase]);
  // The cleanup is what matters: it runs when `taking` falls back to false, and so gives the focus
  // to the text field once the take is over. Going from recording to paused leaves `taking` true
  // and moves no focus.
  useEffect(() => {
    if (taking) return () => takeFocus(composer.inputRef.current);
  }, [composer, taking]);
  // Both live regions stay mounted between takes, empty or not, because screen readers announce
  // changes within a region they already know and may miss one that arrives together with its
  // text.
  return (
    <>
      <span className={styles.spoken} aria-live="polite">
        {announcement}
      </span>
      <span className={styles.spoken} aria-live="assertive">
        {lastError}
      </span>
      {taking && <RecordingRow voice={voice} />}
    </>
  );
}

/**
 * Follows the whole recorder store and so renders with each change of the elapsed time, which
 * `VoiceTake` avoids by selecting single fields. From 30 seconds on, the first press on the bin
 * only arms the discard. The confirming button then replaces it for three seconds, or until the
 * phase changes, as when the user pauses.
 */
function RecordingRow({ voice }: { voice: Voice }) {
  const { phase, elapsedMs } = useStore(voice.recorder.store);
  const discardArmed = useStore(voice.store, fields => fields.discardArmed);
  const paused = phase === 'paused';
  return (
    <div className={styles.row} data-take={paused ? 'paused' : 'recording'}>
      <i className={styles.dot} />
      <span className={styles.clock}>{formatClock(elapsedMs)}</span>
      <VoiceWaveform paused={paused} levels={voice.recorder.liveWindow} />
      {discardArmed ? (
        <button
          type="button"
          className={styles.armed}
          aria-label="Confirm discard"
          title="Discard? (tap again to confirm)"
          onClick={once(voice.requestDiscard)}
        >
          Discard?
        </button>
      ) : (
        <IconButton label="Discard recording" icon={<Trash2 />} onClick={voice.requestDiscard} />
      )}
      {paused ? (
        <FrameButton tone="stop" label="Resume recording" title="Resume (space)" onClick={voice.resume}>
          <Play size={14} fill="currentColor" />
        </FrameButton>
      ) : (
        <FrameButton label="Pause recording" title="Pause (space)" onClick={voice.pause}>
          <Pause size={14} fill="currentColor" />
        </FrameButton>
      )}
      <FrameButton label="Send recording" title="Send (Enter)" onClick={voice.send}>
        <Send size={14} fill="currentColor" />
      </FrameButton>
    </div>
  );
}

export function VoiceButton({ composer }: PieceProps) {
  // These can be taken off the voice because they are arrow functions bound to it. `send` stands
  // in for stopping, so a take ended with this button has its words submitted, whereas `stop`
  // would only put them into the composer.
  const { recorder, start, send, cancel } = voiceOf(composer);
  const phase = useStore(recorder.store, fields => fields.phase);
  return <MicButton toggled phase={phase} onStart={start} onStop={send} onCancel={cancel} />;
}

export function VoiceStatus({ composer }: PieceProps) {
  const { phase, elapsedMs } = useStore(voiceOf(composer).recorder.store);
  if (!isTaking(phase)) return null;
  // Rounded up, so the last second reads 1 and not 0: with 19,500 ms to go it shows 20. The lower
  // bound keeps a late tick past the limit from showing a negative number.
  const secondsLeft = Math.max(0, Math.ceil((VOICE_MAX_DURATION_MS - elapsedMs) / 1000));
  return (
    <span className={styles.status}>
      <Mic size={12} />
      <span className={styles.keys}>
        {phase === 'paused'
          ? 'paused · space resume · ⏎ send'
          : 'recording · ⏎ send · space pause · esc discard'}
      </span>
      {nearLimitAt(elapsedMs) && <span className={styles.left}> · {secondsLeft}s left</span>}
    </span>
  );
}
