/** What a review shows, and where its notes stand. */
import type {
  DiffFile,
  DiffRow,
  DraftComment,
  ForgeDiffResult,
  LineAnchor,
  NotePlacement,
  ReviewDraft,
  ReviewTarget,
  ReviewThread,
} from '../../../shared/forge.ts';
import { isEqual } from '../../rules/keep-same.ts';
import { isObj, listOf, numOrNull, recordsIn, strOrNull, textIn } from '../../rules/values.ts';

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

/** A line that somebody comments on. Whatever is pushed meanwhile changes its number, but not its words. */
export interface CommentedLine extends LineAnchor {
  /** Its own and those of its neighbours, in order. */
  words: readonly string[];
}

/** A line or the id of a thread, where somebody writes. */
export type Spot = CommentedLine | string;

export const spotName = (spot: Spot): string =>
  typeof spot === 'string'
    ? `reply ${spot}`
    : `line ${spot.path} ${spot.side} ${spot.line} ${spot.words.join('\n')}`;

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

/** The diff that places them isn't on show, so they keep the places they had. */
export function keepPlaces<Placed extends { id: string; placement?: NotePlacement }>(
  current: readonly Placed[] = [],
  fresh: readonly Placed[] = [],
): Placed[] {
  const known = new Map(current.map(({ id, placement }) => [id, placement]));
  return fresh.map(each => ({ ...each, placement: known.get(each.id) ?? UNPLACED }));
}

/** By its lines: one that was renamed has two paths. */
const fileOfLine = (files: readonly DiffFile[], { path }: LineAnchor): number =>
  files.findIndex(({ rows }) => rows.some(row => row?.anchor?.path === path));

const wordsAt = (rows: readonly DiffRow[], at: number): string[] =>
  [at - 1, at, at + 1].map(each => textIn(rows[each]?.text));

export function commentedLine(files: readonly DiffFile[], anchor: LineAnchor): CommentedLine {
  const { rows = [] } = files[fileOfLine(files, anchor)] ?? {};
  const row = rows.findIndex(each => isEqual(each?.anchor, anchor));
  return { ...anchor, words: wordsAt(rows, row) };
}

/** Where a line stands in a diff that was read anew. Unplaced when it is gone, or can't be told from others. */
export function placementOfLine(files: readonly DiffFile[], spot: CommentedLine): NotePlacement {
  const file = fileOfLine(files, spot);
  const rows = files[file]?.rows ?? [];
  const [, own] = spot.words;
  const alike = rows.flatMap((row, at) =>
    row?.anchor?.side === spot.side && textIn(row.text) === own ? at : [],
  );
  const same = alike.filter(at => isEqual(wordsAt(rows, at), spot.words));
  const unmoved = same.find(at => rows[at]?.anchor?.line === spot.line);
  const [only, ...others] = same.length > 0 ? same : alike;
  const row = unmoved ?? (others.length > 0 ? undefined : only);
  return row === undefined ? UNPLACED : { at: 'row', file, row };
}

/** What the box calls the line in this diff. */
export function anchorOfLine(files: readonly DiffFile[], spot: CommentedLine): LineAnchor | undefined {
  const place = placementOfLine(files, spot);
  return place.at === 'row' ? files[place.file]?.rows[place.row]?.anchor : undefined;
}

/** What a reader sees of a file. The box may send more with it, and tell that otherwise each time. */
const shownIn = (file: DiffFile | undefined) =>
  file && [
    file.truncated,
    ...[file.rowCount, file.added, file.removed].map(numOrNull),
    file.rows.map(row => [row?.kind, row?.text, row?.oldLine, row?.newLine]),
  ];

/** The files in which two diffs differ. */
export function changedFiles(before: readonly DiffFile[] = [], now: readonly DiffFile[] = []): string[] {
  const [held, fresh] = [before, now].map(files => new Map(files.map(file => [file.path, file])));
  return [...new Set([...held!.keys(), ...fresh!.keys()])].filter(
    path => !isEqual(shownIn(held!.get(path)), shownIn(fresh!.get(path))),
  );
}

/** Whether the same would be published. */
export function isSameReview(a: ReviewDraft | null | undefined, b: ReviewDraft | null | undefined): boolean {
  const published = (draft: typeof a) =>
    draft?.comments.length
      ? [
          draft.headSha,
          !!draft.stale,
          draft.verdict || null,
          ...draft.comments.map(({ id, body }) => [id, body]),
        ]
      : [];
  return isEqual(published(a), published(b));
}

export type Note = { thread: ReviewThread } | { comment: DraftComment } | { composer: CommentedLine };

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
