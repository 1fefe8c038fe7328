/*
 * Drives a `Voice` with its own recorder over faked browser audio and fake timers, and checks
 * which takes reach the upload. `uploadNote` is mocked, so its calls are the record of a take's
 * length and of whether its words would be sent. Each test starts with `start` already called and
 * moves the clock itself.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ComposerController } from '../controller.ts';
import { uploadNote } from './transcribe.ts';
import { Voice } from './voice.ts';

vi.mock('./transcribe.ts');

class FakeRecorder {
  static isTypeSupported = () => true;
  state = 'inactive';
  ondataavailable = (_: { data: Blob }) => {};
  onstop = () => {};
  start = () => (this.state = 'recording');
  /**
   * Must stand below `start`, since class fields are set in order and this one copies the other.
   */
  resume = this.start;
  pause = () => (this.state = 'paused');
  requestData() {}
  /**
   * As in a real `MediaRecorder`, the last data comes before the stop event. Here both come
   * synchronously.
   */
  stop() {
    this.state = 'inactive';
    this.ondataavailable({ data: new Blob([new Uint8Array(2000)]) });
    this.onstop();
  }
}

/**
 * A real `EventTarget`, so that a test can dispatch `ended` on it as an unplugged device would.
 */
const track = () => Object.assign(new EventTarget(), { stop: vi.fn() });
let microphone: ReturnType<typeof track>;
let voice: Voice;
const setSendError = vi.fn();
const wait = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const uploads = () =>
  vi.mocked(uploadNote).mock.calls.map(([{ durationMs }, , , sends]) => [durationMs, sends]);

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  microphone = track();
  const stream = { getTracks: () => [microphone], getAudioTracks: () => [microphone] };
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: async () => stream } });
  vi.stubGlobal('MediaRecorder', FakeRecorder);
  vi.stubGlobal(
    'AnalyserNode',
    class {
      getFloatTimeDomainData() {}
    },
  );
  vi.stubGlobal(
    'AudioContext',
    class {
      close = async () => {};
      createMediaStreamSource = () => ({ connect() {} });
    },
  );
  voice = new Voice({} as ComposerController);
  voice.host = { submit() {}, errors: { fields: { sendError: null }, setSendError } };
  voice.start();
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a take ends by itself after five minutes without its pauses, and is not sent', async () => {
  // One second before the pause leaves 299 of the 300 for after it, so the limit falls within the
  // last wait. Had the pause counted, the length or the moment would differ.
  await wait(1000);
  voice.pause();
  await wait(400_000);
  voice.resume();
  await wait(310_000);
  expect(uploads()).toEqual([[300_000, false]]);
  expect(microphone.stop).toHaveBeenCalled();
});

test('a long take is discarded only by two presses within three seconds', async () => {
  // Just above the 30,000 ms under which one press is enough. The first press arms, 3001 ms
  // outlast the arming, the second press therefore only arms again, and the third discards.
  await wait(31_000);
  voice.requestDiscard();
  await wait(3001);
  voice.requestDiscard();
  expect(voice.recorder.phase).toBe('recording');
  voice.requestDiscard();
  expect([voice.recorder.phase, uploads()]).toEqual(['idle', []]);
});

test.each(['cancel', 'send'] as const)('a microphone that is granted after "%s" is let go', async action => {
  voice[action]();
  await wait(1000);
  expect([voice.recorder.phase, uploads()]).toEqual(['idle', []]);
  expect(microphone.stop).toHaveBeenCalled();
});

test('what was said before the microphone went away is kept', async () => {
  await wait(2000);
  microphone.dispatchEvent(new Event('ended'));
  // No wait is needed, as the fake recorder hands over its data within `stop`. The flag is false
  // because nobody pressed send: the words are to be put into the composer without being
  // submitted.
  expect(uploads()).toEqual([[2000, false]]);
  expect(setSendError).toHaveBeenCalledWith('Microphone disconnected during recording.');
});
