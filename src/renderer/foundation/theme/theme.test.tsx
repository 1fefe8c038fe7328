/*
 * Checks that the resolved theme reaches the root element, the colour meta tag and mounted views
 * alike. A plain event target plays the system's preference, and `switchSystem` flips it and fires
 * the change.
 */
import { act, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

let system: EventTarget & { matches: boolean };
const switchSystem = (dark: boolean) => {
  system.matches = dark;
  act(() => void system.dispatchEvent(new Event('change')));
};

beforeEach(() => {
  // The module is loaded anew inside the test, after `matchMedia` has been stubbed.
  vi.resetModules();
  system = Object.assign(new EventTarget(), { matches: true });
  vi.stubGlobal('matchMedia', () => system);
  document.documentElement.dataset.theme = 'dark';
  document.head.innerHTML = '<meta name="theme-color" content="#0B1020">';
});
afterEach(() => vi.unstubAllGlobals());

test('the page follows the system only while the preference says so, and views hear of it', async () => {
  const { applyTheme, useResolvedTheme } = await import('./theme.ts');
  const View = () => <p>{useResolvedTheme()}</p>;
  render(<View />);

  applyTheme('system');
  switchSystem(false);
  expect(screen.getByText('light')).toBeTruthy();
  expect(document.documentElement.dataset.theme).toBe('light');
  expect(document.querySelector('meta')?.content).toBe('#FAF9F7');

  act(() => applyTheme('dark'));
  // The system ends on light, so "dark" on the page can only come from the preference.
  switchSystem(true);
  switchSystem(false);
  expect(screen.getByText('dark')).toBeTruthy();
});
