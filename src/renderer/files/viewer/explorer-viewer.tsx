/** One file of the box, to read: as code, as rendered markdown, as a picture or a film, or why it can't be. */
import { FolderTree } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import type { FileTarget } from '../../foundation/explorer-layout.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Segmented } from '../../foundation/kit/form.tsx';
import { Pill } from '../../foundation/kit/labels.tsx';
import { Callout } from '../../foundation/kit/notes.tsx';
import { PREVIEW_PATH_EVENT, raisePageEvent } from '../../foundation/page-events.ts';
import { basename } from '../../rules/paths.ts';
import { PreviewMediaBody } from '../../transcript/media/preview-media-body.tsx';
import { usePeekedMedia } from '../../transcript/media/use-peeked-media.ts';
import type { ExplorerOwner } from '../../transcript/text/resolve-paths.ts';
import { CodeViewer } from './code-viewer.tsx';
import styles from './explorer-viewer.module.css';
import { FileBar } from './file-bar.tsx';
import { FileFooter } from './file-footer.tsx';
import { BinaryFile, BrokenMedia, FailureView, LoadingBody, StateColumn, TooLarge } from './file-states.tsx';
import { setMdView, useMdView } from './md-view.ts';
import { RenderedFile } from './rendered-file.tsx';
import { useFile } from './use-file.ts';

/**
 * The limit itself still counts as small: markdown of 50,000 characters can be rendered, with
 * 50,001 it is shown as source under a note, and the switch between the views is gone.
 */
const LARGE_MARKDOWN_CHARS = 50_000;
/**
 * The ids are the very values that the chosen view takes; "as const" keeps them literal for the
 * switch's types.
 */
const MARKDOWN_VIEWS = [
  { id: 'rendered', label: 'Rendered' },
  { id: 'source', label: 'Source' },
] as const;

interface ViewerProps {
  /**
   * Its cwd is the base of the relative path that can be copied. Rendered markdown gets the whole
   * owner.
   */
  owner: ExplorerOwner;
  root: string;
  /** Moves on whenever the file may have changed. */
  refreshKey: number;
}

/** Another path starts from nothing; other lines of the same one keep the view. */
export const ExplorerViewer = ({ file, ...props }: ViewerProps & { file?: FileTarget }) =>
  file ? (
    <FileView key={file.abs} file={file} {...props} />
  ) : (
    <div className={styles.viewer}>
      <StateColumn
        icon={FolderTree}
        title="No file open"
        detail="Click a file path in the conversation, or open the tree"
      />
    </div>
  );

/** Lines can be marked only in the source, and headings are places of the page, until the user chooses. */
function useMarkdownView(file: FileTarget) {
  const preferred = useMdView();
  // The target for which the user last chose a view, compared by identity. Another target object,
  // even for the same path, lets its own needs win again.
  const [chosenAt, setChosenAt] = useState<FileTarget>();
  const choose = (view: typeof preferred) => {
    setChosenAt(file);
    setMdView(view);
  };
  const needed = file.section ? 'rendered' : file.line && 'source';
  return [(chosenAt !== file && needed) || preferred, choose] as const;
}

/**
 * Everything shown follows from the outcome of useFile: the body by its status, and the bar, the
 * note and the footer beside it. The caller keys this by path, so the state below is kept for
 * other lines of one file and starts anew for another file.
 */
