import type { ReactNode } from 'react';
import { useStore } from '../foundation/store/store.ts';
import { BoxLeftError, messageOf } from '../rules/failures.ts';
import styles from './page-parts.module.css';
import { Fold } from './page-parts.tsx';

/** One line on what failed, and the failure's own words folded away under it. */
export function errorDisclosure(headline: string, error: unknown): ReactNode {
  const raw = messageOf(error);
  return (
    <>
      <div>{headline}</div>
      {raw && (
        <Fold title="Details" small>
          <code className={styles.raw}>{raw}</code>
        </Fold>
      )}
    </>
  );
}

export const toast = (idPrefix: string, message: ReactNode, tone?: 'error'): void =>
  useStore.getState().pushAppToast({ id: `${idPrefix}-${Date.now()}`, message, ...(tone && { tone }) });

/** Whether the work succeeded. A toast tells when it didn't. */
export const reported = (work: Promise<unknown>, idPrefix: string, headline: string): Promise<boolean> =>
  work.then(
    () => true,
    error => {
      if (!(error instanceof BoxLeftError)) toast(idPrefix, errorDisclosure(headline, error));
      return false;
    },
  );
