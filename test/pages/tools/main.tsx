/*
 * Draws recorded sessions with their tool calls, without a box behind the page. The data comes in
 * through the constant `BOXES`. Before anything is drawn, the jobs go into the store and the tool
 * groups are opened, so the first render already finds both. `?verbose` shows the thinking and
 * `?closed` leaves the groups as they are.
 */
import { useMemo } from 'react';
import { MarkdownBody } from '../../../src/renderer/foundation/markdown/markdown.tsx';
import { useStore } from '../../../src/renderer/foundation/store/store.ts';
import { layoutTranscript } from '../../../src/renderer/stream/layout.ts';
import { setGroupExpanded, ToolGroupRow } from '../../../src/renderer/transcript/tools/group.tsx';
import {
  BackgroundResultCard,
  BackgroundRunCards,
} from '../../../src/renderer/transcript/tools/job-cards.tsx';
import { collectFinishedKeys, deriveBackgroundCards } from '../../../src/renderer/transcript/tools/jobs.ts';
import type { DelegateJob } from '../../../src/shared/box-services.ts';
import type { Message, Part } from '../../../src/shared/transcript.ts';
import { draw, query } from '../page.tsx';
import styles from './tools.module.css';

interface Session {
  title: string;
  messages: Message[];
}

declare const BOXES: { sessions: Session[]; jobs: DelegateJob[] }[];

const verbose = query.has('verbose');

/**
 * Draws text and background results. For any other part it returns `false`, which React renders as
 * nothing.
 */
function Other({ part }: { part: Part }) {
  if (part.type === 'background-result') return <BackgroundResultCard part={part} />;
  return part.type === 'text' && <MarkdownBody text={part.text} />;
}

function Transcript({ title, messages }: Session) {
  // `verbose` can be left out of the dependencies, since it is read once from the address and
  // stays the same while the page lives.
  const layout = useMemo(
    () => layoutTranscript(messages, { running: false, showThinking: verbose }),
    [messages],
  );
  const jobs = useStore(state => state.jobs);
  const sessionId = messages[0]?.info.sessionID ?? '';
  // The store holds the jobs of all boxes together, so the session's id goes along with them.
  const cards = deriveBackgroundCards(Object.values(jobs), sessionId, collectFinishedKeys(messages));
  return (
    <section className={styles.session}>
      <h2>{title}</h2>
      <div className={styles.turns}>
        {[...layout.blocksByMessage]
          .flatMap(([, blocks]) => blocks)
          .map(block =>
            block.kind === 'tools' ? (
              <ToolGroupRow key={block.group.id} group={block.group} showThinking={verbose} />
            ) : (
              <Other key={block.part.id} part={block.part} />
            ),
          )}
        {cards.length > 0 && <BackgroundRunCards cards={cards} />}
      </div>
    </section>
  );
}

/**
 * Leaves out sessions with no message or just one.
 */
const sessions = BOXES.flatMap(box => box.sessions).filter(({ messages }) => messages.length > 1);
useStore.getState().setJobs(BOXES.flatMap(({ jobs }) => jobs));

if (!query.has('closed')) {
  for (const { title, messages } of sessions) {
    // This session stays closed, so its 200 calls are not all unfolded at once.
    if (title === 'Two hundred calls') continue;
    // A message without a view has no runs to open.
    for (const { view } of messages) for (const { id } of view?.runs ?? []) setGroupExpanded(id, true);
  }
}

// Titles are the keys here, so they have to differ across all boxes.
draw(
  <main className={styles.page}>
    {sessions.map(session => (
      <Transcript key={session.title} {...session} />
    ))}
  </main>,
);
