/*
 * Reads short transcripts into runs and prints the outcome as strings: which parts share a run and
 * segment, and which message describes a run or only names it. A run takes the id of its first
 * part, so the expected strings can be read off the transcript line. Further tests put a ledger or
 * a lookback beside the messages, and the last one drives the walker by hand to follow its count.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { transcript } from '../../../../test/support/transcript-notation.ts';
import type { Message, RunView } from '../../../shared/transcript.ts';
import type { RunPart } from './activity.ts';
import { createRunWalker, withRunViews } from './runs.ts';

// The lookback test replaces console.warn, which must not stay silenced for the tests after it.
afterEach(() => vi.restoreAllMocks());

/** "[read1 read2 | bash1] [read3]": two runs, the first in two segments. */
function printRuns(messages: Message[]): string {
  // Run id, then segment id, then part ids. Maps keep insertion order, so the print follows the
  // transcript. A run that is not split has no segment id on its parts and uses the empty key.
  const runs = new Map<string, Map<string, string[]>>();
  for (const { id, view } of messages.flatMap(({ parts }) => parts)) {
    if (!view?.runId) continue;
    const segments = runs.get(view.runId) ?? new Map<string, string[]>();
    const segment = view.segmentId ?? '';
    runs.set(view.runId, segments.set(segment, [...(segments.get(segment) ?? []), id]));
  }
  const print = (segments: string[][]) => `[${segments.map(ids => ids.join(' ')).join(' | ')}]`;
  return [...runs.values()].map(segments => print([...segments.values()])).join(' ');
}

/** "read1:full,bash1:ref" for each message. */
const printPlaces = (messages: Message[]): string[] =>
  messages.map(({ view }) => (view?.runs ?? []).map(({ id, ref }) => `${id}:${ref ? 'ref' : 'full'}`).join());

// Thinking splits a run only if more tool work follows while the run is open. Two thoughts in a
// row make one break, a leading one makes none, and one before visible text is forgotten as the
// text ends the run. Messages do not end a run by themselves: a user message does so only if it
// renders, an assistant message if it brings a background result.
test.each([
  ['a: read1 read2 step bash1', '[read1 read2 bash1]'],
  ['a: read1 think read2 think think patch1', '[read1 | read2 | patch1]'],
  ['a: think read1 pause read2', '[read1 read2]'],
  ['a: read1 say read2', '[read1] [read2]'],
  ['a: read1 think say read2', '[read1] [read2]'],
  ['a: read1 blank hidden read2', '[read1 read2]'],
  ['a: read1 todowrite read2', '[read1 read2]'],
  ['a: read1 brelo_handoff read2', '[read1] [read2]'],
  ['a: read1 routine_create2 read3', '[read1 routine_create2 read3]'],
  ['a: read1 novelty read2', '[read1] [read2]'],
  ['a: read1 / a: read2 / a: think read3', '[read1 read2 | read3]'],
  ['a: read1 / u: job / a: read2', '[read1 read2]'],
  ['a: read1 / u: blank / a: read2', '[read1 read2]'],
  ['a: read1 / u: file / a: read2', '[read1] [read2]'],
  ['a: read1 / a: result / a: read2', '[read1] [read2]'],
])('%s has the runs %s', (line, runs) => expect(printRuns(withRunViews(transcript(line)))).toBe(runs));

test('a run is described where it begins, and only named on later messages', () => {
  // The first run spans m2 and m3 until the text ends it; bash1 then begins a second run, which
  // reaches into m4.
  const messages = transcript('u: say / a: read1 / a: read2 say bash1 / a: bash2');
  const viewed = withRunViews(messages);
  expect(printPlaces(viewed)).toEqual(['', 'read1:full', 'read1:ref,bash1:full', 'bash1:ref']);
  // The summary counts read2 as well, although that call stands in the next message. Without a
  // ledger the revision falls back to an empty epoch and generation 1.
  expect(viewed[1]!.view!.runs![0]).toEqual({
    id: 'read1',
    ownerMessageId: 'm2',
    rev: { epoch: '', gen: 1, seq: 0 },
    label: 'Read 2 files',
    calls: 2,
    failed: 0,
    tone: 'ok',
    live: null,
  });
  // Messages without tool work, and parts that are none, stay the same objects.
  expect(viewed[0]).toBe(messages[0]);
  expect(viewed[2]!.parts[1]).toBe(messages[2]!.parts[1]);
  expect(printPlaces(withRunViews(messages, null, { single: true }))[2]).toBe('read1:full,bash1:full');
});

