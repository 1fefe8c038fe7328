/** The dashboard: what needs the user, what goes on, what was done and what is planned. */
import { Settings } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import type { CtoState } from '../../../shared/box-services.ts';
import type { FinishedItem, NeedsYouCard } from '../../../shared/cto.ts';
import { nowMs, useClockTick } from '../../foundation/clock.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { keepUnpressed } from '../../foundation/kit/stray-presses.ts';
import { failureText } from '../../rules/failures.ts';
import { recordOf } from '../../rules/values.ts';
import { ChangeBudgetLink } from '../budget/budget-link.tsx';
import { thriftyBannerText } from '../budget/status-rows.ts';
import { useBackgroundStatus } from '../budget/use-background-status.ts';
import { useCtoWorkCards, WorkStageCards } from '../conversation/work-cards.tsx';
import {
  cardHasContent,
  decisionCards,
  mayShowResting,
  resting,
  showPausedBanner,
  tonightVisible,
} from '../cto.ts';
import { Frame, Section } from '../frame.tsx';
import styles from '../panel.module.css';
import { PausedBanner } from '../paused-banner.tsx';
import { BackfillCard } from './backfill-card.tsx';
import { HeldListModal, useHeldList } from './held-list.tsx';
import { BlockerSection, LedgerFallbackModal, VetoSection, type Ways } from './needs-you.tsx';
import { useNowCards } from './now-cards.ts';
import { ActionButton } from './pieces.tsx';
import { DigestButton, DigestSection, JobLogsModal, JustFinishedRail, NowRail } from './rails.tsx';
import { SuggestionCard } from './suggestion-card.tsx';
import { TonightSection } from './tonight.tsx';
import type { OverviewData } from './use-overview.ts';

const AGES_TICK_MS = 30_000;
const WORK_POLL_MS = 15_000;

interface OverviewProps {
  /**
   * May be null: the sections then read its fields as undefined, and the count for tonight falls
   * back to 0.
   */
  state: CtoState | null;
  data: OverviewData;
  ways: Ways;
  onOpenChat: () => void;
  onOpenSettings: () => void;
}

/**
 * Draws the bar and, below it, either the note for an older box or the sections. With `olderBox`
 * set, `Sections` isn't mounted, so its hooks don't run and its polling doesn't begin.
 */
