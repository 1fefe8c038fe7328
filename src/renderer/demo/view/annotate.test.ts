/*
 * Checks the turn figures, truncation kinds and media that a transcript gains when it is
 * annotated. Most messages come from the one-line notation, where ids run m1, m2 and so on, and
 * small builders add times, tokens and tool parts. The turn and truncation tables call their
 * functions directly. The media tests go through annotateView, so reading the tool output, joining
 * announcement and showing, and handing entries to their owner message are tested together.
 */
import { expect, test } from 'vitest';
import { transcript } from '../../../../test/support/transcript-notation.ts';
import type { Message, MessageInfo, Part } from '../../../shared/transcript.ts';
import { annotateView, computeTurns, truncationOf } from './annotate.ts';

/** Gives the messages of a line their times and tokens, in order. */
const withInfo = (line: string, ...infos: Partial<MessageInfo>[]): Message[] =>
  transcript(line).map((message, i) => ({
    ...message,
    info: { ...message.info, time: undefined, ...infos[i] },
  }));

/**
 * A takes 4000 ms and spends 100 + 20 = 120 tokens; B takes 3000 ms and spends 50.
 */
const A = { time: { created: 1000, completed: 5000 }, tokens: { output: 100, reasoning: 20 } };
const B = { time: { created: 6000, completed: 9000 }, tokens: { output: 50 } };

// The expected lists hold duration, tokens and seed id, under the id of the turn's last message.
// Two replies run from A's start to B's end, 9000 - 1000 = 8000 ms, with 120 + 50 = 170 tokens.
// While the agent runs, a turn is held back only if its last reply ends the transcript, so a later
// question releases it. Equal start and end times give a null duration, yet the turn keeps its
// entry. Replies with no question before them make no turn.
test.each([
  ['two replies', 'u: say / a: say / a: say', [{}, A, B], false, { m3: [8000, 170, 'm2'] }],
  ['the last one under way', 'u: say / a: say / a: say', [{}, A, B], true, {}],
  ['another question after it', 'u: say / a: say / u: say', [{}, A], true, { m2: [4000, 120, 'm2'] }],
  ['a reply not completed', 'u: say / a: say / a: say', [{}, A, { time: { created: 6000 } }], false, {}],
  [
    'no figures',
    'u: say / a: say',
    [{}, { time: { created: 5, completed: 5 } }],
    false,
    { m2: [null, null, 'm2'] },
  ],
  ['the beginning cut off', 'a: say / a: say', [A, B], false, {}],
  [
    "a background job's result",
    'u: say / a: say / a: result / a: say',
    [{}, A, {}, B],
    false,
    { m2: [4000, 120, 'm2'], m4: [3000, 50, 'm4'] },
  ],
])('turns of a transcript with %s', (_, line, infos, running, expected) => {
  const turns = computeTurns(withInfo(line, ...infos), { running });
  const figures = [...turns].map(([id, turn]) => [id, [turn.durationMs, turn.tokens, turn.verbSeedId]]);
  expect(Object.fromEntries(figures)).toEqual(expected);
});

// The last non-empty step reason goes before the message's own finish. In the second row the empty
// reason is dropped, so MAX_TOKENS decides, and the finish "tool-calls" turns it into a tool
// cutoff. In the fourth the final "stop" hides the "length" of the message.
test.each([
  ['assistant', ['length'], 'length', 'output-cap'],
  ['assistant', ['stop', 'MAX_TOKENS', ''], 'tool-calls', 'tool-cutoff'],
  ['assistant', [], 'model_context_window_exceeded', 'context-wall'],
  ['assistant', ['length', 'stop'], 'length', undefined],
  ['user', [], 'length', undefined],
] as const)(
  'a message of the %s with steps that end by %o, and by %s itself',
  (role, reasons, finish, kind) => {
    const parts = reasons.map(reason => ({ type: 'step-finish', reason }) as Part);
    expect(truncationOf({ info: { id: 'm', sessionID: 's', role, finish }, parts })?.kind).toBe(kind);
  },
);

/**
 * The tool's name doubles as the part's id, so two calls of one tool share an id. Media entries
 * are keyed by handle or path, so this does not merge them.
 */
const tool = (name: string, output: string, input = {}, status = 'completed') =>
  ({ id: name, messageID: 'm', type: 'tool', tool: name, state: { status, input, output } }) as Part;
/**
 * The text passed in must stop inside the open bracket, just before the unit. The newline at the
 * end has to be trimmed before the pattern can match.
 */
