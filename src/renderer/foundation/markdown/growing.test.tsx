/*
 * Lets texts grow in `MarkdownBody` and checks that the pieces end up as the same HTML as the
 * whole text drawn at once, and that finished pieces aren't drawn again. Input that would be slow
 * to parse has to come out as plain text. Timers are faked because both the lag of long texts and
 * the check of a finished text wait on them.
 */
import { act, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { processorMs } from '../../../../test/support/processor-time.ts';
import { isTangled } from './blocks.ts';
import { MarkdownBody, markdownElements } from './markdown.tsx';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Parsing the whole puts line breaks between blocks, which separate pieces lack.
 */
const htmlOf = ({ container }: { container: Element }) => container.innerHTML.replace(/>\s+</g, '><');

// Two rows are cut wrongly at first and come right when the text is finished. After `<div>`, the
// first fence mark seems to open code and the second to close it, so a piece starts at `b`, where
// no block begins, and the whole is drawn instead. The notes are drawn whole because their targets
// stand in other pieces.
test.each([
  [
    'lists and quotes',
    '# Plan\n\nFirst *this*,\nthen that.\n\n- a\n- b\n\n- c\n\n  still c\n\nOut of the list.\n\n> quoted\n\n> anew',
  ],
  [
    'code with blank lines',
    '1. Run:\n   ```bash\n   npm run x\n\n   npm run y\n   ```\n\n2. Wait.\n\n```\nfirst\n\n# no heading\n```\nDone.\n\nReally.',
  ],
  [
    'code in code',
    '```x``` is code.\n\n````md\n```\n\ninner\n```\n\n````\n\n| a | b |\n|---|---|\n| 1 | 2 |\n\n    indented\n\n    still\n\nend',
  ],
  [
    'notes and their targets',
    'See [the notes][n] and the end.[^1]\n\nBetween.\n\n[n]: https://a.dev\n[^1]: Here.',
  ],
  ['a fence within code', '```md\n- Run:\n\n    ```\n    npm test\n\n    ```\n\n# still code\n```\n\nDone.'],
  ['lines that only look like a fence', '<div>\n```\n</div>\n\n```\na\n\nb\n```\n\nDone.'],
  ['a long paragraph', `It begins. ${'It goes on and on. '.repeat(100)}\n\nAnd ends.`],
])('%s read the same when they have grown', (_, text) => {
  // A text equal to the first one is drawn whole, so it has to start short for pieces to be used.
  const view = render(<MarkdownBody text={text.slice(0, 5)} />);
  for (let end = 5; end < text.length + 7; end += 7)
    view.rerender(<MarkdownBody text={text.slice(0, end)} />);
  act(() => void vi.runAllTimers());
  expect(htmlOf(view)).toBe(htmlOf(render(<MarkdownBody text={text} />)));
});

test('a fence that stands far in closes no code, also while the text grows', () => {
  const view = render(<MarkdownBody text="```" />);
  // Four spaces are too many for a closing fence. No timer runs here, so the cut itself has to be
  // right, not the later check.
  view.rerender(<MarkdownBody text={'```\n    ```\n\n# still code'} />);
  expect(view.container.querySelector('h1')).toBeNull();
});

test('what stands above the growing end is left alone', () => {
  const drawn: string[] = [];
  const InlineCode = ({ text }: { text: string }) => {
    drawn.push(text);
    return text;
  };
  const elements = markdownElements({ InlineCode });
  const view = render(<MarkdownBody text="`one`" elements={elements} />);
  view.rerender(<MarkdownBody text={'`one`\n\n`two`\n\nand'} elements={elements} />);
  // The step before changed the first piece by adding its blank line, so counting starts after it.
  drawn.length = 0;
  view.rerender(<MarkdownBody text={'`one`\n\n`two`\n\nand `three`'} elements={elements} />);
  act(() => void vi.runAllTimers());
  expect(drawn).toEqual(['three']);
});

// At 40,000 characters these stay under the length limit, so it is `isTangled` that has to stop
// them.
test.each([
  ['emphasis', '*_'],
  ['quotes in quotes', '>'],
  ['lists in lists', '- '],
  ['links that never close', '[a]('],
])('%s without end stays text, and quick', (_, piece) => {
  const text = piece.repeat(40_000 / piece.length);
  const start = processorMs();
  const { container } = render(<MarkdownBody text={`${text}x`} />);
  expect(processorMs() - start).toBeLessThan(500);
  expect(container.textContent).toBe(`${text}x`);
});

test('what people write is read', () => {
  // Underscores within words don't count as marks. That leaves three a row, 900 in all, under the
  // limit of 2000; with the six underscores it would be 2700.
  const row = '| `get_invoice_by_id` | **new** | [docs](https://a.dev/a_b) | snake_case_everywhere |\n';
  expect(isTangled(row.repeat(300))).toBe(false);
});
