/*
 * Renders `MarkdownBody` once for each text, so that it is drawn whole, and looks at the elements
 * that come out. The bridge that opens links is a stubbed global, taken away after each test.
 */
import { fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { MarkdownBody, markdownElements } from './markdown.tsx';

afterEach(() => vi.unstubAllGlobals());

test('what a box writes can’t become more than text and safe links', () => {
  // Has to return a promise, as the link calls `catch` on the result.
  const openExternal = vi.fn(async () => {});
  vi.stubGlobal('__breloPreload', { openExternal });
  const { container } = render(
    <MarkdownBody
      text={
        '<img src=x onerror=alert(1)> [run](javascript:alert(1)) [here](./notes.md) [docs](https://a.dev)'
      }
    />,
  );
  expect(container.textContent).toBe('<img src=x onerror=alert(1)> run here docs');
  // The one match is the `docs` link; the other two links are reduced to their words.
  expect(container.querySelectorAll('a, img')).toHaveLength(1);
  // Without the bridge's help the page itself would go there.
  expect(fireEvent.click(screen.getByText('docs'))).toBe(false);
  expect(openExternal).toHaveBeenCalledWith('https://a.dev');
});

// The stars are one character over the limit. In the grid, a head whose cells are all empty is
// left out.
test.each([
  ['a fence that is still open', '```ts\nconst a = 1;', 'pre', 'const a = 1;'],
  ['inline code', 'see `a < b`', 'code', 'a < b'],
  ['a text that is too long to parse', '*'.repeat(50_001), 'pre', '*'.repeat(50_001)],
  ['a grid without a head', '| | |\n|-|-|\n| a | b |', 'table', 'ab'],
])('%s', (_, text, element, content) => {
  const { container } = render(<MarkdownBody text={text} />);
  expect(container.querySelector(element)?.textContent).toBe(content);
  expect(container.querySelector('thead')).toBeNull();
});

test('other folders draw code their own way', () => {
  // The language is read up to the first character that is no letter, digit, underscore or hyphen,
  // so `C++` arrives as `C`. The body keeps its last line break, which the usual `CodeBlock`
  // removes itself.
  const elements = markdownElements({ CodeBlock: ({ lang, body }) => <i>{`${lang}: ${body}`}</i> });
  const { container } = render(<MarkdownBody text={'```C++\nint a;\n```'} elements={elements} />);
  expect(container.querySelector('i')?.textContent).toBe('C: int a;\n');
});
