/** Signing in to GitHub, and cloning from it. */
import type { BoxCore, Family } from '../core.ts';
import { absolute, type BoxState } from '../state.ts';

/**
 * Two flags decide: signedIn says that a sign-in has happened, forgeDisconnected overrides it.
 * Both must fit before the other calls treat the box as connected.
 */
export const isSignedIn = ({ forge, settings }: BoxState) => forge.signedIn && !settings.forgeDisconnected;

export function github(core: BoxCore): Family {
  const { state } = core;
  const { forge } = state;
  return {
    calls: {
      'forge:device-start': () => {
        if (isSignedIn(state)) return { connected: true };
        // The grant id stays in the set until a poll spends it or a cancel removes it.
        const grantId = core.id('grant');
        forge.grants.add(grantId);
        const verificationUri = 'https://github.com/login/device';
        return {
          grant: { grantId, userCode: '7K4D-QX9M', verificationUri, expiresIn: 900, pollInterval: 5 },
        };
      },
      'forge:device-poll': ({ grantId }) => {
        // delete returns true only when the id was there, so a grant works once. An unknown,
        // cancelled or spent one gets "expired". The first poll of a valid grant completes the
        // sign-in.
        if (!forge.grants.delete(grantId)) return { status: 'expired' };
        forge.signedIn = true;
        // Without this, isSignedIn would stay false after an earlier disconnect.
        state.settings.forgeDisconnected = false;
        return { status: 'done' };
      },
      'forge:device-cancel': ({ grantId }) => forge.grants.delete(grantId),
      'forge:repos': () => (isSignedIn(state) ? { repos: forge.repos } : { needsSignIn: true }),
      'forge:clone-start': ({ root, name }) => {
        if (!absolute(root).startsWith('/')) return { message: `${root} is no folder on this box.` };
        const id = core.id('clone');
        forge.clones.set(id, { name, dest: `${absolute(root)}/${name}`, percent: 0 });
        return { id };
      },
      // A job gets on with every look at it.
      'forge:clone-status': ({ id }) => {
        // A cancelled job is gone from the map, so asking after it throws like an unknown id.
        const job = forge.clones.get(id);
        if (!job) throw new Error('no such clone job');
        // Without pace a clone takes two looks, 62 and then 100. With it there are six: 17, 34,
        // 51, 68, 85 and 100.
        job.percent = Math.min(100, job.percent + (core.pace ? 17 : 62));
        const { name, dest, percent } = job;
        const progress = { dest, percent, bytes: percent * 311_000 };
        if (percent < 100) return { done: false, ...progress };
        // Deleting the name while testing it makes the failure happen once. The next finished look
        // at a clone of that name goes through.
        if (forge.failingClones.delete(name))
          return {
            done: true,
            ok: false,
            message: 'GitHub hung up.',
            error: 'fatal: early EOF',
            ...progress,
          };
        state.files.set(`${dest}/README.md`, `# ${name}\n`);
        // This has to come before the checkout is set below, or the worktree would not be added.
        // It also keeps a second look at a finished job from adding the worktree twice.
        if (!forge.checkouts.has(dest))
          state.worktrees.push({ path: dest, branch: 'main', repository: dest });
        forge.checkouts.set(dest, { repoKey: `acme/${name}`, ahead: 0, title: '', files: [] });
        return { done: true, ok: true, ...progress };
      },
      'forge:clone-cancel': ({ id }) => forge.clones.delete(id),
    },
  };
}
