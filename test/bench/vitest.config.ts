import react from '@vitejs/plugin-react';
import { defineConfig } from 'vitest/config';

/** Measures run one after the other, so that none takes another's time. */
export default defineConfig({
  plugins: [react()],
  test: {
    include: ['test/bench/**/*.bench.{ts,tsx}'],
    fileParallelism: false,
    testTimeout: 120_000,
    hookTimeout: 180_000,
  },
});
