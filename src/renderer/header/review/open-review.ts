/**
 * The review of one pull request. The box holds the draft; what is still being typed is kept by `writing.ts`. An open
 * review outlives its view, so that a comment on its way is neither lost nor sent a second time.
 */
import { createStore } from 'zustand/vanilla';
import type {
  DraftChange,
  ForgeDiffResult,
  LineAnchor,
  NotePlacement,
  ReviewDraft,
  ReviewTarget,
  ReviewVerdict,
} from '../../../shared/forge.ts';
import { boxApi } from '../../foundation/api.ts';
import { ofBox } from '../../foundation/box-left.ts';
import { carryOut } from '../../foundation/carry-out.ts';
import { nowMs } from '../../foundation/clock.ts';
import { raisePageEvent } from '../../foundation/page-events.ts';
import { useStore } from '../../foundation/store/store.ts';
import { forgetWriting, keepWriting, writtenAt } from '../../foundation/writing.ts';
import { doubtText, failureText, isUnanswered, messageOf } from '../../rules/failures.ts';
import { isEqual } from '../../rules/keep-same.ts';
import { orOverdue } from '../../rules/shared-read.ts';
import { isObj } from '../../rules/values.ts';
import { carriedOut } from '../forge/carried-out.ts';
import {
  anchorOfLine,
  type CommentedLine,
  changedFiles,
  commentedLine,
  countOfWords,
  isSameReview,
  keepPlaces,
  mergeDraftPlacements,
  placementOfLine,
  readDiff,
  readDraft,
  type Spot,
  spotName,
  targetKeyOf,
} from './review.ts';

const ASK_AGAIN_MS = 2000;
/** An answer that was longer on its way tells of a while ago. */
const FRESH_MS = 2000;

const UNSURE = "Your box couldn't tell whether the branch has moved. Try again.";
const LINE_GONE = 'New commits have changed this line. Copy your words to the line that they are for now.';
const HAS_CHANGED = 'The pull request or your review has changed. Look at it again before you submit.';

interface ReviewFields {
  /** Null while there is nothing to show. */
  result: ForgeDiffResult | null;
  loading: boolean;
  /** The files that were changed by new commits since the diff came on show. */
  changed: readonly string[];
  /** What is shown is the diff before those commits: it stays for whoever is in the middle of a review. */
  isBehind: boolean;
  draft: ReviewDraft | null;
  /** How often the draft has changed otherwise than from here. */
  otherChanges: number;
  submitting: boolean;
  submitError: string | null;
  /** The names of the writes that the box hasn't answered yet. */
  underWay: ReadonlySet<string>;
  /** By the id of the draft's comment, or by the name of the spot. */
  noteErrors: ReadonlyMap<string, string | null>;
  /** The draft's comments that were handed to the agent. */
  sent: ReadonlySet<string>;
  /** The name of the spot whose field is to have the focus. */
  focused: string | null;
}

interface Write {
  /** While one of this name is under way, a second does nothing. */
  name: string;
  /** For a refusal without words, and for whoever has left. */
  whatFailed: string;
  tell: (error: string | null) => void;
  act: () => Promise<void>;
  /** Finds the change in a diff that was read after its answer was lost. */
  isDone: (diff: ForgeDiffResult) => boolean;
}

/** The names under which these are under way. A text goes by its spot's. */
export const removalOf = (commentId: string): string => `remove ${commentId}`;
export const choiceOf = (verdict: ReviewVerdict): string => `verdict ${verdict}`;

/** What was typed after `sent` went off. */
const restOf = (text: string, sent: string): string =>
  text.startsWith(sent) ? text.slice(sent.length).trimStart() : text;

export class OpenReview {
  readonly store = createStore<ReviewFields>(() => ({
    result: null,
    loading: true,
    changed: [],
    isBehind: false,
    draft: null,
    otherChanges: 0,
    submitting: false,
    submitError: null,
    underWay: new Set(),
    noteErrors: new Map(),
    sent: new Set(),
    focused: null,
  }));
  /** Where `writing.ts` keeps the spots that have a field. */
  readonly place: string;
  private isSeen = false;
  private loads = 0;
  private latest: Promise<ForgeDiffResult | null> = Promise.resolve(null);
  /** Counts what the box has done for us: a diff that was asked for before it is outdated. */
  private writes = 0;
  /** Writes go one after the other, so that their drafts arrive in order. */
  private lastWrite: Promise<unknown> = Promise.resolve();
  /** Why the verdict that was chosen last isn't taken. */
  private verdictFailure: string | null = null;