export function Overview(props: OverviewProps) {
  const { olderBox, busy, cards } = props.data;
  const column = useRef<HTMLDivElement>(null);
  // A card or a banner that comes or goes moves the buttons of all others beneath the pointer, and one that the agent
  // words anew has others in their place.
  const { active, stopped } = recordOf(props.state?.backfill);
  // Just what settles which buttons stand where. A card that changes only its `why` or `evidence`
  // yields the same entry and doesn't set off the effect below.
  const shown = cards.map(({ id, title, options }) => [id, title, options]);
  // Serialised because React compares dependencies by identity, and `cards.map` makes a new array
  // at each render; equal contents give an equal string. The effect is a layout effect so that it
  // runs before the moved buttons are painted.
  const order = JSON.stringify([props.state?.dot, active, stopped, shown]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above.
  useLayoutEffect(() => keepUnpressed(column.current), [order]);
  const bar = (
    <>
      <h2 tabIndex={-1} className={styles.grow}>
        CTO
      </h2>
      <Button tone="ghost" ariaLabel="Back to the conversation" onClick={props.onOpenChat}>
        Conversation
      </Button>
      {!olderBox && (
        <>
          <DigestButton busy={busy} ariaLabel="Regenerate the digest" />
          <IconButton
            label="Open CTO settings & health"
            title="Settings & health"
            icon={<Settings size={16} />}
            onClick={props.onOpenSettings}
          />
        </>
      )}
    </>
  );
  return (
    <Frame bar={bar} className={styles.column} columnRef={column}>
      {olderBox ? (
        <div className={styles.centre}>
          <UpdateBoxNote />
        </div>
      ) : (
        <Sections {...props} />
      )}
    </Frame>
  );
}

/**
 * Sorts the cards into their sections and owns the state of the dialogs. The sections open those
 * through callbacks: `setEntry` for a blocker, `setLogs` for a finished job, `held.openHeld` for
 * the digest's foot.
 */
function Sections({ state, data, ways, onOpenSettings }: OverviewProps) {
  const { cards, digest, finished, loadError, refreshCards, decide, deciding, tonight } = data;
  const { inFront } = ways;
  useClockTick(AGES_TICK_MS);
  // One reading of the clock for all sections that are handed `now`, so the ages they show agree
  // with each other within a render.
  const now = nowMs();
  const work = useCtoWorkCards(inFront, WORK_POLL_MS);
  // The dialogs stay when the section that opened them empties.
  const held = useHeldList();
  const [entry, setEntry] = useState<NeedsYouCard | null>(null);
  const [logs, setLogs] = useState<FinishedItem | null>(null);
  // A blocker or veto without content is dropped here, before the length checks below, so a
  // section whose cards are all empty vanishes together with its title. Suggestions are picked by
  // `decisionCards` from the whole list instead.
  const of = (variant: string) => cards.filter(card => card.variant === variant && cardHasContent(card));
  const [blockers, vetoes, suggestions] = [of('blocker'), of('veto'), decisionCards(cards)];

  // The plan stands at the page's far end, and grows when its tasks have been read.
  const plan = useRef<HTMLUListElement>(null);
  // Its user's own moves may follow each other quickly; a task that comes or goes moves the rows without them.
  const queued = tonight.tasks
    .map(({ id }) => id)
    .sort()
    .join('\n');
  // biome-ignore lint/correctness/useExhaustiveDependencies: see above.
  useLayoutEffect(() => keepUnpressed(plan.current), [queued]);
  // Leads from a veto card to the plan. The focus set at the start doubles as a marker: if the
  // user moves it elsewhere while the tasks are read, the comparison at the end fails and the page
  // isn't scrolled away from them. When the plan isn't drawn, the ref is null and nothing is
  // focused or scrolled.
  async function editPlan() {
    plan.current?.focus();
    // Asks for the open state outright instead of toggling, so a plan that is open already stays
    // open.
    await tonight.expand(true);
    // Waits a frame so that React can commit the longer list first. `nearest` scrolls by the
    // list's height at that moment, and doesn't move a list that is already wholly in view.
    requestAnimationFrame(() => {
      if (document.activeElement === plan.current) plan.current?.scrollIntoView({ block: 'nearest' });
    });
  }

  return (
    <>
      {showPausedBanner(state) && <PausedBanner pausedAt={state?.pausedAt} />}
      {state?.dot === 'thrifty' && <ThriftyBanner reason={state.thriftyReason} />}
      <BackfillCard backfill={state?.backfill} now={now} />
      {blockers.length > 0 && (
        <BlockerSection cards={blockers} {...{ now, refreshCards, ways }} onShowEntry={setEntry} />
      )}
      {vetoes.length > 0 && (
        <VetoSection
          cards={vetoes}
          {...{ now, refreshCards, tonight, decide, deciding }}
          onEditPlan={editPlan}
        />
      )}
      {suggestions.length > 0 && (
        <Section bare title="Suggestions">
          <div className={styles.grid}>
            {suggestions.map(card => (
              <SuggestionCard
                key={card.id}
                busy={deciding.includes(card.id)}
                {...{ card, inFront, decide, refreshCards }}
              />
            ))}
          </div>
        </Section>
      )}
      {work && (
        <Section bare title="Work">
          <WorkStageCards {...work} />
        </Section>
      )}
      {inFront && <NowRail ways={ways} />}
      {finished.length > 0 && (
        <JustFinishedRail items={finished} now={now} ways={ways} onShowLogs={setLogs} />
      )}
      {digest && <DigestSection digest={digest} busy={data.busy} ways={ways} onOpenHeld={held.openHeld} />}
      {tonightVisible(state?.tonightCount, state?.tier) && (
        <TonightSection
          ref={plan}
          count={state?.tonightCount ?? 0}
          {...{ tonight, refreshCards, decide, deciding, onOpenSettings }}
        />
      )}
      {inFront && <RestingLine {...data} />}
      {loadError && (
        <p role="alert" className={styles.failure}>
          {failureText(loadError, 'Couldn’t load the CTO overview')}
          <ActionButton size="sm" act={data.loadOverview}>
            Retry
          </ActionButton>
        </p>
      )}
      {entry && <LedgerFallbackModal entry={entry} ways={ways} onClose={() => setEntry(null)} />}
      {logs && <JobLogsModal job={logs} open={inFront} onClose={() => setLogs(null)} />}
      <HeldListModal {...held} open={held.open && inFront} now={now} />
    </>
  );
}

/**
 * A ref callback: React passes it the element, and null when the element goes, hence the `?.`. It
 * stands at module level to keep one identity; written inline it would be a new function at each
 * render, and React would call it, and scroll, each time.
 */
const intoSight = (line: HTMLElement | null) =>
  void line?.scrollIntoView({ behavior: 'smooth', block: 'center' });

/**
 * Follows the sessions' status through its own `useNowCards`, since work that is going on also
 * counts against resting. `Sections` needs no subscription for that.
 */
function RestingLine({ cards, finished, digest, loaded, loadError, digestSettled }: OverviewData) {
  const nowActive = useNowCards();
  const isResting = resting({ cards, nowActive, finished, digestHasItems: !!digest?.items.length });
  if (!mayShowResting({ loaded, loadError, isResting })) return null;
  // The ref changes from undefined to `intoSight` once the digest has settled, and React then
  // calls it on the line that is already there. So a line drawn earlier stays where it is and is
  // scrolled to at that later moment, once, however often it is drawn afterwards.
  return (
    <div ref={digestSettled ? intoSight : undefined} className={styles.centre}>
      <b>
        Nothing needs you{' '}
        <span aria-hidden="true" className={styles.ok}>
          ✓
        </span>
      </b>
      <p>I’ll surface anything that needs your attention here.</p>
    </div>
  );
}

/**
 * Reads the background status itself, so the dashboard asks for it here only while the banner is
 * shown. Until that read is `ok`, the text is made from the reason with null in place of the
 * status.
 */
function ThriftyBanner({ reason }: { reason: unknown }) {
  const { state } = useBackgroundStatus(true);
  return (
    <div role="status" className={styles.banner}>
      <div>
        <b>Thrifty mode</b>
        <p>{thriftyBannerText(reason, state.kind === 'ok' ? state.status : null, 'The CTO')}</p>
      </div>
      <ChangeBudgetLink />
    </div>
  );
}
