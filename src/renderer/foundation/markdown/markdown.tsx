/**
 * Markdown as boxes and agents write it; HTML in it stays text. Folders that know more of what is written, such as
 * which words are files, bring their own views and transforms.
 */

import { type ComponentType, memo, type ReactNode, useEffect, useMemo, useState } from 'react';
import Markdown, { type Components, type ExtraProps, type Options } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { styleForWords } from '../kit/endless-words.ts';
import { isTangled, readsAlikeInPieces, splitBlocks } from './blocks.ts';
import { CodeBlock, type CodeBlockProps } from './code-block.tsx';
import { ExternalLink } from './external-link.tsx';
import styles from './markdown.module.css';
import { useUnhurried } from './unhurried.ts';

/** Parsing a longer text would hold up the page. */
export const MARKDOWN_MAX_CHARS = 50_000;
/** After so long without a change, a text counts as finished. */
const FINISHED_MS = 500;

type Element = NonNullable<ExtraProps['node']>;

const textOf = (node: Element['children'][number]): string =>
  'children' in node ? node.children.map(textOf).join('') : node.value;

interface MarkdownViews {
  InlineCode: ComponentType<{ text: string }>;
  CodeBlock: ComponentType<CodeBlockProps>;
  Link: ComponentType<{ href?: string; children?: ReactNode }>;
  Image: ComponentType<{ src?: string; alt?: string }>;
}

const VIEWS: MarkdownViews = {
  InlineCode: ({ text }) => <code>{text}</code>,
  CodeBlock,
  Link: ExternalLink,
  Image: ({ src, alt = '' }) => (src ? <img src={src} alt={alt} /> : alt),
};

/** How each element is drawn. Make it once, outside of any view. */
export function markdownElements(views: Partial<MarkdownViews>): Components {
  const { InlineCode, CodeBlock, Link, Image } = { ...VIEWS, ...views };
  return {
    code: ({ node }) => <InlineCode text={textOf(node!)} />,
    pre: ({ node, children }) => {
      const code = node?.children[0];
      if (code?.type !== 'element' || code.tagName !== 'code') return <pre>{children}</pre>;
      const [className] = [code.properties.className].flat();
      const lang = /^language-([\w-]+)/.exec(String(className))?.[1];
      return <CodeBlock lang={lang} body={textOf(code)} />;
    },
    a: ({ href, children }) => <Link href={href}>{children}</Link>,
    img: ({ src, alt }) => <Image src={typeof src === 'string' ? src : undefined} alt={alt} />,
    table: ({ children }) => (
      <div className={styles.table}>
        <table dir="auto">{children}</table>
      </div>
    ),
    // Their marks stand on the side where their first item begins.
    ul: ({ node: _, ...list }) => <ul dir="auto" {...list} />,
    ol: ({ node: _, ...list }) => <ol dir="auto" {...list} />,
    blockquote: ({ children }) => <blockquote dir="auto">{children}</blockquote>,
    // Agents write tables with an empty head only to get a grid.
    thead: ({ node, children }) => (textOf(node!).trim() === '' ? null : <thead>{children}</thead>),
    // These two leave out the columns' alignment.
    th: ({ children }) => <th>{children}</th>,
    td: ({ children }) => <td>{children}</td>,
  };
}

const ELEMENTS = markdownElements({});
const TREE_PLUGINS: Options['remarkPlugins'] = [remarkGfm];

/** Text as it was written, for what is no markdown or too much of it. */
export const PlainText = ({ children }: { children?: ReactNode }) => (
  <pre className={styles.plain}>{children}</pre>
);

interface ParsingProps {
  /** These, too, have to be the same objects each time, or the text is parsed anew. */
  elements?: Components;
  treePlugins?: Options['remarkPlugins'];
  viewPlugins?: Options['rehypePlugins'];
  urlTransform?: Options['urlTransform'];
}

type PieceProps = ParsingProps & { text: string };

const ParsedPiece = memo(function ParsedPiece({
  text,
  elements = ELEMENTS,
  treePlugins = TREE_PLUGINS,
  viewPlugins,
  urlTransform,
}: PieceProps) {
  if (isTangled(text)) return <PlainText>{text}</PlainText>;
  return (
    <Markdown
      remarkPlugins={treePlugins}
      rehypePlugins={viewPlugins}
      components={elements}
      urlTransform={urlTransform}
    >
      {text}
    </Markdown>
  );
});

const Piece = memo(function Piece({ text, ...parsing }: PieceProps) {
  return <ParsedPiece text={useUnhurried(text)} {...parsing} />;
});

function useIsFinished(text: string): boolean {
  const [finished, setFinished] = useState(text);
  useEffect(() => {
    if (finished === text) return;
    const timer = setTimeout(() => setFinished(text), FINISHED_MS);
    return () => clearTimeout(timer);
  }, [finished, text]);
  return finished === text;
}

export const MarkdownBody = memo(function MarkdownBody({ text, ...parsing }: PieceProps) {
  const [first] = useState(text);
  const isFinished = useIsFinished(text);
  const isTooLong = text.length > MARKDOWN_MAX_CHARS;
  // Pieces that are right stay: drawing them anew would take away what the reader has selected.
  const isMiscut = useMemo(
    () => isFinished && text !== first && !isTooLong && !readsAlikeInPieces(text),
    [isFinished, text, first, isTooLong],
  );
  if (isTooLong) return <PlainText>{text}</PlainText>;
  // What is done to the drawn tree, such as numbering equal headings, has to see all of it.
  const isWhole = text === first || isMiscut || parsing.viewPlugins !== undefined;
  return (
    <div className={styles.markdown} style={styleForWords(text)}>
      {(isWhole ? [text] : splitBlocks(text)).map((piece, index) => (
        <Piece key={isMiscut ? 'whole' : index} text={piece} {...parsing} />
      ))}
    </div>
  );
});
