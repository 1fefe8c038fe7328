/** The agent's prose: markdown with coloured code, and with links also where nobody marked them. */
import { type ComponentProps, type ReactNode, use } from 'react';
import { defaultUrlTransform } from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { ExternalLink } from '../../foundation/markdown/external-link.tsx';
import {
  MARKDOWN_MAX_CHARS,
  MarkdownBody,
  markdownElements,
  PlainText,
} from '../../foundation/markdown/markdown.tsx';
import { useUnhurried } from '../../foundation/markdown/unhurried.ts';
import { percentDecoded } from '../../rules/paths.ts';
import { ColouredCodeBlock } from './coloured-code-block.tsx';
import { PathCandidate } from './file-link.tsx';
import { linkifySchemelessInTree } from './find-links.ts';
import { FILE_SCHEME, findWholePath, linkPathsInTree, parsePathRef } from './find-paths.ts';
import { Linkified } from './links.tsx';
import { ExplorerOwnerContext } from './resolve-paths.ts';

/**
 * A text that is a web address as a whole gets null from `findWholePath`, so it becomes a web link
 * and not a path.
 */
function InlineCode({ text }: { text: string }) {
  const path = use(ExplorerOwnerContext) && findWholePath(text);
  const plain = <Linkified text={text} schemeless="whole" />;
  return <code>{path ? <PathCandidate to={path}>{plain}</PathCandidate> : plain}</code>;
}

const Link = ({ href, children }: { href?: string; children?: ReactNode }) =>
  href?.startsWith(FILE_SCHEME) ? (
    <PathCandidate to={parsePathRef(percentDecoded(href.slice(FILE_SCHEME.length)))} mono>
      {children}
    </PathCandidate>
  ) : (
    <ExternalLink href={href}>{children}</ExternalLink>
  );

/**
 * The default transform empties addresses with a scheme it doesn't know, and `Link` could then no
 * longer tell a path.
 */
const urlTransform = (url: string): string => (url.startsWith(FILE_SCHEME) ? url : defaultUrlTransform(url));

export const PROSE_VIEWS = { CodeBlock: ColouredCodeBlock, InlineCode, Link };
const MD_COMPONENTS = markdownElements(PROSE_VIEWS);
const MD_TREE_PLUGINS = [remarkGfm, linkifySchemelessInTree];
/**
 * Paths come last: web addresses must be links by then, or their parts could be taken for files.
 */
const MD_TREE_PLUGINS_PATHS = [...MD_TREE_PLUGINS, linkPathsInTree];

/**
 * Without `paths`, only web addresses become links here, even when there is an owner.
 */
const LongText = ({ text }: { text: string }) => (
  <PlainText>
    <Linkified text={useUnhurried(text)} />
  </PlainText>
);

/**
 * `use` may follow an early return, which `useContext` may not. The props are spread last, so a
 * caller's own `elements` or `treePlugins` replace the defaults.
 */
export function Prose(props: ComponentProps<typeof MarkdownBody>) {
  if (props.text.length > MARKDOWN_MAX_CHARS) return <LongText text={props.text} />;
  const treePlugins = use(ExplorerOwnerContext) ? MD_TREE_PLUGINS_PATHS : MD_TREE_PLUGINS;
  return (
    <MarkdownBody elements={MD_COMPONENTS} treePlugins={treePlugins} urlTransform={urlTransform} {...props} />
  );
}

export const renderMarkdown = (text: string) => <Prose text={text} />;
