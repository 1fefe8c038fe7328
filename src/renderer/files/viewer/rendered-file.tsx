import { useEffect, useMemo, useRef } from 'react';
import { boxApi } from '../../foundation/api.ts';
import { basename, dirname } from '../../rules/paths.ts';
import { createImageResolver } from '../../transcript/media/image-resolver.ts';
import { FileMarkdown, type MdFileContext } from '../../transcript/text/file-markdown.tsx';
import type { ExplorerOwner } from '../../transcript/text/resolve-paths.ts';
import styles from './explorer-viewer.module.css';
import { goToSection, openLinkedFile } from './follow-link.ts';

/** A markdown file as a page, with the pictures and the files beside it. */
export function RenderedFile({ abs, text, owner }: { abs: string; text: string; owner: ExplorerOwner }) {
  const folder = dirname(abs);
  const page = useRef<HTMLElement>(null);
  const images = useMemo(
    () => createImageResolver(folder, input => boxApi().fsResolvePaths(input)),
    [folder],
  );
  useEffect(() => images.dispose, [images]);
  const fileContext = useMemo<MdFileContext>(
    () => ({
      resolveImage: images.resolveImage,
      openLink: href =>
        href.startsWith('#') ? goToSection(page.current!, href) : void openLinkedFile(folder, href, owner),
    }),
    [images, folder, owner],
  );
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keys scroll it.
    <article ref={page} className={styles.rendered} tabIndex={0} aria-label={basename(abs)}>
      <FileMarkdown text={text} fileContext={fileContext} />
    </article>
  );
}
