/** Searches the text of all conversations on the box, this one first, and leads to what it finds. */
import { useEffect, useState } from 'react';
import type { SearchGroup, SearchHit } from '../../../shared/chat.ts';
import type { Project } from '../../../shared/workspace.ts';
import { boxApi } from '../../foundation/api.ts';
import { nowMs } from '../../foundation/clock.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { PaletteRow, PaletteShell } from '../../foundation/kit/palette-shell.tsx';
import { raisePageEvent } from '../../foundation/page-events.ts';
import { useStore } from '../../foundation/store/store.ts';
import { countOf, formatAge } from '../../rules/format.ts';
import { type Place, resolveSessionOwner } from '../../rules/place.ts';
import { isFiniteNum, isObj } from '../../rules/values.ts';
import styles from './search-palette.module.css';

/**
 * Counted after trimming, so a letter and a space are still too short.
 */
const MIN_QUERY_CHARS = 2;
const SEARCH_DEBOUNCE_MS = 120;

type Kind = 'unsupported' | 'boxTooOld' | 'failed' | 'empty' | 'results';

interface SearchOutcome {
  kind: Kind;
  groups: SearchGroup[];
  truncated: boolean;
}

/**
 * Empty and results have no entry, so a lookup gives undefined and the normal list is drawn. A
 * failed search isn't repeated by itself: only a changed query or conversation starts another.
 */
const PROBLEMS: Partial<Record<Kind, string>> = {
  unsupported: 'Search needs a newer server runtime — update the server.',
  boxTooOld: 'Search needs a newer box — update your box to use this.',
  failed: "Couldn't search — edit the query to try again.",
};

/**
 * Takes any value, since the reply comes from a box of unknown age, and always gives an outcome
 * that can be drawn. The checks run from the least capable box to a full answer, and their order
 * matters: a reply without groups is a box too old even if it is also marked degraded.
 */
export function classifySearchReply(reply: unknown): SearchOutcome {
  // A rejected call arrives here as null.
  if (!isObj(reply)) return { kind: 'failed', groups: [], truncated: false };
  const { supported, groups, degraded } = reply;
  // Groups pass only with results, so whoever draws them never meets a missing or malformed list
  // under another kind.
  const outcome = (kind: Kind) => ({
    kind,
    groups: kind === 'results' ? (groups as SearchGroup[]) : [],
    truncated: reply.truncated === true,
  });
  if (!supported) return outcome('unsupported');
  if (!Array.isArray(groups)) return outcome('boxTooOld');
  if (degraded === true) return outcome('failed');
  return outcome(groups.length > 0 ? 'results' : 'empty');
}

/** The last answer stays while the next one is on its way. A query that is too short has none. */
function useSearch(query: string, primarySessionId: string) {
  // Also tells the caller when to ignore isSearching, which stays true while there is no outcome.
  const isActive = query.length >= MIN_QUERY_CHARS;
  const [outcome, setOutcome] = useState<SearchOutcome | null>(null);
  const [isLoading, setLoading] = useState(false);
  useEffect(() => {
    setLoading(isActive);
    if (!isActive) {
      // Without this, the matches of a longer query would stay under a field that is nearly empty.
      setOutcome(null);
      return;
    }
    // Belongs to this run of the effect alone. Cleanup turns it off, so if "led" is answered
    // before "le", the late answer finds false and is dropped.
    let isLatest = true;
    const search = async () => {
      // A failed call becomes null and is classified like any other reply, so loading ends in that
      // case too.
      const reply = await boxApi()
        .opencodeSearchMessages({ query, scope: 'all', primarySessionId })
        .catch(() => null);
      if (!isLatest) return;
      setOutcome(classifySearchReply(reply));
      setLoading(false);
    };
    // Each new query clears the timer of the one before, so quick typing sends only the last text.
    const timer = setTimeout(() => void search(), SEARCH_DEBOUNCE_MS);
    // The timer stops a search that hasn't been sent; the flag silences one that has, since the
    // call itself can't be taken back.
    return () => {
      isLatest = false;
      clearTimeout(timer);
    };
  }, [query, isActive, primarySessionId]);
  // The missing outcome covers the first render of a new search, before the effect has set the
  // loading state.
  return { isActive, outcome, isSearching: isLoading || !outcome };
}

interface SearchPaletteProps {
  sessionId: string;
  /** Something lies over the conversation, such as a new session's draft. */
  isCovered?: boolean;
  /**
   * Used to find the window that holds a hit's session.
   */
  projects: Project[];
  onJumpToWindow: (place: Place) => void;
  onClose: () => void;
}

