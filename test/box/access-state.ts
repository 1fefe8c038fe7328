/** What the box knows of the ways to a model: subscriptions, custom endpoints, their health and their prices. */
import type { EndpointWrite, PriceDraft, SubscriptionProviderStatus } from '../../src/shared/accounts.ts';
import type { CatalogueEntry } from '../../src/shared/catalogue.ts';

export interface Subscription extends SubscriptionProviderStatus {
  /** How it is signed in to. */
  shape: 'claude-login' | 'oauth-auto' | 'oauth-code' | 'api-key';
  /** Its name among the seats. */
  seatProvider?: string;
  /** Has its credential, of which the chat engine learns at its next start. */
  awaitsRestart?: boolean;
}

export interface AccessState {
  subscriptions: Subscription[];
  claudeCliInstalled: boolean;
  endpoints: EndpointWrite[];
  /** Provider ids. */
  outOfCredit: Set<string>;
  /** By "<endpoint>/<model>". */
  failingModels: Set<string>;
  prices: Map<string, PriceDraft>;
  catalogue: CatalogueEntry[];
}

export const emptyAccess = (): AccessState => ({
  subscriptions: [
    { id: 'anthropic', label: 'Claude', connected: true, shape: 'claude-login', seatProvider: 'claude' },
    { id: 'openai', label: 'Codex', connected: true, shape: 'oauth-auto', seatProvider: 'codex' },
    {
      id: 'kimi-for-coding',
      label: 'Kimi',
      connected: false,
      shape: 'api-key',
      console: 'https://console.example.com/keys',
    },
  ],
  claudeCliInstalled: true,
  endpoints: [],
  outOfCredit: new Set(),
  failingModels: new Set(),
  prices: new Map(),
  catalogue: [],
});
