/*
 * Shows a strip of facts on a file that could be loaded: its kind, its extent, its size and a
 * place or an age. Kind and extent are worked out together from the outcome, so a text's lines
 * aren't counted anew when only the marked line or the time moves on.
 */
import { useMemo } from 'react';
import { nowMs, useAgeTick } from '../../foundation/clock.ts';
import { countOf, formatBytes, relativeAge } from '../../rules/format.ts';
import type { PeekResult } from '../../transcript/media/peek.ts';
import { countPreviewLines, previewLanguage } from '../../transcript/media/preview.ts';
import { languageDescriptionFor } from './code-viewer.tsx';
import styles from './explorer-viewer.module.css';

const MEDIA_WORDS = { image: 'Image', video: 'Video', pdf: 'PDF' };

function languageLabel(name: string): string {
  const language = languageDescriptionFor(name)?.name ?? previewLanguage(name);
  return language === 'text' ? 'Plain text' : language;
}

interface FileFooterProps {
  name: string;
  /**
   * A failed outcome has neither text nor size, so the caller must sort it out first.
   */
  outcome: Extract<PeekResult, { status: 'text' | 'media' }>;
  /** A picture's "640 × 360". */
  dims?: string;
  /** The marked one. */
  line?: number;
  /**
   * Null when the time isn't known: without a marked line, the last span then stays empty.
   */
  mtimeMs: number | null;
}

export function FileFooter({ name, outcome, dims, line, mtimeMs }: FileFooterProps) {
  useAgeTick();
  const [kind, extent] = useMemo(
    () =>
      outcome.status === 'text'
        ? [languageLabel(name), countOf(countPreviewLines(outcome.text), 'line')]
        : [MEDIA_WORDS[outcome.kind], dims],
    [name, outcome, dims],
  );
  return (
    <div className={styles.footer}>
      <span>{kind}</span>
      {extent && <span>{extent}</span>}
      <span>{formatBytes(outcome.size)}</span>
      <span>{line ? `Ln ${line}` : mtimeMs !== null && `modified ${relativeAge(mtimeMs, nowMs())}`}</span>
    </div>
  );
}
