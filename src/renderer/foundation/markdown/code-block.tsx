import { memo } from 'react';
import { CopyButton } from '../kit/copy-button.tsx';
import styles from './code-block.module.css';

export interface CodeBlockProps {
  /** As the author wrote it. */
  lang?: string;
  body: string;
}

export const CodeBlock = memo(function CodeBlock({ lang, body }: CodeBlockProps) {
  const code = body.replace(/\n$/, '');
  return (
    <div className={styles.block}>
      {lang && <header>{lang}</header>}
      <CopyButton text={code} className={styles.copy} />
      <pre>{code}</pre>
    </div>
  );
});
