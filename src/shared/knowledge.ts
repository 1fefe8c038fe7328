/** What the box learns from its sessions: who may have it, and what it has lately changed. */

/** "box-only", "pull-request" or "direct", and whatever a newer box adds. */
export type RepoRules = string;
/** "share-and-read", "read-only" or "private", and whatever a newer box adds. */
export type Sharing = string;

export interface KnowledgeProject {
  slug: string;
  displayName: string;
  canonicalId: string;
  repoRules: RepoRules;
  sharing: Sharing;
  /** The project sets its own value. Where a box doesn't say, one that differs from the default counts as set. */
  repoRulesOverride?: boolean;
  sharingOverride?: boolean;
  /** Its repository may be written to. */
  outwardAllowed: boolean;
  outwardReason?: string;
}

export interface KnowledgeSettings {
  enabled: boolean;
  repoRules: RepoRules;
  sharing: Sharing;
  projects: KnowledgeProject[];
  unavailableReason?: string;
  waitingForCapableModel?: boolean;
  sessionsWithoutBriefingThisWeek?: number;
}

/** One change at a time. Null lets a project follow the default again. */
export interface KnowledgePatch {
  enabled?: boolean;
  repoRules?: RepoRules;
  sharing?: Sharing;
  projects?: Record<string, { repoRules?: RepoRules | null; sharing?: Sharing | null }>;
}

export interface KnowledgeChange {
  id: string;
  summary: string;
  reason?: string;
  kind: string;
  area?: string;
  slug?: string;
  /** Milliseconds, or a date text. */
  at: number | string;
  undoable: boolean;
  undoneAt?: number | string;
  error?: string;
}

export interface KnowledgeChangesPage {
  items: KnowledgeChange[];
  /** Missing or null on the last page. */
  nextCursor?: unknown;
}

export type KnowledgeUndoReply =
  | { ok: true; warning?: string }
  | { ok: false; reason?: string /** The later change that depends on this one. */; conflictWith?: string };
