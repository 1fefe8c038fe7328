/**
 * The paired box's admission. It outlives its views: a send may end while the dashboard shows, or nothing of the CTO
 * does, and whoever has gone elsewhere would take it for sent.
 */
import { create } from 'zustand';
import { onBoxLeft } from '../../foundation/box-left.ts';
import { holdWindowWhile } from '../../foundation/unsent.ts';
import { tellFailure } from '../details/telling.ts';
import { Admission } from './admission.ts';

const IN_DOUBT =
  'Your message to the CTO got no answer: it may have arrived or not. Its conversation offers to send it again.';

function begin() {
  const admission = new Admission();
  admission.store.subscribe((now, before) => {
    if (admission.isInSight) return;
    for (const line of ['sendError', 'staleGenNotice'] as const) {
      if (now[line] && now[line] !== before[line]) tellFailure(now[line]);
    }
    const doubtful = now.unknownPending.at(-1);
    if (!doubtful || before.unknownPending.includes(doubtful)) return;
    void admission.isInDoubt(doubtful.id).then(isIt => isIt && !admission.isInSight && tellFailure(IN_DOUBT));
  });
  return { admission };
}

export const useAdmission = create(begin);

holdWindowWhile(() => {
  const { outgoing, unknownPending } = useAdmission.getState().admission.store.getState();
  return outgoing.length + unknownPending.length > 0;
});

onBoxLeft(() => {
  useAdmission.getState().admission.forget();
  useAdmission.setState(begin());
});
