/** The work that waits on the forge, and the ways to take it up. An action that can't be done throws the reason. */
import type { ForgeInboxItem } from '../../../shared/forge.ts';
import { boxApi, installedApi } from '../../foundation/api.ts';
import { createSession, creationFailureText } from '../../foundation/created-session.ts';
import { UPDATE_BOX_NOTE_TEXT } from '../../foundation/kit/notes.tsx';
import { beginLanding } from '../../foundation/landing.ts';
import { startJob } from '../../foundation/start-job.ts';
import { activeSession } from '../../foundation/store/selectors.ts';
import { useStore } from '../../foundation/store/store.ts';
import { windowAt } from '../../rules/place.ts';
import { listOf, strOrNull, textIn } from '../../rules/values.ts';

/**
 * Answers a missing feature or an unconnected forge with a `problem` text instead of throwing, so
 * the caller can show it beside the list. A rejected `forgeInbox` call is not caught here and
 * reaches the caller.
 */
export async function loadInbox(): Promise<{ items: ForgeInboxItem[]; problem?: string }> {
  if (!installedApi().forgeInbox) return { items: [], problem: "Inbox isn't available here yet." };
  const reply = await boxApi().forgeInbox();
  // Items without a string title are dropped, since `filterInbox` calls `toLowerCase` on each
  // title.
  const items = listOf(reply.items)
    .filter(item => typeof item?.title === 'string')
    .map(item => ({
      ...item,
      repoKey: textIn(item.repoKey),
      identifier: textIn(item.identifier),
      secondary: textIn(item.secondary),
    }));
  return {
    items,
    ...(reply.error === 'not_connected' && { problem: "GitHub isn't connected on this server." }),
  };
}

/** A whole number comes first: the Enter behind it may be quicker than the list. */
export function filterInbox(items: readonly ForgeInboxItem[], filter: string): ForgeInboxItem[] {
  // With "#12", `wanted` stays "#12" for titles while `digits` becomes "12", so 112, 12 and 120
  // all match by number and 12 moves to the front. An empty filter matches everything and leaves
  // the order as it was.
  const wanted = filter.trim().toLowerCase();
  const digits = wanted.replace(/^[#!]/, '');
  const isMeant = ({ number }: ForgeInboxItem) => `${number}` === digits;
  // The sort is stable and works on a copy, so the other matches keep the order of the box.
  return items
    .filter(({ title, number }) => title.toLowerCase().includes(wanted) || `${number}`.includes(digits))
    .toSorted((a, b) => Number(isMeant(b)) - Number(isMeant(a)));
}

export function inboxDotTone(tone: string | null | undefined): 'error' | 'warn' | 'idle' {
  if (tone === 'danger') return 'error';
  return tone === 'warn' ? 'warn' : 'idle';
}

/**
 * "owner/tool" gives "tool". Without a slash `lastIndexOf` is -1, so the slice starts at 0 and
 * keeps the whole key.
 */
const repoNameOf = ({ repoName, repoKey }: ForgeInboxItem): string =>
  repoName || repoKey.slice(repoKey.lastIndexOf('/') + 1);

/**
 * `purpose` completes the error's sentence. An empty path counts as no checkout.
 */
function checkoutOf(item: ForgeInboxItem, purpose: string): string {
  if (item.localPath) return item.localPath;
  throw new Error(`No local checkout of ${repoNameOf(item)} on this server to ${purpose}.`);
}

/** In a worktree of its own, with the item's prompt waiting in the composer. `canName` is null until the box has told. */
export async function createSessionFromItem(item: ForgeInboxItem, canName: boolean | null): Promise<void> {
  const { kind, repoKey, number, branchName, seed } = item;
  const checkout = checkoutOf(item, 'start a session in');
  const land = beginLanding();
  // Null has to be tested first: it is falsy too, and would otherwise ask for an update before the
  // box has told.
  if (canName === null) throw new Error('Checking your box… try again in a moment.');
  if (!canName) throw new Error(UPDATE_BOX_NOTE_TEXT);
  try {
    // Without a branch name, item 12 of kind "pr" gets "brelo/pr-12".
    const worktree = await boxApi().gitAddWorktree({
      cwd: checkout,
      name: branchName || `brelo/${kind}-${number}`,
    });
    const wanted = { cwd: worktree?.path || checkout, windowName: 'default' };
    const created = await createSession(wanted, () =>
      boxApi().tmuxNewSession({
        nameHint: checkout,
        ...wanted,
        chatMode: true,
        createDir: false,
        ...(kind !== 'pr' && { forgeIssue: { repoKey, number } }),
      }),
    );
    land(created);
    const text = strOrNull(seed);
    if (created.sessionId && text) useStore.getState().setSeedPrompt(created.sessionId, text);
  } catch (error) {
    // Only failures from the worktree onwards are reworded. The refusals above are thrown outside
    // the `try` and keep their own text.
    throw new Error(creationFailureText(error));
  }
}

/**
 * Unlike `createSessionFromItem`, this adds no worktree: the job gets the checkout itself as its
 * directory.
 */
export async function delegateInBackground(item: ForgeInboxItem): Promise<void> {
  const directory = checkoutOf(item, 'delegate in');
  const state = useStore.getState();
  const active = activeSession(state);
  const sessionID = active && windowAt(state.projects, active)?.window.opencodeSessionId;
  if (!sessionID)
    throw new Error('Open a chat session first — a background job nests under its parent session.');
  // The title stands in only for a null or missing seed.
  await startJob({ prompt: item.seed ?? item.title, sessionID, directory });
}
