/** The review of one pull request while it is open. The box holds the draft; what is still being typed is held here. */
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
import { raisePageEvent } from '../../foundation/page-events.ts';
import { failureText, isUnanswered, messageOf } from '../../rules/failures.ts';
import { isEqual } from '../../rules/keep-same.ts';
import { isObj } from '../../rules/values.ts';
import { carriedOut } from '../forge/carried-out.ts';
import {
  mergeDraftPlacements,
  mergeStaleDraft,
  placementOfLine,
  readDiff,
  readDraft,
  targetKeyOf,
} from './review.ts';

interface ReviewFields {
  /** Null while there is nothing to show. */
  result: ForgeDiffResult | null;
  loading: boolean;
  draft: ReviewDraft | null;
  composing: { anchor: LineAnchor; placement: NotePlacement } | null;
  draftText: string;
  composeError: string | null;
  replyingTo: string | null;
  replyText: string;
  submitting: boolean;
  submitError: string | null;
  /** By the id of the thread or of the draft's comment. */
  noteErrors: ReadonlyMap<string, string | null>;
  /** The draft's comments that were handed to the agent. */
  sent: ReadonlySet<string>;
}

/** What was typed after `sent` went off. */
const restOf = (text: string, sent: string): string =>
  text.startsWith(sent) ? text.slice(sent.length).trimStart() : text;

/** Words that didn't get through, before those that were typed elsewhere since. */
const handedBack = (unsent: string, typedSince: string): string =>
  typedSince.trim() ? `${unsent}\n\n${typedSince}` : unsent;

export class OpenReview {
  readonly store = createStore<ReviewFields>(() => ({
    result: null,
    loading: true,
    draft: null,
    composing: null,
    draftText: '',
    composeError: null,
    replyingTo: null,
    replyText: '',
    submitting: false,
    submitError: null,
    noteErrors: new Map(),
    sent: new Set(),
  }));
  private loads = 0;
  /** Counts what the box has done for us: a diff that was asked for before it is outdated. */
  private writes = 0;
  /** Writes go one after the other, so that their drafts arrive in order. */
  private lastWrite: Promise<unknown> = Promise.resolve();
  private readonly underWay = new Set<string>();

  constructor(
    private readonly target: ReviewTarget,
    /** The chat whose agent comments can be handed to. */
    readonly sessionId: string | undefined,
  ) {}

  private get fields(): ReviewFields {
    return this.store.getState();
  }

  /** With `keepView` what is shown stays until there is something better. */
  async load(keepView: boolean): Promise<void> {
    if (!targetKeyOf(this.target)) return this.store.setState({ loading: false });
    if (!keepView) this.store.setState({ loading: true });
    this.loads += 1;
    const { loads, writes } = this;
    const reply = await boxApi()
      .forgeDiff(this.target)
      .catch(() => null);
    if (loads !== this.loads) return;
    if (writes !== this.writes) return this.load(keepView);
    if (reply && isObj(reply)) this.show(readDiff(reply));
    else if (!keepView) this.store.setState({ result: null });
    this.store.setState({ loading: false });
  }

  private show(reply: ForgeDiffResult): void {
    const { result, draft, composing } = this.fields;
    const { files = [], draft: fresh = null } = reply;
    if (result?.files?.length && !reply.error && reply.stale && files.length === 0) {
      this.store.setState({ result: { ...result, stale: true }, draft: mergeStaleDraft(draft, fresh) });
      return;
    }
    this.store.setState({
      result: reply,
      draft: fresh,
      composing: composing && { ...composing, placement: placementOfLine(files, composing.anchor) },
    });
  }

  compose = (anchor: LineAnchor, placement: NotePlacement): void => {
    if (isEqual(this.fields.composing?.anchor, anchor)) return;
    this.store.setState({ composing: { anchor, placement }, draftText: '', composeError: null });
  };

  closeComposer = (): void => this.store.setState({ composing: null, draftText: '', composeError: null });

