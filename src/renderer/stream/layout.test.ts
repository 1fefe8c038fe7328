/*
 * Checks how transcripts written in a short notation are laid out, first by printing rows and
 * groups as text and comparing that with what is expected. Later tests hand an earlier layout back
 * in and check which objects survive, and a long run of random changes compares the growing layout
 * with one built from nothing. The last table looks up the row that stands for a message without
 * one.
 */
import { expect, test } from 'vitest';
import { transcript } from '../../../test/support/transcript-notation.ts';
import type { Message, RunRef } from '../../shared/transcript.ts';
import { annotateView } from '../demo/view/annotate.ts';
import { runViewsOf } from '../foundation/run-map.ts';
import { isRenderableMessage } from '../rules/parts.ts';
import { type LayoutOptions, layoutTranscript, locateVisibleRow, type TranscriptLayout } from './layout.ts';
import type { LayoutBlock, ToolGroup } from './layout-blocks.ts';

const IDLE: LayoutOptions = { running: false, showThinking: false };
const RUNNING: LayoutOptions = { running: true, showThinking: false };
const THINKING: LayoutOptions = { running: false, showThinking: true };

const viewed = (line: string) => annotateView(transcript(line));

const nameOf = ({ id }: { id: string }) => id.replace(/#.*/, '');
const printGroup = ({ items }: ToolGroup) => `[${items.map(nameOf).join(' ')}]`;
const printBlock = (block: LayoutBlock) =>
  block.kind === 'part' ? nameOf(block.part) : printGroup(block.group);

/** "[read1 read2] say / - + [bash1]": two messages, the second empty, and a trailing group. */
function print({ blocksByMessage, trailing }: TranscriptLayout): string {
  // Going through the blocks skips the user's messages, whose list is null, so "u: say / a: read1"
  // prints one row and not two.
  const rows = [...blocksByMessage]
    .map(([, blocks]) => blocks)
    .map(blocks => blocks.map(printBlock).join(' ') || '-');
  return rows.join(' / ') + (trailing ? ` + ${printGroup(trailing)}` : '');
}

// In "a: say read1 / a: read2" both reads share a run, so read2 joins the group in the first
// message and the second is left with an empty list. While the agent runs, that group is then cut
// from the first row and becomes the trailing one: "say / - + [read1 read2]". A user's message
// with text behind it keeps the group in its row, but "u: job" doesn't, since it isn't renderable.
// With minGen 2 the older grouping no longer counts and the parts stand alone.
test.each([
  ['a: step say read1 todowrite read2 blank', IDLE, 'say [read1 read2]'],
  ['u: say / a: read1 / a: think read2 say / a: read3', IDLE, '[read1 read2] / say / [read3]'],
  ['u: say / a: read1 / a: think read2 pause say', THINKING, '[read1] / think [read2] say'],
  ['a: read1 handoff read2', IDLE, '[read1] handoff [read2]'],
  ['a: read1 routine_create2 read3', IDLE, '[read1 read3] routine_create2'],
  ['a: read1 routine_create2~ novelty', IDLE, '[read1 routine_create2] novelty'],
  ['a: say read1 / a: read2', RUNNING, 'say / - + [read1 read2]'],
  ['a: read1 say / a: read2 / u: say', RUNNING, '[read1] say / [read2]'],
  ['a: read1 say / a: read2 / u: job', RUNNING, '[read1] say / - + [read2]'],
  ['a: read1 handoff / a: step', RUNNING, '[read1] handoff / -'],
  ['a: read1 routine_create2 read3', RUNNING, '[read1 read3] routine_create2'],
  ['a: read1 say patch2 / a: read3', { ...IDLE, runsAvailable: false }, '[read1 patch2] say / [read3]'],
  ['a: read1 read2', { ...IDLE, minGen: 2 }, 'read1 read2'],
])('%s with %o is laid out as %s', (line, options, rows) =>
  expect(print(layoutTranscript(viewed(line), options))).toBe(rows),
);

/** What each group says of itself. */
const labels = ({ blocksByMessage }: TranscriptLayout) =>
  [...blocksByMessage]
    .flatMap(([, blocks]) => blocks)
    .flatMap(block => (block.kind === 'tools' ? `${block.group.id}: ${block.group.view.label}` : []));

test('a group says what the run map says, else what came first with the messages', () => {
  const messages = viewed('a: read1 think bash2 say read3 / a: step');
  const [run] = runViewsOf(messages);
  // The second message carries another view of the run that the first already describes. The first
  // view of a run wins, so "Later" must not turn up in any label.
  const later = messages.with(1, { ...messages[1]!, view: { runs: [{ ...run!, label: 'Later' }] } });
  const runs = new Map([['read1', { ...run!, label: 'Newer', segments: undefined }]]);
  expect(labels(layoutTranscript(later, IDLE))).toEqual(['read1: Read a file, ran a command', 'read3: Read']);
  // With thinking shown, the thought between read1 and bash2 splits their run, and each half takes
  // its id and label from the run's segments.
  expect(labels(layoutTranscript(later, THINKING))).toEqual([
    'read1: Read',
    'bash2: Ran a command',
    'read3: Read',
  ]);
  // The run map holds only read1, so read3 still takes its label from the view that came with the
  // messages.
  expect(labels(layoutTranscript(later, { ...IDLE, runs }))).toEqual(['read1: Newer', 'read3: Read']);
});

test('without views a group still draws', () => {
  const [message] = viewed('a: read1 read2 patch3');
  const referring = { ...message!, view: { runs: [{ id: 'read1', ref: true } as RunRef] } };
  const groupOf = (options: LayoutOptions) => {
    const [block] = layoutTranscript([referring], options).blocksByMessage.get('m1')!;
    return block?.kind === 'tools' && [block.group.id, block.group.view.calls, block.group.fallback];
  };
  // A bare reference brings no view, so the group takes the fallback's text with 0 calls. It is
  // still grouped by its run, hence the id read1 and no fallback mark.
  expect(groupOf(IDLE)).toEqual(['read1', 0, undefined]);
  // Without runs the message gathers its own calls under an id made from its own. The patch goes
  // into the group, but only parts of type tool are counted, which gives 2.
  expect(groupOf({ ...IDLE, runsAvailable: false })).toEqual(['tools:m1', 2, true]);
});

/** The transcript with the last part's text grown, as a stream does it. */
function stream(messages: Message[]): Message[] {
  // Copies are made of the last message and its last part alone; the messages before it stay the
  // same objects, which is how the layout finds where the change begins.
  const last = messages.at(-1)!;
  const parts = last.parts.with(-1, { ...last.parts.at(-1)!, text: 'More prose.' } as Message['parts'][0]);
  return messages.with(-1, { ...last, parts });
}

test('what a piece of text leaves alone stays the same object', () => {
  const messages = viewed('u: say / a: read1 say / a: read2 / a: read3 say');
  const before = layoutTranscript(messages, IDLE);
  const after = layoutTranscript(stream(messages), IDLE, before);
  // The read in m4 belongs to the group that stands in m3, so m3 is laid out again too. Its list
  // must come back as the old object all the same, because its blocks compare equal. Only m4 draws
  // the new text.
  const same = ['m2', 'm3', 'm4'].map(id => after.blocksByMessage.get(id) === before.blocksByMessage.get(id));
  expect(same).toEqual([true, true, false]);
});

test('a layout that would draw the same is handed back itself', () => {
  const messages = viewed('u: say / a: read1 say / a: read2');
  const layout = layoutTranscript(messages, RUNNING);
  // The copied messages and run views are new objects around the same parts. Blocks compare parts
  // by identity but views by their fields, so nothing would draw differently and the old layout
  // has to come back, trailing group included.
  const fetchedAgain = messages.map(message => ({ ...message }));
  const runs = new Map(runViewsOf(messages).map(run => [run.id, { ...run }]));
  expect(layoutTranscript(fetchedAgain, { ...RUNNING, runs }, layout)).toBe(layout);
});

/** The same numbers in every run. */
function dice(seed: number) {
  let state = seed;
  const below = (limit: number): number => {
    // The product stays far below the largest exact integer, so no digits are lost. Seed 7 first
    // gives 7 * 48271 = 337897, and below(5) then returns 2. The limit must be above 0, or the
    // result is NaN.
    state = (state * 48271) % 2147483647;
    return state % limit;
  };
  return { below, pick: <T>(from: readonly T[]): T => from[below(from.length)]! };
}

test('however a transcript changes, it is laid out as if it were new', () => {
  const { below, pick } = dice(7);
  const PARTS = [
    'read',
    'read',
    'read',
    'bash~',
    'patch',
    'think',
    'think',
    'say',
    'blank',
    'handoff',
    'step',
  ];
  const someMessage = () =>
    below(5) === 0
      ? pick(['u: say', 'u: job'])
      : `a: ${[...Array(below(4))].map(() => pick(PARTS)).join(' ')}`;
  const all = viewed([...Array(40)].map(someMessage).join(' / '));
  const views = runViewsOf(all);

  let messages: Message[] = [];
  let options: LayoutOptions = IDLE;
  const changeOne = (change: (message: Message) => Message) => {
    // One place past the end may be drawn, which changes no message but still makes a new array.
    // It also keeps the limit above 0 while there are no messages.
    const at = below(messages.length + 1);
    messages = messages.map((message, i) => (i === at ? change(message) : message));
  };
  // Besides growing by one message, the transcript gets cut short, loses one from the middle or is
  // shuffled, so that parts of a run can meet in an order that no stream would give.
  const changes = [
    () => (messages = all.slice(0, messages.length + 1)),
    () => (messages = all.slice(0, below(all.length))),
    () => (messages = messages.toSpliced(below(messages.length + 1), 1)),
    () => (messages = messages.toSorted(() => below(3) - 1)),
    () => changeOne(message => ({ ...message, parts: message.parts.slice(1) })),
    () => changeOne(message => ({ ...message, view: { runs: [{ ...pick(views), label: 'Carried' }] } })),
    () => (options = { ...options, running: !options.running }),
    () => (options = { ...options, showThinking: !options.showThinking }),
    () => {
      // About half of the runs land in the map, with 0 or 1 calls. The others must fall back to
      // the views carried by the messages.
      const runs = views.filter(() => below(2) === 0).map(run => ({ ...run, calls: below(2) }));
      options = { ...options, runs: new Map(runs.map(run => [run.id, run])) };
    },
  ];
  let layout: TranscriptLayout | null = null;
  for (let round = 0; round < 3000; round += 1) {
    pick(changes)();
    // Printed before the next step, because the growing layout keeps adding parts to groups it
    // holds. The check at the end of the round shows that a layout already handed out wasn't
    // altered by that.
    const before = layout && { layout, printed: print(layout) };
    layout = layoutTranscript(messages, options, layout);
    const fresh = layoutTranscript(messages, options);
    // Compared by what they yield: the places inside may still name messages that are gone, which
    // the iteration skips.
    expect(new Map(layout.blocksByMessage)).toEqual(new Map(fresh.blocksByMessage));
    expect(layout.trailing).toEqual(fresh.trailing);
    if (before) expect(print(before.layout)).toBe(before.printed);
  }
});

// In the third case the run of m3 and m4 has moved to the working indicator, so neither has a row
// and the last visible one, m2, is given. In the fifth no row comes before m1, so the first
// visible one stands in.
test.each([
  ['a row of its own', 'u: say / a: say / a: say', 'm2', IDLE, 'm2'],
  ['calls in the row where their run begins', 'u: say / a: read1 / a: read2 / u: say', 'm3', IDLE, 'm2'],
  ['calls that the working indicator shows', 'u: say / a: say / a: read1 / a: read2', 'm3', RUNNING, 'm2'],
  ['nothing to show', 'u: say / a: say / a: step / a: say', 'm3', IDLE, 'm2'],
  ['no row before it', 'u: blank / a: say', 'm1', IDLE, 'm2'],
  ['no place here', 'u: say', 'm9', IDLE, undefined],
  ['no rows at all', 'u: blank', 'm1', IDLE, undefined],
])('a message with %s is found: %s', (_, line, id, options, rowId) => {
  const messages = viewed(line);
  const layout = layoutTranscript(messages, options);
  // Keeps the messages that have a row here, as the returned index counts rows and not messages.
  const visible = messages.filter(message =>
    message.info.role === 'user'
      ? isRenderableMessage(message)
      : layout.blocksByMessage.get(message.info.id)?.length,
  );
  const location = locateVisibleRow(id, messages, visible, layout);
  expect(location?.rowId).toBe(rowId);
  if (location) expect(visible[location.index]?.info.id).toBe(rowId);
});
