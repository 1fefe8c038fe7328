/** Jumps to a session by a part of its name or its project's. Its first entry leads to the work inbox. */
import { type Ref, useEffect, useImperativeHandle, useMemo, useState } from 'react';
import { PaletteRow, PaletteShell } from '../../foundation/kit/palette-shell.tsx';
import { useStore } from '../../foundation/store/store.ts';
import { type ListedWindow, type Place, placeOf, windowPinId } from '../../rules/place.ts';
import { flatSessions } from '../../rules/rail.ts';
import { InboxPalette } from '../screens.tsx';
import { fuzzySessionScore } from '../sidebar/rail-groups.ts';
import styles from './command-palette.module.css';

/** The best match first; without a query, the session that was shown last. */
function rankSessions(sessions: ListedWindow[], query: string, recentWindows: string[]): ListedWindow[] {
  // Blanks alone count as no query, so they list everything by recency.
  const wanted = query.trim();
  // Maps each pin id to its position, 0 being the window shown last. With b, a as the recent ones,
  // the sessions a, b, c get ranks 1, 0 and 2, and are listed as b, a, c.
  const recency = new Map(recentWindows.map((pinId, index) => [pinId, index]));
  return sessions
    .map(session => {
      const { project, window } = session;
      const pinId = windowPinId(placeOf(session));
      // Both kinds of rank sort upwards, so the score is negated: 5 becomes -5 and comes before
      // -2. A score of 0 isn't below zero and drops out. Sessions that were never shown share the
      // rank behind the last recent one and keep their order, as the sort is stable.
      const rank = wanted
        ? -fuzzySessionScore(wanted, window.name, project.tmuxSession)
        : (recency.get(pinId) ?? recentWindows.length);
      return { session, rank };
    })
    .filter(({ rank }) => !wanted || rank < 0)
    .sort((a, b) => a.rank - b.rank)
    .map(({ session }) => session);
}

/**
 * The query and the choice belong to the parent, since this component is unmounted whenever the
 * palette closes.
 */
interface CommandPaletteProps {
  query: string;
  setQuery: (query: string) => void;
  /** Null until the user moves it. */
  sel: number | null;
  /**
   * Counts the inbox as 0, so the first session is 1.
   */
  setSel: (index: number) => void;
  onClose: () => void;
  onActivate: (place: Place) => void;
  onOpenInbox: () => void;
}

function CommandPalette({
  query,
  setQuery,
  sel,
  setSel,
  onClose,
  onActivate,
  onOpenInbox,
}: CommandPaletteProps) {
  const projects = useStore(state => state.projects);
  const recentWindows = useStore(state => state.recentWindows);
  const sessions = useMemo(() => flatSessions(projects), [projects]);
  // unused
  const results = useMemo(
    () => rankSessions(sessions, query, recentWindows),
    [sessions, query, recentWindows],
  );

  // The inbox comes first.
  const firstResult = 1;
  // Never 0, as the inbox is there even when no session matches.
  const itemCount = results.length + firstResult;
  // The list can shrink under the choice, as when windows close: with two sessions left there are
  // 3 items, and a choice of 4 goes back to the inbox. Null is left alone, because it means that
  // the default still applies.
  const isBeyond = sel !== null && sel >= itemCount;
  // The choice is the parent's state, so it is corrected in an effect and not while this component
  // renders.
  useEffect(() => {
    if (isBeyond) setSel(0);
  }, [isBeyond, setSel]);

  // Who types a name and presses Enter goes to the first that bears it.
  const chosen = sel ?? (query.trim() && results.length > 0 ? firstResult : 0);

  // Index 0 reads results[-1], which is undefined, and so leads to the inbox; index 3 leads to
  // results[2]. Rows and the keyboard both come through here, so they must count alike.
  const pickItem = (index: number) => {
    const session = results[index - firstResult];
    if (session) onActivate(placeOf(session));
    else onOpenInbox();
  };

  return (
    <PaletteShell
      label="Command palette"
      placeholder="Search sessions…"
      query={query}
      setQuery={setQuery}
      itemCount={itemCount}
      sel={chosen}
      setSel={setSel}
      onPick={pickItem}
      onClose={onClose}
    >
      {pick => (
        <>
          <Row
            name="Inbox"
            aside="assigned · reviews · red checks"
            selected={chosen === 0}
            onPoint={() => setSel(0)}
            onPick={() => pick(0)}
          />
          {results.length === 0 && <p className={styles.empty}>No sessions match</p>}
          {results.map(({ project, window }, place) => {
            const index = place + firstResult;
            return (
              <Row
                key={windowPinId(placeOf({ project, window }))}
                name={window.name}
                aside={project.tmuxSession}
                selected={chosen === index}
                onPoint={() => setSel(index)}
                onPick={() => pick(index)}
              />
            );
          })}
        </>
      )}
    </PaletteShell>
  );
}

interface RowProps {
  name: string;
  aside: string;
  selected: boolean;
  onPoint: () => void;
  onPick: () => void;
}

/**
 * What is left of the props, the selection and both handlers, goes to PaletteRow as it is.
 */
const Row = ({ name, aside, ...row }: RowProps) => (
  <PaletteRow {...row}>
    <span className={styles.name}>{name}</span>
    <span className={styles.aside}>{aside}</span>
  </PaletteRow>
);

export interface SessionPalettesHandle {
  /** Without a query it shows as it was left. */
  open(query?: string): void;
}

interface SessionPalettesProps {
  /**
   * Gives the owner a way to open the palette without holding its state.
   */
  ref: Ref<SessionPalettesHandle>;
  /** The user goes elsewhere, out of whatever lies over the window. False keeps them there. */
  onLeave: () => boolean;
  onActivate: (place: Place) => void;
}

/** Keeps what was typed and chosen while the palette is closed. */
export function SessionPalettes({ ref, onLeave, onActivate }: SessionPalettesProps) {
  const [paletteOpen, setPaletteOpen] = useState(false);
  // Kept apart from paletteOpen, so the inbox can stay when the palette that led to it closes.
  const [inboxOpen, setInboxOpen] = useState(false);
  const [query, setQuery] = useState('');
  const [sel, setSel] = useState<number | null>(null);
  const navSeq = useStore(state => state.navSeq);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever goes elsewhere wants to see where.
  useEffect(() => setInboxOpen(false), [navSeq]);

  // New words make new results, so an old index would point at another session. Null lets the
  // default choose again: the first match, or the inbox if there is none.
  const search = (text: string) => {
    setQuery(text);
    setSel(null);
  };
  useImperativeHandle(ref, () => ({
    open(text) {
      // An empty string counts as a query here and clears the field; only undefined leaves text
      // and choice as they were.
      if (text !== undefined) search(text);
      setPaletteOpen(true);
    },
  }));

  return (
    <>
      {paletteOpen && (
        <CommandPalette
          query={query}
          setQuery={search}
          sel={sel}
          setSel={setSel}
          onClose={() => setPaletteOpen(false)}
          onActivate={place => {
            // Asked before anything moves: on false the place isn't activated and the user stays
            // where they are.
            if (onLeave()) onActivate(place);
          }}
          onOpenInbox={() => {
            // The inbox lies over the window as well, so it needs the same consent as a jump.
            if (onLeave()) setInboxOpen(true);
          }}
        />
      )}
      {inboxOpen && <InboxPalette onClose={() => setInboxOpen(false)} />}
    </>
  );
}
