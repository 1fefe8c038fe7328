import type { ReactNode } from 'react';
import type { History } from '../../../shared/models.ts';
import { UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import type { Read } from '../../foundation/use-read.ts';
import styles from './cards.module.css';

/** Why a reading of the history has nothing to draw. Undefined is one that hasn't come yet. */
export function NoHistory({ reply }: { reply: History<unknown> | null | undefined }) {
  if (reply?.supported === true) return <UpdateBoxNote />;
  return (
    <p className={styles.faint}>
      {reply === undefined ? 'Reading your history…' : 'Spend history needs a newer box runtime.'}
    </p>
  );
}

export const viewOf = <View,>(reply: History<View> | null | undefined): View | null =>
  (reply?.supported === true && reply.view) || null;

interface HistoryCardProps<View> {
  title: string;
  read: Read<History<View>>;
  children: (view: View) => ReactNode;
}

/** A card that only tells of the past: when that can't be read, it isn't there. */
export function HistoryCard<View>({
  title,
  read: { data, loading, error },
  children,
}: HistoryCardProps<View>) {
  if (error && !data) return null;
  const view = viewOf(data);
  return (
    <div className={styles.stack}>
      <h4 className={styles.caps}>{title}</h4>
      {view ? children(view) : <NoHistory reply={loading ? undefined : data} />}
    </div>
  );
}