  constructor(
    private readonly target: ReviewTarget,
    /** The chat whose agent comments can be handed to. */
    readonly sessionId: string | undefined,
  ) {
    this.place = `review ${targetKeyOf(target)}`;
  }

  private get fields(): ReviewFields {
    return this.store.getState();
  }

  /** A view shows it. When that goes, so does the diff, which may be large. */
  enter(): () => void {
    this.isSeen = true;
    return () => {
      this.isSeen = false;
      this.latest = Promise.resolve(null);
      this.store.setState({ result: null, loading: true, changed: [], isBehind: false });
    };
  }

  /** New commits were pushed. */
  follow(): void {
    if (this.fields.result) void this.load(true);
  }

  showNew = (): void => {
    this.tellAtBar(null);
    void this.load(false);
  };

  /** With `keepView` what is shown stays until there is something better. Answers what came, or null. */
  load(keepView: boolean): Promise<ForgeDiffResult | null> {
    this.latest = this.ask(keepView);
    return this.latest;
  }

  private async ask(keepView: boolean): Promise<ForgeDiffResult | null> {
    if (!targetKeyOf(this.target)) {
      this.store.setState({ loading: false });
      return null;
    }
    if (!keepView) this.store.setState({ loading: true });
    this.loads += 1;
    const { loads, writes } = this;
    const reply = await boxApi()
      .forgeDiff(this.target)
      .catch(() => null);
    if (loads !== this.loads) return this.latest;
    if (writes !== this.writes) return this.load(keepView);
    const diff = reply && isObj(reply) ? readDiff(reply) : null;
    // Without GitHub's answer there may be no draft in it.
    const tellsDraft = diff && (diff.draft || !diff.stale);
    if (tellsDraft && !isSameReview(this.fields.draft, diff.draft)) this.noteOtherChange();
    if (!this.isSeen) return diff;
    if (diff) this.show(diff);
    else if (!keepView) this.store.setState({ result: null });
    this.store.setState({ loading: false });
    return diff;
  }

  private show(reply: ForgeDiffResult): void {
    const { result, draft, loading } = this.fields;
    const { files = [], threads, draft: fresh = null, error, stale } = reply;
    const held = !error && result?.files?.length ? result : null;
    const inPlace = fresh && { ...fresh, comments: keepPlaces(draft?.comments, fresh.comments) };
    if (held && stale && files.length === 0) {
      this.store.setState({ result: { ...held, stale }, draft: inPlace ?? draft });
      return;
    }
    const news = held ? changedFiles(held.files, files) : [];
    const changed = [...new Set([...this.fields.changed, ...news])];
    if (held && news.length > 0 && this.isBegun && !loading) {
      const kept = { ...held, threads: keepPlaces(held.threads, threads), stale };
      this.store.setState({ result: kept, draft: inPlace, changed, isBehind: true });
    } else this.store.setState({ result: reply, draft: fresh, changed, isBehind: false });
  }

  private noteOtherChange(): void {
    this.store.setState(({ otherChanges }) => ({ otherChanges: otherChanges + 1 }));
  }

  textPlace = (spot: Spot): string => `${this.place}, ${spotName(spot)}`;

  private textAt = (spot: Spot): string => writtenAt<string>(this.textPlace(spot)) ?? '';

  private get spots(): readonly Spot[] {
    return writtenAt<Spot[]>(this.place) ?? [];
  }

  /** There is something that its user hasn't sent yet. */
  get isBegun(): boolean {
    return this.spots.length > 0 || !!this.fields.draft?.comments.length;
  }

  /** Opens a field. Another one of its kind makes way for it, unless something was written there. */
  open = (where: LineAnchor | string): void => {
    const files = this.fields.result?.files ?? [];
    const isThere = (held: Spot) =>
      typeof held === 'string' ? held === where : isEqual(anchorOfLine(files, held), where);
    const held = this.spots.find(isThere);
    const spot = held ?? (typeof where === 'string' ? where : commentedLine(files, where));
    const stays = (other: Spot) => typeof other !== typeof spot || this.textAt(other).trim() !== '';
    if (!held) keepWriting(this.place, [...this.spots.filter(stays), spot]);
    this.store.setState({ focused: spotName(spot) });
  };

