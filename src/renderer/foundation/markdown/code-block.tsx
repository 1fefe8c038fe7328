import { type ComponentType, memo } from 'react';
import { CopyButton } from '../kit/copy-button.tsx';
import styles from './code-block.module.css';

export interface CodeBlockProps {
  /** As the author wrote it. */
  lang?: string;
  body: string;
  /** Draws the code, which without it is plain. */
  Code?: ComponentType<{ lang?: string; code: string }>;
}

export const CodeBlock = memo(function CodeBlock({ lang, body, Code }: CodeBlockProps) {
  const code = body.replace(/\n$/, '');
  return (
    <div className={styles.block}>
      {lang && <header>{lang}</header>}
      <CopyButton text={code} className={styles.copy} />
      <pre>{Code ? <Code lang={lang} code={code} /> : code}</pre>
    </div>
  );
});
