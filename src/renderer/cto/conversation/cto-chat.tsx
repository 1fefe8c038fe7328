/** Opens the conversation and follows its queue and its binding. */
import { ChevronDown, ChevronUp } from 'lucide-react';
import { memo, useEffect, useRef, useState } from 'react';
import { useStore as useStoreOf } from 'zustand';
import { boxApi } from '../../foundation/api.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { BreloLoader } from '../../foundation/kit/progress.tsx';
import { SidebarRevealButton } from '../../foundation/kit/sidebar-toggle.tsx';
import { late, useEverOpened } from '../../foundation/late.tsx';
import { isDemoMode } from '../../foundation/platform.ts';
import { useStore } from '../../foundation/store/store.ts';
import { useBusy } from '../../foundation/use-busy.ts';
import { type Read, useRead } from '../../foundation/use-read.ts';
import { failureText, isUnknownChannelError } from '../../rules/failures.ts';
import { queueIn } from '../answers.ts';
import type { Admission } from './admission.ts';
import styles from './conversation.module.css';
import { onComingBack } from './on-focus.ts';

const CtoConversation = late(() => import('./cto-conversation.tsx').then(code => code.CtoConversation));

/**
 * A chat that nobody looks at is opened all the same after this wait.
 */
const OPEN_UNSEEN_AFTER_MS = 5000;
const QUEUE_POLL_MS = 5000;
/**
 * How long the subtitle tells of a new binding before it goes back to the usual state.
 */
const REBOUND_SHOWN_MS = 1200;

/** Whether the element is in sight, and whether it has been or has waited long enough. */
function useSight() {
  const root = useRef<HTMLDivElement>(null);
  const [shown, setShown] = useState(false);
  const [due, setDue] = useState(false);
  // Set while rendering, so that the first render in sight already counts as due. Nothing sets it
  // back: scrolling away doesn't undo it.
  if (shown && !due) setDue(true);
  useEffect(() => {
    // Where there is no observer, the element counts as shown for good.
    if (typeof IntersectionObserver === 'undefined') return setShown(true);
    // One callback may bring several entries, oldest first; only the last says how things stand.
    const sight = new IntersectionObserver(entries => setShown(entries.at(-1)?.isIntersecting === true));
    // The `!` rests on the caller attaching `root` in its very first render, as `CtoChat` does:
    // its outer element is drawn whatever the state.
    sight.observe(root.current!);
    const timer = setTimeout(() => setDue(true), OPEN_UNSEEN_AFTER_MS);
    return () => {
      sight.disconnect();
      clearTimeout(timer);
    };
  }, []);
  return { root, shown, due };
}

/**
 * Works as a chain: being due gives the opening its key, the opened id gives the queue read its
 * key, and the session id from either of them puts the conversation in place of `Opening`. The
 * admission is fed along the way, with the generation from the opening and with each queue that is
 * read.
 */