  /** Throws its text away. */
  close = (spot: Spot): void => {
    const others = this.spots.filter(held => !isEqual(held, spot));
    keepWriting(this.place, others);
    forgetWriting(this.textPlace(spot));
    this.tellAt(spotName(spot))(null);
  };

  addToReview = async (line: CommentedLine): Promise<void> => {
    const text = this.textAt(line);
    const body = text.trim();
    if (!body) return;
    const before = countOfWords(this.fields.draft?.comments, body);
    await this.writeFrom(line, text, {
      whatFailed: "Couldn't add the comment.",
      act: async () => {
        const shown = this.fields.result?.files ?? [];
        const { files = [] } = await this.lookAgain();
        const anchor = anchorOfLine(files.length > 0 ? files : shown, line);
        if (!anchor) throw new Error(LINE_GONE);
        const { path, line: number, side } = anchor;
        await this.change(
          { op: 'add', comment: { path, line: number, side, body } },
          placementOfLine(shown, line),
        );
      },
      isDone: diff => countOfWords(diff.draft?.comments, body) > before,
    });
  };

  postReply = async (threadId: string): Promise<void> => {
    const body = this.textAt(threadId);
    if (!body.trim()) return;
    const repliesIn = (diff: ForgeDiffResult | null) =>
      countOfWords(diff?.threads?.find(({ id }) => id === threadId)?.comments, body);
    const before = repliesIn(this.fields.result);
    await this.writeFrom(threadId, body, {
      whatFailed: "Couldn't post the reply.",
      act: async () => {
        carriedOut(await boxApi().forgeThreadReply({ ...this.target, threadId, body }));
        void this.load(true);
      },
      isDone: diff => repliesIn(diff) > before,
    });
  };

  removeComment = (id: string): Promise<unknown> =>
    this.write({
      name: removalOf(id),
      whatFailed: "Couldn't remove the comment.",
      tell: this.tellAt(id),
      act: () => this.change({ op: 'delete', comment: { id } }),
      isDone: ({ draft }) => !draft?.comments.some(comment => comment.id === id),
    });

  setVerdict = async (verdict: ReviewVerdict): Promise<void> => {
    const isTaken = await this.write({
      name: choiceOf(verdict),
      whatFailed: "Couldn't change the verdict.",
      tell: this.tellAtBar,
      act: async () => {
        try {
          await this.change({ op: 'set-verdict', verdict });
          this.verdictFailure = null;
        } catch (failure) {
          this.verdictFailure = `Choose your verdict again. ${failureText(failure, "It wasn't taken")}`;
          throw failure;
        }
      },
      isDone: ({ draft }) => draft?.verdict === verdict,
    });
    if (isTaken) this.verdictFailure = null;
  };

  /** Publishes what stood there at the press, or nothing. */
  submit = async (): Promise<void> => {
    const { submitting, result, otherChanges } = this.fields;
    if (submitting) return;
    this.store.setState({ submitting: true });
    await this.write({
      name: 'submit',
      whatFailed: "Couldn't submit the review.",
      tell: this.tellAtBar,
      act: async () => {
        if (this.verdictFailure) throw new Error(this.verdictFailure);
        const askedAt = nowMs();
        let { files, stale } = await this.lookAgain();
        if (nowMs() - askedAt > FRESH_MS) ({ files, stale } = await this.lookAgain());
        if (stale) throw new Error(UNSURE);
        if (changedFiles(result?.files, files).length > 0 || otherChanges !== this.fields.otherChanges)
          throw new Error(HAS_CHANGED);
        const { draft } = this.fields;
        if (!draft?.comments.length) return;
        const { verdict } = draft;
        carriedOut(await boxApi().forgeDraftSubmit({ ...this.target, ...(verdict && { verdict }) }));
        this.writes += 1;
        this.store.setState({ draft: null, sent: new Set(), changed: [] });
        void this.load(true);
      },
      isDone: ({ draft }) => !draft?.comments.length,
    });
    this.store.setState({ submitting: false });
  };

  /** A branch may move at any time, so whatever is about the diff on show asks for it once more before it goes off. */
  private async lookAgain(): Promise<ForgeDiffResult> {
    const diff = await orOverdue(this.load(true));
    if (!diff) throw new Error(UNSURE);
    if (diff.error) throw new Error(diff.message || diff.error);
    return diff;
  }

