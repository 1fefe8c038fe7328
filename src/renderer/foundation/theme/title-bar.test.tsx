/*
 * Checks the colour conversion by itself, then mounts the hook against a stubbed preload bridge,
 * with the colours set as custom properties on the document element that the hook reads.
 */
import { renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { cssColorToHex, useTitleBarOverlaySync } from './title-bar.ts';

afterEach(() => vi.unstubAllGlobals());

test.each([
  ['#abc', '#AABBCC'],
  [' rgb(11, 16, 32) ', '#0B1020'],
  ['rgba(15 21 38 / 0.5)', '#0F1526'],
  ['rgb(256, 0, 0)', null],
  ['#0B1020FF', null],
  ['navy', null],
])('the host gets %s as %s', (color, hex) => expect(cssColorToHex(color)).toBe(hex));

test('the window buttons take the colour of what lies below them, sent once per change', () => {
  const setTitleBarOverlay = vi.fn(() => Promise.resolve());
  vi.stubGlobal('__breloPreload', { setTitleBarOverlay });
  const colors = { '--canvas': '#0b1020', '--panel': '#0f1526', '--tx2': '#bdc7db' };
  for (const [name, color] of Object.entries(colors)) document.documentElement.style.setProperty(name, color);

  const { rerender } = renderHook(useTitleBarOverlaySync, { initialProps: 'none' });
  // Theme and panel are unchanged, so the effect doesn't run and nothing is sent. The next drawing
  // goes from --canvas to --panel, which makes the second call.
  rerender('none');
  rerender('explorer');
  expect(setTitleBarOverlay.mock.calls).toEqual([
    [{ color: '#0B1020', symbolColor: '#BDC7DB' }],
    [{ color: '#0F1526', symbolColor: '#BDC7DB' }],
  ]);
});
