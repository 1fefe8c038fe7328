/** The agents' secrets. No answer carries a value. */
import type { SecretMeta } from '../../../src/shared/box-services.ts';
import type { Agents } from '../agents/agents.ts';
import type { BoxCore, Family } from '../core.ts';
import { unblock } from '../cto-desk.ts';

const DAY = 86_400_000;

/**
 * Two secrets share a slot when scope, owner and key all agree, and a slot is meant to hold one.
 * The JSON form keeps the parts apart, where plain joining could mix up `a` + `bc` with `ab` +
 * `c`.
 */
const slotOf = ({ scope, project, sessionID, key }: SecretMeta) =>
  JSON.stringify([scope, project ?? null, sessionID ?? null, key]);

export function secrets(core: BoxCore): Family {
  const { state } = core;
  // A session belongs to the project that has a window for it; without a window the answer is
  // undefined.
  const projectOf = (sessionId: unknown) =>
    state.projects.find(({ windows }) =>
      windows.some(({ opencodeSessionId }) => opencodeSessionId === sessionId),
    )?.tmuxSession;
  const inSlot = (secret: SecretMeta) => state.secrets.find(({ meta }) => slotOf(meta) === slotOf(secret));

  function listFor(sessionId: string | undefined): SecretMeta[] {
    // A chat can use the shared secrets, those of its own project and its own. Secrets of other
    // projects or chats are left out here, and so can't count as overridden below.
    const usable = state.secrets
      .map(({ meta }) => meta)
      .filter(
        ({ scope, project, sessionID }) =>
          scope === 'shared' ||
          (scope === 'project' ? project === projectOf(sessionId) : sessionID === sessionId),
      );
    return usable.map(meta => {
      // The wider scopes stand nearest first, so `find` stops at the one directly hidden. A
      // session's key that is also set for the project and shared reports `project`; without the
      // project's it reports `shared`.
      const wider = { shared: [], project: ['shared'] as const, session: ['project', 'shared'] as const }[
        meta.scope
      ];
      const overrides = wider.find(scope =>
        usable.some(other => other.scope === scope && other.key === meta.key),
      );
      return { ...meta, overrides };
    });
  }

  return {
    calls: {
      'secrets:list': (sessionId, all) => (all ? state.secrets.map(({ meta }) => meta) : listFor(sessionId)),
      'secrets:set': ({ key, value, scope, hint, sessionID, project }) => {
        const meta: SecretMeta = { id: core.id('sec'), key, scope, hint, updatedAt: core.now() };
        if (scope === 'session') meta.sessionID = sessionID;
        // A project that is named outright goes before the one the chat belongs to. If neither is
        // known, the call ends before anything is stored.
        if (scope === 'project') meta.project = project ?? projectOf(sessionID);
        if (scope === 'project' && !meta.project)
          return { ok: false, error: 'This chat belongs to no project' };
        const held = inSlot(meta);
        // Setting a filled slot replaces value and details but keeps the old id, so whoever holds
        // that id still finds the secret. The id drawn above is then dropped.
        if (held) Object.assign(held, { value, meta: { ...meta, id: held.meta.id } });
        else state.secrets.push({ meta, value });
        // Comes after the storing, so that whatever waits for this key goes on when the secret is
        // in place.
        unblock(core, { key });
        // Read back from the slot, because the id kept there may differ from the one drawn above.
        return { ok: true, meta: inSlot(meta)!.meta };
      },
      'secrets:update': (id, { value, ...about }) => {
        const held = state.secrets.find(({ meta }) => meta.id === id);
        if (!held) return { ok: false, error: 'No such secret' };
        const meta = { ...held.meta, ...about, updatedAt: core.now() };
        // The changed details may lead to another slot. An empty slot, or the secret's own, is
        // fine; one held by a different secret is refused before anything is written.
        if ((inSlot(meta) ?? held) !== held) return { ok: false, error: `${meta.key} exists already` };
        // Leaving out the value keeps the old one, so a hint can be changed without sending the
        // secret again.
        Object.assign(held, { meta, value: value ?? held.value });
        return { ok: true, meta };
      },
      'secrets:delete': id => {
        // The length from before the filter shows whether anything went.
        const { length } = state.secrets;
        state.secrets = state.secrets.filter(({ meta }) => meta.id !== id);
        return { deleted: state.secrets.length < length };
      },
      'secrets:session-info': ids =>
        Object.fromEntries(
          ids.map(id => {
            const session = state.sessions.get(id);
            return [id, session ? { state: 'found', title: session.title } : { state: 'missing' }];
          }),
        ),
    },
  };
}

/** One name in all three scopes, an old one, and those of a chat without a window and of one that is gone. */
export function keepSecrets({ core }: Agents, sessionID: string): void {
  // It gets a session but no window, so `projectOf` finds no project for it.
  const windowless = core.createSession('/home/dev', { title: 'Nightly upkeep' }).id;
  // The owner's fields are spread last and replace the `shared` scope. Days may be fractions: 0.1
  // puts the last change 2.4 hours back.
  const keep = (key: string, days: number, hint: string, owner: Partial<SecretMeta> = {}) =>
    core.state.secrets.push({
      meta: { id: core.id('sec'), key, scope: 'shared', hint, updatedAt: core.now() - days * DAY, ...owner },
      value: `value of ${key}`,
    });
  keep('GITHUB_PAT', 12, 'git push token');
  keep('SMTP_PASSWORD', 120, '');
  keep('DATABASE_URL', 0.1, 'staging, read and write', { scope: 'project', project: 'infra' });
  keep('GITHUB_PAT', 2, 'may also edit the workflows', { scope: 'project', project: 'infra' });
  keep('GITHUB_PAT', 0.01, 'read only, for the backfill', { scope: 'session', sessionID });
  keep('PAGER_KEY', 5, 'wakes whoever is on call', { scope: 'session', sessionID: windowless });
  keep('PAYMENTS_TEST_KEY', 41, 'sandbox account', { scope: 'session', sessionID: 'ses_4f9a07d1b3c21e' });
}
