/*
 * Shows markdown as a scrolling page whose pictures and links are resolved against the file's own
 * folder. The article's ref is shared by three jobs: jumping to headings, keeping the reader's
 * place and limiting select-all. Links and pictures reach the markdown through one memoized
 * context, which changes with the folder or the owner but not with the text.
 */
import { type KeyboardEvent, useEffect, useMemo, useRef } from 'react';
import { boxApi } from '../../foundation/api.ts';
import type { FileTarget } from '../../foundation/explorer-layout.ts';
import { basename, dirname, percentDecoded } from '../../rules/paths.ts';
import { createImageResolver } from '../../transcript/media/image-resolver.ts';
import { FileMarkdown, type MdFileContext } from '../../transcript/text/file-markdown.tsx';
import type { ExplorerOwner } from '../../transcript/text/resolve-paths.ts';
import styles from './explorer-viewer.module.css';
import { goToSection, openLinkedFile } from './follow-link.ts';
import { usePagePlace } from './reading-places.ts';

interface RenderedFileProps {
  file: FileTarget;
  text: string;
  owner: ExplorerOwner;
}

/** The browser would take sidebar and chat along. */
function selectPage(event: KeyboardEvent<HTMLElement>): void {
  const { key, ctrlKey, metaKey, altKey, shiftKey, currentTarget } = event;
  // Lower-casing covers Caps Lock. With Alt or Shift held, the keys keep their usual meaning.
  if (key.toLowerCase() !== 'a' || !(ctrlKey || metaKey) || altKey || shiftKey) return;
  event.preventDefault();
  getSelection()?.selectAllChildren(currentTarget);
}

/** A markdown file as a page, with the pictures and the files beside it. */
export function RenderedFile({ file, text, owner }: RenderedFileProps) {
  const { abs, section } = file;
  const folder = dirname(abs);
  const page = useRef<HTMLElement>(null);
  // Bound to the folder alone, so a change of the text keeps the resolver. `boxApi()` is called
  // inside the function because the API object can be replaced meanwhile.
  const images = useMemo(
    () => createImageResolver(folder, input => boxApi().fsResolvePaths(input)),
    [folder],
  );
  // `dispose` is the effect's cleanup: it runs when another folder brings a new resolver, and on
  // unmount.
  useEffect(() => images.dispose, [images]);
  const fileContext = useMemo<MdFileContext>(
    () => ({
      resolveImage: images.resolveImage,
      // "#costs" scrolls within this page; "other.md#costs" is looked up from the folder and
      // opened.
      openLink: href =>
        href.startsWith('#')
          ? goToSection(page.current!, percentDecoded(href.slice(1)))
          : void openLinkedFile(folder, href, owner),
    }),
    [images, folder, owner],
  );
  // The element is handed over as a function because the ref is still null during the first
  // render. The section counts only while no place is kept for this target.
  usePagePlace(
    () => page.current!,
    file,
    () => section && goToSection(page.current!, section),
  );
  return (
    <article
      ref={page}
      className={styles.rendered}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll it.
      tabIndex={0}
      aria-label={basename(abs)}
      onKeyDown={selectPage}
    >
      <FileMarkdown text={text} fileContext={fileContext} />
    </article>
  );
}
