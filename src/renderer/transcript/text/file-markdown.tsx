/** A markdown file of the box: its relative links and pictures lead to the files beside it, its headings have ids. */
import { createContext, type MouseEvent, memo, type ReactNode, use, useEffect, useState } from 'react';
import rehypeSlug from 'rehype-slug';
import { ExternalLink } from '../../foundation/markdown/external-link.tsx';
import { markdownElements } from '../../foundation/markdown/markdown.tsx';
import styles from './file-markdown.module.css';
import { PROSE_VIEWS, Prose } from './markdown.tsx';
import { ExplorerOwnerContext } from './resolve-paths.ts';

/** Both take the address as the file has it. */
export interface MdFileContext {
  openLink: (href: string) => void;
  resolveImage: (src: string) => Promise<string | null>;
}

const FileContext = createContext<MdFileContext>(null!);

const HAS_SCHEME = /^[a-z][a-z\d+.-]*:/i;

function MdAnchor({ href, children }: { href?: string; children?: ReactNode }) {
  const { openLink } = use(FileContext);
  if (!href || HAS_SCHEME.test(href)) return <ExternalLink href={href}>{children}</ExternalLink>;
  const open = (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    openLink(href);
  };
  return (
    <a href={href} className={styles.link} onClick={open} onAuxClick={event => event.preventDefault()}>
      {children}
    </a>
  );
}

function RelativeImage({ src, alt }: { src: string; alt: string }) {
  const { resolveImage } = use(FileContext);
  const [resolved, setResolved] = useState<{ src: string; url: string | null } | null>(null);
  useEffect(() => {
    let isWanted = true;
    void resolveImage(src)
      .catch(() => null)
      .then(url => isWanted && setResolved({ src, url }));
    return () => {
      isWanted = false;
    };
  }, [src, resolveImage]);
  const url = resolved?.src === src && resolved.url;
  return url ? <img src={url} alt={alt} /> : <span className={styles.alt}>{alt}</span>;
}

/** A picture from the web would tell its server who reads the file, so it becomes a link. */
function MdImage({ src, alt = '' }: { src?: string; alt?: string }) {
  if (!src) return alt;
  if (HAS_SCHEME.test(src)) return <ExternalLink href={src}>{alt || src}</ExternalLink>;
  return <RelativeImage src={src} alt={alt} />;
}

const ELEMENTS = markdownElements({ ...PROSE_VIEWS, Link: MdAnchor, Image: MdImage });
const MD_VIEW_PLUGINS_FILE = [rehypeSlug];

interface FileMarkdownProps {
  text: string;
  /** Keep it the same object, or every picture is asked for again. */
  fileContext: MdFileContext;
}

export const FileMarkdown = memo(function FileMarkdown({ text, fileContext }: FileMarkdownProps) {
  return (
    <ExplorerOwnerContext value={null}>
      <FileContext value={fileContext}>
        <Prose text={text} elements={ELEMENTS} viewPlugins={MD_VIEW_PLUGINS_FILE} />
      </FileContext>
    </ExplorerOwnerContext>
  );
});
