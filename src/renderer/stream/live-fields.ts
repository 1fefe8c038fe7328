/** What a session's frames tell beside the transcript, and how each changes what is shown of it. */
import type {
  CachePayload,
  ContextPayload,
  InboxItem,
  PermissionRequest,
  QuestionRequest,
} from '../../shared/chat.ts';
import type { TodoItem, TruncationInfo } from '../../shared/transcript.ts';
import { readTodos } from '../rules/parts.ts';
import { isNonEmptyText, isObj, numOrNull, recordOf, textIn } from '../rules/values.ts';

export interface StepTokens {
  input: number;
  output: number;
  reasoning: number;
  cache: { read: number; write: number };
  cost: number;
}

/** The provider is being asked again. */
export interface RetryInfo {
  attempt: number;
  message: string;
  next: number;
  headline?: string;
  caption?: string;
  body?: string;
  action?: { title: string; message: string; label: string; link?: string };
}

export interface CompactionState {
  reason: string;
  text: string;
  phase: 'running' | 'done';
  firstLine: string | null;
}

export interface LiveFields {
  running: boolean;
  /** The session's one error line. */
  sendError: string | null;
  /** The provider whose sign-in would mend the error. */
  authReconnect: { providerID: string; label: string } | null;
  inboxItems: InboxItem[];
  permissions: PermissionRequest[];
  questions: QuestionRequest[];
  contextPayload: ContextPayload | null;
  cachePayload: CachePayload | null;
  /** Of the last step that counted any. */
  stepTokens: StepTokens | null;
  compactionState: CompactionState | null;
  compactionNotice: { text: string } | null;
  liveTodos: TodoItem[] | null;
  todosDismissed: boolean;
  retryInfo: RetryInfo | null;
  finishByMessageId: ReadonlyMap<string, TruncationInfo>;
  commandByMessageId: ReadonlyMap<string, { name: string; arguments: string }>;
  /** By the subagent's session id. */
  liveChildStatus: ReadonlyMap<string, 'running' | 'idle'>;
  branch: string | null;
}

export const noLiveFields = (): LiveFields => ({
  running: false,
  sendError: null,
  authReconnect: null,
  inboxItems: [],
  permissions: [],
  questions: [],
  contextPayload: null,
  cachePayload: null,
  stepTokens: null,
  compactionState: null,
  compactionNotice: null,
  liveTodos: null,
  todosDismissed: false,
  retryInfo: null,
  finishByMessageId: new Map(),
  commandByMessageId: new Map(),
  liveChildStatus: new Map(),
  branch: null,
});

type Frame = Record<string, unknown>;

/** A permission or a question without an id can neither be told from another nor be answered. */
export const isRequest = (request: unknown): boolean => isNonEmptyText(recordOf(request).id);

/** Cards know a question by the tool call that asks it, replies by the box's own id. */
export const hydrateQuestion = (request: QuestionRequest): QuestionRequest => ({
  ...request,
  id: request.tool?.callID || request.id,
  requestId: request.id,
});

/** Null for a step that counted nothing. */
function stepTokensFromFrame(frame: Frame): StepTokens | null {
  const tokens = recordOf(frame.tokens);
  const cache = recordOf(tokens.cache);
  const count = (value: unknown) => numOrNull(value) ?? 0;
  const counts = {
    input: count(tokens.input),
    output: count(tokens.output),
    reasoning: count(tokens.reasoning),
  };
  const cached = { read: count(cache.read), write: count(cache.write) };
  const sum = [...Object.values(counts), ...Object.values(cached)].reduce((a, b) => a + b);
  return sum > 0 ? { ...counts, cache: cached, cost: count(frame.cost) } : null;
}

function retryInfoFrom(payload: unknown): RetryInfo | null {
  if (!isObj(payload)) return null;
  const action = isObj(payload.action) && { title: '', message: '', label: '', ...payload.action };
  return { attempt: 0, message: '', next: 0, ...payload, action: action || undefined };
}

export function compactionAfter(held: CompactionState | null, frame: Frame): CompactionState | null {
  switch (frame.phase) {
    case 'started':
      return {
        reason: textIn(frame.reason) || 'context',
        text: textIn(frame.text),
        phase: 'running',
        firstLine: null,
      };
    case 'delta':
      return held && { ...held, text: held.text + textIn(frame.text) };
    case 'ended':
      return held && { ...held, phase: 'done', firstLine: textIn(frame.firstLine) || null };
    default:
      return held;
  }
}

/** The change that a frame makes by itself; nothing for frames that ask for more, or lack what they should tell. */
export function changeBy(sub: string, payload: unknown, held: LiveFields): Partial<LiveFields> | undefined {
  const frame = recordOf(payload);
  const { messageID } = frame;
  switch (sub) {
    case 'context':
      return { contextPayload: payload as ContextPayload | null };
    case 'cache':
      return { cachePayload: payload as CachePayload | null };
    case 'stepEnded':
      return { stepTokens: stepTokensFromFrame(frame) ?? held.stepTokens };
    case 'retry':
      return { retryInfo: retryInfoFrom(payload) };
    case 'questions':
    case 'permissions':
      return Array.isArray(frame[sub]) ? { [sub]: frame[sub].filter(isRequest) } : undefined;
    case 'todos':
      return Array.isArray(frame.active)
        ? { liveTodos: readTodos(frame.active), todosDismissed: false }
        : undefined;
    case 'truncation': {
      if (!isNonEmptyText(messageID) || !frame.kind) return undefined;
      const { kind, label, hint } = frame as unknown as TruncationInfo;
      return { finishByMessageId: new Map(held.finishByMessageId).set(messageID, { kind, label, hint }) };
    }
    case 'commandExecuted': {
      if (!isNonEmptyText(messageID)) return undefined;
      const command = { name: textIn(frame.name), arguments: textIn(frame.arguments) };
      return { commandByMessageId: new Map(held.commandByMessageId).set(messageID, command) };
    }
  }
}
