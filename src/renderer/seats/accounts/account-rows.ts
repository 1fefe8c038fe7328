/** The accounts card's list: what it is read from, and what each row says and offers. */
import type {
  AccountRowState,
  CustomEndpoint,
  SubscriptionProviderStatus,
} from '../../../shared/accounts.ts';
import type { DeclaredModel } from '../../../shared/catalogue.ts';
import { boxApi } from '../../foundation/api.ts';
import {
  autoEligibility,
  describeMissing,
  type Missing,
  providerStateLabel,
  qualityScore,
} from '../../models/identity/eligibility.ts';
import type { ModelIndex } from '../../models/identity/model-index.ts';
import { resolveIdentity } from '../../models/identity/resolve-identity.ts';
import { withCents } from '../../rules/format.ts';
import { isFiniteNum, isObj, listOf, numOrNull, recordOf } from '../../rules/values.ts';
import { askProviderAuth } from '../sign-in/connect-flow.ts';
import { quietly } from '../sign-in/flow.ts';
import { endpointsIn } from './endpoints.ts';

export const UNEXPECTED_RESPONSE = 'Unexpected response from the box.';

export interface Accounts {
  statuses: SubscriptionProviderStatus[];
  /** Null when the box couldn't tell them. */
  endpoints: CustomEndpoint[] | null;
  /** By provider id. */
  health: ReadonlyMap<string, { state: string }>;
  /**
   * By endpoint id: the key that a probe of the endpoint is sent with. A row whose endpoint has
   * none here makes one from its first enabled model.
   */
  probeKeys: ReadonlyMap<string, { key: string }>;
  /** By "<endpoint>/<model>". */
  modelHealth: ReadonlyMap<string, { stateLine?: string }>;
  /**
   * By "<endpoint>/<model>" too, which is how `endpointEligibility` looks a declaration up.
   */
  declared: ReadonlyMap<string, DeclaredModel>;
}

/**
 * Looks at subscriptions alone, so the id of a custom endpoint gives false, as does an unknown
 * one.
 */
export const isConnected = ({ statuses }: Accounts, id: string): boolean =>
  statuses.some(status => status.id === id && status.connected);

/**
 * Null and undefined give an empty map. Only the record's own entries are taken over, so an id
 * that happens to be the name of an inherited property finds nothing.
 */
export const mapOf = <T>(record: Record<string, T> | null | undefined): Map<string, T> =>
  new Map(Object.entries(record ?? {}));

/** Only the subscriptions are a must: the list is built without whatever else can't be had. */
export async function readAccounts(): Promise<Accounts> {
  // The four reads run side by side. The sign-in status is the one that isn't wrapped in
  // `quietly`: if it fails, the whole read fails, while the code below copes with any of the other
  // three being absent.
  const [status, endpoints, health, config] = await Promise.all([
    askProviderAuth({ action: 'status' }),
    quietly(boxApi().opencodeGetProviders()),
    quietly(boxApi().accountHealth()),
    quietly(boxApi().configGet()),
  ]);
  if (!status) throw new Error(UNEXPECTED_RESPONSE);
  return {
    statuses: listOf(status.providers).filter(Boolean),
    endpoints: endpoints && endpointsIn(endpoints),
    health: mapOf(health?.providers),
    probeKeys: mapOf(health?.providerLines),
    modelHealth: mapOf(health?.endpoints),
    declared: mapOf(recordOf(config?.modelRouting?.declaredModels) as Record<string, DeclaredModel>),
  };
}

/**
 * The price as "input / output per M", or null when there is none to show, as for a missing price
 * or the word 'free'.
 */
function priceText(price: DeclaredModel['price']): string | null {
  if (!isObj(price)) return null;
  const sides = [price.input, price.output];
  // Gives up only if both sides are there and neither is a finite number. A side that is absent
  // passes, and counts as 0 below: `{ input: 0.075 }` becomes "$0.08 / $0.00 per M".
  if (sides.every(side => side != null && !isFiniteNum(side))) return null;
  return `${sides.map(side => `$${withCents(numOrNull(side) ?? 0)}`).join(' / ')} per M`;
}

