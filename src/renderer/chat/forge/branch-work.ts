/** A folder's branch on its way to being merged: what the forge says of it, shipping it, merging it. */
import { createStore } from 'zustand/vanilla';
import type { BoxReply } from '../../../shared/box-calls.ts';
import type { ModelRef } from '../../../shared/config.ts';
import type { ForgePullRequestResult, PullRequest, ShipProposal } from '../../../shared/forge.ts';
import { boxApi } from '../../foundation/api.ts';
import { carryOut } from '../../foundation/carry-out.ts';
import { useStore } from '../../foundation/store/store.ts';
import { carriedOut } from '../../header/forge/carried-out.ts';
import type { ForgeFacts, ShipAndMerge } from '../../header/forge/header-forge.ts';
import { wordsFor } from '../../rules/failures.ts';
import { keepSame } from '../../rules/keep-same.ts';
import { orOverdue } from '../../rules/shared-read.ts';
import { isObj, listOf, textIn } from '../../rules/values.ts';

/**
 * How long the store says that something was just shipped.
 */
const JUST_SHIPPED_MS = 4000;
const UNPREPARED = 'could not prepare the pull request';

interface BranchFields extends ShipAndMerge {
  facts: ForgeFacts;
}

/** What the session knows of its own. */
interface Session {
  /**
   * The id is fixed, while the model and the branch are asked for at the moment of use, since both
   * can change during the life of one BranchWork.
   */
  sessionId: string;
  model: () => ModelRef | null;
  branch: () => string | null;
  refreshBranch: () => Promise<unknown>;
}

/**
 * Stands until the first read succeeds. It is also what a first read that fails leaves in place.
 */
const UNKNOWN: ForgeFacts = {
  connected: false,
  kind: null,
  pr: null,
  checks: [],
  branch: null,
  base: null,
  view: null,
  viewMissing: false,
};

/**
 * Without a numeric number there is no pull request to speak of, so it counts as null. The title
 * and the reviewers are put into a form that can be shown unchecked.
 */
const pullRequestIn = (pr: PullRequest | null | undefined): PullRequest | null =>
  pr && typeof pr.number === 'number'
    ? { ...pr, title: textIn(pr.title), reviewers: listOf(pr.reviewers) }
    : null;

/**
 * Only the error 'no_forge' takes the kind away; any other error leaves it at 'github'. A view
 * that is undefined wasn't sent at all, which viewMissing records, while null is an answer.
 */
const factsIn = (status: BoxReply<'forge:status'>, reply: ForgePullRequestResult): ForgeFacts => ({
  connected: status.connected === true,
  kind: reply.error === 'no_forge' ? null : 'github',
  pr: pullRequestIn(reply.pr),
  checks: listOf(reply.checks).filter(check => typeof check?.name === 'string'),
  branch: textIn(reply.branch) || null,
  base: textIn(reply.base) || null,
  view: isObj(reply.view) ? reply.view : null,
  viewMissing: reply.view === undefined,
});

/** One branch's title never stands over another branch's commits. */
export const proposalFor = (
  { proposal, facts }: Pick<BranchFields, 'proposal' | 'facts'>,
  branch: string | null,
): ShipProposal | null => (proposal?.head === (branch ?? facts.branch) ? proposal : null);

/**
 * Keeps everything in one store and lets reads, previews, shipping and merging overlap. Each has
 * its own guard: a counter lets the newest read win, the drafting object does so for previews, and
 * the busy flags hold back a second ship or merge. A different pull request in the facts clears
 * what belonged to the former one.
 */
