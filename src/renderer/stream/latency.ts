/** How long a session's first text takes from its frame to the transcript. Only the demo listens. */

/** "interpreted": text that arrived in its frame; "raw": a changed message that has to be fetched. */
type LatencyPath = 'interpreted' | 'raw';

const started: Record<LatencyPath, Map<string, number>> = { interpreted: new Map(), raw: new Map() };
const last: Record<LatencyPath, number | null> = { interpreted: null, raw: null };
const listeners = new Set<(measurement: { path: LatencyPath; ms: number }) => void>();

export function markFirstToken(path: LatencyPath, sessionId: string, now = performance.now()): void {
  if (!started[path].has(sessionId)) started[path].set(sessionId, now);
}

export function markRendered(path: LatencyPath, sessionId: string, now = performance.now()): number | null {
  const start = started[path].get(sessionId);
  if (start === undefined) return null;
  started[path].delete(sessionId);
  const ms = now - start;
  last[path] = ms;
  for (const listener of listeners) listener({ path, ms });
  return ms;
}

export const lastMeasurement = (): Record<LatencyPath, number | null> => ({ ...last });

export function onMeasurement(callback: (measurement: { path: LatencyPath; ms: number }) => void) {
  listeners.add(callback);
  return (): void => void listeners.delete(callback);
}
