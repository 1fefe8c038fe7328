import { createContext, type ReactNode } from 'react';
import type { RoutineRunDetail } from '../../../shared/routines.ts';

/** The run that a chat shows, and the ways out of it. */
export interface RoutineRunBinding extends RoutineRunDetail {
  onNavigate: (runId: string) => void;
  onKeep: () => void;
  onBack: () => void;
  onOpenRoutine: () => void;
  onFollowUp: () => void;
}

/** Null everywhere but around a run's chat. */
export const RoutineRunContext = createContext<RoutineRunBinding | null>(null);

/** What a chat draws in place of its own when it shows a run. They come ready-made, so that other chats load none of it. */
export interface RoutineRunFrame {
  chrome: { crumb: ReactNode; tag: ReactNode; lead: ReactNode };
  /** Under the header. */
  bar: ReactNode;
  /** In place of the first thing that the user seems to have said. */
  prompt: ReactNode;
  /** Ends the transcript, once there is one. */
  report: ReactNode;
  /** In place of the composer's figures and buttons. */
  hint: string;
  /** Keeps the ways out around what stands in for a chat that isn't loaded. */
  aroundWait: (wait: ReactNode) => ReactNode;
}

/** A run's session, for whoever draws it as a chat. */
export interface RunChat {
  sessionId: string;
  cwd: string;
  project: string;
  winName: string;
  frame: RoutineRunFrame;
}
