/** What stands in the place of a file that can't be shown, or not yet. */
import { Binary, Download, FileWarning, FileX, Lock, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '../../foundation/kit/buttons.tsx';
import { Placeholder } from '../../foundation/kit/progress.tsx';
import { useLasting } from '../../foundation/use-lasting.ts';
import { formatBytes } from '../../rules/format.ts';
import { basename } from '../../rules/paths.ts';
import type { PeekFailureReason } from '../../transcript/media/peek.ts';
import { MAX_PREVIEW_BYTES } from '../../transcript/media/preview.ts';
import { saveToDownloads } from '../../transcript/media/save.ts';
import styles from './explorer-viewer.module.css';

const LOADING_DELAY_MS = 150;

/** Bars of these widths in percent, unless the wait is short. */
export const LoadingBody = ({ widths = [60, 85, 40] }: { widths?: number[] }) =>
  useLasting(true, LOADING_DELAY_MS) && (
    <div className={styles.loading} role="status" aria-label="Loading">
      {widths.map(width => (
        <Placeholder key={width} width={`${width}%`} />
      ))}
    </div>
  );

interface StateColumnProps {
  icon: LucideIcon;
  title: string;
  detail: string;
  children?: ReactNode;
}

/**
 * The shared frame of these states: children stand below the detail, so a state without them
 * offers no way on.
 */
export const StateColumn = ({ icon: Icon, title, detail, children }: StateColumnProps) => (
  <div className={styles.state}>
    <Icon size={20} />
    <b>{title}</b>
    <p>{detail}</p>
    {children}
  </div>
);

/**
 * Takes the absolute path and not the content, so it works for files whose bytes were never shown
 * here. The click doesn't wait for the save.
 */
const DownloadButton = ({ abs }: { abs: string }) => (
  <Button tone="primary" onClick={() => void saveToDownloads(abs)}>
    <Download size={14} />
    Download
  </Button>
);

/**
 * Leave `size` out when it isn't known, as FailureView does. The sentence then names only the
 * limit.
 */
export function TooLarge({ abs, size }: { abs: string; size?: number }) {
  // Read from the constant that is the preview's limit, so the sentence follows when that is
  // changed.
  const limit = formatBytes(MAX_PREVIEW_BYTES);
  // A size of 0 counts as unknown too, and gives "is over the … limit".
  const about = size ? `is ${formatBytes(size)} · the limit is ${limit}` : `is over the ${limit} limit`;
  return (
    <StateColumn icon={FileWarning} title="Too large to preview" detail={`${basename(abs)} ${about}`}>
      <DownloadButton abs={abs} />
    </StateColumn>
  );
}

export const BinaryFile = ({ abs }: { abs: string }) => (
  <StateColumn icon={Binary} title="Binary file" detail={`${basename(abs)} can’t be shown as text`}>
    <DownloadButton abs={abs} />
  </StateColumn>
);

/**
 * For a file that did arrive but can't be drawn. Loading it again would bring the same bytes, so
 * it offers the download and no retry.
 */
export const BrokenMedia = ({ abs }: { abs: string }) => (
  <StateColumn
    icon={FileWarning}
    title="Couldn’t show this file"
    detail={`${basename(abs)} is damaged, or of a kind that can’t be shown`}
  >
    <DownloadButton abs={abs} />
  </StateColumn>
);

/**
 * Only reasons that reach the default branch of FailureView are looked up here. One without an
 * entry gets the general sentence there, so a new reason needs no entry to be shown.
 */
const WHY_NOT: Partial<Record<PeekFailureReason, string>> = {
  network: 'The box didn’t answer. Check the connection.',
  changed: 'The file changed while it was being read.',
};

export function FailureView({
  reason,
  abs,
  onRetry,
}: {
  reason: PeekFailureReason;
  abs: string;
  onRetry: () => void;
}) {
  // Picks the way on that fits the reason: a download when only the preview is impossible, a retry
  // when another attempt may go better, and nothing when neither would help.
  switch (reason) {
    case 'too-large':
      return <TooLarge abs={abs} />;
    // Both reasons mean that there is no file at this path, so they share one text, with no
    // button.
    case 'missing':
    case 'not-file':
      return (
        <StateColumn icon={FileX} title="No longer exists" detail="Moved or deleted after it was mentioned" />
      );
    case 'permission':
      return (
        <StateColumn
          icon={Lock}
          title="Can’t read this file"
          detail="The box user has no permission to open it"
        />
      );
    // The only branch that calls `onRetry`. A reason added to the type lands here unless it gets a
    // case of its own.
    default:
      return (
        <StateColumn
          icon={FileWarning}
          title="Couldn’t load this file"
          detail={WHY_NOT[reason] ?? 'The box couldn’t read this file.'}
        >
          <Button tone="default" onClick={onRetry}>
            Retry
          </Button>
        </StateColumn>
      );
  }
}
