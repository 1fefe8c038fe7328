/*
 * Makes a child throw inside the boundary and checks which changes let it be drawn again, once
 * through the data array and once through a store.
 */
import { act, render } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { create } from 'zustand';
import { ErrorBoundary } from './error-boundary.tsx';

// Both React and the boundary log a caught error, which would flood the output.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

function Name({ name }: { name: string | null }) {
  if (name === null) throw new Error('No name.');
  return name;
}

test('a part that has failed comes back with other data, and not before', () => {
  const draw = (name: string | null, version: number) => (
    <ErrorBoundary data={[version]}>
      <Name name={name} />
    </ErrorBoundary>
  );
  const { container, rerender } = render(draw('one', 1));
  rerender(draw(null, 2));
  // This name could be drawn, but the version is still 2, so the failure note stays.
  rerender(draw('two', 2));
  expect(container.textContent).toBe('No name.Reload');
  rerender(draw('three', 3));
  expect(container.textContent).toBe('three');
});

test('one that reads a store is tried with each change of it', () => {
  const useName = create<{ name: string | null }>(() => ({ name: null }));
  const Own = () => <Name name={useName().name} />;
  const { container } = render(
    <ErrorBoundary store={useName}>
      <Own />
    </ErrorBoundary>,
  );
  // An equal name in a new state object still notifies: the child is tried, fails again, and the
  // boundary must go on listening.
  act(() => useName.setState({ name: null }));
  expect(container.textContent).toBe('No name.Reload');
  act(() => useName.setState({ name: 'back' }));
  expect(container.textContent).toBe('back');
});
