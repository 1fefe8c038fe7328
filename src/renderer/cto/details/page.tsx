/** What the settings of the overseeing agent and its drill-downs are made of. */
import type { ReactNode } from 'react';
import { Button, LINK_BTN } from '../../foundation/kit/buttons.tsx';
import { Chip } from '../../foundation/kit/chips.tsx';
import { ErrorBoundary } from '../../foundation/kit/error-boundary.tsx';
import { useBusy } from '../../foundation/use-busy.ts';
import { failureText } from '../../rules/failures.ts';
import { Frame } from '../frame.tsx';
import styles from './page.module.css';

interface PageProps {
  title: string;
  /**
   * The text is what the button shows, the name what a screen reader says in its place.
   */
  back?: { text: string; name: string };
  onBack: () => void;
  tabs?: ReactNode;
  children?: ReactNode;
}

const TO_SETTINGS = { text: '← Back to settings', name: 'Back to CTO settings' };

/**
 * The bar, title and tabs stand outside the error boundary, so if the content fails to draw, the
 * way back and the other tabs remain. The title's tabIndex of -1 lets code move the focus to it
 * without making it a stop for the Tab key.
 */
export function Page({ title, back = TO_SETTINGS, onBack, tabs, children }: PageProps) {
  return (
    <Frame
      bar={
        <Button tone="ghost" size="sm" ariaLabel={back.name} onClick={onBack}>
          {back.text}
        </Button>
      }
    >
      <div className={styles.between}>
        <h2 tabIndex={-1} className={styles.title}>
          {title}
        </h2>
        {tabs}
      </div>
      <ErrorBoundary>{children}</ErrorBoundary>
    </Frame>
  );
}

export const Faint = ({ children }: { children: ReactNode }) => <p className={styles.faint}>{children}</p>;

interface UnreadProps {
  what: string;
  /**
   * Null while nothing has failed, which is shown as loading.
   */
  error: string | null;
  reload: () => Promise<unknown>;
}

/** In the place of what is still on its way, or couldn't be read. */
export function Unread({ what, error, reload }: UnreadProps) {
  // Follows only a retry started here, not reads begun elsewhere.
  const retry = useBusy(reload);
  // The old error can still be set while a retry runs, so busy is tested as well; otherwise the
  // failure would stay on screen until the answer came.
  if (!error || retry.busy) return <Faint>Loading…</Faint>;
  // The alert role has screen readers announce the failure when it appears.
  return (
    <p role="alert" className={styles.error}>
      {failureText(error, `Couldn’t load ${what}`)}{' '}
      <button type="button" className={LINK_BTN} onClick={() => retry.run()}>
        Retry
      </button>
    </p>
  );
}

interface ChipRowProps {
  label: string;
  values: readonly string[];
  /**
   * Null lights no chip. An empty text can be a real value, as for "All" in the ledger.
   */
  current: string | null;
  /**
   * Without it a chip shows its bare value. Only null or undefined falls back to the value, so a
   * wording that returns an empty text gives an empty chip.
   */
  wording?: (value: string) => ReactNode;
  onPick: (value: string) => void;
}

/**
 * Values are also the keys and must not repeat. A press on the lit chip is reported like any
 * other; the caller decides whether it clears.
 */
export const ChipRow = ({ label, values, current, wording, onPick }: ChipRowProps) => (
  <fieldset className={styles.wrap} aria-label={label}>
    <span className={styles.chipLabel}>{label}</span>
    {values.map(value => (
      <Chip key={value} on={value === current} pressed={value === current} onClick={() => onPick(value)}>
        <span className={styles.cut}>{wording?.(value) ?? value}</span>
      </Chip>
    ))}
  </fieldset>
);

/**
 * Takes the whole result of a paged read and draws nothing once there are no more pages.
 */
export const LoadMore = (pages: { hasMore: boolean; loadingMore: boolean; loadMore: () => void }) =>
  pages.hasMore && (
    <div>
      <Button tone="default" ariaDisabled={pages.loadingMore} onClick={pages.loadMore}>
        {pages.loadingMore ? 'Loading…' : 'Load more'}
      </Button>
    </div>
  );
