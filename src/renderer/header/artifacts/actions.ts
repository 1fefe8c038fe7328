/** Saving an artifact, and handing it to the composer. Its content lies in its address, on the web, or on the box. */
import type { ArtifactItem } from '../../../shared/box-services.ts';
import { getBreloPreload } from '../../foundation/bridge.ts';
import { raisePageEvent } from '../../foundation/page-events.ts';
import { useStore } from '../../foundation/store/store.ts';
import { decodeDataUri } from '../../rules/base64.ts';
import { isDataUrl } from '../../transcript/media/load-artifact.ts';
import { peekWhole } from '../../transcript/media/peek.ts';
import { saveToDownloads } from '../../transcript/media/save.ts';

async function artifactToBlob({ href }: ArtifactItem): Promise<Blob | null> {
  if (isDataUrl(href)) {
    const decoded = decodeDataUri(href);
    return decoded && new Blob([decoded.bytes], { type: decoded.mime });
  }
  // The box's token is for the box alone.
  const reply = await (/^https?:\/\//.test(href) ? fetch(href) : peekWhole(href));
  return reply.ok ? reply.blob() : null;
}

async function contentOf(artifact: ArtifactItem, verb: string): Promise<Blob | null> {
  const blob = await artifactToBlob(artifact).catch(() => null);
  if (!blob)
    useStore.getState().pushAppToast({ tone: 'error', message: `Couldn't ${verb} ${artifact.label}.` });
  return blob;
}

export async function downloadArtifact(artifact: ArtifactItem): Promise<void> {
  const { href, label } = artifact;
  if (getBreloPreload()?.downloadFileToDownloads && href && !isDataUrl(href)) return saveToDownloads(href);
  const blob = await contentOf(artifact, 'save');
  if (!blob) return;
  const url = URL.createObjectURL(blob);
  const link = Object.assign(document.createElement('a'), { href: url, download: label, rel: 'noreferrer' });
  link.click();
  setTimeout(() => URL.revokeObjectURL(url));
  // The browser saves it, and in our window shows nothing of that.
  useStore.getState().pushAppToast({ message: `Saving ${label} to Downloads` });
}

export async function attachArtifact(artifact: ArtifactItem, sessionId: string): Promise<void> {
  const blob = await contentOf(artifact, 'attach');
  if (!blob) return;
  const file = new File([blob], artifact.label, { type: artifact.mime ?? 'application/octet-stream' });
  raisePageEvent('brelo-attach-files', { sessionId, files: [file] });
}
