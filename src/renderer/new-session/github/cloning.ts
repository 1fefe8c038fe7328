/**
 * Brings repositories from GitHub onto the box: signs in, lists them, and runs one clone job after the other. It belongs
 * to a draft, and goes on while its user looks at another session.
 */
import { createStore } from 'zustand/vanilla';
import type { CloneStatus, ForgeRepo } from '../../../shared/forge.ts';
import { boxApi } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { doubtText, failureText, isUnanswered } from '../../rules/failures.ts';
import { orOverdue } from '../../rules/shared-read.ts';
import { listOf, strOrNull, textIn } from '../../rules/values.ts';
import { tellElsewhere } from '../start-session.ts';
import { DeviceSignIn } from './device-sign-in.ts';

/**
 * Counted for each repository by itself, from the moment that its job is first watched.
 */
const CLONE_LIMIT_MS = 130_000;
/**
 * The pause after an answer, not a fixed rate: a slow answer puts off the next question.
 */
const STATUS_EVERY_MS = 500;
const LIST_FAILED = "Couldn't list your repositories from GitHub.";

/**
 * The message is shown in the panel, and the diagnostics are what its copy button copies.
 */
interface Failure {
  message: string;
  diagnostics: string;
}

export type ClonePhase =
  | { at: 'sign-in' | 'pick' }
  | { at: 'clone'; repo: ForgeRepo; status: CloneStatus | null }
  | ({ at: 'failed'; repo: ForgeRepo } & Failure);

interface CloningFields {
  phase: ClonePhase;
  /** Null until they are listed. */
  repos: ForgeRepo[] | null;
  listError: string | null;
  search: string;
  /** Empty for all. */
  owner: string;
  /** By full name. */
  ticked: ReadonlySet<string>;
  root: string;
}

/**
 * Each owner once, in sorted order and without empty names: "b", "a", "", "b" gives "a", "b".
 */
export const ownersOf = (repos: readonly ForgeRepo[]): string[] =>
  [...new Set(repos.map(({ owner }) => owner).filter(Boolean))].sort();

/**
 * The owner must match exactly, the search may be any part of either name in any case. An empty
 * owner or search lets everything through, since every string includes the empty one.
 */
export function filterRepos(repos: readonly ForgeRepo[], owner: string, search: string): ForgeRepo[] {
  const query = search.trim().toLowerCase();
  return repos.filter(
    repo =>
      (!owner || repo.owner === owner) &&
      [repo.fullName, repo.name].some(name => name.toLowerCase().includes(query)),
  );
}

const plainly = (message: string): Failure => ({ message, diagnostics: message });

/**
 * Signing in leads to list, list fills the picker, and run clones what is ticked. All that the
 * panels show goes through the store, so they can come and go meanwhile. After stop an instance
 * can't be used again, because its abort signal stays aborted.
 */
export class Cloning {
  readonly store;
  readonly signIn = new DeviceSignIn(() => void this.list());
  private readonly ending = new AbortController();
  /**
   * Lets list send the user back to the sign-in once at most.
   */
  private signInsAsked = 0;

  constructor(
    root: string,
    private readonly onCloned: (folders: string[]) => void,
  ) {
    this.store = createStore<CloningFields>(() => ({
      phase: { at: 'sign-in' },
      repos: null,
      listError: null,
      search: '',
      owner: '',
      ticked: new Set(),
      root,
    }));
    this.signIn.start();
  }

  /** Cancels the running clone job, too. */
  stop(): void {
    this.signIn.stop();
    this.ending.abort();
  }

  /** In the list's order, whatever the filter hides. */
  get selected(): ForgeRepo[] {
    // Built from the list, so a tick whose repository is no longer listed doesn't count, and
    // before the list is there the result is empty.
    const { repos, ticked } = this.store.getState();
    return (repos ?? []).filter(({ fullName }) => ticked.has(fullName));
  }

  list = async (): Promise<void> => {
    // Emptying the list makes the picker show that it is loading. The ticks, the search and the
    // folder stay.
    this.store.setState({ phase: { at: 'pick' }, repos: null, listError: null });
    const reply = await boxApi()
      .forgeRepos()
      .catch(() => null);
    // A box that says it is signed in and then wants a sign-in would send us to and fro for ever.
    if (reply?.needsSignIn && this.signInsAsked === 0) {
      this.signInsAsked += 1;
      this.store.setState({ phase: { at: 'sign-in' } });
      this.signIn.start();
    } else if (!reply || reply.error || !Array.isArray(reply.repos)) {
      this.store.setState({ listError: strOrNull(reply?.message) ?? LIST_FAILED });
    } else {
      // An entry without a name or full name is dropped, because the full name is the key for
      // ticks and rows and both are searched.
      const repos = listOf(reply.repos)
        .filter(repo => strOrNull(repo?.fullName) && strOrNull(repo.name))
        .map(repo => ({ ...repo, owner: textIn(repo.owner), description: textIn(repo.description) }));
      this.store.setState({ repos });
    }
  };

  /**
   * Makes a new set instead of changing the held one, as whoever compares by reference would miss
   * the change. Deleting returns false for a name that wasn't ticked, and then it is added.
   */
  toggle = (fullName: string): void =>
    this.store.setState(({ ticked }) => {
      const next = new Set(ticked);
      if (!next.delete(fullName)) next.add(fullName);
      return { ticked: next };
    });

