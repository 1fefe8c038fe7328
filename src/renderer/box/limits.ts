/** How long a call may stay without an answer. A change counts as unanswered then: the box may have done it or not. */
import { type ChangingChannel, isChanging } from '../../shared/channels.ts';

export const LIMIT_MS = 15_000;
const LONG_LIMIT_MS = 3 * 60_000;

/** Here the box waits for git, a provider, GitHub or a model, restarts what it runs, or takes in whole files. */
const LONG = new Set<ChangingChannel>([
  'tmux:restore-topology',
  'tmux:new-session',
  'tmux:new-window',
  'project:create-scratch',
  'sessions:propose-name',
  'sessions:materialize',
  'sessions:close',
  'git:add-worktree',
  'git:remove-worktree',
  'forge:ship',
  'forge:ship-preview',
  'forge:merge',
  'forge:disconnect',
  'forge:draft-comment',
  'forge:draft-submit',
  'forge:thread-reply',
  'forge:device-start',
  'forge:device-poll',
  'forge:clone-start',
  'upload:files',
  'opencode:prompt',
  'opencode:set-providers',
  'opencode:discover-models',
  'opencode:set-subagents',
  'opencode:sync-subagents',
  'opencode:restart',
  'opencode:fork-session',
  'opencode:compact-session',
  'opencode:run-command',
  'opencode:generate-title',
  'opencode:provider-auth',
  'voice:transcribe',
  'routing:choose',
  'models:set-sub',
  'models:retry-sub-sync',
  'accounts:retry',
  'accounts:endpoint-probe',
  'accounts:add-seat',
  'accounts:seat-status',
  'accounts:add-seat-confirm',
  'accounts:resign-seat',
  'accounts:resign-status',
  'routines:convert-preview',
  'routines:convert-commit',
  'routines:move-to-chat',
  'routines:move-to-routines',
  'delegate:start',
  'delegate:open-session',
  'server:update-apply',
  'server:cli-update',
  'summary-model:set',
  'handoff:create',
  'handoff:start',
  'handoff:retry',
  'handoff:rewrite',
  'cto:conversation-open',
]);

/** In bytes a millisecond. On a slower line nobody could work with a box. */
const SLOWEST_PACE = 1;
/** A timer that is set to more fires at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/**
 * For a request that carries so many bytes. The browser doesn't tell how far it is with them, and one that goes on,
 * however slowly, must not be cut off. A large file has no such limit: there silence is noticed itself.
 */
export const uploadLimitOf = (bytes: number): number =>
  Math.min(LONG_LIMIT_MS + bytes / SLOWEST_PACE, LONGEST_TIMER_MS);

/**
 * In milliseconds. Whoever shows a read loses patience by itself, long before; but one that will never be answered must
 * not keep its connection for good.
 */
export const limitOf = (channel: string): number =>
  isChanging(channel) && !LONG.has(channel) ? LIMIT_MS : LONG_LIMIT_MS;
