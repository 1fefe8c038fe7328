/** How a file may be shown before it is saved: by which viewer, up to which size, with which footer. */
import { countOf, formatBytes } from '../../rules/format.ts';
import { mediaKindFromMime } from '../../rules/media.ts';
import { isFiniteNum } from '../../rules/values.ts';

/** Nothing above this is fetched for a preview. */
export const MAX_PREVIEW_BYTES = 25 * 1024 * 1024;

export type PreviewKind = 'image' | 'video' | 'pdf' | 'text' | 'refuse';

/** What shows as text, and in which of the highlighter's languages. */
const PREVIEW_LANGUAGE_BY_EXT = new Map([
  ['.txt', 'text'],
  ['.log', 'text'],
  ['.md', 'markdown'],
  ['.json', 'json'],
  ['.ts', 'typescript'],
  ['.tsx', 'tsx'],
  ['.js', 'javascript'],
  ['.mjs', 'javascript'],
  ['.css', 'css'],
  ['.html', 'markup'],
  ['.yml', 'yaml'],
  ['.yaml', 'yaml'],
  ['.sh', 'bash'],
]);

export const previewExtension = (name: string | null | undefined): string =>
  /\.[^.]*$/.exec(name?.toLowerCase() ?? '')?.[0] ?? '';

export const previewLanguage = (name: string): string =>
  PREVIEW_LANGUAGE_BY_EXT.get(previewExtension(name)) ?? 'text';

export function resolvePreviewType(mime: string | null | undefined, name: string): PreviewKind {
  const type = mime?.toLowerCase() ?? '';
  if (type.startsWith('image/')) return 'image';
  if (type.startsWith('video/')) return 'video';
  if (type === 'application/pdf') return 'pdf';
  if (type === 'text/csv') return 'refuse';
  return type.startsWith('text/') || PREVIEW_LANGUAGE_BY_EXT.has(previewExtension(name)) ? 'text' : 'refuse';
}

export const isWithinPreviewSize = (bytes: unknown): boolean =>
  isFiniteNum(bytes) && bytes >= 0 && bytes <= MAX_PREVIEW_BYTES;

/** A line feed at the very end starts no line of its own. */
export const countPreviewLines = (text: string | null | undefined): number =>
  text ? text.replace(/\n$/, '').split('\n').length : 0;

const previewOriginWord = (origin: string | null | undefined): string =>
  origin === 'user' ? 'you sent this' : 'generated';

export interface PreviewInfo {
  width?: number;
  height?: number;
  size?: number;
  origin?: string;
  lines?: number;
  language?: string;
}

export function formatPreviewFooter(kind: PreviewKind, info: PreviewInfo): string {
  const { width = 0, height = 0, size = 0, origin, lines = 0, language = 'text' } = info;
  const bytes = formatBytes(size);
  switch (kind) {
    case 'image':
      return [`${width} × ${height}`, bytes, previewOriginWord(origin)].join(' · ');
    case 'video':
      return [bytes, previewOriginWord(origin)].join(' · ');
    case 'pdf':
      return bytes;
    default:
      return `${countOf(lines, 'line')} · ${language}`;
  }
}

export type ViewableKind = 'image' | 'video' | 'pdf';

const MEDIA_TYPES = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.svg', 'image/svg+xml'],
  ['.ico', 'image/x-icon'],
  ['.bmp', 'image/bmp'],
  ['.avif', 'image/avif'],
  ['.mp4', 'video/mp4'],
  ['.webm', 'video/webm'],
  ['.mov', 'video/quicktime'],
  ['.m4v', 'video/mp4'],
  ['.pdf', 'application/pdf'],
]);

/** The type of a picture, film or PDF, as far as its name tells it. */
export const mediaTypeOfName = (name: string): string | undefined => MEDIA_TYPES.get(previewExtension(name));

const viewableKind = (type: string | null | undefined): ViewableKind | null =>
  /^application\/pdf/i.test(type ?? '') ? 'pdf' : mediaKindFromMime(type);

/** The content type decides; where it tells nothing, the name. */
export const mediaKindOf = (contentType: string | null | undefined, name: string): ViewableKind | null =>
  viewableKind(contentType) ?? viewableKind(mediaTypeOfName(name));
