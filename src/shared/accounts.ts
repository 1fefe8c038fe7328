/** Ways to reach a model: signing in to a provider, custom endpoints, their health and their prices. */

export interface SubscriptionProviderStatus {
  /** The chat engine's provider id. */
  id: string;
  label: string;
  plan?: string;
  connected: boolean;
  /** The page on which the user gets a key. */
  console?: string | null;
  /** The credential belongs to a tool outside the chat engine. */
  managedExternally?: boolean;
  managedBy?: string;
}

/** How a sign-in begins. */
export interface SeatConnect {
  /** "claude-login", "oauth-auto", "oauth-code"; any other asks for a key. */
  shape?: string;
  sessionKey?: string;
  cwd?: string;
  url?: string;
  instructions?: string;
}

export type ProviderAuthRequest =
  | { action: 'status' }
  | { action: 'start' | 'oauth-status' | 'oauth-cancel' | 'disconnect'; id: string }
  | { action: 'code'; id: string; methodIndex: number; code: string }
  | { action: 'key'; id: string; key: string }
  | { action: 'claude-status'; sessionKey: string; startedAt: number };

/** Repeats the action that it answers, and has that action's fields. */
export interface ProviderAuthReply extends SeatConnect {
  action: string;
  providers?: SubscriptionProviderStatus[];
  startedAt?: number;
  methodIndex?: number;
  state?: string;
  ok?: boolean;
  error?: string;
  progress?: { state: string };
}

export interface CustomEndpoint {
  id: string;
  name: string;
  baseURL: string;
  hasApiKey: boolean;
  enabledModels: string[];
}

/** Without a key the box keeps the one it has. */
export type EndpointWrite = Omit<CustomEndpoint, 'hasApiKey'> & { apiKey?: string };

export interface AccountHealth {
  providers: Record<string, { state: string }>;
  /** By "<provider>/<model>". */
  endpoints: Record<string, { stateLine?: string }>;
  /** Which of an endpoint's models a probe tests. */
  providerLines?: Record<string, { key: string }>;
}

export interface AccountRowState {
  text: string;
  /** "ok", "warn", "danger" or "quiet". */
  tone: string;
  /** "retry", "none", "disconnect" or "connect". */
  control?: string;
  registerLine?: string;
}

/** Dollars per million tokens, as typed: the box reads them. */
export type PriceDraft = Record<'input' | 'output' | 'cacheRead' | 'cacheWrite', string>;

export interface UnpricedGroup {
  providerID: string;
  models: string[];
}

export type ModelsSetPriceReply =
  | { ok: true; unpricedByProvider: UnpricedGroup[]; message: string; warning?: string }
  | { ok: false; field?: keyof PriceDraft; message: string };

export interface UsageResumeRow {
  conversation: string;
  name: string;
  armed: boolean;
  isNew: boolean;
  snippet?: string;
  provider?: string;
  model?: string;
  /** The limit that stopped it. */
  window: { label: string; resetsAt: number | null };
  cost: { reReadTokens: number; warm: boolean; label: string };
}

/** The conversations that a limit stopped, in the box's words. */
export interface UsageResumeView {
  title?: string;
  header: string;
  groups: { workspace: string; rows: UsageResumeRow[] }[];
  /** `many` holds "{n}" for the count. */
  coldNote: { one: string; many: string };
  emptyText: string;
  hasArmed: boolean;
  totalCount: number;
}
