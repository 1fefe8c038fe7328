import { useState } from 'react';
import { useRead } from '../../foundation/use-read.ts';
import { toldRead } from './telling.ts';

interface Page<Row, Cursor> {
  rows: Row[];
  nextBefore: Cursor | null;
  total?: number;
}

/** A list that is read page by page. Later pages belong to their first one, so none ever lands under another key. */
export function usePages<Row, Cursor>(
  key: string | null,
  what: string,
  read: (before?: Cursor) => Promise<Page<Row, Cursor>>,
) {
  // The same page read again, as when the line is back, keeps what has been added to it.
  const first = useRead(key, toldRead(what, read), { steady: true });
  const [longer] = useState(() => new WeakMap<Page<Row, Cursor>, Page<Row, Cursor>>());
  const [extending, setExtending] = useState<Page<Row, Cursor> | null>(null);
  const head = first.data;
  const shown = head && (longer.get(head) ?? head);
  const loadingMore = head !== null && extending === head;

  async function loadMore(): Promise<void> {
    const before = shown?.nextBefore;
    if (!head || !shown || before == null || loadingMore) return;
    setExtending(head);
    const page = await toldRead(what, () => read(before))().catch(() => null);
    if (page) longer.set(head, { ...page, rows: [...shown.rows, ...page.rows] });
    setExtending(now => (now === head ? null : now));
  }

  return {
    ...first,
    rows: shown?.rows ?? [],
    total: shown?.total ?? 0,
    hasMore: shown?.nextBefore != null,
    loadingMore,
    loadMore,
  };
}
