/**
 * Sessions of a simulated box as the chat shows them. `?session=` takes a part of a title, `&theme=light` the other
 * theme, `&thinking` shows the reasoning, `&fixture=long` is a box with 10,000 messages.
 */
import '../../../src/renderer/foundation/theme/base.css';
import { ArrowDown } from 'lucide-react';
import { MotionConfig } from 'motion/react';
import { StrictMode, useMemo, useRef, useState } from 'react';
import { createRoot } from 'react-dom/client';
import { useStore as useStoreOf } from 'zustand';
import { installHttpTransport } from '../../../src/renderer/box/pairing.ts';
import { useActiveTodos } from '../../../src/renderer/chat/feeds.ts';
import { boxApi } from '../../../src/renderer/foundation/api.ts';
import { Button } from '../../../src/renderer/foundation/kit/buttons.tsx';
import { useStore } from '../../../src/renderer/foundation/store/store.ts';
import { applyTheme } from '../../../src/renderer/foundation/theme/theme.ts';
import { useCatchUp } from '../../../src/renderer/stream/catch-up.ts';
import { useTranscriptSelection } from '../../../src/renderer/stream/selection.ts';
import { useSseBus } from '../../../src/renderer/stream/session-stream.ts';
import { useTranscriptState } from '../../../src/renderer/stream/transcript.ts';
import { useLive } from '../../../src/renderer/stream/use-live.ts';
import { QuoteToolbar } from '../../../src/renderer/transcript/list/quote-toolbar.tsx';
import { TranscriptScroll } from '../../../src/renderer/transcript/list/scroll.ts';
import { Transcript } from '../../../src/renderer/transcript/list/transcript.tsx';
import styles from './page.module.css';

/**
 * `fixture`, `session`, `theme`, `thinking` and `loose` are all read from this one object, so a
 * change of them takes a new load of the page.
 */
const query = new URLSearchParams(location.search);
/**
 * The development server answers this, and starts the box if it is the first request for that
 * fixture. Everything below waits for it, because pairing needs the address and token from the
 * answer.
 */
const answer = await fetch(`/box?fixture=${query.get('fixture') ?? 'workday'}`);
const { serverUrl, boxToken, sessions } = await answer.json();
installHttpTransport({ brelo_server: serverUrl, brelo_token: boxToken });
await useStore.getState().refresh();
// Comes after the refresh, so that the theme from the address has the last word.
applyTheme(query.get('theme') === 'light' ? 'light' : 'dark');

const SESSIONS: { id: string; title: string }[] = sessions;
const wanted = query.get('session') ?? '';
/**
 * Upper and lower case count as the same: `?session=PLAN` finds a title such as "Plan the split".
 * When no title matches, the first session is shown.
 */
const first =
  SESSIONS.find(({ title }) => title.toLowerCase().includes(wanted.toLowerCase())) ?? SESSIONS[0]!;

/**
 * Stand outside the component so that `useCatchUp` gets the same two refs on every render. Here
 * nothing is sent by it, and there is never a draft.
 */
const NO_SEND = { current: () => {} };
const NO_DRAFT = { current: () => false };

/**
 * One session with its own transcript, stream and scroll position. An inactive panel is only
 * hidden, so it keeps all three until it is shown again.
 */