/** What Auto still needs for any of the endpoint's enabled models, and the first price that was declared. */
export function endpointEligibility(
  { id: providerID, enabledModels }: CustomEndpoint,
  declarations: Accounts['declared'],
  matcher: ModelIndex | null,
): { missing: Missing[]; declaredPrice: string | null } {
  // A set, since several models can lack the same thing: the row names each need once, in the
  // order in which it first came up.
  const missing = new Set<Missing>();
  let declaredPrice: string | null = null;
  // An endpoint without enabled models still takes one pass. With no pass nothing would be
  // missing, and the row would say "declared" of an endpoint that has no model at all.
  for (const id of enabledModels.length > 0 ? enabledModels : ['']) {
    const declared = declarations.get(`${providerID}/${id}`);
    const { effective: model, state, catalogId } = resolveIdentity({ providerID, id }, declared, matcher);
    // The quality is looked up by the catalogue id that the identity resolved to, which a
    // declaration can set. Without such an id, or before there is a matcher, the lookup is null.
    const quality = qualityScore(model, catalogId ? matcher?.lookupModel(catalogId) : null);
    const judged = autoEligibility({ model, identity: { known: state === 'resolved' }, quality, declared });
    for (const item of judged.missing) missing.add(item);
    // Keeps the first price that has a text. A model declared 'free' gives null and so leaves the
    // place to the next one.
    declaredPrice ??= priceText(declared?.price);
  }
  return { missing: [...missing], declaredPrice };
}

/**
 * `kind` tells which of the two details the row carries; the card picks the row's component by it.
 */
export type AccountListRow = { id: string; name: string; help: string } & (
  | { kind: 'subscription'; status: SubscriptionProviderStatus }
  | { kind: 'endpoint'; endpoint: CustomEndpoint }
);

/**
 * Leaves out what is null, undefined or empty, so that no separator stands without words: an
 * endpoint with no declared price reads just "Custom · declared".
 */
const joined = (...parts: (string | null | undefined)[]): string => parts.filter(Boolean).join(' · ');

/**
 * Subscriptions come first, then custom endpoints, both in the order in which they were read.
 */
export function buildAccountRows(
  { statuses, endpoints, declared }: Accounts,
  matcher: ModelIndex | null,
): AccountListRow[] {
  const subscriptions = statuses.map(
    (status): AccountListRow => ({
      kind: 'subscription',
      id: status.id,
      name: status.label,
      help: joined('Supported · subscription', status.plan),
      status,
    }),
  );
  // When the endpoints couldn't be read, this adds no rows and the subscriptions still show.
  const custom = listOf(endpoints)
    // Under a subscription's id it is the provider's own entry.
    .filter(({ id }) => !statuses.some(status => status.id === id))
    .map((endpoint): AccountListRow => {
      const { missing, declaredPrice } = endpointEligibility(endpoint, declared, matcher);
      const needs = describeMissing(missing);
      const help = needs ? `Custom · Auto needs: ${needs}` : joined('Custom · declared', declaredPrice);
      return { kind: 'endpoint', id: endpoint.id, name: endpoint.name, help, endpoint };
    });
  return [...subscriptions, ...custom];
}

/**
 * The order of the checks decides. Lack of credit comes first, so a connected subscription that
 * ran out offers "retry" and not "disconnect", and an endpoint can get "retry" too. Who manages a
 * subscription counts only once it is connected.
 */
function fallbackControl(row: AccountListRow, health: string | undefined): string {
  if (health === 'out-of-credit') return 'retry';
  if (row.kind === 'endpoint') return 'none';
  if (!row.status.connected) return 'connect';
  return row.status.managedExternally ? 'none' : 'disconnect';
}

/** For a row of which the box has said nothing. */
export function fallbackRowState(row: AccountListRow, { health }: Accounts): AccountRowState {
  // Undefined when no health was read for the row. The control then follows from the kind of row
  // and its connection alone.
  const state = health.get(row.id)?.state;
  return { text: providerStateLabel(state) ?? '', tone: 'quiet', control: fallbackControl(row, state) };
}
