/** A spoken conversation with the CTO over one socket. It never reconnects: the box tells of its own line. */
import { createStore } from 'zustand/vanilla';
import type { BreloPreload } from '../../shared/bridge.ts';
import { recordOf } from '../../shared/records.ts';
import { textIn } from '../rules/values.ts';
import { CallAudio } from './call-audio.ts';
import { type CallState, changeBy, endOf, NEW_CALL, NO_MICROPHONE } from './call-state.ts';

type CallSocketMessage =
  | { type: 'audio'; delta: string }
  | { type: 'played'; ms: number }
  | { type: 'barge' }
  | { type: 'control'; action: 'park' | 'hangup' };

/**
 * Text that isn't JSON becomes an empty frame, which has no type and so changes nothing.
 */
function frameIn(data: unknown): Record<string, unknown> {
  try {
    return recordOf(JSON.parse(String(data)));
  } catch {
    return {};
  }
}

/**
 * Holds one call from connect to end. The page sees only the store; socket and audio stay private,
 * and the microphone follows the store's listening flag through change.
 */
export class Call {
  readonly store = createStore<CallState>(() => NEW_CALL);
  private socket: WebSocket | undefined;
  private audio: CallAudio | undefined;
  /**
   * Never goes back to false, so a call that has ended can't be connected again.
   */
  private isOver = false;

  constructor(private readonly host: BreloPreload['call'] | undefined) {}

  async connect(): Promise<void> {
    if (!this.host) return this.change({ status: 'dropped' });
    // A failed request is handled like a missing configuration.
    const config = await this.host.getConfig().catch(() => null);
    if (!config?.serverUrl || !config.boxToken) {
      return this.change({
        status: 'dropped',
        listening: false,
        ended: true,
        error: 'Not connected to a box.',
      });
    }
    this.audio = new CallAudio({
      onHeard: delta => this.send({ type: 'audio', delta }),
      onPlayed: ms => this.send({ type: 'played', ms }),
    });
    // The CTO's first words would be lost on a speaker that isn't there yet.
    await this.audio.ready;
    // The call may have ended during either wait above. If that was before the audio existed, the
    // earlier end couldn't close it, so end runs again.
    if (this.isOver) return this.end();
    // Replacing only the leading "http" turns https into wss as well.
    const address = `${config.serverUrl.replace(/^http/, 'ws')}/call?token=${encodeURIComponent(config.boxToken)}`;
    this.socket = new WebSocket(address);
    this.socket.onopen = () => {
      const { status } = this.store.getState();
      // The user may have parked while the socket was still opening, and that status must survive.
      if (status !== 'parked' && status !== 'disconnected') this.change({ status: 'listening' });
    };
    this.socket.onmessage = ({ data }) => this.hear(frameIn(data));
    this.socket.onerror = () => this.change({ status: 'dropped' });
    this.socket.onclose = () => {
      // Since end sets isOver before it closes the socket, only a close that the page didn't ask
      // for is shown as the end.
      if (!this.isOver) this.change(endOf(this.store.getState()));
    };
    // Listening starts as true without passing through change, so the microphone has to be opened
    // here.
    this.followListening();
  }

  toggleListening = (): void => {
    const { listening, error } = this.store.getState();
    // A microphone that fails again says so again.
    this.change({ listening: !listening, error: error === NO_MICROPHONE ? null : error });
  };

  barge = (): void => this.send({ type: 'barge' });

  park = (): void => {
    this.send({ type: 'control', action: 'park' });
    this.change({ status: 'parked', listening: false });
    void this.host?.park();
  };

  hangUp = (): void => {
    // Must come before end, because a socket that is closing no longer takes messages.
    this.send({ type: 'control', action: 'hangup' });
    this.change({ status: 'disconnected' });
    this.end();
    void this.host?.hangup();
  };

  /**
   * Hanging up and then leaving the page calls this twice; the second time there is no audio left,
   * and closing the socket again does nothing.
   */
  end(): void {
    this.isOver = true;
    this.socket?.close();
    this.audio?.close();
    this.audio = undefined;
  }

  /**
   * Sound goes directly to the audio without touching the store, so it causes no redraw.
   */
  private hear(frame: Record<string, unknown>): void {
    if (frame.type === 'audio') this.audio?.play(textIn(frame.delta));
    else if (frame.type === 'barge') this.audio?.order({ kind: 'clear' });
    else if (frame.type === 'response-start') this.audio?.order({ kind: 'reset' });
    else if (frame.type === 'cto.narrate') void this.audio?.narrate(textIn(frame.audio));
    else this.change(changeBy(frame, this.store.getState()));
  }

  private change(change: Partial<CallState> | null): void {
    if (!change) return;
    this.store.setState(change);
    // Asks whether the key is present, not whether the value differs. Repeats cost nothing, as an
    // open microphone isn't opened again.
    if ('listening' in change) this.followListening();
  }

  private followListening(): void {
    // A refusal sets listening to false, which leads back here once, to the closing branch.
    if (!this.store.getState().listening) this.audio?.closeMicrophone();
    else this.audio?.openMicrophone().catch(() => this.change({ listening: false, error: NO_MICROPHONE }));
  }

  /** What can't go now is dropped: sound that comes late is worse than none. */
  private send(message: CallSocketMessage): void {
    if (this.socket?.readyState === WebSocket.OPEN) this.socket.send(JSON.stringify(message));
  }
}