export const CtoChat = memo(function CtoChat({
  admission,
  onOpenDashboard,
}: {
  admission: Admission;
  onOpenDashboard: () => void;
}) {
  const { root, shown, due } = useSight();
  const opened: Read<string> = useRead(due ? 'cto-open' : null, async () => {
    // Once is enough, whatever the line does: each opening may bind it anew, against what other devices send.
    if (opened.data) return opened.data;
    const { binding } = queueIn({ binding: await boxApi().ctoConversationOpen() });
    // An answer without a session id becomes a failure here, so that it ends in the line with the
    // Retry button instead of an endless loader.
    if (!binding.sessionId) throw new Error('Your box sent an unexpected answer.');
    // Set before the id is returned, so the admission has its generation by the time a
    // conversation with a composer can be drawn.
    admission.generation = binding.generation;
    return binding.sessionId;
  });
  // While a retry runs, `busy` hides the old error below and the loader shows again.
  const retry = useBusy(opened.reload);
  // Sends in doubt count as well as those on their way: the queue is where their fate shows, so
  // its polling mustn't rest while there are some, even when the chat is out of sight.
  const isSending = useStoreOf(
    admission.store,
    ({ outgoing, unknownPending }) => outgoing.length + unknownPending.length > 0,
  );
  const read = useRead(
    opened.data && 'cto-queue',
    async () => queueIn(await boxApi().ctoConversationState()),
    {
      everyMs: QUEUE_POLL_MS,
      rests: !shown && !isSending,
      steady: true,
      changes: onComingBack,
    },
  );
  const { data: queue, reload } = read;
  useEffect(() => {
    if (queue) admission.see(queue);
  }, [admission, queue]);
  // Whoever notifies `queueChange` gets a fresh read at once, without waiting up to five seconds
  // for the next poll.
  useEffect(() => admission.queueChange.subscribe(() => void reload()), [admission, reload]);

  // The queue's binding goes first, as it is read again and again while the opening succeeds only
  // once. With `||`, an empty id in it falls back to the opened one.
  const sessionId = queue?.binding.sessionId || opened.data;
  useEffect(() => {
    if (sessionId) useStore.setState({ ctoSessionId: sessionId });
  }, [sessionId]);
  // Trails `sessionId` to show a rebind. The first id is taken over during render, so opening
  // doesn't pass for one. When "a" becomes "b", `rebinding` is true for 1200 ms and then "b" is
  // settled; if "c" comes in between, the cleanup drops the timer and the wait starts anew.
  const [settledId, setSettledId] = useState(sessionId);
  if (sessionId && !settledId) setSettledId(sessionId);
  const rebinding = settledId !== sessionId;
  useEffect(() => {
    if (!rebinding) return;
    const timer = setTimeout(() => setSettledId(sessionId), REBOUND_SHOWN_MS);
    return () => clearTimeout(timer);
  }, [rebinding, sessionId]);

  const seen = useEverOpened(shown);
  const [inspectorOpen, setInspectorOpen] = useState(false);
  const state = read.error ? 'Queue status unavailable — retrying…' : 'Conversation';
  // A rebind goes before a failed read.
  const subtitle = rebinding ? 'Conversation rebound — reloading…' : state;
  return (
    <div ref={root} className={styles.page}>
      {seen && (
        <div className={styles.bar}>
          <SidebarRevealButton />
          <h2>CTO</h2>
          <span className={styles.subtitle} title={subtitle}>
            {subtitle}
          </span>
          <button
            type="button"
            className={styles.toggle}
            aria-expanded={inspectorOpen}
            onClick={() => setInspectorOpen(!inspectorOpen)}
          >
            Work inspector {inspectorOpen ? <ChevronUp size={12} /> : <ChevronDown size={12} />}
            {queue && (
              <span className={styles.figures}>
                {` · ${queue.counts.queued.human} queued · ${queue.counts.unresolved} active`}
                {queue.droppedByPolicy.length > 0 && ` · ${queue.droppedByPolicy.length} dropped by policy`}
              </span>
            )}
          </button>
          <Button tone="default" onClick={onOpenDashboard}>
            Dashboard
          </Button>
        </div>
      )}
      <div className={styles.body}>
        {sessionId ? (
          <CtoConversation {...{ sessionId, queue, admission, inspectorOpen, shown }} />
        ) : (
          shown && <Opening error={retry.busy ? null : opened.error} onRetry={() => retry.run()} />
        )}
      </div>
    </div>
  );
});

/**
 * The two cases that trying again can't help are taken first, as they have no Retry button. After
 * them an error gets its text and the button, and null means that the opening is still under way.
 */
function Opening({ error, onRetry }: { error: string | null; onRetry: () => void }) {
  if (isDemoMode || isUnknownChannelError(error))
    return (
      <div className={styles.centre}>
        {isDemoMode ? <p>The demo has no CTO conversation.</p> : <UpdateBoxNote />}
      </div>
    );
  return error ? (
    <div className={styles.centre}>
      <p role="alert">{failureText(error, 'Couldn’t open the CTO conversation')}</p>
      <Button tone="default" onClick={onRetry}>
        Retry
      </Button>
    </div>
  ) : (
    <div className={styles.centre}>
      <BreloLoader size="screen" label="Opening the CTO conversation" />
      <p>Opening the CTO conversation…</p>
    </div>
  );
}