function Panel({ sessionId, isActive }: { sessionId: string; isActive: boolean }) {
  const transcript = useTranscriptState({ sessionId, isActive });
  const stream = useSseBus({ transcript, setPlanOn: () => {} });
  useCatchUp({ isActive, transcript, stream, sendRef: NO_SEND, hasDraftRef: NO_DRAFT });
  // Made once for each panel; a new one on every render would lose the position.
  const scroll = useMemo(() => new TranscriptScroll(), []);
  // For tests, which let messages change that a real box leaves alone.
  if (isActive) Object.assign(window, { transcript });
  // Selects a single field, so other changes in the scroll store don't render the panel again.
  const isFollowing = useStoreOf(scroll.store, fields => fields.isFollowing);
  const toolbarRef = useRef<HTMLDivElement>(null);
  // A getter, because the scroller isn't there until the transcript has loaded and mounted. A
  // plain `current` would keep the value from the first render.
  const scrollerRef = useMemo(
    () => ({
      get current() {
        return scroll.scroller;
      },
    }),
    [scroll],
  );
  // The quote is both key and default value of the textarea. A new quote therefore mounts a fresh
  // field that holds it, and what was typed before is gone. Quoting the same words twice in a row
  // changes no state, so the field stays as it is.
  const [quoted, setQuoted] = useState('');
  // Both kinds of quote land in the same field here, as the page has no way to open a new session.
  const { quote, ...quoting } = useTranscriptSelection({
    scrollerRef,
    toolbarRef,
    sessionId,
    onQuote: setQuoted,
    onQuoteNewSession: setQuoted,
  });
  // `null` means not loaded yet. An empty list counts as loaded, so a session without messages
  // still gets its transcript.
  const isLoaded = useLive(transcript.store, ({ messages }) => messages !== null);
  const todos = useActiveTodos(stream, transcript);
  // Goes to the tail first, so that the reader is there when the prompt and its reply come in. The
  // call is not awaited.
  const send = (text: string) => {
    scroll.toTail();
    void boxApi().opencodePrompt(sessionId, text);
  };
  return (
    <main className={styles.panel} hidden={!isActive}>
      <div className={styles.transcript}>
        {isLoaded && (
          <Transcript
            transcript={transcript}
            stream={stream}
            scroll={scroll}
            isActive={isActive}
            showThinking={query.has('thinking')}
            todos={todos}
            onDismissTodos={() => stream.store.setState({ todosDismissed: true })}
          />
        )}
        <QuoteToolbar
          quote={quote}
          toolbarRef={toolbarRef}
          onQuote={quoting.quoteNow}
          onQuoteNewSession={quoting.quoteNewSessionNow}
        />
        {!isFollowing && (
          <div className={styles.latest}>
            <Button tone="default" title="Jump to latest" ariaLabel="Jump to latest" onClick={scroll.toTail}>
              <ArrowDown size={16} />
            </Button>
          </div>
        )}
      </div>
      <form
        className={styles.composer}
        onSubmit={event => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          // Found by position: the textarea has to stay the first control in the form.
          const field = event.currentTarget.elements[0] as HTMLTextAreaElement;
          send(field.value);
          field.value = '';
        }}
      >
        <textarea
          key={quoted}
          defaultValue={quoted}
          aria-label="Prompt"
          onKeyDown={event => {
            // Shift+Enter goes on to make a new line.
            if (event.key !== 'Enter' || event.shiftKey) return;
            event.preventDefault();
            // `requestSubmit()` fires the submit event and so reaches `onSubmit`, which `submit()`
            // would pass by.
            event.currentTarget.form?.requestSubmit();
          }}
        />
      </form>
    </main>
  );
}

/** As in the shell: what was visited stays mounted. */
function Page() {
  const [shown, setShown] = useState(first.id);
  const [visited, setVisited] = useState([first.id]);
  return (
    <div className={styles.page}>
      <nav>
        {SESSIONS.slice(0, 12).map(({ id, title }) => (
          <button
            key={id}
            type="button"
            aria-pressed={id === shown}
            onClick={() => {
              setShown(id);
              // Adds an id once, since the ids are the keys of the panels. With a and b visited, b
              // leaves the list as it is, and c makes it a, b, c.
              setVisited(ids => (ids.includes(id) ? ids : [...ids, id]));
            }}
          >
            {title || '(untitled)'}
          </button>
        ))}
      </nav>
      {visited.map(id => (
        <Panel key={id} sessionId={id} isActive={id === shown} />
      ))}
    </div>
  );
}

const page = (
  <MotionConfig reducedMotion="user">
    <Page />
  </MotionConfig>
);
// `?loose` leaves out StrictMode, which in development renders components twice and runs their
// effects an extra time.
createRoot(document.getElementById('root')!).render(
  query.has('loose') ? page : <StrictMode>{page}</StrictMode>,
);
