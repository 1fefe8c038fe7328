import type { RoutinesSummary } from '../../shared/box-services.ts';

export type RoutinesView =
  { page: 'list' } | { page: 'routine'; id: string } | { page: 'open-run'; runId: string };

export interface RoutinesRootProps {
  view: RoutinesView;
  setView: (view: RoutinesView | null) => void;
  summary: RoutinesSummary | null;
  error: string | null;
  reload: () => void;
}

/** The routines' place in the window. */
export const RoutinesRoot = (_props: RoutinesRootProps) => null;