test('each segment is summed up too', () => {
  // The run has the id read1, as its first segment does; the thought makes bash1 begin the second.
  const [message] = withRunViews(transcript('a: read1 think bash1! bash2'));
  const [run] = message!.view!.runs as RunView[];
  expect(run!.segments?.map(({ id, label, tone }) => [id, label, tone])).toEqual([
    ['read1', 'Read', 'ok'],
    ['bash1', 'Ran 2 commands', 'warn'],
  ]);
});

test('what the box has watched itself goes before what the messages tell', () => {
  // This run began with a part that the messages do not hold, so only the ledger can name it.
  const known = { id: 'read0', rev: { epoch: 'A', gen: 4, seq: 9 }, label: 'Known' } as RunView;
  const ledger = {
    epoch: 'A',
    gen: 4,
    runView: (id: string) => (id === 'read0' ? known : null),
    runOfPart: (id: string) => (id === 'read1' ? { runId: 'read0', segmentId: 'read0' } : null),
  };
  // The ledger is asked for a part's run only in single mode. It does not know read2, so that part
  // keeps its walked run, stamped with the ledger's epoch and generation and seq 0.
  const [message] = withRunViews(transcript('a: read1 say read2'), ledger, { single: true });
  expect(message!.view!.runs).toEqual([
    known,
    expect.objectContaining({ rev: { epoch: 'A', gen: 4, seq: 0 } }),
  ]);
  expect(message!.parts[0]!.view).toMatchObject({ runId: 'read0', gen: 4 });
});

test.each([
  ['keeps its id when its beginning is in the lookback', 'u: say / a: read1 / a: read2', true, 'read1:full'],
  ['keeps it at the start of the transcript', 'a: read1 / a: read2', false, 'read1:full'],
  ['begins with the window when its beginning is nowhere', 'a: read1 / a: read2', true, 'read2:full'],
])('a run that reaches back %s', (_, line, runContextOpen, place) => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  // The whole line is the context, and its last message alone is the window. In the first row the
  // question proves where the run begins. In the second nothing precedes the context, so its start
  // is the beginning. In the third the run may be older still, so only the window is walked and
  // one warning is given.
  const runContext = transcript(line);
  const viewed = withRunViews(runContext.slice(-1), null, { runContext, runContextOpen });
  expect(printPlaces(viewed)).toEqual([place]);
  expect(warn).toHaveBeenCalledTimes(place.startsWith('read2') ? 1 : 0);
});

test('a live ledger counts its changes, and takes in a part that comes again', () => {
  const [first, second, again] = transcript('a: read1~ bash2~ / a: read1').flatMap(({ parts }) => parts);
  // Counting from 10, the two parts stamp 11 and 12, and the returning one 13; ending a run stamps
  // nothing.
  const walker = createRunWalker(10);
  const { run } = walker.part(first as RunPart, 'm1');
  walker.part(second as RunPart, 'm1');
  expect(walker.end()).toBe(run);
  expect(walker.part(again as RunPart, 'm1')).toEqual({ run, created: false, newSegment: false });
  // The new copy takes the old one's position, and the closed run is not opened again.
  expect(run).toMatchObject({ parts: [again, second], seq: 13, closed: true });
  walker.reset();
  // After the reset the part is new again, but the count goes on to 14 instead of starting over.
  expect(walker.part(first as RunPart, 'm1')).toMatchObject({ created: true, run: { seq: 14 } });
  walker.touchAll();
  expect([walker.open?.seq, walker.seq]).toEqual([15, 15]);
});
