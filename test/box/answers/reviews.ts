/** Reviews of pull requests: the diff, the draft that the box holds, the threads, and the inbox. */
import type { LineAnchor, NotePlacement, ReviewTarget } from '../../../src/shared/forge.ts';
import type { BoxCore, Family } from '../core.ts';
import type { Pull } from '../forge-state.ts';
import { pullOfFolder } from './forge.ts';
import { isSignedIn } from './github.ts';

const NO_PULL = { ok: false, error: 'no_pr', message: 'This branch has no pull request.' } as const;

/**
 * Finds the most exact spot it can: the row, else the file alone, else `unplaced` when there is no
 * anchor or the diff lacks the path. The results are indexes into the pull's files and rows, and
 * hold only for lists in that same order.
 */
function place({ files }: Pull, anchor: LineAnchor | undefined): NotePlacement {
  const file = files.findIndex(({ path }) => path === anchor?.path);
  if (!anchor || file < 0) return { at: 'unplaced' };
  const row = files[file]!.rows.findIndex(
    each => each.anchor?.line === anchor.line && each.anchor.side === anchor.side,
  );
  return row < 0 ? { at: 'file', file } : { at: 'row', file, row };
}

/** Only a diff's reply places the comments. */
const draftOf = (pull: Pull, placed: boolean) =>
  pull.draft && {
    ...pull.draft,
    stale: pull.draft.headSha !== pull.headSha,
    comments: pull.draft.comments.map(({ anchor, ...comment }) => ({
      ...comment,
      ...(placed && { placement: place(pull, anchor) }),
    })),
  };

export function reviews(core: BoxCore): Family {
  const { state } = core;
  // A target names either a folder, whose pull request is looked up, or a repository and a number,
  // which must both agree.
  const find = (target: ReviewTarget) =>
    'cwd' in target
      ? pullOfFolder(state, target.cwd)
      : state.forge.pulls.find(
          ({ repoKey, number }) => repoKey === target.repoKey && number === target.number,
        );
  return {
    calls: {
      'forge:inbox': () => {
        if (!isSignedIn(state)) return { items: [], error: 'not_connected' };
        // Copies the items, so that an old box can leave out the labels while the state keeps
        // them.
        return {
          items: state.forge.inbox.map(item => ({ ...item, label: core.old ? undefined : item.label })),
        };
      },
      'forge:diff': target => {
        const pull = find(target);
        if (!pull) return NO_PULL;
        // An old box replies with the draft alone: no files, no threads, and no placements.
        if (core.old) return { draft: draftOf(pull, false) };
        // The anchor is swapped for a placement that points into the `files` of this same reply;
        // the mapping below keeps files and rows in their order, so the indexes fit.
        const threads = pull.threads.map(({ anchor, ...thread }) => ({
          ...thread,
          placement: place(pull, anchor),
        }));
        // Clients don't know this field, and it is another each time.
        const readAt = core.id('read');
        // File and rows of one reply share the same mark. It goes on copies, so the pull itself
        // stays as it was.
        const files = pull.files.map(file => ({
          ...file,
          readAt,
          rows: file.rows.map(row => ({ ...row, readAt })),
        }));
        return { files, threads, draft: draftOf(pull, true), stale: false };
      },
      'forge:draft-comment': change => {
        const pull = find(change);
        if (!pull) return NO_PULL;
        // The first change of any kind opens the draft and notes the head commit of that moment.
        // When the pull's head moves on, `draftOf` sees the two differ and calls the draft stale.
        pull.draft ??= { comments: [], headSha: pull.headSha };
        const { draft } = pull;
        if (change.op === 'add') {
          // What is left of the comment once the body is taken out is its anchor.
          const { body, ...anchor } = change.comment;
          draft.comments.push({ id: core.id('comment'), body, anchor });
        } else if (change.op === 'delete')
          draft.comments = draft.comments.filter(({ id }) => id !== change.comment.id);
        else draft.verdict = change.verdict;
        return { ok: true, draft: draftOf(pull, false) };
      },
      'forge:draft-submit': input => {
        const pull = find(input);
        if (!pull?.draft) return { ok: false, error: 'no_draft', message: 'There is no review to submit.' };
        // Each comment of the draft becomes an open thread of its own, with an id made from the
        // comment's and with the same anchor, so the next diff places it where the draft had it.
        for (const { id, body, anchor } of pull.draft.comments)
          pull.threads.push({
            id: `thread-${id}`,
            resolved: false,
            anchor,
            comments: [{ author: 'dev', body }],
          });
        pull.verdicts.push(input.verdict ?? 'commented');
        // Cleared only after its comments have been carried over; a second submit then finds no
        // draft and is refused.
        pull.draft = null;
        return { ok: true };
      },
      'forge:thread-reply': input => {
        // A missing pull request and a missing thread end in the same answer.
        const thread = find(input)?.threads.find(({ id }) => id === input.threadId);
        if (!thread) return { ok: false, error: 'no_thread', message: 'This thread is gone.' };
        thread.comments.push({ author: 'dev', body: input.body });
        return { ok: true };
      },
    },
  };
}
