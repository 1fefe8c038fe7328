/**
 * When a session whose models the router picks may get another one. A turn is never touched: a change is thought of
 * only between turns, where a boundary has been crossed, and has to be worth a new prompt cache.
 */

import type { ProviderModel } from '../../shared/chat.ts';
import type { Endpoint } from '../../shared/models.ts';
import { acceptsModality } from '../rules/models.ts';
import { isFiniteNum, isNonEmptyText } from '../rules/values.ts';

/** Turns over which the saving of a cheaper model is counted. */
const ROUTING_REWARM_HORIZON_TURNS = 10;
/** How heavily warming a new prompt cache weighs against it. */
const ROUTING_REWARM_BETA = 1;
/** A model among so many of the best keeps its place. */
const RETAINED_TOP = 3;

export const BOUNDARY = {
  FIRST_TURN: 'first-turn',
  AGENT: 'agent-changed',
  /** The model can no longer serve. */
  CONSTRAINT: 'constraint',
  /** The prompt cache is gone anyway. */
  COMPACTED: 'compacted',
  USER: 'user-requested',
} as const;

type Boundary = (typeof BOUNDARY)[keyof typeof BOUNDARY];

/** Stands after the router's own reason. */
const BOUNDARY_PHRASE: Record<Boundary, string> = {
  'first-turn': 'first turn',
  'agent-changed': 'agent changed',
  constraint: 'context or capability',
  compacted: 'just compacted',
  'user-requested': 'Auto re-selected',
};

export const boundaryPhrase = (boundary: Boundary | null): string =>
  boundary ? BOUNDARY_PHRASE[boundary] : '';

export interface TurnConditions {
  hasRoutedModel?: boolean;
  agent?: string;
  previousAgent?: string;
  contextTokens?: number;
  /** The incumbent is the model that served the turn before. */
  incumbentModel?: ProviderModel | null;
  incumbentContextLimit?: number;
  incumbentHealthy?: boolean;
  /** What the prompt's attachments are: "image", "pdf". */
  requiredModalities?: readonly string[];
  justCompacted?: boolean;
  userRequested?: boolean;
}

interface BoundaryCrossing {
  crossed: boolean;
  boundary: Boundary | null;
  /** The context still fits the incumbent, and it takes what is attached. */
  stillCapable: boolean;
}

export function crossesBoundary(turn: TurnConditions): BoundaryCrossing {
  const { agent, previousAgent, contextTokens, incumbentContextLimit, incumbentModel } = turn;
  const outgrown =
    isFiniteNum(contextTokens) && isFiniteNum(incumbentContextLimit) && contextTokens > incumbentContextLimit;
  const stillCapable =
    !outgrown && (turn.requiredModalities ?? []).every(mode => acceptsModality(incumbentModel, mode));

  const rules: [Boundary, boolean | undefined][] = [
    [BOUNDARY.FIRST_TURN, turn.hasRoutedModel === false],
    [BOUNDARY.AGENT, Boolean(agent && previousAgent && agent !== previousAgent)],
    [BOUNDARY.CONSTRAINT, turn.incumbentHealthy === false || !stillCapable],
    [BOUNDARY.COMPACTED, turn.justCompacted],
    [BOUNDARY.USER, turn.userRequested],
  ];
  const boundary = rules.find(([, holds]) => holds)?.[0] ?? null;
  return { crossed: boundary !== null, boundary, stillCapable };
}

export function endpointKey(model: Endpoint | null | undefined): string {
  const id = model?.modelID || model?.id;
  return model?.providerID && id ? `${model.providerID}/${id}` : '';
}

function incumbentIndex(incumbent: Endpoint | null | undefined, ranked: readonly Endpoint[]): number {
  const key = endpointKey(incumbent);
  return key ? ranked.findIndex(model => endpointKey(model) === key) : -1;
}

interface SwitchQuestion {
  incumbent?: Endpoint | null;
  /** Best first. */
  ranked?: readonly Endpoint[];
  incumbentStillEligible?: boolean;
  incumbentStillCapable?: boolean;
  incumbentHealthy?: boolean;
  topN?: number;
  /** Both in the box's price unit. */
  savingsPerTurn?: number | null;
  rewarmCost?: number | null;
  /** There is no cache to lose. */
  freeSwitch?: boolean;
}

interface SwitchVerdict {
  switch: boolean;
  why:
    | 'incumbent-ineligible'
    | 'incumbent-incapable'
    | 'incumbent-unhealthy'
    | 'rewarm-not-worth-it'
    | 'incumbent-dropped-out'
    | 'incumbent-retained';
}

export function shouldSwitch({
  incumbent,
  ranked = [],
  incumbentStillEligible,
  incumbentStillCapable,
  incumbentHealthy,
  topN = RETAINED_TOP,
  savingsPerTurn,
  rewarmCost,
  freeSwitch = false,
}: SwitchQuestion): SwitchVerdict {
  if (incumbentStillEligible === false) return { switch: true, why: 'incumbent-ineligible' };
  if (incumbentStillCapable === false) return { switch: true, why: 'incumbent-incapable' };
  if (incumbentHealthy === false) return { switch: true, why: 'incumbent-unhealthy' };

  const place = incumbentIndex(incumbent, ranked);
  if (place >= 0 && place < topN) return { switch: false, why: 'incumbent-retained' };

  const pricesKnown = isFiniteNum(savingsPerTurn) && isFiniteNum(rewarmCost);
  const costsMore =
    pricesKnown && savingsPerTurn * ROUTING_REWARM_HORIZON_TURNS <= ROUTING_REWARM_BETA * rewarmCost;
  return costsMore && !freeSwitch
    ? { switch: false, why: 'rewarm-not-worth-it' }
    : { switch: true, why: 'incumbent-dropped-out' };
}

/** The providers of the endpoints that the router left out as unhealthy. */
export function providersFromExcludedKeys(excluded: unknown): string[] {
  const keys = Array.isArray(excluded) ? excluded.filter(isNonEmptyText) : [];
  const providers = keys.filter(key => key.includes('/')).map(key => key.slice(0, key.indexOf('/')));
  return [...new Set(providers)].filter(Boolean);
}
