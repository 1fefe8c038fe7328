/** What a secret may be called, how it is found, and what adding or editing one sends to the box. */
import type { SecretInput, SecretMeta, SecretPatch, SecretScope } from '../../shared/box-services.ts';
import { isUnanswered, messageOf, withoutSecret, wordsFor } from '../rules/failures.ts';
import { isNonEmptyText, isObj, listOf, strOrNull } from '../rules/values.ts';

const KEY_RE = /^[A-Za-z_][A-Za-z0-9_]{0,63}$/;
export const KEY_ERROR = 'Letters, digits and underscores only; must not start with a digit (max 64).';

const DAY = 86_400_000;
const SCOPES: readonly unknown[] = ['shared', 'project', 'session'];

export const isValidSecretKey = (key: string): boolean => KEY_RE.test(key);

/** An empty name is no mistake yet. */
export const isWrongKey = (key: string): boolean => key !== '' && !isValidSecretKey(key);

export const isStale = (updatedAt: number | null | undefined, now: number): boolean =>
  updatedAt != null && now - updatedAt >= 90 * DAY;

/** The box's list, with the fields that the page shows and no others: a value that came along would go no further. */
export const secretsIn = (reply: SecretMeta[] | null): SecretMeta[] =>
  listOf(reply)
    .filter(
      each =>
        isObj(each) && isNonEmptyText(each.id) && isNonEmptyText(each.key) && SCOPES.includes(each.scope),
    )
    .map(({ id, key, scope, project, sessionID, hint, updatedAt, overrides }) => ({
      id,
      key,
      scope,
      project: strOrNull(project),
      sessionID: strOrNull(sessionID),
      hint: strOrNull(hint) ?? undefined,
      updatedAt: Number.isFinite(updatedAt) ? updatedAt : undefined,
      overrides: SCOPES.includes(overrides) ? overrides : undefined,
    }));

export function matchesQuery({ key, hint = '' }: SecretMeta, query: string): boolean {
  const wanted = query.trim().toLowerCase();
  return key.toLowerCase().includes(wanted) || hint.toLowerCase().includes(wanted);
}

export type ScopeFilter = SecretScope | 'all';

export const filterSecrets = (secrets: SecretMeta[], query: string, filter: ScopeFilter): SecretMeta[] =>
  secrets.filter(secret => (filter === 'all' || secret.scope === filter) && matchesQuery(secret, query));

export function countByScope(secrets: SecretMeta[], query: string): Record<ScopeFilter, number> {
  const found = filterSecrets(secrets, query, 'all');
  const counts = { all: found.length, shared: 0, project: 0, session: 0 };
  for (const { scope } of found) counts[scope] += 1;
  return counts;
}

export const secretScopeLabel = ({ scope, project }: SecretMeta): string =>
  scope === 'project' ? `project:${project || '?'}` : scope;

export interface AddDraft {
  scope: SecretScope;
  project: string;
  sessionID: string;
  key: string;
  value: string;
  hint: string;
}

export const canAddSecret = ({ scope, project, sessionID, key, value }: AddDraft): boolean =>
  isValidSecretKey(key) &&
  value !== '' &&
  (scope !== 'project' || project !== '') &&
  (scope !== 'session' || sessionID !== '');

export const buildAddInput = ({ scope, project, sessionID, key, value, hint }: AddDraft): SecretInput => ({
  key,
  value,
  scope,
  sessionID: scope === 'session' ? sessionID : null,
  project: scope === 'project' ? project : null,
  hint: hint.trim() || undefined,
});

/** Finds the secret that this one is, or whose value it would replace. */
export const isInSlotOf =
  (draft: AddDraft) =>
  ({ scope, key, project, sessionID }: SecretMeta): boolean =>
    scope === draft.scope &&
    key === draft.key &&
    (scope !== 'project' || project === draft.project) &&
    (scope !== 'session' || sessionID === draft.sessionID);

export interface EditorDraft {
  key: string;
  hint: string;
  /** The user has asked to type a new value. */
  replacing: boolean;
  value: string;
}

/** A name that the box already holds is never found fault with. */
export function editorState(secret: SecretMeta, draft: EditorDraft) {
  const renamed = draft.key !== secret.key;
  const keyError = renamed && !isValidSecretKey(draft.key) ? KEY_ERROR : null;
  const hintChanged = draft.hint.trim() !== (secret.hint ?? '').trim();
  const valueReplaced = draft.replacing && draft.value !== '';
  const patch: SecretPatch = {
    ...(renamed && { key: draft.key }),
    ...(hintChanged && { hint: draft.hint.trim() }),
    ...(valueReplaced && { value: draft.value }),
  };
  return { renamed, keyError, canSave: (renamed || hintChanged || valueReplaced) && !keyError, patch };
}

export const SAVE_FAILED = "Couldn't save this secret.";

const isNewer = (secret: SecretMeta, before: SecretMeta | undefined): boolean =>
  !before || secret.updatedAt !== before.updatedAt;

/** Whether the box has stored this secret between the two readings of its list. */
export function isStored(held: SecretMeta[], before: SecretMeta[], isIt: (secret: SecretMeta) => boolean) {
  const stored = held.find(isIt);
  return stored !== undefined && isNewer(stored, before.find(isIt));
}

/** The same for a change of a secret that read `before`. */
export function isPatched(held: SecretMeta[], before: SecretMeta, { key, hint, value }: SecretPatch) {
  const secret = held.find(({ id }) => id === before.id);
  return (
    secret !== undefined &&
    secret.key === (key ?? before.key) &&
    (secret.hint ?? '') === (hint ?? before.hint ?? '') &&
    (value === undefined || isNewer(secret, before))
  );
}

/** Nobody has been warned of a secret in its place that isn't listed yet. */
export async function refuseUnwarned(
  listed: SecretMeta[],
  reload: () => Promise<SecretMeta[] | null>,
  isInItsPlace: (secret: SecretMeta) => boolean,
): Promise<void> {
  if (!listed.some(isInItsPlace) && (await reload())?.some(isInItsPlace))
    throw new Error('Nothing is saved yet.');
}

/** Fails with words that can be shown: the box's own, unless they quote the value. */
export async function saveSecret(
  call: Promise<{ ok: boolean; error?: string }>,
  value: string | undefined,
  fallback: string,
): Promise<void> {
  const reply = await call.catch(error => {
    // Whoever asked has yet to find out whether it was stored.
    if (isUnanswered(error)) throw error;
    return { ok: false, error: wordsFor(error, fallback) };
  });
  if (reply?.ok !== false) return;
  throw new Error(withoutSecret(messageOf(reply.error) || fallback, value));
}
