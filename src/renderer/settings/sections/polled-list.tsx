import type { ReactNode } from 'react';
import { UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { BreloLoader } from '../../foundation/kit/progress.tsx';
import { type Read, useRead } from '../../foundation/use-read.ts';
import { isUnknownChannelError } from '../../rules/failures.ts';
import { listOf } from '../../rules/values.ts';
import { errorDisclosure } from '../failure-notice.tsx';
import { Intro } from '../page-parts.tsx';
import styles from './sections.module.css';

const POLL_MS = 10_000;

/** The records in an answer that should be a list of them, each named by its field `by`. */
export const namedRecordsIn = <T,>(answer: T[], by: keyof T): T[] =>
  listOf(answer).filter(row => typeof row?.[by] === 'string');

/** A list of files that agents may write at any time. */
export const usePolledList = <T,>(key: string, by: keyof T, read: () => Promise<T[]>): Read<T[]> =>
  useRead(key, async () => namedRecordsIn(await read(), by), {
    remember: true,
    steady: true,
    everyMs: POLL_MS,
  });

/** What stands in the place of the list's rows, or nothing when there are rows to draw. */
export function listStandIn(list: Read<unknown[]>, subject: string, whenEmpty: ReactNode): ReactNode {
  if (isUnknownChannelError(list.error)) return <UpdateBoxNote />;
  if (list.error) {
    return (
      <div role="alert" className={styles.failure}>
        {errorDisclosure(`Couldn't load the ${subject} list.`, list.error)}
      </div>
    );
  }
  if (list.loading) return <BreloLoader label={`Loading ${subject}`} />;
  return list.data?.length ? null : <Intro>{whenEmpty}</Intro>;
}
