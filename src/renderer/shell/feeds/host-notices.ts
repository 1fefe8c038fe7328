import type { RoutinesView } from '../../routines/routines-root.tsx';

/** Desktop notifications, pair links and screenshots. */
export function useHostNotices(_context: {
  activeSessionId: string | null;
  setRoutinesView: (view: RoutinesView) => void;
}): void {}
