import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import type { InlineConfig } from 'vite';
import type { TestBox } from '../../box/box.ts';

const root = fileURLToPath(new URL('.', import.meta.url));

/** The composer below a bare transcript, talking to this box. */
export const composerPage = (box: TestBox) =>
  ({
    root,
    plugins: [react()],
    define: { BOX: JSON.stringify(box.pair()) },
    server: { fs: { allow: [`${root}/../../..`] } },
  }) satisfies InlineConfig;