  addToReview = async (): Promise<void> => {
    const { composing, draftText } = this.fields;
    const body = draftText.trim();
    if (!composing || !body) return;
    const { path, line, side } = composing.anchor;
    const isOpen = () => this.fields.composing?.anchor === composing.anchor;
    const tell = (composeError: string | null) => {
      if (composeError && !isOpen())
        this.store.setState({ composing, draftText: handedBack(draftText, this.fields.draftText) });
      this.store.setState({ composeError });
    };
    await this.write(`add ${path} ${side} ${line}`, "Couldn't add the comment.", tell, async () => {
      await this.change({ op: 'add', comment: { path, line, side, body } }, composing.placement);
      if (!isOpen()) return;
      const rest = restOf(this.fields.draftText, draftText);
      this.store.setState({ draftText: rest, ...(!rest && { composing: null }) });
    });
  };

  removeComment = (id: string): Promise<void> =>
    this.write(`remove ${id}`, "Couldn't remove the comment.", this.tellAt(id), () =>
      this.change({ op: 'delete', comment: { id } }),
    );

  setVerdict = (verdict: ReviewVerdict): Promise<void> =>
    this.write(null, "Couldn't change the verdict.", this.tellAtBar, () =>
      this.change({ op: 'set-verdict', verdict }),
    );

  submit = async (): Promise<void> => {
    if (this.fields.submitting) return;
    this.store.setState({ submitting: true });
    await this.write('submit', "Couldn't submit the review.", this.tellAtBar, async () => {
      const { draft, submitError } = this.fields;
      // An error here is that of a verdict chosen a moment ago: the review mustn't go out under the old one.
      if (!draft?.comments.length || submitError) return;
      const { verdict } = draft;
      carriedOut(await boxApi().forgeDraftSubmit({ ...this.target, ...(verdict && { verdict }) }));
      this.writes += 1;
      this.store.setState({ draft: null, sent: new Set() });
      void this.load(true);
    });
    this.store.setState({ submitting: false });
  };

  /** Null closes the reply box. */
  replyTo = (threadId: string | null): void => this.store.setState({ replyingTo: threadId, replyText: '' });

  postReply = async (): Promise<void> => {
    const { replyingTo: threadId, replyText: body } = this.fields;
    if (threadId === null || !body.trim()) return;
    const tell = (error: string | null) => {
      if (error && this.fields.replyingTo !== threadId)
        this.store.setState({ replyingTo: threadId, replyText: handedBack(body, this.fields.replyText) });
      this.tellAt(threadId)(error);
    };
    await this.write(`reply ${threadId}`, "Couldn't post the reply.", tell, async () => {
      carriedOut(await boxApi().forgeThreadReply({ ...this.target, threadId, body }));
      void this.load(true);
      if (this.fields.replyingTo !== threadId) return;
      const rest = restOf(this.fields.replyText, body);
      this.store.setState({ replyText: rest, ...(!rest && { replyingTo: null }) });
    });
  };

  sendToAgent(written: string, commentId?: string): void {
    const { sessionId } = this;
    const text = written.trim();
    if (!text || !sessionId) return;
    raisePageEvent('brelo-forge-comment', { sessionId, text });
    if (commentId) this.store.setState(({ sent }) => ({ sent: new Set(sent).add(commentId) }));
  }

  private tellAtBar = (submitError: string | null): void => this.store.setState({ submitError });

  private tellAt = (id: string) => (error: string | null) =>
    this.store.setState(({ noteErrors }) => ({ noteErrors: new Map(noteErrors).set(id, error) }));

  private async change(change: DraftChange, tapped: NotePlacement | null = null): Promise<void> {
    const reply = carriedOut(await boxApi().forgeDraftComment({ ...this.target, ...change }));
    this.writes += 1;
    const { draft, needsRefetch } = mergeDraftPlacements(this.fields.draft, readDraft(reply.draft), tapped);
    this.store.setState({ draft });
    if (needsRefetch) void this.load(true);
  }

  /** While a write with the same `name` is under way, nothing happens. */
  private async write(
    name: string | null,
    whatFailed: string,
    tell: (error: string | null) => void,
    act: () => Promise<void>,
  ): Promise<void> {
    if (name && this.underWay.has(name)) return;
    if (name) this.underWay.add(name);
    tell(null);
    this.lastWrite = this.lastWrite.then(act).catch(failure => {
      tell(messageOf(failure) ? failureText(failure) : whatFailed);
      // The box may have done it all the same: the user should see that before trying again.
      if (isUnanswered(failure)) void this.load(true);
    });
    await this.lastWrite;
    if (name) this.underWay.delete(name);
  }
}
