/** Speaking into one composer: what its keys and buttons do to the recorder, and what becomes of a take. */
import { createStore } from 'zustand/vanilla';
import { useStore } from '../../foundation/store/store.ts';
import { withdrawError } from '../../stream/action-errors.ts';
import type { ComposerController } from '../controller.ts';
import type { VoiceHost } from './late-views.ts';
import { VoiceRecorder } from './recorder.ts';
import { uploadNote } from './transcribe.ts';

/** Discarding a recording of this length takes a second press. */
const VOICE_CONFIRM_DISCARD_MS = 30_000;
const DISCARD_ARMED_MS = 3000;
const TOO_SHORT = "Didn't catch that — the recording was too short. Hold a bit longer.";

const tell = (notice: string) => useStore.getState().setSystemNotice(notice);

export class Voice {
  readonly store = createStore(() => ({ discardArmed: false, announcement: '' }));
  readonly recorder = new VoiceRecorder({
    onComplete: recording => this.host && void uploadNote(recording, this.composer, this.host, this.sends),
    onError: message => this.host?.errors.setSendError(message),
    onEmpty: () => tell(TOO_SHORT),
    onWarning: tell,
  });
  host: VoiceHost | undefined;
  /** This take's words are sent at once. */
  private sends = false;
  private disarming: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly composer: ComposerController) {
    this.recorder.store.subscribe((now, before) => now.phase !== before.phase && this.disarm());
  }

  start = (): void => {
    this.sends = false;
    if (this.host) withdrawError(this.host.errors, this.recorder.store.getState().lastError);
    this.announce('Recording started');
    void this.recorder.start();
  };

  pause = (): void => {
    if (this.recorder.phase !== 'recording') return;
    this.announce('Recording paused');
    this.recorder.pause();
  };

  resume = (): void => {
    this.announce('Recording resumed');
    this.recorder.resume();
  };

  send = (): void => {
    this.sends = true;
    this.recorder.stop();
  };

  /** The words are only put into the composer. */
  stop = this.recorder.stop;

  cancel = this.recorder.cancel;

  /** To be called when the composer is unmounted. */
  leave = (): void => {
    const { phase } = this.recorder;
    if (this.host?.keepsTake && (phase === 'recording' || phase === 'paused')) this.stop();
    else this.cancel();
  };

  requestDiscard = (): void => {
    const isShort = this.recorder.store.getState().elapsedMs < VOICE_CONFIRM_DISCARD_MS;
    if (isShort || this.store.getState().discardArmed) {
      this.announce('Recording discarded');
      this.cancel();
    } else {
      this.store.setState({ discardArmed: true });
      this.disarming = setTimeout(() => this.disarm(), DISCARD_ARMED_MS);
    }
  };

  private announce(announcement: string): void {
    this.store.setState({ announcement });
  }

  private disarm(): void {
    clearTimeout(this.disarming);
    this.store.setState({ discardArmed: false });
  }
}

const voices = new WeakMap<ComposerController, Voice>();

/** A composer's row, button and status line share one. */
export function voiceOf(composer: ComposerController): Voice {
  if (!voices.has(composer)) voices.set(composer, new Voice(composer));
  return voices.get(composer)!;
}
