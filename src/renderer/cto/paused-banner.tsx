/*
 * Shows that the CTO is paused, since when, and a button to resume it. Pausing elsewhere shares
 * pausedNow, which lets an attempt read the state back and see whether the change took hold.
 */
import type { CtoState } from '../../shared/box-services.ts';
import { boxApi } from '../foundation/api.ts';
import { numOrNull } from '../rules/values.ts';
import { attempt } from './attempt.ts';
import { formatTime } from './details/wording.ts';
import { ActionButton } from './overview/pieces.tsx';
import styles from './panel.module.css';

/** The box tells of the change by itself: this only finds one whose answer was lost. */
export const pausedNow = (isPaused: boolean) => ({
  reload: () => boxApi().ctoStateGet(),
  // With isPaused false, every dot other than 'paused' counts as resumed, not just 'active'.
  isDone: ({ dot }: CtoState) => (dot === 'paused') === isPaused,
});

const resumeCto = () =>
  attempt('resume the CTO', () => boxApi().ctoResume(), { unknown: 'resume failed' }, pausedNow(false));

export const ResumeButton = () => (
  <ActionButton tone="primary" act={resumeCto}>
    Resume
  </ActionButton>
);

export function PausedBanner({ pausedAt }: { pausedAt: unknown }) {
  // Without a usable time this is falsy, and the banner says only "Paused".
  const since = formatTime(numOrNull(pausedAt));
  return (
    <div className={styles.banner} data-tone="danger">
      <div>
        <p>
          <b>Paused</b> {since && `· ${since}`}
        </p>
        <p>No probes, no jobs, no analysis; digest data keeps accumulating passively.</p>
      </div>
      <ResumeButton />
    </div>
  );
}
