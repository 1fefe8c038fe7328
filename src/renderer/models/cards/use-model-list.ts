import { useLayoutEffect, useRef, useState } from 'react';
import { useRead } from '../../foundation/use-read.ts';

/** A list that follows the box's models, and that each write answers with anew: `show` puts that answer in its place. */
export function useModelList<List>(key: string, read: () => Promise<List>) {
  const { data, loading, error, reload } = useRead(key, read, {
    remember: true,
    changes: (api, changed) => [api.onModelsUpdated?.(changed)],
  });
  const [replied, setReplied] = useState<{ list: List; over: List | null } | null>(null);
  const loaded = useRef(data);
  useLayoutEffect(() => {
    loaded.current = data;
  });
  /** Without a list, as after a write whose answer was lost, the box is asked what it holds. */
  const show = (list?: List) => {
    if (list) setReplied({ list, over: loaded.current });
    void reload();
  };
  return { list: replied?.over === data ? replied.list : data, loading, error, show };
}
