/** Which kinds of chat there are, and what each may do. */
import type { RoutineRunFrame } from '../routines/in-chat/binding.ts';
import type { WatchedJob } from './background-jobs.ts';

/** Each kind with what only it has. */
export type ChatKind =
  /** A window's own session. */
  | { name: 'window' }
  /** A routine's run, on the routines' pages. */
  | ({ name: 'run' } & RoutineRunFrame)
  /** A window's session that a background job is at work in: it is only watched. */
  | ({ name: 'job' } & WatchedJob)
  /** A session that came before the window's own, in whose place it is read. */
  | { name: 'previous'; label: string; onBack: () => void };

export type KindName = ChatKind['name'];

/**
 * Every kind shows its transcript, its figures, and its folder's branch with what the forge says of it. What needs a
 * window (to fork, clear or rename, dropped files, the explorer) looks for that window itself.
 */
export const MAY = {
  /** The user writes to its agent: it has the composer, and what is quoted goes there. */
  write: { window: true, run: true, job: false, previous: false },
  /** The user answers what its agent waits for: questions, permissions, approvals. */
  answer: { window: true, run: true, job: false, previous: false },
  /** The user decides on its agent's plan. */
  decidePlan: { window: true, run: true, job: true, previous: false },
  /** It lists the background jobs that it has started. */
  listJobs: { window: true, run: true, job: false, previous: false },
  /** It shows its handoff, and takes in what the session before it has left it. */
  handOff: { window: true, run: true, job: false, previous: false },
  /** When it has been handed off, its successor takes its place. */
  giveWay: { window: true, run: true, job: true, previous: false },
  /** The header has its menu, and offers to hand it off or to clear it. It can be set to hand off by itself. */
  manage: { window: true, run: false, job: false, previous: false },
  /** Its schedules, secrets and webhooks can be opened. */
  openResources: { window: true, run: false, job: false, previous: false },
  /** The artifacts panel learns of its messages. */
  tellArtifacts: { window: true, run: true, job: true, previous: false },
} satisfies Record<string, Record<KindName, boolean>>;
