/** Shows one file of a list over the whole window. */
import { ChevronLeft, ChevronRight, Download, Paperclip, X } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { useClickBeside } from '../../foundation/kit/click-beside.ts';
import { useFocusTrap } from '../../foundation/kit/focus-trap.ts';
import { Spin } from '../../foundation/kit/progress.tsx';
import { once } from '../../foundation/kit/stray-presses.ts';
import type { PreviewRequest } from '../../foundation/page-events.ts';
import { formatBytes } from '../../rules/format.ts';
import { ColouredCodeBlock } from '../text/coloured-code-block.tsx';
import styles from './artifact-preview.module.css';
import { artifactForPath, type LoadedArtifact, loadArtifact, type Previewable } from './load-artifact.ts';
import { PdfViewer } from './pdf-viewer.tsx';
import { formatPreviewFooter, resolvePreviewType } from './preview.ts';
import { PreviewMediaBody } from './preview-media-body.tsx';
import { saveToDownloads } from './save.ts';
import { useLoad } from './use-peeked-media.ts';

const FAILED: LoadedArtifact = { status: 'error' };
/** The address of a pasted picture is the picture itself. */
const TOOLTIP_MAX_CHARS = 1024;

/** The body and the footer. Keyed by its artifact. */
function Contents({ artifact, onDownload }: { artifact: Previewable; onDownload: () => void }) {
  const { label, href, mime, origin, line } = artifact;
  const kind = resolvePreviewType(mime, label);
  // An object address made by loadArtifact lasts only until this signal aborts, so it must not be
  // kept beyond this load.
  const loaded = useLoad(`${kind} ${href}`, signal => loadArtifact(artifact, kind, signal), FAILED);
  // Only pictures report their size, once loaded. Until then, and for films, the footer is given 0
  // by 0.
  const [dims, setDims] = useState({ width: 0, height: 0 });
  // Nothing sets this back: the key on href in ArtifactPreview mounts a fresh Contents for the
  // next file. Neighbours with the same href would share one instance, and this state with it.
  const [isBroken, setBroken] = useState(false);
  const shown = isBroken ? FAILED : loaded;

  // A text takes the focus as soon as it is there, so that the keys scroll it, unless the user has moved to a button.
  const room = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const text = shown.status === 'ready' && room.current?.querySelector('pre');
    if (!text) return;
    // A pre can't take the focus without a tab index, so this comes before the call to focus.
    text.tabIndex = 0;
    if (line) text.scrollTop = (line - 1) * Number.parseFloat(getComputedStyle(text).lineHeight);
    // The layer or the page's body contains the text, so the focus moves on into it; a focused
    // button doesn't, and keeps it.
    if (document.activeElement?.contains(text)) text.focus();
  }, [shown.status, line]);

  function body() {
    if (shown.status === 'loading') return <Spin size={18} />;
    if (shown.status !== 'ready') {
      return (
        <>
          <p role="alert">
            {shown.status === 'too-large'
              ? `Too large to preview — ${formatBytes(shown.size)}`
              : 'Couldn’t load this file to preview.'}
          </p>
          <Button tone="default" size="lg" onClick={onDownload}>
            Download
          </Button>
        </>
      );
    }
    // The branches go by the kind that came back, not the one asked for: loadArtifact returns a
    // data address as an image whatever kind was resolved, unless that was "refuse".
    if (shown.kind === 'text') return <ColouredCodeBlock lang={shown.language} body={shown.text} />;
    if (shown.kind === 'pdf') return <PdfViewer url={shown.url} label={label} />;
    return (
      <PreviewMediaBody
        kind={shown.kind}
        url={shown.url}
        label={label}
        onDims={(width, height) => setDims({ width, height })}
        onError={() => setBroken(true)}
      />
    );
  }

  return (
    <>
      <div ref={room} className={styles.body} data-kind={shown.status === 'ready' ? shown.kind : undefined}>
        {body()}
      </div>
      <div className={styles.foot}>
        {shown.status === 'ready' && formatPreviewFooter(kind, { ...shown, ...dims, origin })}
      </div>
    </>
  );
}

/**
 * Generic, so that the callbacks get the caller's own items back with whatever fields they have
 * beyond Previewable.
 */
interface ArtifactPreviewProps<A> {
  artifacts: readonly A[];
  /** Which one shows first. */
  index: number;
  onClose: () => void;
  onDownload: (artifact: A) => void;
  onAttach?: ((artifact: A) => void) | null;
}

