import { Pause } from 'lucide-react';
import { memo } from 'react';
import { boxApi } from '../../foundation/api.ts';
import { Pill } from '../../foundation/kit/labels.tsx';
import { useRead } from '../../foundation/use-read.ts';
import { failureText } from '../../rules/failures.ts';
import { recordOf } from '../../rules/values.ts';
import { recordsIn } from '../answers.ts';
import styles from '../panel.module.css';
import { onWindowFocus } from './on-focus.ts';
import { deriveWorkCard, STATE_LABELS, type Stage, type WorkCard } from './work-stages.ts';

const WORK_CARD_INSPECT_LIMIT = 6;

async function runWorkTool(tool: string, args = {}): Promise<Record<string, unknown>> {
  const reply = await boxApi().ctoWorkRun(tool, args);
  if (!reply.ok) throw new Error(reply.error || `${tool} failed`);
  return recordOf(reply.data);
}

async function readWorkCards(): Promise<WorkCard[]> {
  const works = recordsIn((await runWorkTool('work_list')).works).filter(({ state }) =>
    STATE_LABELS.has(state),
  );
  const inspected = async (work: Record<string, unknown>) =>
    deriveWorkCard(work, await runWorkTool('work_inspect', { work: work.id }).catch(() => undefined));
  return Promise.all(works.slice(0, WORK_CARD_INSPECT_LIMIT).map(inspected));
}

export function useCtoWorkCards(pollMs = 10_000) {
  const { data, error } = useRead('cto-works', readWorkCards, {
    everyMs: pollMs,
    steady: true,
    changes: onWindowFocus,
  });
  return data?.length || error ? { cards: data, error } : null;
}

const PILL_TONES = new Map<string, 'neutral' | 'danger'>([
  ['ready', 'neutral'],
  ['running', 'neutral'],
  ['failed', 'danger'],
]);

const TierRow = ({ name, status, detail, sha, note }: Stage & { name: string }) => (
  <>
    <dt>{name}</dt>
    <dd>
      <b data-status={status}>
        {name === 'Merge' && status === 'blocked'
          ? 'blocked — gate refused'
          : status.replace('not-needed', 'not needed')}
      </b>
      {detail && <span>{detail}</span>}
      {sha && <code title="pinned head">{sha}</code>}
      {note && <span>{note}</span>}
    </dd>
  </>
);

const WorkCardView = ({ card }: { card: WorkCard }) => (
  <li className={styles.card}>
    <div className={styles.row}>
      <Pill tone={PILL_TONES.get(card.state) ?? 'warn'} border>
        {STATE_LABELS.get(card.state)}
      </Pill>
      <b className={styles.line} title={card.title}>
        {card.title}
      </b>
      <small>for {card.deliveryTargetLabel}</small>
    </div>
    {card.waitingReasonDetail && (
      <small data-status="warn">
        <Pause className={styles.sign} size={11} /> {card.waitingReasonDetail}
      </small>
    )}
    {card.targetLiveDetail && (
      <small data-status={card.targetInDoubt ? 'warn' : undefined}>
        {card.targetInDoubt && '⚠ '}
        {card.targetLiveDetail}
      </small>
    )}
    <dl className={styles.stages}>
      <TierRow name="Review" {...card.review} />
      <TierRow name="Merge" {...card.merge} />
      {card.release.status !== 'not-needed' && <TierRow name="Release" {...card.release} />}
      {card.verify.status !== 'not-needed' && <TierRow name="Verify" {...card.verify} />}
    </dl>
  </li>
);

export const WorkStageCards = memo(({ cards, error }: { cards: WorkCard[] | null; error: string | null }) => (
  <ul className={styles.grid} aria-label="Work lifecycle">
    {error && (
      <li className={styles.across}>
        <small>Work state unavailable — retrying… ({failureText(error)})</small>
      </li>
    )}
    {cards?.map(card => (
      <WorkCardView key={card.workId} card={card} />
    ))}
  </ul>
));
