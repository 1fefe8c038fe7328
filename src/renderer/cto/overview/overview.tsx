/** The dashboard: what needs the user, what goes on, what was done and what is planned. */
import { Settings } from 'lucide-react';
import type { CtoState } from '../../../shared/box-services.ts';
import { nowMs, useClockTick } from '../../foundation/clock.ts';
import { Button, IconButton } from '../../foundation/kit/buttons.tsx';
import { Callout, UpdateBoxNote } from '../../foundation/kit/notes.tsx';
import { SidebarRevealButton } from '../../foundation/kit/sidebar-toggle.tsx';
import { failureText } from '../../rules/failures.ts';
import { numOrNull } from '../../rules/values.ts';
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
import { formatTime } from '../details/wording.ts';
import styles from '../panel.module.css';
import { resumeCto } from './attempt.ts';
import { BackfillCard } from './backfill-card.tsx';
import { BlockerSection, VetoSection, type Ways } from './needs-you.tsx';
import { useNowCards } from './now-cards.ts';
import { ActionButton, Section } from './pieces.tsx';
import { DigestButton, DigestSection, JustFinishedRail, NowRail } from './rails.tsx';
import { SuggestionCard } from './suggestion-card.tsx';
import { TonightSection } from './tonight.tsx';
import type { OverviewData } from './use-overview.ts';

const AGES_TICK_MS = 30_000;
const WORK_POLL_MS = 15_000;

interface OverviewProps {
  state: CtoState | null;
  data: OverviewData;
  ways: Ways;
  onOpenChat: () => void;
  onOpenSettings: () => void;
}

export const Overview = (props: OverviewProps) => (
  <div className={styles.page}>
    <div className={styles.bar}>
      <SidebarRevealButton />
      <h2 className={styles.grow}>CTO</h2>
      <Button tone="ghost" ariaLabel="Back to the conversation" onClick={props.onOpenChat}>
        Conversation
      </Button>
      <DigestButton busy={props.data.busy} ariaLabel="Regenerate the digest" />
      <IconButton
        label="Open CTO settings & health"
        title="Settings & health"
        icon={<Settings size={16} />}
        onClick={props.onOpenSettings}
      />
    </div>
    <div className={styles.scroller}>
      {props.data.olderBox ? (
        <div className={styles.centre}>
          <UpdateBoxNote />
        </div>
      ) : (
        <Sections {...props} />
      )}
    </div>
  </div>
);

const intoSight = (line: HTMLElement | null) =>
  void line?.scrollIntoView({ behavior: 'smooth', block: 'center' });

function Sections({ state, data, ways, onOpenSettings }: OverviewProps) {
  const { cards, digest, finished, loaded, loadError, refreshCards, tonight } = data;
  useClockTick(AGES_TICK_MS);
  const now = nowMs();
  const work = useCtoWorkCards(WORK_POLL_MS);
  const nowCards = useNowCards();
  const of = (variant: string) => cards.filter(card => card.variant === variant && cardHasContent(card));
  const [blockers, vetoes, suggestions] = [of('blocker'), of('veto'), decisionCards(cards)];
  const isResting = resting({ cards, nowActive: nowCards, finished, digestHasItems: !!digest?.items.length });
  return (
    <div className={styles.column}>
      {showPausedBanner(state) && (
        <Callout tone="danger">
          <div className={styles.row}>
            <div className={styles.grow}>
              <p>
                <b>Paused</b> <small>· {formatTime(numOrNull(state?.pausedAt))}</small>
              </p>
              <p>No probes, no jobs, no analysis; digest data keeps accumulating passively.</p>
            </div>
            <ActionButton act={resumeCto}>Resume</ActionButton>
          </div>
        </Callout>
      )}
      {state?.dot === 'thrifty' && <ThriftyBanner reason={state.thriftyReason} />}
      <BackfillCard backfill={state?.backfill} now={now} />
      {blockers.length > 0 && <BlockerSection cards={blockers} {...{ now, refreshCards, ways }} />}
      {vetoes.length > 0 && (
        <VetoSection cards={vetoes} {...{ now, refreshCards }} onEditPlan={() => tonight.expand(true)} />
      )}
      {suggestions.length > 0 && (
        <Section title="Suggestions">
          <div className={styles.grid}>
            {suggestions.map(card => (
              <SuggestionCard key={card.id} card={card} refreshCards={refreshCards} />
            ))}
          </div>
        </Section>
      )}
      {work && (
        <Section title="Work">
          <WorkStageCards {...work} />
        </Section>
      )}
      {nowCards.length > 0 && <NowRail cards={nowCards} ways={ways} />}
      {finished.length > 0 && <JustFinishedRail items={finished} now={now} ways={ways} />}
      {digest && <DigestSection digest={digest} busy={data.busy} now={now} ways={ways} />}
      {tonightVisible(state?.tonightCount, state?.tier) && (
        <TonightSection count={state?.tonightCount ?? 0} {...{ tonight, refreshCards, onOpenSettings }} />
      )}
      {mayShowResting({ loaded, loadError, isResting }) && (
        <div ref={data.digestSettled ? intoSight : undefined} className={styles.centre}>
          <b>
            Nothing needs you{' '}
            <span aria-hidden="true" data-status="completed">
              ✓
            </span>
          </b>
          <p>I’ll surface anything that needs your attention here.</p>
        </div>
      )}
      {loadError && (
        <p role="alert" className={styles.failure}>
          {failureText(loadError, 'Couldn’t load the CTO overview')}
          <ActionButton size="sm" act={data.loadOverview}>
            Retry
          </ActionButton>
        </p>
      )}
    </div>
  );
}

function ThriftyBanner({ reason }: { reason: unknown }) {
  const { state } = useBackgroundStatus(true);
  return (
    <Callout tone="warn">
      <p role="status">
        <b>Thrifty mode</b> {thriftyBannerText(reason, state.kind === 'ok' ? state.status : null, 'The CTO')}{' '}
        <ChangeBudgetLink />
      </p>
    </Callout>
  );
}
