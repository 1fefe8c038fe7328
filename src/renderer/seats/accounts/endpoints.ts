/** Custom endpoints: model servers that the user adds by hand. */
import type { CustomEndpoint } from '../../../shared/accounts.ts';
import type { BoxArgs } from '../../../shared/box-calls.ts';
import { boxApi } from '../../foundation/api.ts';
import { isNonEmptyText, listOf, recordsIn } from '../../rules/values.ts';
import { slugifyProviderId } from '../sign-in/sign-in.ts';

/**
 * Both as typed: spaces around them are trimmed where they are checked and saved.
 */
export interface EndpointDraft {
  name: string;
  baseURL: string;
}

/** An endpoint under a subscription's id would stand in no list, and could never be removed. */
export const takenNameError = (name: string, subscriptions: readonly string[]): string | null =>
  subscriptions.includes(slugifyProviderId(name))
    ? 'A subscription has this id. Choose another name for the endpoint.'
    : null;

/**
 * The first fault in the order of the fields, or null when the draft can be probed. The name is
 * checked for an id of its own before that id is compared with those of the subscriptions.
 */
export function customProviderDraftError(
  { name, baseURL }: EndpointDraft,
  subscriptions: readonly string[],
): string | null {
  if (!name.trim()) return 'Name is required.';
  if (!slugifyProviderId(name)) return 'Name must contain a letter or digit.';
  const taken = takenNameError(name, subscriptions);
  if (taken) return taken;
  if (!baseURL.trim()) return 'Base URL is required.';
  return /^https?:\/\//i.test(baseURL.trim()) ? null : 'Base URL must start with http:// or https://.';
}

/**
 * A code that isn't one of these two, or none at all, is put down to the missing model list.
 */
export function discoveryFailureWords(code: string | undefined): string {
  if (code === 'unreachable') return "Couldn't reach the endpoint";
  return code === 'unauthorized'
    ? 'The endpoint rejected the key'
    : "The endpoint didn't return a model list";
}

/**
 * Drops entries that aren't records and makes sure that `enabledModels` is a list, which the rows
 * rely on without checking.
 */
export const endpointsIn = (reply: readonly CustomEndpoint[] | null): CustomEndpoint[] =>
  recordsIn(reply).map(endpoint => ({
    ...endpoint,
    enabledModels: listOf(endpoint.enabledModels),
  }));

export const readEndpoints = async (): Promise<CustomEndpoint[]> =>
  endpointsIn(await boxApi().opencodeGetProviders());

/** The ids of the endpoint's models. Fails in the words that `describe` has for the box's code. */
export async function discoverModels(
  baseURL: string,
  apiKey: string,
  describe: (code: string) => string,
): Promise<string[]> {
  const reply = await boxApi().opencodeDiscoverModels(baseURL, apiKey);
  // Repeated ids are merged and entries without a usable id dropped: a, a and a model with no id
  // leave just a.
  if (reply?.ok) return [...new Set(listOf(reply.models).map(model => model?.id))].filter(isNonEmptyText);
  // No reply, or one without a code, gets the general words, whatever `describe` would say. A
  // detail from the box follows after a colon.
  const words = reply?.error ? describe(reply.error) : discoveryFailureWords(undefined);
  throw new Error(reply?.detail ? `${words}: ${reply.detail}` : words);
}

export async function writeEndpoints(
  ops: BoxArgs<'opencode:set-providers'>[0],
  fallback: string,
): Promise<void> {
  const reply = await boxApi().opencodeSetProviders(ops);
  // The box reports a refusal in its reply, so this turns it into an error. Its own words come
  // before `fallback`, and no reply at all counts as a failure too.
  if (!reply?.ok) throw new Error(reply?.error || fallback);
}

/** Those that are ticked anew go to the end. */
export const withModels = (ticked: readonly string[], models: readonly string[], on: boolean): string[] =>
  on ? [...new Set([...ticked, ...models])] : ticked.filter(id => !models.includes(id));
