/** The sessions that came before this one, and the one of them that is being read. */
import { useMemo, useRef, useState } from 'react';
import type { HandoffSessionInfo } from '../../../shared/handoff.ts';
import { boxApi } from '../../foundation/api.ts';
import { useRead } from '../../foundation/use-read.ts';
import type { PreviousSession } from '../../header/session-menu.tsx';
import { failureText, isUnanswered } from '../../rules/failures.ts';
import { isObj, listOf, textIn } from '../../rules/values.ts';
import { beginAction } from '../../stream/action-errors.ts';
import type { ChatParts } from '../chat-parts.ts';
import { creatingRecord } from './handoff.ts';
import { loadSession } from './records.ts';

/**
 * Counts the steps back along "replaces"; the session branched from comes on top of these.
 */
const MAX_HOPS = 20;

type Hop = Required<Omit<PreviousSession, 'title'>>;
type Title = readonly [sessionId: string, title: unknown];

export interface PreviousView {
  id: string;
  label: string;
  deleted: boolean;
}

/**
 * Follows "replaces" backwards, one load per step. A hop's time is when the session after it was
 * created: if C replaced B at 30 and B replaced A at 10, the hops are B at 30 and A at 10.
 */
export async function walkChain(sessionId: string, { links, records }: HandoffSessionInfo): Promise<Hop[]> {
  let at = creatingRecord(records, sessionId)?.createdAt ?? 0;
  const hops: Hop[] = links?.branchedFrom ? [{ id: links.branchedFrom, kind: 'branched-from', at }] : [];
  const seen = new Set([sessionId]);
  let next = links?.replaces;
  // The seen ids end a chain that loops back on itself.
  while (next && !seen.has(next) && seen.size <= MAX_HOPS) {
    seen.add(next);
    hops.push({ id: next, kind: 'previous', at });
    const info: HandoffSessionInfo | null = await loadSession(next);
    // A failed load gives null, which ends the walk with the hops found so far. Without a creating
    // record the hop before lends its time, and the stable sort later keeps their order.
    at = creatingRecord(info?.records ?? [], next)?.createdAt ?? at;
    next = info?.links?.replaces;
  }
  return hops;
}

/** Newest first. Of a session's titles the first that says something counts. */
function buildPreviousEntries(hops: readonly Hop[], titles: readonly Title[]): PreviousSession[] {
  // A Map keeps the last value set for a key, so the reversal lets the first title win.
  const titleOf = new Map(
    titles
      .map(([id, title]) => [id, textIn(title).trim()] as const)
      .filter(([, title]) => title)
      .reverse(),
  );
  // A session that is both branched from and replaced appears once, as the branch, because
  // walkChain puts that hop first.
  return hops
    .filter((hop, index) => hops.findIndex(({ id }) => id === hop.id) === index)
    .map(hop => ({ ...hop, title: titleOf.get(hop.id) }))
    .sort((a, b) => b.at - a.at);
}

const useSessionTitles = (cwd: string, active: boolean) =>
  useRead(active ? cwd : null, async () =>
    listOf(await boxApi().opencodeListSessions(cwd))
      .filter(isObj)
      .map(({ id, title }): Title => [id, title]),
  );

export function usePreviousSessions(
  { transcript: { sessionId }, stream, composer }: ChatParts,
  cwd: string,
  info: HandoffSessionInfo | undefined,
) {
  const { replaces, branchedFrom } = info?.links ?? {};
  const active = Boolean(replaces || branchedFrom);
  const createdAt = creatingRecord(info?.records ?? [], sessionId)?.createdAt;
  const { data: listed, reload } = useSessionTitles(cwd, active);
  // A key exists only when info names a link, which is what lets the walk below rely on info being
  // there.
  const chainKey = active ? [sessionId, replaces, branchedFrom, createdAt].join() : null;
  const { data: hops } = useRead(chainKey, () => walkChain(sessionId, info!));
  const previous = useMemo(
    () =>
      buildPreviousEntries(hops ?? [], [
        ...(listed ?? []),
        ...(info?.chain?.predecessors ?? []).map(({ id, title }): Title => [id, title]),
        ...(info?.records ?? []).map(({ fromSessionId, fromTitle }): Title => [fromSessionId, fromTitle]),
      ]),
    [hops, listed, info],
  );

  const [opened, setOpened] = useState<{ from: string; view: PreviousView } | null>(null);
  // The id asked for last. An answer for another id, or one that comes after closing, finds a
  // different value here and opens nothing.
  const wanted = useRef<string>(null);

  async function openPrevious(id: string): Promise<void> {
    wanted.current = id;
    const label = previous.find(entry => entry.id === id)?.title ?? 'Untitled session';
    const show = (deleted: boolean) =>
      wanted.current === id && setOpened({ from: sessionId, view: { id, label, deleted } });
    const tell = beginAction(stream);
    try {
      // A probe: the message itself is not used, just whether the box can give one.
      await boxApi().opencodeMessages(id, { limit: 1 });
      show(false);
    } catch (error) {
      // Boxes have many words for a session that is gone.
      const isListed = async () => ((await reload()) ?? listed)?.some(([listedId]) => listedId === id);
      // No answer proves nothing about the session, and a listed session still exists, so both are
      // told as errors. Otherwise the view opens marked as deleted.
      if (isUnanswered(error) || (await isListed()))
        tell(failureText(error, "Couldn't open the previous session"));
      else show(true);
    }
  }

  function closePrevious(): void {
    wanted.current = null;
    setOpened(null);
    requestAnimationFrame(() => composer.focusInput());
  }

  // A view belongs to the session it was opened from, so it disappears when the pane moves to
  // another.
  const previousView = opened?.from === sessionId ? opened.view : null;
  return { previous, previousView, openPrevious, closePrevious };
}
