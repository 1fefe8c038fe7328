/*
 * Checks that a percentage is rounded, held within 0 to 100, and read as 0 when it is missing.
 */
import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { ProgressBar } from './progress.tsx';

test.each([
  [42.5, '43'],
  [-3, '0'],
  [250, '100'],
  [undefined, '0'],
])('%s percent is shown as %s', (percent, shown) => {
  render(<ProgressBar percent={percent} />);
  expect(screen.getByRole('progressbar').getAttribute('aria-valuenow')).toBe(shown);
});
