/*
 * Times two small updates at the end of a transcript of 10,000 messages: a streamed piece of text,
 * and a change to the last run. The messages and their runs are built once on loading and shared
 * by both tests. Each step hands the layout of the step before to `layoutTranscript` and keeps the
 * new one for the next, so what is timed is an update, not a first layout.
 */
import { expect, test } from 'vitest';
import { annotateView } from '../../src/renderer/demo/view/annotate.ts';
import { runViewsOf } from '../../src/renderer/foundation/run-map.ts';
import { layoutTranscript } from '../../src/renderer/stream/layout.ts';
import { TranscriptState } from '../../src/renderer/stream/transcript.ts';
import { transcript } from '../support/transcript-notation.ts';
import { measure } from './measure.ts';

const HALF_A_FRAME = 8;
/**
 * One turn is five messages, parted by slashes: one of the user and four of the agent. Repeated
 * 2,000 times, that makes the 10,000.
 */
const TURN = 'u: say / a: think read read say / a: bash edit / a: think bash / a: say';

const messages = annotateView(transcript(Array(2000).fill(TURN).join(' / ')));
const runs = new Map(runViewsOf(messages).map(run => [run.id, run]));
const options = { running: true, showThinking: false, runs, minGen: 1 };

test('a streamed piece is merged and laid out in under half a frame, in 10,000 messages', () => {
  expect(messages).toHaveLength(10_000);
  const state = new TranscriptState('s');
  state.setMessages(messages);
  const last = messages.at(-1)!;
  const piece = { messageID: last.info.id, partID: last.parts[0]!.id, field: 'text', text: 'piece ' };
  let layout = layoutTranscript(messages, options);
  measure('streamed piece, merged and laid out, 10,000 messages', HALF_A_FRAME, () => {
    state.applyStreamFlush(piece);
    const before = layout;
    layout = layoutTranscript(state.messages!, options, before);
    // The same object would mean that the layout took no notice of the piece, and the time would
    // be that of doing nothing.
    if (layout === before) throw new Error('The piece is not in the layout.');
  });
});

test('so is a tool call that goes on', () => {
  const [id, run] = [...runs].at(-1)!;
  let layout = layoutTranscript(messages, options);
  let calls = 0;
  measure('changed run, laid out, 10,000 messages', HALF_A_FRAME, () => {
    // A count that differs in each round makes the run differ from the one in the layout before.
    calls += 1;
    const before = layout;
    layout = layoutTranscript(
      messages,
      { ...options, runs: new Map(runs).set(id, { ...run, calls }) },
      before,
    );
    if (layout === before) throw new Error('The change is not in the layout.');
  });
});
