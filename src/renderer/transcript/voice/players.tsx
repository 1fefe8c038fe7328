/** A voice note under its message, and the one that is still being transcribed. */
import { Pause, Play } from 'lucide-react';
import { memo, useMemo } from 'react';
import { useStore } from 'zustand';
import type { VoiceNote } from '../../../shared/box-services.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { classes } from '../../foundation/kit/classes.ts';
import { BreloLoader, Placeholder } from '../../foundation/kit/progress.tsx';
import type { PendingVoiceNote } from './notes.ts';
import { bucketPeaks, formatClock, normalizeForDisplay } from './peaks.ts';
import type { Playback } from './playback.ts';
import styles from './players.module.css';

/**
 * An upper limit: `bucketPeaks` returns shorter recordings value for value, with fewer bars.
 */
const BARS = 40;

/**
 * A bar counts as played when its start lies before `progress`: with 40 bars and 0.5, bars 0 to 19
 * are marked, since 20 / 40 is not below 0.5. Heights run from 2 for silence to 24 for the loudest
 * bar.
 */
function VoiceBars({ peaks, progress = 0 }: { peaks: Uint8Array; progress?: number }) {
  // Progress changes many times during playback while the peaks stay the same, so the scaling is
  // kept between renders. A silent recording stays at zero, because `normalizeForDisplay` doesn't
  // divide by a largest value of 0.
  const values = useMemo(() => normalizeForDisplay(bucketPeaks(peaks, BARS)), [peaks]);
  return (
    <span className={styles.peaks} aria-hidden="true">
      {values.map((value, i) => (
        <i
          key={i}
          className={classes(i / values.length < progress && styles.played)}
          style={{ height: Math.round(2 + 22 * value) }}
        />
      ))}
    </span>
  );
}

/**
 * What is left out decides what the frame offers: without `onToggle` the play button is disabled,
 * and without `onCycleSpeed` the speed button is missing.
 */
interface VoicePlayerFrameProps {
  peaks: Uint8Array;
  clockMs: number;
  progress?: number;
  playing?: boolean;
  onToggle?: () => void;
  speed?: number;
  onCycleSpeed?: () => void;
  expired?: boolean;
}

function VoicePlayerFrame(props: VoicePlayerFrameProps) {
  const { peaks, progress, playing, onToggle, speed, onCycleSpeed, expired } = props;
  const clock = formatClock(props.clockMs);
  const Icon = playing ? Pause : Play;
  return (
    <div
      className={classes(styles.player, expired && styles.expired)}
      title={expired ? 'Audio expired — transcript kept' : undefined}
    >
      <button
        type="button"
        className={styles.play}
        aria-label={playing ? 'Pause voice note' : `Play voice note, ${clock}`}
        disabled={!onToggle}
        onClick={onToggle}
      >
        <Icon size={12} fill="currentColor" />
      </button>
      <VoiceBars peaks={peaks} progress={progress} />
      <span className={styles.clock}>{expired ? `${clock} · expired` : clock}</span>
      {onCycleSpeed && (
        <button
          type="button"
          className={styles.speed}
          aria-label={`Playback speed ${speed}×`}
          onClick={onCycleSpeed}
        >
          {speed}×
        </button>
      )}
    </div>
  );
}

interface VoicePlayerProps {
  note: VoiceNote;
  playback: Playback;
}

/** A recorded clip doesn't know its own length, so the note's counts. */
export const VoicePlayer = memo(function VoicePlayer({ note, playback }: VoicePlayerProps) {
  const { id, peaks, durationMs } = note;
  // All players listen to one shared store. Each selector boils it down to a plain value, which
  // for a note that isn't active stays false or 0, so the time reports of one note don't redraw
  // the others.
  const playing = useStore(playback.store, now => now.activeNoteId === id && now.playing);
  const currentMs = useStore(playback.store, now => (now.activeNoteId === id ? now.currentMs : 0));
  const speed = useStore(playback.store, now => now.speed);
  // This return must stay below the hooks, which React needs in the same order on each render.
  // Passing no handlers is what turns the buttons off.
  if (!note.audioAvailable) return <VoicePlayerFrame peaks={peaks} clockMs={durationMs} expired />;
  // The clock counts down: 65000 ms with 5000 played shows "1:00". Should playback run past the
  // stated length, `formatClock` turns the negative rest into "0:00". A length of 0 gives progress
  // 0 instead of a division by zero.
  return (
    <VoicePlayerFrame
      peaks={peaks}
      clockMs={durationMs - currentMs}
      progress={durationMs > 0 ? currentMs / durationMs : 0}
      playing={playing}
      onToggle={() => void playback.toggle(id)}
      speed={speed}
      onCycleSpeed={playback.cycleSpeed}
    />
  );
});

interface PendingVoiceRowProps {
  pending: PendingVoiceNote;
  onRetry: () => void;
  onDiscard: () => void;
}

/**
 * The frame gets no handlers, so a note on its way can be seen but not played. After an error,
 * `unsent` tells the two failures apart: with it the box didn't take the recording, without it the
 * transcription failed.
 */
export function PendingVoiceRow({
  pending: { peaks, durationMs, unsent, error },
  onRetry,
  onDiscard,
}: PendingVoiceRowProps) {
  return (
    <div className={styles.pending}>
      <div className={classes(styles.card, !!error && styles.still)}>
        <Placeholder width="88%" />
        <Placeholder width="54%" />
        <VoicePlayerFrame peaks={peaks} clockMs={durationMs} />
      </div>
      <p className={styles.state} role="status">
        {error ? (
          <>
            <span className={styles.failed} title={error}>
              {unsent ? 'upload failed' : 'transcription failed'}
            </span>
            <Button tone="default" size="sm" onClick={onRetry}>
              Retry
            </Button>
            <Button tone="ghost" size="sm" onClick={() => onDiscard()}>
              Discard
            </Button>
          </>
        ) : (
          <>
            <BreloLoader />
            transcribing…
          </>
        )}
      </p>
    </div>
  );
}
