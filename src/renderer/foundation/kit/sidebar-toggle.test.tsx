/*
 * Follows the reveal button through one hiding and showing: hiding from outside brings it up, and
 * its own click takes it away and stores the new state.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { readText } from '../page-storage.ts';
import { setSidebarHidden } from '../sidebar-hidden.ts';
import { SidebarRevealButton } from './sidebar-toggle.tsx';

afterEach(cleanup);

test('a hidden sidebar leaves a button that brings it back', () => {
  render(<SidebarRevealButton />);
  expect(screen.queryByRole('button')).toBeNull();
  act(() => setSidebarHidden(true));
  fireEvent.click(screen.getByRole('button', { name: 'Show sidebar' }));
  expect(screen.queryByRole('button')).toBeNull();
  // Shown is stored as the text 0.
  expect(readText('brelo:sidebarHidden')).toBe('0');
});
