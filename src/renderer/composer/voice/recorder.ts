/** Takes one recording from the microphone at a time. */
import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../rules/failures.ts';
import { isObj } from '../../rules/values.ts';
import { downsamplePeaks } from '../../transcript/voice/peaks.ts';

/**
 * Checked at each tick, so a take can run over by about one `TICK_MS`.
 */
export const VOICE_MAX_DURATION_MS = 300_000;
const VOICE_WARN_REMAINING_MS = 30_000;
const VOICE_MIN_DURATION_MS = 400;
const MIN_BYTES = 1024;
const VOICE_SAMPLE_INTERVAL_MS = 40;
/**
 * At one level every 40 ms, 90 bars show the last 3.6 seconds.
 */
const VOICE_LIVE_WINDOW_BARS = 90;
const RECORDER_TIMESLICE_MS = 250;
const TICK_MS = 250;
const LEVEL_SAMPLES = 32;
const MIMES = ['audio/webm;codecs=opus', 'audio/webm', 'audio/mp4', 'audio/ogg;codecs=opus'];

export type Phase = 'idle' | 'requesting' | 'recording' | 'paused' | 'error';

export interface VoiceRecording {
  blob: Blob;
  mime: string;
  /** Without the pauses. */
  durationMs: number;
  peaks: Uint8Array;
}

interface RecorderOwner {
  onComplete(recording: VoiceRecording): void;
  onError(message: string): void;
  /** The recording was too short to use. */
  onEmpty?(): void;
  onWarning?(text: string): void;
}

/** One recording, from asking for the microphone to its end. What a take that is over still reports is dropped. */
interface Take {
  chunks: Blob[];
  levels: number[];
  accumMs: number;
  /** Null while paused. */
  segStartAt: number | null;
  media?: MediaRecorder;
  /** Why it ended, when the user didn't end it. */
  trouble?: string;
  releases: (() => void)[];
}

export const isTaking = (phase: Phase): boolean => phase !== 'idle' && phase !== 'error';

/**
 * False at 270,000 ms, when exactly 30,000 remain, and true from 270,001.
 */
export const nearLimitAt = (elapsedMs: number): boolean =>
  VOICE_MAX_DURATION_MS - elapsedMs < VOICE_WARN_REMAINING_MS;

const isTooShort = (durationMs: number, size: number) =>
  durationMs < VOICE_MIN_DURATION_MS || size < MIN_BYTES;

/**
 * The finished stretches plus the running one: 2,000 ms kept before a pause and 3,000 ms since
 * resuming make 5,000.
 */
const elapsedCurrent = ({ accumMs, segStartAt }: Take): number =>
  Math.round(accumMs + (segStartAt === null ? 0 : performance.now() - segStartAt));

/**
 * An empty string leaves the choice of format to the browser.
 */
const pickRecorderMime = (): string => MIMES.find(mime => MediaRecorder.isTypeSupported(mime)) ?? '';

function refusalText(error: unknown): string {
  const isDenied = isObj(error) && (error.name === 'NotAllowedError' || error.name === 'SecurityError');
  if (isDenied) return 'Microphone permission denied. Allow it in your browser/OS settings.';
  return messageOf(error) || 'Could not access microphone.';
}

export class VoiceRecorder {
  readonly store = createStore<{ phase: Phase; elapsedMs: number; lastError: string | null }>(() => ({
    phase: 'idle',
    elapsedMs: 0,
    lastError: null,
  }));
  /** The latest levels, oldest first. The waveform reads them at every frame; writing them draws nothing. */
  readonly liveWindow = new Float32Array(VOICE_LIVE_WINDOW_BARS);
  /**
   * Also tells whose turn it is: whatever finishes late compares its own take with this one and
   * gives up when they differ.
   */
  private take: Take | null = null;

  constructor(private readonly owner: RecorderOwner) {}

  get phase(): Phase {
    return this.store.getState().phase;
  }

  start = async (): Promise<void> => {
    if (this.take) return;
    const take: Take = { chunks: [], levels: [], accumMs: 0, segStartAt: null, releases: [] };
    // Set before the first await, so that a second `start` returns at once and a `stop` or
    // `cancel` during the permission prompt has a take to end.
    this.take = take;
    this.liveWindow.fill(0);
    this.store.setState({ phase: 'requesting', elapsedMs: 0, lastError: null });
    try {
      if (!navigator.mediaDevices) throw new Error('Microphone not available in this environment.');
      const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
      const release = () => {
        for (const track of stream.getTracks()) track.stop();
      };
      // The take ended while the user was being asked. The stream has come all the same, and the
      // microphone would stay on if its tracks weren't stopped here.
      if (this.take !== take) return release();
      // Has to come before `record`: if that throws, `cancel` in the catch below turns the
      // microphone off through this list.
      take.releases.push(release);
      this.record(take, stream);
    } catch (error) {
      if (this.take !== take) return;
      // Before `fail`, because `cancel` sets the phase to idle and would wipe out the error.
      this.cancel();
      this.fail(refusalText(error));
    }
  };

