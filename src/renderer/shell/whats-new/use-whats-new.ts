import { useCallback, useEffect, useRef, useState } from 'react';
import type { ChangelogEntry } from '../../../shared/box-services.ts';
import { installedApi, useApiGeneration } from '../../foundation/api.ts';
import { useQuiet } from '../../foundation/kit/use-quiet.ts';
import { isNonEmptyText, isObj, recordOf } from '../../rules/values.ts';
import { acknowledge, decideWhatsNew, previousVersion, readStored, writeStored } from './acknowledged.ts';

export interface WhatsNewView {
  /** The newest first. */
  entries: ChangelogEntry[];
  /** The version that the user last saw. */
  previous: string | null;
}

export interface WhatsNew {
  view: WhatsNewView | null;
  close: () => void;
  /** Shows one release, seen or not. */
  showEntry: (entry: ChangelogEntry) => void;
}

interface News {
  serverId: string;
  /** All that the box told of: closing the dialog acknowledges these, too. */
  told: ChangelogEntry[];
  view: WhatsNewView;
}

const isEntry = (entry: unknown): entry is ChangelogEntry => isObj(entry) && isNonEmptyText(entry.version);

/** Null when the user has seen it all. The first meeting with a box only notes what there is. */
function findNews(serverId: string, told: ChangelogEntry[]): News | null {
  const stored = readStored(serverId);
  const unseen = decideWhatsNew(stored, told);
  if (!unseen) writeStored(serverId, acknowledge(null, told));
  if (!unseen?.length) return null;
  return { serverId, told, view: { entries: unseen, previous: previousVersion(stored, told, unseen) } };
}

/** Shows once what has changed after the box was updated. */
export function useWhatsNew({
  connected,
  gateVisible,
  blocked,
}: {
  connected: boolean;
  gateVisible: boolean;
  /** Something else lies over the window; the news wait. */
  blocked: boolean;
}): WhatsNew {
  const apiGeneration = useApiGeneration();
  const [news, setNews] = useState<News | null>(null);
  const [asked, setAsked] = useState<ChangelogEntry | null>(null);
  /** Only the answer to the last question counts. */
  const question = useRef(0);

  const ask = useCallback(async () => {
    const { serverChangelog } = installedApi();
    if (!serverChangelog) return;
    question.current += 1;
    const mine = question.current;
    try {
      const { serverId, entries } = recordOf(await serverChangelog());
      if (mine !== question.current || !isNonEmptyText(serverId) || !Array.isArray(entries)) return;
      setNews(findNews(serverId, entries.filter(isEntry)));
    } catch (error) {
      console.error('[whats-new] changelog fetch failed:', error);
    }
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another API object may lead to another box.
  useEffect(
    () => () => {
      question.current += 1;
      setNews(null);
    },
    [apiGeneration],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: see above.
  useEffect(() => {
    if (connected) void ask();
  }, [connected, apiGeneration, ask]);

  const wasGated = useRef(false);
  useEffect(() => {
    if (wasGated.current && !gateVisible) void ask();
    wasGated.current = gateVisible;
  }, [gateVisible, ask]);

  const close = () => {
    if (asked) {
      setAsked(null);
    } else if (news) {
      writeStored(news.serverId, acknowledge(readStored(news.serverId), news.told));
      setNews(null);
    }
  };
  const isDue = news !== null && !blocked && !gateVisible;
  const held = useQuiet(isDue) && news ? news.view : null;
  return { view: asked ? { entries: [asked], previous: null } : held, close, showEntry: setAsked };
}
