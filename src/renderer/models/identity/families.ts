/** The model families that the page knows, and how much each can do. */

export type ModelTier = 'fast' | 'balanced' | 'deep';

/**
 * Families are looked up by the whole key, not by a part of it, so "gpt-4o-mini" and "gpt-4o"
 * don't get in each other's way and the order of the rows is free.
 */
const CATALOG: readonly { key: string; tier: ModelTier }[] = [
  { key: 'haiku', tier: 'fast' },
  { key: 'sonnet', tier: 'balanced' },
  { key: 'opus', tier: 'deep' },
  { key: 'gpt-4o-mini', tier: 'fast' },
  { key: 'o4-mini', tier: 'fast' },
  { key: 'gpt-4o', tier: 'balanced' },
  { key: 'o1', tier: 'deep' },
  { key: 'o3', tier: 'deep' },
  { key: 'flash', tier: 'fast' },
  { key: 'gemini', tier: 'balanced' },
  { key: 'codex-mini', tier: 'fast' },
  { key: 'codex-max', tier: 'deep' },
  { key: 'codex', tier: 'balanced' },
  { key: 'gpt-5', tier: 'balanced' },
  { key: 'kimi-for-coding-highspeed', tier: 'fast' },
  { key: 'kimi-for-coding', tier: 'balanced' },
  { key: 'k3-256k', tier: 'balanced' },
  { key: 'k3', tier: 'deep' },
];

/**
 * Were a key listed twice, the later row would win.
 */
export const FAMILY_TIERS: ReadonlyMap<string, ModelTier> = new Map(
  CATALOG.map(({ key, tier }) => [key, tier]),
);
