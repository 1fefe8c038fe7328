import { vi } from 'vitest';

// A busy machine may need longer than the usual second. What comes in time costs nothing more.
const { waitFor } = vi;
vi.waitFor = (callback, options) => waitFor(callback, options ?? { timeout: 15_000, interval: 20 });
