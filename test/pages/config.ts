/**
 * What the development pages share. Each is a folder beside this file: `npx vite test/pages/kit` opens one.
 * They are no part of the product.
 */
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import type { UserConfig } from 'vite';
import { type Fixture, startBox } from '../box/box.ts';

const repository = join(import.meta.dirname, '..', '..');

/** The page finds each of the values under its name, as a global one. */
export const pageConfig = (name: string, values: Record<string, unknown> = {}): UserConfig => ({
  root: import.meta.dirname,
  cacheDir: join(repository, 'node_modules', `.vite-${name}`),
  plugins: [react()],
  define: Object.fromEntries(
    Object.entries({ 'import.meta.env.PAGE': name, ...values }).map(([key, value]) => [
      key,
      JSON.stringify(value),
    ]),
  ),
  server: { fs: { allow: [repository] } },
});

/** A page with a box of its own, which `connect` pairs it with. */
export const pageWithBox = async (name: string, fixture: Fixture): Promise<UserConfig> =>
  pageConfig(name, { BOX: (await startBox({ fixture, crossOrigin: true })).pair() });