const shown = (what: string) => `Displayed ${what} bytes) in the transcript.\n`;

/** One message for each list of parts. */
const mediaOf = (...lists: Part[][]) =>
  annotateView(
    lists.map((parts, i) => ({ info: { id: `m${i + 1}`, sessionID: 's', role: 'assistant' }, parts })),
  ).map(({ view }) => view?.media);

test('announced media stand where they were announced, once they are shown', () => {
  // The count rounds to 3, and a width of 0 is not positive, so it becomes null.
  const input = { kind: 'video', count: 2.5, width: 0, title: 'Clip' };
  const [first, second, third] = mediaOf(
    [tool('media_begin', 'Handle: 9f3a.', input), tool('media_begin', 'Handle: 77')],
    [],
    [tool('media_show', shown('/home/dev/out/clip.mp4 (video/mp4 1920x1080, 523'), { handle: '9f3a' })],
  );
  // The entry stands at the first message although the third one shows it. The announced sides
  // stay null, since 1920x1080 from the showing call is not copied into an announced entry. Handle
  // 77 is never shown and drops out.
  expect(first).toEqual([
    {
      id: 'media:h:9f3a',
      kind: 'video',
      path: '/home/dev/out/clip.mp4',
      mime: 'video/mp4',
      width: null,
      height: null,
      aspectRatio: null,
      count: 3,
      size: 523,
      title: 'Clip',
      handle: '9f3a',
    },
  ]);
  expect([second, third]).toEqual([undefined, undefined]);
});

// A side that is empty or zero, or a number of sides other than two, voids both sides but keeps
// the picture. A size that is no whole number, or no bracket at all, voids the whole line.
test.each([
  ['/home/dev/a.png (image/png 1280x720, 9000', '/home/dev/a.png 1280 720'],
  ['/home/dev/a (1, 2).png (image/png 10x20 sRGB, 9', '/home/dev/a (1, 2).png 10 20'],
  ['/a.png (image/png, 9', '/a.png null null'],
  ['/a.png (image/png 0x720, 9', '/a.png null null'],
  ['/a.png (image/png x720, 9', '/a.png null null'],
  ['/a.png (image/png 1x2x3, 9', '/a.png null null'],
  ['/a.png (image/png 1x2, 12.5', undefined],
  ['/a.png', undefined],
])('"Displayed %s bytes) …" shows %s', (line, expected) => {
  const [media] = mediaOf([tool('media_show', shown(line))]);
  expect(media?.map(({ path, width, height }) => `${path} ${width} ${height}`).join()).toBe(expected);
});

test('a picture shown twice in a message stands there once, and a running call shows nothing', () => {
  const show = (title: string, status?: string) =>
    tool('media_show', shown('/a.png (image/png 1x2, 9'), { title }, status);
  // Without a handle the id is built from message and path, so the second call updates the first
  // entry and its title wins, while the next message gets an entry of its own.
  const media = mediaOf([show('One'), show('Two')], [show('Three')], [show('Four', 'running')]);
  expect(media.map(items => items?.map(({ id, title }) => `${id} ${title}`))).toEqual([
    ['media:s:m1:/a.png Two'],
    ['media:s:m2:/a.png Three'],
    undefined,
  ]);
});

test("pictures among the user's files are marked, and what gains nothing stays the same object", () => {
  const file = (mime: string, url: string) => ({ id: url, messageID: 'm', type: 'file', mime, url }) as Part;
  const parts = [
    file('image/png', 'file:///home/dev/a b.png'),
    file('image/png', 'data:image/png;base64,'),
    file('application/pdf', 'file:///home/dev/a.pdf'),
  ];
  // The id must differ from m1 and m2, which the notation gives to the other two messages.
  const question: Message = { info: { id: 'm', sessionID: 's', role: 'user' }, parts };
  const [picture, plain] = transcript('u: file / a: say');
  const viewed = annotateView([question, picture!, plain!]);
  expect(viewed[0]!.parts.map(({ view }) => view)).toEqual([
    { media: { kind: 'image', path: '/home/dev/a b.png' } },
    undefined,
    undefined,
  ]);
  // File media sit on the parts, so the message itself gets no view.
  expect(viewed[0]).not.toHaveProperty('view');
  expect(viewed.slice(1)).toEqual([picture, plain]);
  // Equality alone would also accept copies, so identity is checked apart.
  expect([viewed[1] === picture, viewed[2] === plain]).toEqual([true, true]);
});