export class BranchWork {
  readonly store = createStore<BranchFields>(() => ({
    facts: UNKNOWN,
    proposal: null,
    shipBusy: false,
    shipError: null,
    justShipped: false,
    mergeBusy: false,
    mergeError: null,
  }));
  /**
   * Goes up with each read. A read that comes back to a higher number has been overtaken.
   */
  private reads = 0;
  private latest: Promise<ForgeFacts | null> = Promise.resolve(null);
  /** The preview that is under way. */
  private drafting: { branch: string | null } | null = null;
  private shippedTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly cwd: string,
    private readonly session: Session,
  ) {}

  private get fields(): BranchFields {
    return this.store.getState();
  }

  /**
   * Starts nothing by itself; it hands back the cleanup, in the form that an effect returns.
   */
  start = (): (() => void) => () => clearTimeout(this.shippedTimer);

  /** Of several reads the one that was asked last counts, for all who wait. Null when it failed. */
  refresh = (): Promise<ForgeFacts | null> => {
    this.latest = this.read();
    return this.latest;
  };

  private async read(): Promise<ForgeFacts | null> {
    if (!this.cwd) return null;
    this.reads += 1;
    const { reads } = this;
    try {
      const api = boxApi();
      const replies = await Promise.all([api.forgeStatus(), api.forgePullRequest({ cwd: this.cwd })]);
      const held = this.fields.facts;
      const facts = keepSame(held, factsIn(...replies));
      // An overtaken read doesn't write its facts, but passes on the promise of the newest one.
      // With reads 1 and 2 under way, whoever waits for 1 gets the answer of 2, even when 1
      // returns first.
      if (reads !== this.reads) return this.latest;
      // keepSame gives back the held object when nothing has changed, so polling doesn't wake the
      // store's listeners.
      if (facts === held) return facts;
      const isOther = facts.pr?.number !== held.pr?.number;
      // A merge error and a proposal belong to one pull request, or to having none. New facts
      // about the same number leave both alone.
      this.store.setState({ facts, ...(isOther && { mergeError: null, proposal: null }) });
      return facts;
    } catch {
      // What was known stays, and the next read is soon.
      return reads === this.reads ? null : this.latest;
    }
  }

  /** The same for whoever waits: the forge may not answer at all. */
  private look = (): Promise<ForgeFacts | null> => orOverdue(this.refresh());

  prepare = async (): Promise<void> => {
    const { cwd, session } = this;
    if (!cwd) return;
    this.store.setState({ shipError: null });
    const branch = session.branch();
    // Calling this repeatedly is cheap: nothing is asked if the proposal fits the branch or a
    // preview for that branch is under way. A preview for another branch doesn't hold this one
    // back.
    if (proposalFor(this.fields, branch) || this.drafting?.branch === branch) return;
    const drafting = { branch };
    this.drafting = drafting;
    const model = session.model();
    const by = model && {
      model: { providerID: model.providerID, modelID: model.modelID },
      sessionId: session.sessionId,
    };
    let outcome: Partial<BranchFields>;
    try {
      const { base, fileCount, title, body, ...told } = carriedOut(
        await boxApi().forgeShipPreview({ cwd, ...by }),
        UNPREPARED,
      );
      // A forge may name more before the branch.
      const own = branch ?? this.fields.facts.branch;
      // The prefix is cut by taking the known branch: with 'feat/two' checked out, a head
      // 'dev:feat/two' becomes 'feat/two'. proposalFor compares for equality and would otherwise
      // refuse the proposal.
      const head = own && textIn(told.head).endsWith(own) ? own : told.head;
      outcome = { proposal: { head, base, fileCount, title: textIn(title) || head, body: textIn(body) } };
    } catch (failure) {
      outcome = { proposal: null, shipError: wordsFor(failure, UNPREPARED) };
    }
    // Compares the object and not the branch name, so a preview that was replaced by a later one
    // is dropped, be it a success or a failure.
    if (this.drafting !== drafting) return;
    this.drafting = null;
    this.store.setState(outcome);
  };

  ship = async (): Promise<void> => {
    const { cwd, session } = this;
    // A pull request that is already known stops the call too, which keeps a second click after a
    // lost answer from shipping twice.
    if (!cwd || this.fields.shipBusy || this.fields.facts.pr) return;
    this.store.setState({ shipBusy: true, shipError: null });
    const act = async () => {
      // The box ships whatever is checked out, and the agent may have changed that since the last look.
      await session.refreshBranch();
      const proposal = proposalFor(this.fields, session.branch());
      // Nothing is shipped under a title that wasn't shown. The call ends without an error, the
      // new proposal is prepared in the background, and the user has to ship again.
      if (!proposal) return void this.prepare();
      const { title, body } = proposal;
      const { pr, url } = carriedOut(await boxApi().forgeShip({ cwd, title, body }), 'ship failed');
      this.showShipped(pullRequestIn(pr));
      if (url) void boxApi().openExternal(url);
    };
    // When the outcome is unclear, the facts are read again, and a pull request that is there now
    // counts as done. That read goes through look, so a silent forge can't hold the busy flag
    // forever.
    const ending = await carryOut(act, { reload: this.look, isDone: ({ pr }) => pr !== null });
    this.store.setState({ shipBusy: false, ...(!ending.done && { shipError: ending.message }) });
  };

  /** Takes the pull request as the user saw it: the box merges that commit or none. */
  merge = async ({ number, headSha: sha }: PullRequest): Promise<void> => {
    const { cwd } = this;
    if (!cwd || this.fields.mergeBusy) return;
    this.store.setState({ mergeBusy: true, mergeError: null });
    // The sha goes along so that commits pushed since the user looked aren't merged unseen.
    const act = async () =>
      carriedOut(await boxApi().forgeMerge({ cwd, number, method: 'merge', sha }), 'merge failed');
    const reload = async () => {
      const pr = (await this.look())?.pr;
      // One that the folder's branch no longer has may have been merged or not.
      return pr?.number === number ? pr : null;
    };
    const ending = await carryOut(act, { reload, isDone: ({ state }) => state === 'merged' });
    const failure = ending.done ? null : ending.message;
    // Asked only after the attempt, because the look in between may have brought another pull
    // request. A failure goes beside the pull request if that is still shown, and otherwise into a
    // toast that names its number.
    const isShown = this.fields.facts.pr?.number === number;
    this.store.setState({ mergeBusy: false, mergeError: isShown ? failure : null });
    const { pushAppToast } = useStore.getState();
    if (ending.done) pushAppToast({ tone: 'info', message: `Merged #${number}` });
    else if (failure && !isShown)
      pushAppToast({ tone: 'error', message: `Couldn't merge #${number}. ${failure}` });
  };

  private showShipped(pr: PullRequest | null): void {
    // Changes the facts at once instead of waiting for the next poll, and drops the proposal that
    // has now been used.
    this.store.setState(({ facts }) => ({
      facts: { ...facts, pr },
      proposal: null,
      shipBusy: false,
      justShipped: true,
    }));
    // An earlier timer would otherwise end the new notice before its four seconds are over.
    clearTimeout(this.shippedTimer);
    this.shippedTimer = setTimeout(() => this.store.setState({ justShipped: false }), JUST_SHIPPED_MS);
  }
}