export function SearchPalette({
  sessionId,
  isCovered = false,
  projects,
  onJumpToWindow,
  onClose,
}: SearchPaletteProps) {
  const [typed, setTyped] = useState('');
  // Counts hits through all groups, not within one.
  const [sel, setSel] = useState(0);
  const [notice, setNotice] = useState<string | null>(null);
  // A space at the end changes the typed text but not the query, so it starts no new search.
  const query = typed.trim();
  const { isActive, outcome, isSearching } = useSearch(query, sessionId);

  const groups = outcome?.groups ?? [];
  const current = groups.find(group => group.isCurrent);
  // Everything but the current group, in the order of the reply.
  const others = groups.filter(group => group !== current);
  // Flattened in the same order as the rows are drawn, so that one index means the same hit in
  // both. If the reply has b with two hits and then the current a with one, index 0 is a's, and 1
  // and 2 are b's.
  const hits = [...(current ? [current] : []), ...others].flatMap(group =>
    group.hits.map(hit => ({ ...hit, sessionId: group.sessionId })),
  );
  // Set while rendering, so React renders again before a row shows with a choice out of range. The
  // check for more than 0 is needed: with no hits, 0 >= 0 would set it again without end.
  if (sel > 0 && sel >= hits.length) setSel(0);

  // Returns whether the jump was made. On false the palette stays open, so that the notice can be
  // read.
  const jump = (index: number) => {
    const hit = hits[index]!;
    const target = { sessionId: hit.sessionId, messageId: hit.messageId, query };
    // The conversation is in front and can scroll at once. When covered it takes the longer way
    // below, through its own window, which brings it into view.
    if (hit.sessionId === sessionId && !isCovered) {
      raisePageEvent('brelo-scroll-to-message', target);
      return true;
    }
    const owner = resolveSessionOwner(projects, hit.sessionId);
    // The CTO's conversation has no window and is reached by an event of its own, so a missing
    // owner is no dead end there.
    if (!owner && hit.sessionId !== useStore.getState().ctoSessionId) {
      setNotice('That conversation is no longer open.');
      return false;
    }
    // Set before either jump begins, so the target is already there when the other conversation
    // comes up.
    window.__breloPendingMessageScroll = target;
    if (owner) onJumpToWindow(owner);
    else raisePageEvent('brelo-open-cto');
    return true;
  };

  // Held back while a search runs, so an old failure gives way to the searching line.
  const problem = !isSearching && outcome && PROBLEMS[outcome.kind];
  return (
    <PaletteShell
      label="Search conversations"
      placeholder="Search in conversations…"
      query={typed}
      setQuery={text => {
        setTyped(text);
        // unused
        setSel(0);
        setNotice(null);
      }}
      itemCount={hits.length}
      isOutdated={isActive && isSearching}
      sel={sel}
      setSel={setSel}
      onPick={jump}
      onClose={onClose}
      footerExtra={
        hits.length > 0 && `${countOf(hits.length, 'result')} · ${countOf(groups.length, 'conversation')}`
      }
    >
      {pick => {
        // Starts over each time the rows are drawn and runs on through all groups. The current
        // group must be drawn first, or the rows and the flat list of hits would no longer agree.
        let index = 0;
        const drawHits = (group: SearchGroup) =>
          group.hits.map(hit => {
            // Fixed for this row, because the handlers run later, when the shared counter has
            // moved on. It also ends the key, which keeps two hits in one message apart.
            const own = index++;
            return (
              <HitRow
                key={`${group.sessionId} ${hit.messageId} ${own}`}
                hit={hit}
                selected={own === sel}
                onPoint={() => setSel(own)}
                onPick={() => pick(own)}
              />
            );
          });
        return (
          <>
            {notice && (
              <p className={classes(styles.line, styles.notice)} role="status">
                {notice}
              </p>
            )}
            {!isActive && (
              <p className={styles.line}>
                Search this conversation — and all others. Type at least 2 characters.
              </p>
            )}
            {isActive && problem && <p className={styles.line}>{problem}</p>}
            {isActive && !problem && (
              <>
                {current && (
                  <>
                    <SectionHeader
                      title="This conversation"
                      count={countOf(current.hits.length, 'match', 'matches')}
                    />
                    {drawHits(current)}
                  </>
                )}
                {(others.length > 0 || isSearching) && <p className={styles.divider}>other conversations</p>}
                {others.map(group => (
                  <section key={group.sessionId}>
                    <SectionHeader title={group.label} count={String(group.hits.length)} />
                    {drawHits(group)}
                  </section>
                ))}
                {isSearching && <p className={styles.line}>Searching other conversations…</p>}
                {!isSearching && outcome?.kind === 'empty' && (
                  <p className={styles.line}>No matches for “{query}”</p>
                )}
                {outcome?.truncated && (
                  <p className={styles.line}>Showing the newest matches — this history is very large.</p>
                )}
              </>
            )}
          </>
        );
      }}
    </PaletteShell>
  );
}

/**
 * The title is repeated as a tooltip, which gives the full label where the style cuts it short.
 */
const SectionHeader = ({ title, count }: { title: string; count: string }) => (
  <h3 className={styles.header}>
    <b title={title}>{title}</b>
    <span>{count}</span>
  </h3>
);

interface HitRowProps {
  hit: SearchHit;
  selected: boolean;
  onPoint: () => void;
  onPick: () => void;
}

/**
 * The match comes in three pieces, drawn as text with only the middle one marked, so nothing in a
 * message is read as markup. A hit without a finite time shows no age.
 */
function HitRow({ hit: { role, pre, match, post, timeCreated }, ...row }: HitRowProps) {
  const isUser = role === 'user';
  return (
    <PaletteRow {...row} hook={styles.hit}>
      <i className={classes(styles.who, isUser && styles.you)} aria-hidden="true">
        {isUser ? '›' : '✳'}
      </i>
      <span className={styles.snippet}>
        {pre}
        <mark>{match}</mark>
        {post}
      </span>
      <small>{isUser ? 'you' : 'assistant'}</small>
      {isFiniteNum(timeCreated) && <time>{formatAge(nowMs() - timeCreated)}</time>}
    </PaletteRow>
  );
}
