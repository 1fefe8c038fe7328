/** What the preview shows of one artifact. */
import type { ArtifactItem } from '../../../shared/box-services.ts';
import type { PreviewRequest } from '../../foundation/page-events.ts';
import { basename } from '../../rules/paths.ts';
import { fetchMeasuredBlob } from './peek.ts';
import {
  countPreviewLines,
  MAX_PREVIEW_BYTES,
  mediaTypeOfName,
  type PreviewKind,
  previewLanguage,
  type ViewableKind,
} from './preview.ts';
import { objectUrlUntil } from './use-peeked-media.ts';

/** What the preview needs to know of an artifact. */
export type Previewable = Pick<ArtifactItem, 'label' | 'href' | 'mime' | 'origin'> & {
  /** Of a text, the line to show first. */
  line?: number;
};

export type LoadedArtifact =
  | { status: 'too-large'; size: number }
  | { status: 'error' }
  | { status: 'ready'; kind: ViewableKind; url: string; size: number }
  | { status: 'ready'; kind: 'text'; text: string; lines: number; language: string };

export const isDataUrl = (href: string): boolean => href.startsWith('data:');

/** For a file of which no more than its path may be known. */
export const artifactForPath = ({ path, line, label, mime }: PreviewRequest): Previewable => ({
  line,
  label: label ?? basename(path),
  href: path,
  mime: mime ?? mediaTypeOfName(basename(path)),
  origin: 'agent',
});

/** An address that it makes lasts until the signal aborts. */
export async function loadArtifact(
  { href, label }: Previewable,
  kind: PreviewKind,
  signal: AbortSignal,
): Promise<LoadedArtifact> {
  if (kind === 'refuse') return { status: 'error' };
  if (isDataUrl(href)) return { status: 'ready', kind: 'image', url: href, size: href.length };
  const read = await fetchMeasuredBlob(href, { signal });
  if (!read.ok) {
    if (read.reason !== 'too-large') return { status: 'error' };
    return { status: 'too-large', size: read.size ?? MAX_PREVIEW_BYTES + 1 };
  }
  if (kind === 'text') {
    const text = await read.blob.text();
    return { status: 'ready', kind, text, lines: countPreviewLines(text), language: previewLanguage(label) };
  }
  // A PDF is embedded. Had the box called it HTML, it would run as a page with our origin.
  const blob = kind === 'pdf' ? new Blob([read.blob], { type: 'application/pdf' }) : read.blob;
  return { status: 'ready', kind, url: objectUrlUntil(signal, blob), size: blob.size };
}
