import { useCallback, useLayoutEffect, useRef, useState } from 'react';

/** What was read, with what the answers to later changes say of it. The next reading replaces both. */
export function useAmended<T>(read: T): [T, (amend: (held: T) => T) => void] {
  const [amended, setAmended] = useState<{ of: T; value: T } | null>(null);
  const latest = useRef(read);
  useLayoutEffect(() => {
    latest.current = read;
  });
  const amend = useCallback((change: (held: T) => T) => {
    const of = latest.current;
    setAmended(held => ({ of, value: change(held && held.of === of ? held.value : of) }));
  }, []);
  return [amended && amended.of === read ? amended.value : read, amend];
}