  /** What has failed before comes last. */
  async run(failed?: ForgeRepo): Promise<void> {
    // A second press does nothing while a clone runs. The guard holds because clone sets this
    // phase before it first waits.
    if (this.store.getState().phase.at === 'clone') return;
    const { signal } = this.ending;
    // With a, b and c ticked and b failed, the queue is a, c, b. The failed one is left out of the
    // first part so that it isn't queued twice.
    const queue = [...this.selected.filter(repo => repo !== failed), ...(failed ? [failed] : [])];
    const folders: string[] = [];
    for (const repo of queue) {
      const outcome = await this.clone(repo, signal);
      // Checked before the outcome: after a stop, neither a failure nor a folder is of interest.
      if (signal.aborted) return;
      // A string is the folder, an object the failure. The first failure ends the run, and
      // onCloned isn't called.
      if (typeof outcome !== 'string')
        return this.store.setState({ phase: { at: 'failed', repo, ...outcome } });
      folders.push(outcome);
    }
    this.onCloned(folders);
  }

  /** Returns the folder that the repository was cloned into. */
  private async clone(repo: ForgeRepo, signal: AbortSignal): Promise<string | Failure> {
    this.store.setState({ phase: { at: 'clone', repo, status: null } });
    // A rejected request is turned into a reply without an id, so that refusals and broken lines
    // take the same way out below.
    const started = await boxApi()
      .forgeCloneStart({ url: repo.cloneUrl, root: this.store.getState().root, name: repo.name })
      .catch(error => ({
        id: null,
        message: isUnanswered(error) ? doubtText("Couldn't start the clone") : failureText(error),
      }));
    const { id } = started;
    if (!id) return plainly(strOrNull(started.message) ?? "Couldn't start the clone.");

    // To a job that has finished this does no harm: its clone stays.
    const cancel = () =>
      void boxApi()
        .forgeCloneCancel({ id })
        .catch(() => {});
    // An abort listener isn't called for a signal that was aborted before it was added. If the
    // user left while the job was being started, watch returns at once and the job is cancelled
    // below. If they leave during the watching, the listener cancels it, and there is no second
    // call. Without an abort, as after a timeout, the cancel below is the only one.
    const wasLeft = signal.aborted;
    signal.addEventListener('abort', cancel);
    const outcome = await this.watch(id, repo, signal);
    signal.removeEventListener('abort', cancel);
    if (wasLeft || !signal.aborted) cancel();
    return outcome;
  }

  /**
   * Asks for the status until the job is done, the time is up or the signal is aborted. In the
   * last case the result says "timed out", but run drops it.
   */
  private async watch(id: string, repo: ForgeRepo, signal: AbortSignal): Promise<string | Failure> {
    const deadline = Date.now() + CLONE_LIMIT_MS;
    while (!signal.aborted && Date.now() <= deadline) {
      let status: CloneStatus | null;
      try {
        status = await orOverdue(boxApi().forgeCloneStatus({ id }));
      } catch (error) {
        // A broken line says nothing about the job, which goes on.
        if (!isUnanswered(error)) return plainly('The clone job went away.');
        status = null;
      }
      // Without an answer the last known progress stays on show.
      if (status) this.store.setState({ phase: { at: 'clone', repo, status } });
      // A job counts as cloned only if it is both ok and names its folder, since the folder is
      // what run passes on.
      if (status?.done) {
        return (
          (status.ok && strOrNull(status.dest)) || {
            message: strOrNull(status.message) ?? 'the clone failed.',
            diagnostics: strOrNull(status.error) ?? 'Clone failed',
          }
        );
      }
      await new Promise(resolve => setTimeout(resolve, STATUS_EVERY_MS));
    }
    return plainly('The clone timed out.');
  }
}

/** By draft. */
const clonings = new Map<string, Cloning>();

/**
 * Does nothing for a draft that has no Cloning.
 */
export function stopCloning(draftId: string): void {
  clonings.get(draftId)?.stop();
  clonings.delete(draftId);
}

/** The draft's own, which is begun if there is none. It ends with the draft. */
export function cloningOf(draftId: string, root: string, onCloned: (folders: string[]) => void): Cloning {
  const held = clonings.get(draftId);
  if (held) return held;
  // Forgotten before the caller is told, so a later call for this draft begins a new one.
  const begun = new Cloning(root, folders => {
    stopCloning(draftId);
    onCloned(folders);
  });
  clonings.set(draftId, begun);
  // The store also changes with each letter of the search; comparing the phases keeps one failure
  // from being told again.
  begun.store.subscribe(({ phase }, before) => {
    if (phase !== before.phase && phase.at === 'failed')
      tellElsewhere(draftId, `${phase.repo.name} wasn't cloned: ${phase.message}`);
  });
  // Ends the work when the draft disappears from the store. The comparison with `begun` matters
  // because the same draft may have a newer Cloning by then, which this watcher must leave alone;
  // it then just unsubscribes.
  const unwatch = useStore.subscribe(({ drafts }) => {
    if (clonings.get(draftId) === begun && drafts.some(({ id }) => id === draftId)) return;
    unwatch();
    if (clonings.get(draftId) === begun) stopCloning(draftId);
  });
  return begun;
}
