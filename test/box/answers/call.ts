/** The voice call. Whenever the box has heard a second of sound, the CTO answers with the same words and a tone. */
import type { WebSocket } from 'ws';
import type { BoxCore } from '../core.ts';

/**
 * The count is of audio frames, whatever their length: 50 of them pass for one second.
 */
const BATCHES_PER_SECOND = 50;

/**
 * 4800 samples at 24,000 a second last 0.2 seconds, which is 88 whole waves at 440 Hz. The peak of
 * 2000 is quiet against the 16-bit limit of 32,767.
 */
const TONE = Buffer.from(
  Int16Array.from({ length: 4800 }, (_, i) => 2000 * Math.sin((2 * Math.PI * 440 * i) / 24_000)).buffer,
).toString('base64');

export class VoiceCalls {
  /** What callers have sent, in order. */
  readonly heard: Record<string, unknown>[] = [];
  private readonly sockets = new Set<WebSocket>();

  constructor(private readonly core: BoxCore) {}

  /**
   * Frames go to every open socket, so with two callers each also gets what the other one set off.
   */
  say(...frames: object[]): void {
    for (const socket of this.sockets) for (const frame of frames) socket.send(JSON.stringify(frame));
  }

  drop(): void {
    for (const socket of this.sockets) socket.close();
  }

  take(socket: WebSocket): void {
    // The socket has to be in the set before the greeting below, because say reaches only the
    // sockets held there.
    this.sockets.add(socket);
    socket.on('close', () => this.sockets.delete(socket));
    socket.on('error', () => socket.terminate());
    let batches = 0;
    socket.on('message', data => {
      const frame = JSON.parse(String(data));
      this.heard.push(frame);
      if (frame.action === 'park') this.say({ type: 'state', state: 'parked' });
      if (frame.type === 'barge') this.say({ type: 'barge' });
      // Only audio frames raise the count, and it is kept per connection: frame 50 brings turn 1,
      // frame 100 turn 2.
      if (frame.type === 'audio' && ++batches % BATCHES_PER_SECOND === 0)
        this.answer(batches / BATCHES_PER_SECOND);
    });
    this.say({ type: 'config', cto: this.core.state.config.cto ?? {} }, { type: 'state', state: 'live' });
  }

  /**
   * The cost grows with the turn: 0.02 for the first, 0.06 for the third.
   */
  private answer(turn: number): void {
    this.say(
      { type: 'state', state: 'live' },
      { type: 'transcript', role: 'user', delta: 'How is billing doing?' },
      { type: 'response-start' },
      { type: 'transcript', role: 'cto', delta: 'It is on staging. ' },
      { type: 'audio', delta: TONE },
      { type: 'transcript', role: 'cto', delta: 'The backfill is half through.' },
      { type: 'cost', usd: 0.02 * turn },
    );
  }
}
