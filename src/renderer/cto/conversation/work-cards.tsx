/*
 * Lists the works that the box holds and shows each as a card with its stages. A poll lists the
 * works, inspects the first few and has `deriveWorkCard` turn each into plain texts and statuses;
 * the components only lay these out. `useCtoWorkCards` gives the cards and the error together, so
 * the list can show a failure above the cards it already has.
 */
import { Pause } from 'lucide-react';
import { memo, useMemo } from 'react';
import type { WorkItem } from '../../../shared/cto.ts';
import { boxApi, installedApi } from '../../foundation/api.ts';
import { classes } from '../../foundation/kit/classes.ts';
import { Pill } from '../../foundation/kit/labels.tsx';
import { useRead } from '../../foundation/use-read.ts';
import { failureText } from '../../rules/failures.ts';
import { recordOf, recordsIn } from '../../rules/values.ts';
import { onComingBack } from './on-focus.ts';
import styles from './work-cards.module.css';
import { deriveWorkCard, STATE_LABELS, type Stage, type Unchecked, type WorkCard } from './work-stages.ts';

/**
 * Each work costs a call of its own, so a pass makes at most seven: one for the list and six to
 * inspect. Works past the sixth get no card.
 */
const WORK_CARD_INSPECT_LIMIT = 6;

/**
 * Both a connection without work tools and a reply that isn't ok end in a throw, so callers have
 * one way of failing to handle. The data comes back as a record whose fields are still unchecked.
 */
async function runWorkTool(tool: string, args = {}): Promise<Record<string, unknown>> {
  if (!installedApi().ctoWorkRun) throw new Error('work tools are unavailable on this connection');
  const reply = await boxApi().ctoWorkRun(tool, args);
  if (!reply?.ok) throw new Error(reply?.error || `${tool} failed`);
  return recordOf(reply.data);
}

/**
 * Works in a state without a label are dropped before the limit is applied, so they don't use up
 * one of its places. If the list itself fails, the whole pass fails.
 */
async function readWorkCards(): Promise<WorkCard[]> {
  const works = recordsIn((await runWorkTool('work_list')).works).filter(({ state }) =>
    STATE_LABELS.has(state),
  );
  // A failed inspection becomes `undefined`, which `deriveWorkCard` reads as no evidence. That
  // work still gets a card, and the others aren't lost with it.
  const inspected = async (work: Unchecked<WorkItem>) =>
    deriveWorkCard(work, await runWorkTool('work_inspect', { work: work.id }).catch(() => undefined));
  // Inspections run side by side, while `Promise.all` keeps the cards in the order of the list.
  return Promise.all(works.slice(0, WORK_CARD_INSPECT_LIMIT).map(inspected));
}

export interface WorkState {
  /** Of the last pass that went well. */
  cards: WorkCard[] | null;
  /**
   * May stand beside cards, which are then those of an earlier pass.
   */
  error: string | null;
}

/** Null while there is nothing to show. */
export function useCtoWorkCards(shown: boolean, pollMs = 10_000): WorkState | null {
  const { data, error } = useRead('cto-works', readWorkCards, {
    everyMs: pollMs,
    rests: !shown,
    steady: true,
    changes: onComingBack,
  });
  // An empty list without an error gives null, but an error gives a state even when there are no
  // cards. The memo keeps the same object while neither part changes.
  return useMemo(() => (data?.length || error ? { cards: data, error } : null), [data, error]);
}

/**
 * States not named here, which are waiting, paused and needs_decision, fall back to `warn` in the
 * card.
 */
const PILL_TONES = new Map<string, 'neutral' | 'danger'>([
  ['ready', 'neutral'],
  ['running', 'neutral'],
  ['failed', 'danger'],
]);

/** What hasn't begun stays as faint as its row. */
const TIER_TONE: Partial<Record<Stage['status'], string>> = {
  approved: styles.ok,
  merged: styles.ok,
  published: styles.ok,
  verified: styles.ok,
  blocked: styles.danger,
  failed: styles.danger,
  reviewing: styles.muted,
  running: styles.muted,
};

function statusWord(name: string, status: Stage['status']): string {
  if (status === 'not-needed') return 'not needed';
  // A review can be blocked too, by requested changes for example, so only the merge speaks of the
  // gate.
  return name === 'Merge' && status === 'blocked' ? 'blocked — gate refused' : status;
}

/**
 * Empty texts are falsy, so a stage without a detail, sha or note shows its status alone.
 */
const TierRow = ({ name, status, detail, sha, note }: Stage & { name: string }) => (
  <>
    <dt>{name}</dt>
    <dd>
      <span className={classes(styles.status, TIER_TONE[status])}>{statusWord(name, status)}</span>
      {detail && <span>{detail}</span>}
      {sha && <code title="pinned head">{sha}</code>}
      {note && <span>{note}</span>}
    </dd>
  </>
);

/**
 * Release and verify are left out when they aren't needed, while the merge row stays and says so.
 * The waiting and liveness texts are empty when there is nothing to tell, which hides their
 * paragraphs.
 */
const WorkCardView = memo(({ card }: { card: WorkCard }) => (
  <li className={styles.card}>
    <div className={styles.head}>
      <div className={styles.top}>
        <Pill tone={PILL_TONES.get(card.state) ?? 'warn'} border>
          {STATE_LABELS.get(card.state)}
        </Pill>
        <span className={styles.title} title={card.title}>
          {card.title}
        </span>
        <span className={styles.target} title={card.deliveryTargetLabel}>
          for {card.deliveryTargetLabel}
        </span>
      </div>
      {card.waitingReasonDetail && (
        <p className={styles.warn}>
          <Pause className={styles.sign} size={11} /> {card.waitingReasonDetail}
        </p>
      )}
      {card.targetLiveDetail && (
        <p className={classes(card.targetInDoubt && styles.warn)}>
          {card.targetInDoubt && '⚠ '}
          {card.targetLiveDetail}
        </p>
      )}
    </div>
    <dl className={styles.stages}>
      <TierRow name="Review" {...card.review} />
      <TierRow name="Merge" {...card.merge} />
      {card.release.status !== 'not-needed' && <TierRow name="Release" {...card.release} />}
      {card.verify.status !== 'not-needed' && <TierRow name="Verify" {...card.verify} />}
    </dl>
  </li>
));

/** In columns, or `stacked` in a list that scrolls. */
export const WorkStageCards = memo(({ cards, error, stacked }: WorkState & { stacked?: boolean }) => (
  <ul
    className={stacked ? styles.stacked : styles.columns}
    aria-label="Work lifecycle"
    tabIndex={stacked ? 0 : undefined}
  >
    {error && (
      <li className={styles.unavailable}>Work state unavailable — retrying… ({failureText(error)})</li>
    )}
    {cards?.map(card => (
      <WorkCardView key={card.workId} card={card} />
    ))}
  </ul>
));
