/** What a seat's provider is called by the chat engine. */
const SEAT_PROVIDER_OPENCODE_IDS: Readonly<Record<string, readonly string[]>> = {
  claude: ['anthropic'],
  codex: ['openai'],
};

/** The seat provider that a chat engine's provider signs in with. */
export const authProviderSeatId = (providerId: string): string | null =>
  Object.entries(SEAT_PROVIDER_OPENCODE_IDS).find(([, ids]) => ids.includes(providerId))?.[0] ?? null;
