import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const root = fileURLToPath(new URL('.', import.meta.url));

/** The kit on one page, for whoever works on it: `npx vite test/pages/kit`. It is no part of the product. */
export default defineConfig({
  root,
  cacheDir: `${root}/../../../node_modules/.vite-kit`,
  plugins: [react()],
  server: { fs: { allow: [`${root}/../../..`] } },
});
