/*
 * Shows code in colour as long as its size allows. With a language, up to 30,000 characters and
 * 2,000 lines go to the highlighter, which is loaded on first use; more stays plain. Above 100,000
 * characters the text is cut into stretches.
 */
import { lazy, Suspense } from 'react';
import { CodeBlock, type CodeBlockProps } from '../../foundation/markdown/code-block.tsx';
import styles from './coloured-code-block.module.css';

/** Colours for more code than this would hold up the page. */
const CODEBLOCK_MAX_CHARS = 30_000;
const CODEBLOCK_MAX_LINES = 2000;
const WHOLE_MAX_CHARS = 100_000;
const STRETCH_LINES = 500;

/**
 * If the module can't be loaded, a component that returns the bare code takes its place, so the
 * block stays readable.
 */
const HighlightedCode = lazy(() =>
  import('./highlighted-code.tsx').catch(() => ({ default: ({ code }: { code: string }) => code })),
);

const isTooLong = (code: string): boolean =>
  code.length > CODEBLOCK_MAX_CHARS || code.split('\n').length > CODEBLOCK_MAX_LINES;

/** A whole file may have megabytes. Of its stretches the browser lays out those in sight. */
function LongCode({ code }: { code: string }) {
  const lines = code.split('\n');
  // 1,201 lines give three stretches, of 500, 500 and 201 lines.
  return Array.from({ length: Math.ceil(lines.length / STRETCH_LINES) }, (_, index) => {
    const stretch = lines.slice(index * STRETCH_LINES, (index + 1) * STRETCH_LINES);
    return (
      <span key={index} className={styles.stretch} style={{ height: `${stretch.length}lh` }}>
        {`${stretch.join('\n')}\n`}
      </span>
    );
  });
}

function Code({ lang, code }: { lang?: string; code: string }) {
  // Comes before the language check, so long text without a language is cut up too.
  if (code.length > WHOLE_MAX_CHARS) return <LongCode code={code} />;
  if (!lang || isTooLong(code)) return code;
  return (
    <Suspense fallback={code}>
      <HighlightedCode lang={lang.toLowerCase()} code={code} />
    </Suspense>
  );
}

export const ColouredCodeBlock = (props: CodeBlockProps) => <CodeBlock {...props} Code={Code} />;
