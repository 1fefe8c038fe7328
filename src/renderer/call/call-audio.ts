/** A call's microphone and speaker. */
import { base64ToBytes } from '../rules/base64.ts';
import { decodePcm, encodePcm } from './pcm.ts';
import type { PlaybackOrder } from './processors.ts';
import processorsUrl from './processors.ts?worker&url';

const SAMPLE_RATE = 24_000;
const MICROPHONE = {
  channelCount: 1,
  sampleRate: SAMPLE_RATE,
  echoCancellation: true,
  noiseSuppression: true,
};

interface Listener {
  onHeard(pcm: string): void;
  /** How much of the current response has been played. */
  onPlayed(ms: number): void;
}

export class CallAudio {
  private readonly context = new AudioContext({ sampleRate: SAMPLE_RATE });
  private readonly loaded = this.context.audioWorklet.addModule(processorsUrl);
  private speaker: AudioWorkletNode | undefined;
  /** There from the moment that the microphone is asked for. */
  private microphone: AbortController | null = null;
  /** Settles when speech can be played, or never will. */
  readonly ready: Promise<void>;

  constructor(private readonly listener: Listener) {
    this.ready = this.openSpeaker().catch(() => {});
  }

  async openMicrophone(): Promise<void> {
    if (this.microphone) return;
    this.microphone = new AbortController();
    const { signal } = this.microphone;
    const onClose = (release: () => void) =>
      signal.aborted ? release() : signal.addEventListener('abort', release);
    try {
      const stream = await navigator.mediaDevices.getUserMedia({ audio: MICROPHONE });
      for (const track of stream.getTracks()) onClose(() => track.stop());
      await this.loaded;
      if (signal.aborted) return;
      const source = this.context.createMediaStreamSource(stream);
      const capture = new AudioWorkletNode(this.context, 'pcm-in', { outputChannelCount: [1] });
      capture.port.onmessage = ({ data }) => this.listener.onHeard(encodePcm(data));
      // Only what leads to the speakers is kept running. None of it is heard.
      const silence = new GainNode(this.context, { gain: 0 });
      source.connect(capture).connect(silence).connect(this.context.destination);
      onClose(() => {
        capture.port.close();
        source.disconnect();
        silence.disconnect();
      });
      // A page that nobody has clicked may make sound once it has the microphone.
      void this.context.resume();
    } catch (error) {
      if (signal.aborted) return;
      this.closeMicrophone();
      throw error;
    }
  }

  closeMicrophone(): void {
    this.microphone?.abort();
    this.microphone = null;
  }

  play(pcm: string): void {
    const samples = decodePcm(pcm);
    if (samples.length > 0) this.order({ kind: 'push', samples }, [samples.buffer]);
  }

  order(order: PlaybackOrder, moved: Transferable[] = []): void {
    this.speaker?.port.postMessage(order, moved);
  }

  /** Plays an encoded clip at once, beside the speech. */
  async narrate(clip: string): Promise<void> {
    const buffer = await this.context.decodeAudioData(base64ToBytes(clip).buffer).catch(() => null);
    if (!buffer) return;
    const source = new AudioBufferSourceNode(this.context, { buffer });
    source.connect(this.context.destination);
    source.start();
  }

  close(): void {
    this.closeMicrophone();
    this.speaker = undefined;
    this.context.close().catch(() => {});
  }

  private async openSpeaker(): Promise<void> {
    await this.loaded;
    this.speaker = new AudioWorkletNode(this.context, 'pcm-out', { outputChannelCount: [1] });
    this.speaker.port.onmessage = ({ data }) => this.listener.onPlayed(data.ms);
    this.speaker.connect(this.context.destination);
  }
}
