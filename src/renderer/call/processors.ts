/** Runs on the audio thread: "pcm-in" hands over what the microphone hears, "pcm-out" plays what the box says. */

declare const sampleRate: number;
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

export type PlaybackOrder = { kind: 'push'; samples: Float32Array } | { kind: 'reset' | 'clear' };

/** 20 ms. */
const BATCH = 480;

/**
 * A batch spans several calls. With blocks of 128 samples, the fourth brings 96 to complete the
 * 480, and its other 32 begin the next batch.
 */
class Capture extends AudioWorkletProcessor {
  private batch = new Float32Array(BATCH);
  private filled = 0;

  process([input]: Float32Array[][]): boolean {
    for (const sample of input?.[0] ?? []) {
      this.batch[this.filled++] = sample;
      if (this.filled < BATCH) continue;
      this.port.postMessage(this.batch, [this.batch.buffer]);
      // Posting has transferred the old buffer away, so a new one is needed before the next
      // sample.
      this.batch = new Float32Array(BATCH);
      this.filled = 0;
    }
    return true;
  }
}

/**
 * Plays queued chunks without gaps and counts what has really gone out.
 */
class Speaker extends AudioWorkletProcessor {
  private queue: Float32Array[] = [];
  /** Samples since the last reset. */
  private played = 0;

  constructor() {
    super();
    this.port.onmessage = ({ data: order }: MessageEvent<PlaybackOrder>) => {
      if (order.kind === 'push') this.queue.push(order.samples);
      else this.queue = [];
      // A clear empties the queue but keeps the count, and it gets no report.
      if (order.kind === 'reset') this.played = 0;
      if (order.kind === 'clear') return;
      // Reports what was played before this order took effect: 12,000 samples at 24,000 a second
      // are 500 ms.
      this.port.postMessage({ kind: 'played', ms: Math.round((this.played * 1000) / sampleRate) });
    };
  }

  process(_inputs: Float32Array[][], [output]: Float32Array[][]): boolean {
    const block = output![0]!;
    let filled = 0;
    // With chunks of 100 and 50 and a block of 128, the first is used up, 28 come from the second,
    // and 22 stay queued.
    while (filled < block.length && this.queue.length > 0) {
      const next = this.queue[0]!;
      const piece = next.subarray(0, block.length - filled);
      block.set(piece, filled);
      filled += piece.length;
      if (piece.length === next.length) this.queue.shift();
      else this.queue[0] = next.subarray(piece.length);
    }
    // Silence after the queue runs dry isn't counted.
    this.played += filled;
    return true;
  }
}

// The names must match those that CallAudio gives its worklet nodes.
registerProcessor('pcm-in', Capture);
registerProcessor('pcm-out', Speaker);
