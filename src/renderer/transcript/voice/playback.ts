/** The one player that a chat's voice notes share. */
import { createStore } from 'zustand/vanilla';
import { boxApi } from '../../foundation/api.ts';

const SPEEDS = [1, 1.5, 2];
const AT_REST = { activeNoteId: null as string | null, playing: false, currentMs: 0 };

export class Playback {
  readonly store = createStore(() => ({ ...AT_REST, speed: 1 }));

  /** An audio element can't send the token, and the token stands in no address: so notes are played from memory. */
  private readonly addresses = new Map<string, string>();
  private audio: HTMLAudioElement | undefined;
  /** The note that plays once it has been fetched. */
  private wanted: string | null = null;

  async toggle(noteId: string): Promise<void> {
    const { activeNoteId, playing } = this.store.getState();
    this.pause();
    if (noteId === activeNoteId && playing) return;
    if (noteId !== activeNoteId && !(await this.load(noteId))) return;
    await this.audio?.play().catch(() => {});
  }

  cycleSpeed = (): void => {
    const speed = SPEEDS[(SPEEDS.indexOf(this.store.getState().speed) + 1) % SPEEDS.length]!;
    this.store.setState({ speed });
    if (this.audio) this.audio.playbackRate = speed;
  };

  pause(): void {
    this.wanted = null;
    this.audio?.pause();
  }

  release = (): void => {
    this.pause();
    for (const address of this.addresses.values()) URL.revokeObjectURL(address);
    this.addresses.clear();
    this.store.setState(AT_REST);
  };

  /** False when the note can't be had, or isn't wanted any more. */
  private async load(noteId: string): Promise<boolean> {
    if (!this.addresses.has(noteId)) {
      this.wanted = noteId;
      try {
        const clip = await boxApi().voiceFetchNote(noteId);
        if (this.wanted !== noteId) return false;
        this.wanted = null;
        this.addresses.set(noteId, URL.createObjectURL(clip as Blob));
      } catch {
        return false;
      }
    }
    this.audio ??= this.createAudio();
    this.audio.src = this.addresses.get(noteId)!;
    this.audio.playbackRate = this.store.getState().speed;
    this.store.setState({ ...AT_REST, activeNoteId: noteId });
    return true;
  }

  private createAudio(): HTMLAudioElement {
    const audio = new Audio();
    const report = () =>
      this.store.setState({
        playing: !audio.paused && !audio.ended && !audio.error,
        currentMs: audio.ended ? 0 : Math.round(audio.currentTime * 1000),
      });
    for (const event of ['timeupdate', 'play', 'pause', 'ended', 'error'])
      audio.addEventListener(event, report);
    return audio;
  }
}
