/** Cards that only tell, each in the states that it has. */
import { createStore } from 'zustand/vanilla';
import { ReadOnlyJobBar } from '../../../src/renderer/chat/cards/job-bar.tsx';
import {
  BlockedProgressCard,
  CompactionCard,
  RetryCard,
} from '../../../src/renderer/chat/cards/notice-cards.tsx';
import { SendErrorCard } from '../../../src/renderer/chat/cards/send-error-card.tsx';
import { SessionStream } from '../../../src/renderer/stream/session-stream.ts';
import { TranscriptState } from '../../../src/renderer/stream/transcript.ts';
import styles from './cards.module.css';

// The way to a sign-in shows only where there are settings.
const error = 'Couldn’t send the message: the sign-in of “Work” has expired.';
/**
 * Made once for the module, so that the sign-in can be set on its store before anything is drawn.
 */
const stream = new SessionStream(new TranscriptState('none'));
// The label is the same "Work" that the error text names, so the card and its message speak of one
// sign-in.
stream.store.setState({ authReconnect: { providerID: 'anthropic', label: 'Work' } });
/**
 * Stands in for a real sender with a store whose values nothing here changes: not busy, not
 * resetting. Resetting does nothing, so the card stays in one state.
 */
const sender = {
  store: createStore(() => ({ sendBusy: false, healthReset: null, resetting: false, ecoLevel: 0 })),
  resetHealth: async () => {},
};

/**
 * Takes no props and gives fixed values to each card, so the page looks the same at every drawing.
 * Compaction appears twice: while running it has a text that breaks off in its second line and no
 * first line yet; when done the text is empty and the first line is set. The job can be stopped as
 * far as its view says, but both handlers are empty, so a click changes nothing.
 */
export const Notices = () => (
  <section className={styles.notices}>
    <RetryCard
      info={{
        attempt: 2,
        next: 0,
        headline: 'Anthropic is overloaded',
        caption: 'attempt 2',
        message: 'The next attempt begins in 8 seconds.',
        action: { title: '', message: '', label: 'Status page', link: 'https://status.example.com' },
      }}
    />
    <CompactionCard
      state={{
        phase: 'running',
        reason: 'context',
        text: 'The billing route is guarded.\nStaging is',
        firstLine: null,
      }}
    />
    <CompactionCard
      state={{ phase: 'done', reason: 'manual', text: '', firstLine: 'The billing route is guarded.' }}
    />
    <BlockedProgressCard
      progress={{
        sessionID: '',
        state: 'blocked',
        label: '',
        detail: 'Two services still use the **old key**. Revoke it anyway?',
      }}
    />
    <SendErrorCard error={error} stream={stream} sender={sender} />
    <ReadOnlyJobBar
      view={{
        id: 'j1',
        headline: 'Backfill the invoices',
        parentLine: 'Started from Deploy billing service',
        statusLine: 'Copying March',
        parent: { project: 'infra', windowIndex: 0 },
        stoppable: true,
      }}
      error={null}
      stopping={false}
      goToParent={() => {}}
      stop={() => {}}
    />
  </section>
);