  sendToAgent(written: string, commentId?: string): void {
    const { sessionId } = this;
    const text = written.trim();
    if (!text || !sessionId) return;
    raisePageEvent('brelo-forge-comment', { sessionId, text });
    if (commentId) this.store.setState(({ sent }) => ({ sent: new Set(sent).add(commentId) }));
  }

  private tellAtBar = (submitError: string | null): void => this.store.setState({ submitError });

  private tellAt = (name: string) => (error: string | null) =>
    this.store.setState(({ noteErrors }) => ({ noteErrors: new Map(noteErrors).set(name, error) }));

  private async change(change: DraftChange, tapped: NotePlacement | null = null): Promise<void> {
    const reply = carriedOut(await boxApi().forgeDraftComment({ ...this.target, ...change }));
    this.writes += 1;
    const { draft, needsRefetch } = mergeDraftPlacements(this.fields.draft, readDraft(reply.draft), tapped);
    this.store.setState({ draft });
    if (!needsRefetch) return;
    this.noteOtherChange();
    void this.load(true);
  }

  /** A field empties when its text has arrived. What was typed since then stays. */
  private async writeFrom(spot: Spot, text: string, write: Omit<Write, 'name' | 'tell'>): Promise<void> {
    const name = spotName(spot);
    const isDone = await this.write({ ...write, name, tell: this.tellAt(name) });
    const now = writtenAt<string>(this.textPlace(spot));
    if (isDone) {
      const rest = restOf(now ?? '', text);
      if (rest) keepWriting(this.textPlace(spot), rest);
      else this.close(spot);
    } else if (now === undefined) {
      // Cancelled on its way, by somebody who took it for sent.
      keepWriting(this.textPlace(spot), text);
      keepWriting(this.place, [...this.spots, spot]);
    }
  }

  /** True when the box has done it, as far as anybody can see. */
  private async write({ name, whatFailed, tell, act, isDone }: Write): Promise<boolean> {
    if (this.fields.underWay.has(name)) return false;
    this.store.setState(({ underWay }) => ({ underWay: new Set(underWay).add(name) }));
    tell(null);
    let isLost = false;
    const inTurn = async () => {
      const turn = this.lastWrite.then(act);
      this.lastWrite = turn.catch(() => {});
      await turn.catch(failure => {
        isLost = isUnanswered(failure);
        throw messageOf(failure) ? failure : new Error(whatFailed);
      });
    };
    const find = () => {
      tell(doubtText());
      return this.readSurely();
    };
    // An answer brings the new draft with it, so that only a lost one asks for the diff.
    const ending = await carryOut(inTurn, { reload: async () => (isLost ? find() : null), isDone });
    this.store.setState(({ underWay }) => ({
      underWay: new Set([...underWay].filter(each => each !== name)),
    }));
    const message = ending.done ? null : ending.message;
    // The bar goes with the last comment, which may have been removed elsewhere.
    const hasPlace = tell !== this.tellAtBar || !!this.fields.draft?.comments.length;
    if (isLost || !ending.done) tell(hasPlace ? message : null);
    // The box refuses what another device has changed meanwhile.
    if (!isLost && !ending.done) void this.load(true);
    if (ending.done) this.tellOthers();
    if (message && !(this.isSeen && hasPlace))
      useStore.getState().pushAppToast({ tone: 'error', message: `${whatFailed} ${message}` });
    return ending.done;
  }

  /** The same pull request may be open beside its chat and from the inbox. */
  private tellOthers(): void {
    for (const other of reviews.values()) if (other !== this && other.place === this.place) other.follow();
  }

  /** Asks for the diff until the box and the forge have answered. Null when there is none any more. */
  private async readSurely(): Promise<ForgeDiffResult | null> {
    const { boxSeq } = useStore.getState();
    while (useStore.getState().boxSeq === boxSeq) {
      const diff = await orOverdue(this.load(true));
      if (diff?.error) return null;
      if (diff && !diff.stale) return diff;
      await new Promise(resolve => setTimeout(resolve, ASK_AGAIN_MS));
    }
    return null;
  }
}

/** By pull request and chat. */
const reviews = ofBox(new Map<string, OpenReview>());

export function reviewOf(target: ReviewTarget, sessionId: string | undefined): OpenReview {
  const key = `${targetKeyOf(target)} ${sessionId}`;
  const review = reviews.get(key) ?? new OpenReview(target, sessionId);
  reviews.set(key, review);
  return review;
}
