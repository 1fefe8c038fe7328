import { useEffect, useEffectEvent, useState } from 'react';

/** A growing text of more characters is drawn less often than the display could, or it would take all its time. */
const LONG = 1000;

/** What it answers lags behind a long text that grows, the longer the more. */
export function useUnhurried(text: string): string {
  const [shown, setShown] = useState(text);
  const isBehind = shown !== text;
  const catchUp = useEffectEvent(() => setShown(text));
  useEffect(() => {
    if (!isBehind) return;
    const timer = setTimeout(catchUp, shown.length / 50);
    return () => clearTimeout(timer);
  }, [isBehind, shown]);
  if (!isBehind || (text.length > LONG && text.startsWith(shown))) return shown;
  setShown(text);
  return text;
}
