/*
 * Connects the state of the update flows to what the user sees: a bar for work that runs, a bar
 * for the offer or failure, and the questions asked before an update starts. The components keep
 * no state of their own. They read the flows object and the store, and pass clicks back through
 * the callbacks in flows.
 */
import { ConfirmModal } from '../foundation/kit/late-confirm.ts';
import { useStore } from '../foundation/store/store.ts';
import { ENDS_TURNS } from '../seats/restart-engine.ts';
import { desktopUpdateBusy } from './targets.ts';
import { UpdateBar } from './update-bar.tsx';
import type { UpdateFlows } from './use-update-flows.ts';

export function InFlightUpdateBar({ flows }: { flows: UpdateFlows }) {
  const { boxUpgrading, desktopRestarting, inFlight, banner } = flows;
  const connection = useStore(state => state.connectionState.state);
  const boxProgress = useStore(state => state.serverUpdateProgress);
  const updatingTargetId = useStore(state => state.updatingTargetId);
  const desktopDownloadPercent = useStore(state => state.desktopDownloadPercent);
  // The store hooks stand above this return because React needs the same hooks in the same order
  // on every render.
  if (!boxUpgrading && !inFlight && !desktopRestarting) return null;

  const tone = banner?.tone;
  // The box goes first: while it upgrades, a desktop download running beside it isn't shown here.
  if (boxUpgrading) {
    // An idle connection doesn't count as a restart, so the bar keeps showing the box's progress
    // then.
    const restarting = connection !== 'connected' && connection !== 'idle';
    return restarting ? (
      <UpdateBar busy busyLabel="Restarting the server…" tone={tone} />
    ) : (
      <UpdateBar busy progress={boxProgress} tone={tone} />
    );
  }
  return (
    <UpdateBar
      busy
      tone={tone}
      {...desktopUpdateBusy({ updatingTargetId, desktopDownloadPercent, desktopRestarting })}
    />
  );
}

export const UpdatesBar = ({ flows }: { flows: UpdateFlows }) =>
  flows.banner && (
    <UpdateBar {...flows.banner} onAction={flows.onBannerAction} onDismiss={flows.onBannerDismiss} />
  );

/**
 * Both dialogs share one question and one answer. A question has a single "about", so at most one
 * of them is open.
 */
export const UpdateQuestions = ({ flows: { question, answer } }: { flows: UpdateFlows }) => (
  <>
    <ConfirmModal
      open={question?.about === 'server' || question?.about === 'tool'}
      title={`Update ${question?.about === 'tool' ? question.target.label : 'Brelo Server'}?`}
      body={ENDS_TURNS}
      confirmLabel="Update & restart"
      confirmTone="primary"
      onConfirm={() => answer(true)}
      onCancel={() => answer(false)}
    />
    <ConfirmModal
      open={question?.about === 'all'}
      title="Update everything?"
      body={question?.about === 'all' && question.plan.confirmBody.join(' ')}
      confirmLabel="Update"
      confirmTone="primary"
      onConfirm={() => answer(true)}
      onCancel={() => answer(false)}
    />
  </>
);
