/** The pictures that a markdown file on the box names by relative paths. */
import type { WindowApi } from '../../../shared/api.ts';
import { percentDecoded } from '../../rules/paths.ts';
import { fetchPeekBlob } from './peek.ts';
import { mediaKindOf } from './preview.ts';
import { objectUrlUntil } from './use-peeked-media.ts';

const MAX_MARKDOWN_IMAGE_BYTES = 10 * 1024 * 1024;

export interface ImageResolver {
  /** An address to show, or null for what is no picture, too large or not there. Never fails. */
  resolveImage: (source: string) => Promise<string | null>;
  /** Releases every address. The resolver can be used on. */
  dispose: () => void;
}

const imagePathOf = (source: string): string => percentDecoded(source.split(/[?#]/, 1)[0]!);

export function createImageResolver(base: string, resolvePaths: WindowApi['fsResolvePaths']): ImageResolver {
  const cache = new Map<string, Promise<string | null>>();
  let abort = new AbortController();

  async function load(path: string, signal: AbortSignal): Promise<string | null> {
    if (!path) return null;
    const [file] = (await resolvePaths({ base, paths: [path] })).results;
    if (!file?.ok || !file.abs || file.kind !== 'file' || (file.size ?? 0) > MAX_MARKDOWN_IMAGE_BYTES)
      return null;
    const read = await fetchPeekBlob(file.abs, { maxBytes: MAX_MARKDOWN_IMAGE_BYTES, signal });
    if (!read.ok || mediaKindOf(read.blob.type, file.abs) !== 'image') return null;
    return objectUrlUntil(signal, read.blob);
  }

  return {
    resolveImage(source) {
      const url = cache.get(source) ?? load(imagePathOf(source), abort.signal).catch(() => null);
      cache.set(source, url);
      return url;
    },
    dispose() {
      abort.abort();
      abort = new AbortController();
      cache.clear();
    },
  };
}
