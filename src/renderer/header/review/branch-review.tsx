/**
 * Beside a chat: the review of the pull request that its folder's branch has. It names that by its number, so that
 * nothing written here reaches another one when the agent checks out another branch.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { ReviewTarget } from '../../../shared/forge.ts';
import { boxApi } from '../../foundation/api.ts';
import { takeKeys } from '../../foundation/kit/take-focus.ts';
import { usePageEvent } from '../../foundation/page-events.ts';
import { useRead } from '../../foundation/use-read.ts';
import { textIn } from '../../rules/values.ts';
import { reviewOf } from './open-review.ts';
import styles from './review.module.css';
import { pullRequestAt } from './review.ts';
import { LoadingDiff, NoDiff, ReviewPane } from './review-pane.tsx';

/** Without a pull request the folder itself is asked about, and the box says why there is nothing to review. */
async function pullRequestOf(cwd: string): Promise<ReviewTarget> {
  const { pr } = await boxApi().forgePullRequest({ cwd });
  return pullRequestAt(textIn(pr?.url)) ?? { cwd };
}

interface BranchReviewProps {
  sessionId: string;
  cwd: string;
  shown: boolean;
  /** Another one each time that a button elsewhere has asked for it. */
  call: object | null;
}

export function BranchReview({ sessionId, cwd, shown, call }: BranchReviewProps) {
  const { data, error, reload } = useRead(
    shown && cwd ? `the pull request of ${cwd}` : null,
    () => pullRequestOf(cwd),
    { remember: true, steady: true },
  );
  const [target, setTarget] = useState(data);
  usePageEvent('brelo-pull-request-changed', changed => {
    if (changed.cwd !== cwd) return;
    void reload();
    if (target && shown) reviewOf(target, sessionId).follow();
  });
  const own = useRef<HTMLDivElement>(null);
  const follow = useEffectEvent(() => {
    // Whoever is in the middle of a review goes on with what they see: the next letter and the next press are for that.
    const isHere = own.current?.contains(document.activeElement);
    if (data && !(isHere && target && reviewOf(target, sessionId).isBegun)) setTarget(data);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: another pull request is what there is to follow.
  useEffect(follow, [data]);
  useEffect(() => {
    if (call) takeKeys(own.current!.querySelector(`.${styles.body}`));
  }, [call]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears that the focus moves.
    <div
      ref={own}
      className={styles.follower}
      onFocus={() => setTimeout(follow)}
      onBlur={() => setTimeout(follow)}
    >
      {target ? (
        <ReviewPane sessionId={sessionId} target={target} shown={shown} />
      ) : (
        <div className={styles.pane}>
          <div tabIndex={-1} className={styles.body}>
            {error || !cwd ? <NoDiff onRetry={() => void reload()} /> : <LoadingDiff />}
          </div>
        </div>
      )}
    </div>
  );
}
