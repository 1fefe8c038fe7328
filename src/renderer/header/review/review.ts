/** What a review shows, and where its notes stand. */
import type {
  DiffFile,
  DraftComment,
  ForgeDiffResult,
  LineAnchor,
  NotePlacement,
  ReviewDraft,
  ReviewTarget,
  ReviewThread,
} from '../../../shared/forge.ts';
import { isEqual } from '../../rules/keep-same.ts';
import { isObj, listOf, recordsIn, strOrNull, textIn } from '../../rules/values.ts';

export const REVIEW_VERDICTS = [
  { value: 'approved', label: 'Approve' },
  { value: 'changes_requested', label: 'Request changes' },
  { value: 'commented', label: 'Comment' },
] as const;

const REVIEW_UPDATE_BOX_NOTE = 'Update your box to review pull requests here.';
const REVIEW_PARSE_FAILED = "Couldn't read this diff.";
const UNPLACED: NotePlacement = { at: 'unplaced' };

export const targetKeyOf = (target: ReviewTarget): string =>
  'cwd' in target ? target.cwd : `${target.repoKey}#${target.number}`;

/** A line or the id of a thread, where somebody writes. */
export type Spot = LineAnchor | string;

export const spotName = (spot: Spot): string =>
  typeof spot === 'string' ? `reply ${spot}` : `line ${spot.path} ${spot.side} ${spot.line}`;

/** How many comments say this. The forge may keep its white space otherwise. */
export function countOfWords(comments: readonly { body: string }[] | undefined, text: string): number {
  const plain = (words: string) => words.replace(/\s+/g, ' ').trim();
  return comments?.filter(({ body }) => plain(body) === plain(text)).length ?? 0;
}

/** The pull request that a page of the forge shows, by its repository and its number. Null for any other address. */
export function pullRequestAt(url: string): ReviewTarget | null {
  const [, repoKey, number] =
    /^https?:\/\/[^/]+\/(.+?)\/(?:-\/)?(?:pulls?|merge_requests)\/(\d+)/.exec(url) ?? [];
  return repoKey ? { repoKey, number: Number(number) } : null;
}

export const readDraft = (draft: ReviewDraft | null | undefined): ReviewDraft | null =>
  draft && isObj(draft)
    ? { ...draft, comments: recordsIn(draft.comments).map(each => ({ ...each, body: textIn(each.body) })) }
    : null;

/** Every file keeps its place in the list, since notes are placed by it. Its rows are read when they are drawn. */
export const readDiff = (reply: ForgeDiffResult): ForgeDiffResult => ({
  ...reply,
  files: Array.isArray(reply.files)
    ? reply.files.map(file => ({ ...file, path: textIn(file?.path), rows: listOf(file?.rows) }))
    : undefined,
  threads: recordsIn(reply.threads).map(thread => ({
    ...thread,
    comments: recordsIn(thread.comments).map(({ author, body }) => ({
      author: textIn(author),
      body: textIn(body),
    })),
  })),
  draft: readDraft(reply.draft),
});

export interface ReviewLoadOutcome {
  kind: 'error' | 'old-box' | 'parse-failed' | 'empty' | 'diff';
  message?: string;
}

/** `capable` is null until the box has told. */
export function reviewLoadState(reply: ForgeDiffResult, capable: boolean | null): ReviewLoadOutcome {
  const message = strOrNull(reply.message);
  if (reply.error) return { kind: 'error', message: message ?? String(reply.error) };
  if (!reply.files || capable === false) return { kind: 'old-box', message: REVIEW_UPDATE_BOX_NOTE };
  if (reply.parseFailed) return { kind: 'parse-failed', message: message ?? REVIEW_PARSE_FAILED };
  return reply.files.length === 0 ? { kind: 'empty', message: 'No diff.' } : { kind: 'diff' };
}

const placementsOf = (draft: ReviewDraft | null) =>
  new Map(draft?.comments.map(({ id, placement }) => [id, placement ?? UNPLACED]));

/** The answer to a change knows no diff. A comment stays where it was, and a new one where it was written. */
export function mergeDraftPlacements(
  previous: ReviewDraft | null,
  response: ReviewDraft | null,
  tapped: NotePlacement | null,
): { draft: ReviewDraft | null; needsRefetch: boolean } {
  if (!response) return { draft: null, needsRefetch: false };
  const known = placementsOf(previous);
  const added = response.comments.filter(({ id }) => !known.has(id)).length;
  const ofAdded = added === 1 ? tapped : null;
  const hasMoved = !!previous && (previous.headSha !== response.headSha || previous.stale !== response.stale);
  const comments = response.comments.map(comment => ({
    ...comment,
    placement: known.get(comment.id) ?? ofAdded ?? UNPLACED,
  }));
  return { draft: { ...response, comments }, needsRefetch: hasMoved || (added > 0 && !ofAdded) };
}

/** A reply without a diff can't place the comments, so they keep the places they had. */
export function mergeStaleDraft(current: ReviewDraft | null, fresh: ReviewDraft | null): ReviewDraft | null {
  if (!fresh) return current;
  const known = placementsOf(current);
  const comments = fresh.comments.map(each => ({ ...each, placement: known.get(each.id) ?? each.placement }));
  return { ...fresh, comments };
}

/** Where a line stands in a diff that was read anew. */
export function placementOfLine(files: readonly DiffFile[], anchor: LineAnchor): NotePlacement {
  const file = files.findIndex(({ path }) => path === anchor.path);
  const row = files[file]?.rows.findIndex(each => isEqual(each?.anchor, anchor)) ?? -1;
  return row < 0 ? UNPLACED : { at: 'row', file, row };
}

export type Note = { thread: ReviewThread } | { comment: DraftComment } | { composer: LineAnchor };

/** By the row that they follow. */
export type FileNotes = Map<number | 'head', Note[]>;

/** A note whose place isn't drawn stands at the next best one, so that none is hidden. */
export function placeNotes(
  files: readonly DiffFile[],
  notes: readonly (readonly [Note, NotePlacement | undefined])[],
): { byFile: Map<number, FileNotes>; others: Note[] } {
  const byFile = new Map<number, FileNotes>();
  const others: Note[] = [];
  for (const [note, place] of notes) {
    const file = (place?.at === 'row' || place?.at === 'file') && files[place.file];
    if (!file) {
      others.push(note);
      continue;
    }
    const at = place.at === 'row' && !file.truncated && file.rows[place.row] ? place.row : 'head';
    const inFile: FileNotes = byFile.get(place.file) ?? new Map();
    byFile.set(place.file, inFile.set(at, [...(inFile.get(at) ?? []), note]));
  }
  return { byFile, others };
}