export function ArtifactPreview<A extends Previewable>(props: ArtifactPreviewProps<A>) {
  const { artifacts, index, onClose, onDownload, onAttach } = props;
  // The index prop counts only on mounting; a later change of it doesn't move the preview.
  const [wanted, setWanted] = useState(index);
  // Index 9 in a list of four gives 3. An empty list gives 0, where there is no artifact, and
  // nothing renders. A list that shrinks while open is covered too.
  const position = Math.max(0, Math.min(wanted, artifacts.length - 1));
  const artifact = artifacts[position];
  // State rather than refs: the elements are null in the first render, and setting them renders
  // again, so that the hooks below get the real ones.
  const [layer, setLayer] = useState<HTMLElement | null>(null);
  const [panel, setPanel] = useState<HTMLElement | null>(null);
  const beside = useClickBeside(panel, onClose);
  useFocusTrap(layer, true, onClose);
  // Key presses reach onKeyDown only from inside the layer. This runs again only for a new layer
  // element, so turning to another file doesn't go through here.
  useEffect(() => layer?.focus(), [layer]);
  // Must stay below the hooks, which have to run in the same order in every render.
  if (!artifact) return null;

  const turn = (step: -1 | 1) => {
    if (!artifacts[position + step]) return;
    // What has the focus may go with this artifact, and the keys with it.
    const staysFocused = artifacts[position + 2 * step] && !panel?.contains(document.activeElement);
    // The focus stays put only if it is outside the panel and a file lies beyond the next one.
    // Going back from position 1 to 0 looks at -1, finds nothing, and so the previous button is
    // about to vanish; the layer takes the focus before it does.
    if (!staysFocused) layer?.focus();
    // Counts from the clamped position. With index 9 of four files, a step back from wanted would
    // give 8, which clamps to 3 again and shows no change.
    setWanted(position + step);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape') {
      // React passes events from a portal on to the component's parents, so without this an Escape
      // would reach their key handlers as well.
      event.stopPropagation();
      onClose();
    }
    const step = event.key === 'ArrowLeft' ? -1 : event.key === 'ArrowRight' ? 1 : 0;
    // At either end of the list the key is left alone and keeps its default action.
    if (!step || !artifacts[position + step]) return;
    event.preventDefault();
    turn(step);
  };
  const turner = (step: -1 | 1, label: string, Icon: typeof ChevronLeft) =>
    artifacts[position + step] && (
      <IconButton
        hook={step < 0 ? styles.previous : styles.next}
        label={label}
        icon={<Icon size={16} />}
        onClick={(event: MouseEvent) => {
          // The button lies in the layer but outside the panel, so its click would otherwise
          // bubble to the handlers that the layer carries.
          event.stopPropagation();
          turn(step);
        }}
      />
    );

  return createPortal(
    <div
      ref={setLayer}
      role="dialog"
      aria-modal="true"
      aria-label={`Preview ${artifact.label}`}
      tabIndex={-1}
      className={styles.layer}
      onKeyDown={onKeyDown}
      {...beside}
    >
      <div ref={setPanel} className={styles.panel}>
        <div className={styles.head}>
          <code title={artifact.href.slice(0, TOOLTIP_MAX_CHARS)}>{artifact.label}</code>
          {onAttach && (
            <IconButton
              label="Attach"
              icon={<Paperclip size={16} />}
              onClick={once(() => onAttach(artifact))}
            />
          )}
          <IconButton
            label="Download"
            icon={<Download size={16} />}
            onClick={once(() => onDownload(artifact))}
          />
          <IconButton label="Close preview" title="Close" icon={<X size={16} />} onClick={onClose} />
        </div>
        <Contents key={artifact.href} artifact={artifact} onDownload={() => onDownload(artifact)} />
      </div>
      {turner(-1, 'Previous artifact', ChevronLeft)}
      {turner(1, 'Next artifact', ChevronRight)}
    </div>,
    document.body,
  );
}

/** The preview of one file of the box. */
export const PathPreview = ({ file, onClose }: { file: PreviewRequest; onClose: () => void }) => (
  <ArtifactPreview
    artifacts={[artifactForPath(file)]}
    index={0}
    onClose={onClose}
    onDownload={({ href }) => void saveToDownloads(href)}
  />
);
