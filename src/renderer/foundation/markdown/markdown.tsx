/**
 * Markdown as boxes and agents write it; HTML in it stays text. Folders that know more of what is written, such as
 * which words are files, bring their own views and transforms.
 */
import { type ComponentType, memo, type ReactNode } from 'react';
import Markdown, { type Components, type ExtraProps, type Options } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { CodeBlock, type CodeBlockProps } from './code-block.tsx';
import { ExternalLink } from './external-link.tsx';
import styles from './markdown.module.css';

/** Parsing a longer text would hold up the page. */
const MARKDOWN_MAX_CHARS = 50_000;

type Element = NonNullable<ExtraProps['node']>;

const textOf = (node: Element['children'][number]): string =>
  'children' in node ? node.children.map(textOf).join('') : node.value;

export interface MarkdownViews {
  InlineCode: ComponentType<{ text: string }>;
  CodeBlock: ComponentType<CodeBlockProps>;
  Link: ComponentType<{ href?: string; children?: ReactNode }>;
  Image: ComponentType<{ src?: string; alt?: string }>;
}

const VIEWS: MarkdownViews = {
  InlineCode: ({ text }) => <code>{text}</code>,
  CodeBlock,
  Link: ExternalLink,
  Image: ({ src, alt = '' }) => <img src={src} alt={alt} />,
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
        <table>{children}</table>
      </div>
    ),
    // Agents write tables with an empty head only to get a grid.
    thead: ({ node, children }) => (textOf(node!).trim() === '' ? null : <thead>{children}</thead>),
    // These two leave out the columns' alignment.
    th: ({ children }) => <th>{children}</th>,
    td: ({ children }) => <td>{children}</td>,
  };
}

const ELEMENTS = markdownElements({});
const TREE_PLUGINS: Options['remarkPlugins'] = [remarkGfm];

/** A code block that is still being written counts as closed. */
export function preprocessForStream(text: string): string {
  const fences = text.match(/```/g)?.length ?? 0;
  return fences % 2 === 1 ? `${text}\n\`\`\`` : text;
}

interface MarkdownBodyProps {
  text: string;
  /** These, too, have to be the same objects each time, or the text is parsed anew. */
  elements?: Components;
  treePlugins?: Options['remarkPlugins'];
  viewPlugins?: Options['rehypePlugins'];
  urlTransform?: Options['urlTransform'];
}

export const MarkdownBody = memo(function MarkdownBody({
  text,
  elements = ELEMENTS,
  treePlugins = TREE_PLUGINS,
  viewPlugins,
  urlTransform,
}: MarkdownBodyProps) {
  if (text.length > MARKDOWN_MAX_CHARS) return <pre className={styles.plain}>{text}</pre>;
  return (
    <div className={styles.markdown}>
      <Markdown
        remarkPlugins={treePlugins}
        rehypePlugins={viewPlugins}
        components={elements}
        urlTransform={urlTransform}
      >
        {preprocessForStream(text)}
      </Markdown>
    </div>
  );
});
