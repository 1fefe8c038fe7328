/** Work with the code forge: reviews of pull requests, and the inbox that lists them. */

export const REVIEW_VERDICTS = [
  { value: 'approved', label: 'Approve' },
  { value: 'changes_requested', label: 'Request changes' },
  { value: 'commented', label: 'Comment' },
] as const;

export const REVIEW_UPDATE_BOX_NOTE = 'Update your box to review pull requests here.';
export const REVIEW_PARSE_FAILED = "Couldn't read this diff.";

interface DraftWithPlacements {
  comments: { id: string; placement?: unknown }[];
}

/** A reply without a diff can't place the comments, so they keep the places they had. */
export function mergeStaleDraft<D extends DraftWithPlacements>(
  current: D | null | undefined,
  fresh: D | null | undefined,
): D | null {
  if (!fresh || !current) return fresh ?? current ?? null;
  const held = new Map(current.comments.map(comment => [comment.id, comment]));
  const comments = fresh.comments.map(comment => {
    const known = held.get(comment.id);
    return known ? { ...comment, placement: known.placement } : comment;
  });
  return { ...fresh, comments };
}

export function inboxDotTone(tone: string | null | undefined): 'error' | 'warn' | 'idle' {
  if (tone === 'danger') return 'error';
  return tone === 'warn' ? 'warn' : 'idle';
}

export const repoNameOf = ({ repoName, repoKey }: { repoName?: string; repoKey: string }): string =>
  repoName || repoKey.slice(repoKey.lastIndexOf('/') + 1);

/** Only where the box knows which forge the repository lives on. */
export const shouldOfferForgeConnect = (input: {
  connected: boolean;
  forgeKind: string | null | undefined;
  dismissed: boolean;
}): boolean => !input.connected && !input.dismissed && Boolean(input.forgeKind);