  pause(): void {
    const { take } = this;
    if (take?.media?.state !== 'recording') return;
    take.media.requestData();
    take.media.pause();
    // Must be read before `segStartAt` is cleared, or the stretch just recorded would be lost from
    // the duration.
    take.accumMs = elapsedCurrent(take);
    take.segStartAt = null;
    this.store.setState({ phase: 'paused', elapsedMs: take.accumMs });
  }

  resume(): void {
    const { take } = this;
    if (take?.media?.state !== 'paused') return;
    take.media.resume();
    take.segStartAt = performance.now();
    this.store.setState({ phase: 'recording' });
  }

  /**
   * While permission is still pending there is no recorder, so the take completes at once, with 0
   * ms, as too short. Otherwise the recorder is told to stop, and `complete` runs from its
   * `onstop`, after the last chunk has arrived. Without a take nothing happens, so calling it
   * twice does no harm.
   */
  stop = (): void => {
    const { take } = this;
    if (take && !take.media) this.complete(take);
    else if (take?.media?.state !== 'inactive') take?.media?.stop();
  };

  /**
   * Drops the take without telling the owner. Ending the tracks makes the recorder stop later by
   * itself; by then the take is no longer the current one, and `complete` ignores it.
   */
  cancel = (): void => {
    for (const release of this.take?.releases ?? []) release();
    this.take = null;
    this.store.setState({ phase: 'idle' });
  };

  private record(take: Take, stream: MediaStream): void {
    const context = new AudioContext();
    take.releases.push(() => void context.close().catch(() => {}));
    const analyser = new AnalyserNode(context, { fftSize: LEVEL_SAMPLES });
    context.createMediaStreamSource(stream).connect(analyser);

    const [track] = stream.getAudioTracks();
    // Fires when the device goes away, not when `release` stops the track. The reason is noted
    // before stopping, so that `complete` finds it.
    track?.addEventListener('ended', () => {
      take.trouble = 'Microphone disconnected during recording.';
      if (this.take === take) this.stop();
    });
    track?.addEventListener('mute', () =>
      this.owner.onWarning?.('Microphone muted — recording may come out silent.'),
    );

    const media = new MediaRecorder(stream, { mimeType: pickRecorderMime() });
    media.ondataavailable = ({ data }) => data.size > 0 && take.chunks.push(data);
    // Just keeps the reason: the recorder fires its stop event after an error, and `complete`
    // reports it from there.
    media.onerror = ({ error }) => {
      take.trouble = messageOf(error) || 'MediaRecorder error';
    };
    media.onstop = () => this.complete(take);
    media.start(RECORDER_TIMESLICE_MS);
    take.media = media;
    take.segStartAt = performance.now();

    const samples = new Float32Array(LEVEL_SAMPLES);
    const sampling = setInterval(() => {
      // No levels are taken during a pause, so the peaks cover the same time as `durationMs`.
      if (take.segStartAt === null) return;
      analyser.getFloatTimeDomainData(samples);
      const level = Math.min(1, Math.max(...samples.map(Math.abs)));
      // Moves every bar one place to the left and writes the newest level into the last.
      this.liveWindow.copyWithin(0, 1).fill(level, -1);
      take.levels.push(level);
    }, VOICE_SAMPLE_INTERVAL_MS);
    const ticking = setInterval(() => {
      const elapsedMs = elapsedCurrent(take);
      this.store.setState({ elapsedMs });
      if (elapsedMs >= VOICE_MAX_DURATION_MS) this.stop();
    }, TICK_MS);
    take.releases.push(() => [sampling, ticking].forEach(clearInterval));
    this.store.setState({ phase: 'recording' });
  }

  private complete(take: Take): void {
    if (this.take !== take) return;
    const durationMs = elapsedCurrent(take);
    const mime = take.chunks[0]?.type || 'audio/webm';
    const blob = new Blob(take.chunks, { type: mime });
    // The microphone is off and the phase idle before the owner hears anything. `fail` comes last,
    // so its error phase remains.
    this.cancel();
    // A take that broke off but is long enough is still delivered, and the error follows it. One
    // that broke off too short reports just the error, without `onEmpty`.
    if (!isTooShort(durationMs, blob.size)) {
      this.owner.onComplete({ blob, mime, durationMs, peaks: downsamplePeaks(take.levels) });
    } else if (!take.trouble) this.owner.onEmpty?.();
    if (take.trouble) this.fail(take.trouble);
  }

  private fail(lastError: string): void {
    this.store.setState({ phase: 'error', lastError });
    this.owner.onError(lastError);
  }
}
