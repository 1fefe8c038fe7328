/*
 * Renders markdown into a DOM and checks what becomes of code blocks and web addresses. Colours
 * arrive after the first drawing, so the tests poll for them, while text and links are read at
 * once. No explorer owner is provided, so file paths stay out of the results.
 */
import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { renderMarkdown } from './markdown.tsx';

test('code gets its colours, and is there before them', async () => {
  const code = 'const a = "b"; // c';
  const { container } = render(renderMarkdown(`\`\`\`TS\n${code}\n\`\`\``));
  const block = container.querySelector('pre');
  expect(block?.textContent).toBe(code);
  // The spans are `const`, `"b"` and the comment; the plain stretches between them are bare text.
  await expect.poll(() => container.querySelectorAll('pre span').length).toBe(3);
  expect(container.querySelector('.comment')?.textContent).toBe('// c');
  expect(block?.textContent).toBe(code);
  expect(screen.getByText('TS')).toBeTruthy();
});

test('more code than can be coloured in time stays plain', async () => {
  // Each repeat is one line, so the limit is pinned between 2000 and 2001 lines.
  const lines = (count: number) => `\`\`\`ts\n${'let a;\n'.repeat(count)}\`\`\``;
  const view = render(renderMarkdown(lines(2000)));
  await expect.poll(() => view.container.querySelector('.keyword')).toBeTruthy();
  view.unmount();
  expect(render(renderMarkdown(lines(2001))).container.querySelector('.keyword')).toBeNull();
});

test.each([
  ['Look at lumerant.com, not at `lumerant.com/a b`.', ['https://lumerant.com']],
  ['`lumerant.com` and ```main.rs```', ['https://lumerant.com']],
  ['[lumerant.com](https://a.dev) by me@a.dev', ['https://a.dev', 'mailto:me@a.dev']],
  [`${'x'.repeat(50_000)} https://a.dev`, ['https://a.dev']],
])('finds the links in %.60s', (text, links) => {
  const { container } = render(renderMarkdown(text));
  expect([...container.querySelectorAll('a')].map(link => link.getAttribute('href'))).toEqual(links);
  expect(container.querySelector('pre') !== null).toBe(text.length > 50_000);
});