function FileView({ owner, root, file, refreshKey }: ViewerProps & { file: FileTarget }) {
  const { abs } = file;
  const name = basename(abs);
  const { outcome, mtimeMs, updated, mediaVersion, retry } = useFile(abs, refreshKey);
  // Reported by the picture or film once its size is known, and shown in the footer.
  const [dims, setDims] = useState<string>();
  const [mdView, chooseView] = useMarkdownView(file);

  // Only the end of the name decides, in any case: README.MD counts, notes.mdx does not.
  const isMarkdown = outcome?.status === 'text' && /\.(md|markdown)$/i.test(name);
  const canRender = isMarkdown && outcome.text.length <= LARGE_MARKDOWN_CHARS;
  // Text that can't be rendered is shown as code whatever view is preferred, so this, not mdView,
  // tells what is on the screen.
  const showsCode = outcome?.status === 'text' && !(canRender && mdView === 'rendered');

  const own = useRef<HTMLDivElement>(null);
  // Whoever has opened it reads it by keys. Those of the explorer work on also when the agent deletes it.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of them has another text, or none.
  useEffect(() => {
    // An element contains itself, so this goes on when the focus is on the viewer or on something
    // around it, such as the body, where it falls when the focused element is removed. Focus in a
    // field elsewhere, or on a button within the viewer, is left alone.
    const viewer = own.current!;
    if (!document.activeElement?.contains(viewer)) return;
    // The code widget is made in a layout effect, which runs before this one, so its content can
    // be found already. Bodies with neither element leave the focus on the viewer itself, which
    // takes it through its tabIndex of -1.
    (viewer.querySelector<HTMLElement>('.cm-content, article') ?? viewer).focus({ preventScroll: true });
  }, [outcome?.status, showsCode]);

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const { metaKey, ctrlKey, shiftKey, key } = event;
    // With Shift held the key arrives as "V", hence the lower case. Where there is nothing to
    // switch, the browser keeps the shortcut.
    if (!canRender || !(metaKey || ctrlKey) || !shiftKey || key.toLowerCase() !== 'v') return;
    event.preventDefault();
    // What has the focus now may be about to go.
    event.currentTarget.focus();
    // The switch changes showsCode, and the effect above then moves the focus from the viewer into
    // the new body.
    chooseView(showsCode ? 'rendered' : 'source');
  };

  function body(): ReactNode {
    switch (outcome?.status) {
      // There is no outcome yet.
      case undefined:
        return <LoadingBody />;
      case 'empty':
        return <p className={styles.empty}>Empty file</p>;
      case 'too-large':
        return <TooLarge abs={abs} size={outcome.size} />;
      case 'binary':
        return <BinaryFile abs={abs} />;
      case 'failed':
        return <FailureView reason={outcome.reason} abs={abs} onRetry={retry} />;
      case 'media':
        // A PDF isn't drawn here. Taking it out first also narrows the kind to the two that
        // MediaView accepts.
        if (outcome.kind === 'pdf') return <OpenPreview abs={abs} />;
        return (
          <MediaView abs={abs} kind={outcome.kind} version={mediaVersion} onDims={setDims} onRetry={retry} />
        );
      case 'text':
        if (!showsCode) return <RenderedFile file={file} text={outcome.text} owner={owner} />;
        return <CodeViewer text={outcome.text} filename={name} target={file} />;
    }
  }

  // The lines go to the bar and the footer only while code is shown, as rendered text has no
  // marked lines that they could name.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it hears a key from anywhere within.
    <div ref={own} className={styles.viewer} tabIndex={-1} onKeyDown={onKeyDown}>
      <FileBar file={showsCode ? file : { abs }} root={root} cwd={owner.cwd} outcome={outcome}>
        {canRender && (
          <Segmented
            label="Markdown view"
            hook={styles.views}
            options={MARKDOWN_VIEWS}
            value={mdView}
            onChange={chooseView}
          />
        )}
        {updated && <Pill tone="neutral">Updated</Pill>}
      </FileBar>
      {isMarkdown && !canRender && (
        <div className={styles.large}>
          <Callout tone="info" size="note">
            Large file — showing source
          </Callout>
        </div>
      )}
      {body()}
      {(outcome?.status === 'text' || outcome?.status === 'media') && (
        <FileFooter
          name={name}
          outcome={outcome}
          dims={dims}
          line={showsCode ? file.line : undefined}
          mtimeMs={mtimeMs}
        />
      )}
    </div>
  );
}

const OpenPreview = ({ abs }: { abs: string }) => (
  <div className={styles.state}>
    <Button tone="default" onClick={() => raisePageEvent(PREVIEW_PATH_EVENT, { path: abs })}>
      Open preview
    </Button>
  </div>
);

interface MediaViewProps {
  abs: string;
  kind: 'image' | 'video';
  version: number;
  onDims: (dims: string) => void;
  onRetry: () => void;
}

function MediaView({ abs, kind, version, onDims, onRetry }: MediaViewProps) {
  const media = usePeekedMedia(abs, version);
  // The address that failed, not a mere flag: when the file changes and another address comes, it
  // is tried without any reset.
  const [brokenUrl, setBrokenUrl] = useState<string>();
  if (media.status === 'loading') return <LoadingBody />;
  if (media.status === 'failed') return <FailureView reason={media.reason} abs={abs} onRetry={onRetry} />;
  if (media.url === brokenUrl) return <BrokenMedia abs={abs} />;
  return (
    <div className={styles.media}>
      <PreviewMediaBody
        kind={kind}
        url={media.url}
        label={basename(abs)}
        onDims={(width, height) => onDims(`${width} × ${height}`)}
        onError={() => setBrokenUrl(media.url)}
      />
    </div>
  );
}
