/** What only feeds the screen rests while the window is hidden or minimised, and is made up for at once when it is back. */
import type { Stop } from '../../shared/bridge.ts';

/** An interval for the screen. */
export function everyInSight(act: () => void, ms: number): Stop {
  let timer: ReturnType<typeof setInterval>;
  const begin = () => {
    timer = setInterval(beat, ms);
  };
  const comeBack = () => {
    begin();
    act();
  };
  const beat = () => {
    if (!globalThis.document?.hidden) return act();
    clearInterval(timer);
    document.addEventListener('visibilitychange', comeBack, { once: true });
  };
  begin();
  return () => {
    clearInterval(timer);
    globalThis.document?.removeEventListener('visibilitychange', comeBack);
  };
}

/** A timeout for the screen. */
export function laterInSight(act: () => void, ms: number): Stop {
  const stop = everyInSight(() => {
    stop();
    act();
  }, ms);
  return stop;
}
