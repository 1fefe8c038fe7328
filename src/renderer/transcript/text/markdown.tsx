/** The agent's prose: markdown with coloured code, and with links also where nobody marked them. */
import { lazy, Suspense } from 'react';
import remarkGfm from 'remark-gfm';
import { CodeBlock } from '../../foundation/markdown/code-block.tsx';
import {
  MARKDOWN_MAX_CHARS,
  MarkdownBody,
  markdownElements,
  PlainText,
} from '../../foundation/markdown/markdown.tsx';
import { useUnhurried } from '../../foundation/markdown/unhurried.ts';
import { linkifySchemelessInTree } from './find-links.ts';
import { Linkified } from './links.tsx';

/** Colours for more code than this would hold up the page. */
const CODEBLOCK_MAX_CHARS = 30_000;
const CODEBLOCK_MAX_LINES = 2000;

const HighlightedCode = lazy(() =>
  import('./highlighted-code.tsx').catch(() => ({ default: ({ code }: { code: string }) => code })),
);

const isTooLong = (code: string): boolean =>
  code.length > CODEBLOCK_MAX_CHARS || code.split('\n').length > CODEBLOCK_MAX_LINES;

const Code = ({ lang, code }: { lang?: string; code: string }) =>
  lang && !isTooLong(code) ? (
    <Suspense fallback={code}>
      <HighlightedCode lang={lang.toLowerCase()} code={code} />
    </Suspense>
  ) : (
    code
  );

const ELEMENTS = markdownElements({
  CodeBlock: props => <CodeBlock {...props} Code={Code} />,
  InlineCode: ({ text }) => (
    <code>
      <Linkified text={text} schemeless="whole" />
    </code>
  ),
});
const MD_TREE_PLUGINS = [remarkGfm, linkifySchemelessInTree];

const LongText = ({ text }: { text: string }) => (
  <PlainText>
    <Linkified text={useUnhurried(text)} />
  </PlainText>
);

const Prose = ({ text }: { text: string }) =>
  text.length > MARKDOWN_MAX_CHARS ? (
    <LongText text={text} />
  ) : (
    <MarkdownBody text={text} elements={ELEMENTS} treePlugins={MD_TREE_PLUGINS} />
  );

export const renderMarkdown = (text: string) => <Prose text={text} />;
