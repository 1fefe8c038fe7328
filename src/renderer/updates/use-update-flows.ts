import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { UpdateTarget } from '../../shared/box-services.ts';
import { isAnythingUnsent } from '../composer/writing.ts';
import { boxApi } from '../foundation/api.ts';
import { carryOut } from '../foundation/carry-out.ts';
import { isSomebodyInMidText } from '../foundation/kit/take-focus.ts';
import { canReachBox } from '../foundation/store/selectors.ts';
import { useStore } from '../foundation/store/store.ts';
import { isWindowHeld, isWritten } from '../foundation/unsent.ts';
import { isAnythingWritten } from '../foundation/writing.ts';
import { failureText, isTransientUpdateNetworkError, messageOf } from '../rules/failures.ts';
import type { CompatibilityCard } from './compatibility.ts';
import { chooseUpdateSkewVariant } from './compatibility.ts';
import { markUpdated, recheckBox } from './refresh.ts';
import {
  actionableTargets,
  DESKTOP_DOWNLOAD_URL,
  DESKTOP_FIXED,
  describeUpdateBanner,
  isCliTarget,
  planUpdateAll,
  type UpdateAllPlan,
  type UpdateBanner,
} from './targets.ts';
import { boxUpgradeLanded } from './version.ts';

/** A box that hasn't come back as another version by then is no longer waited for. */
const BOX_UPGRADE_MAX_MS = 600_000;

/** Updates of the desktop, the box and its tools, as the shell and the settings drive them. */
export interface UpdateFlows {
  boxUpgrading: boolean;
  desktopRestarting: boolean;
  /** Something is being updated now. */
  inFlight: boolean;
  /** What the bar at the top of the window says of updates, when there is something. */
  banner: UpdateBanner | null;
  onBannerAction: () => void;
  onBannerDismiss: () => void;
  /** The question before an update that interrupts something. */
  question: UpdateQuestion | null;
  answer: (yes: boolean) => void;
  askServerUpdate: () => void;
  /** Asks first where it ends the agents' turns. */
  updateTool: (target: UpdateTarget) => void;
  runDesktopDownload: () => void;
}

/** A restart loses what is written anywhere and neither sent nor saved. */
export const isTextHeld = (): boolean =>
  isSomebodyInMidText() ||
  isAnythingUnsent() ||
  isAnythingWritten() ||
  isWindowHeld() ||
  useStore.getState().drafts.some(isWritten);

export type UpdateQuestion =
  | { about: 'server' }
  | { about: 'tool'; target: UpdateTarget; run: () => void }
  | { about: 'all'; plan: UpdateAllPlan };

export function useUpdateFlows({
  card,
  rereadVersions,
}: {
  card: CompatibilityCard;
  rereadVersions: () => void;
}): UpdateFlows {
  const { clientVersion, serverVersion, serverMinClient } = card;
  const targets = useStore(state => state.updateTargets);
  const updatingTargetId = useStore(state => state.updatingTargetId);
  const updateError = useStore(state => state.updateError);
  const updatePrompt = useStore(state => state.updatePrompt);
  const boxReachable = useStore(canReachBox);
  const store = useStore.getState;

  const [boxUpdate, setBoxUpdate] = useState<{ versionBefore: string | null } | null>(null);
  const [desktopRestarting, setDesktopRestarting] = useState(false);
  /** The restart would have come in the middle of a sentence: the user says when. */
  const [restartDue, setRestartDue] = useState(false);
  const [question, setQuestion] = useState<UpdateQuestion | null>(null);
  /** An "update all" restarts the app last: after the download, and after the box has come back. */
  const installOwed = useRef(false);
  const boxStepDone = useRef(false);
  const downloading = useRef(false);
  const boxUpgrading = boxUpdate !== null;

  function begin(targetId: string): void {
    store().setUpdatingTarget(targetId);
    store().setTargetUpdateError(targetId, null);
  }

  function endBoxUpdate(): void {
    setBoxUpdate(null);
    store().setServerUpdateProgress(null);
    // The app's own download may take longer, and must not be offered again meanwhile.
    store().setUpdatingTarget(downloading.current ? 'desktop' : null);
  }

  function failBoxUpdate(message: string, raw: string): void {
    endBoxUpdate();
    store().setUpdateError({ message, raw });
    // The settings cover the bar that tells of it.
    store().setTargetUpdateError('server', message);
  }

  async function applyServerUpdate(): Promise<void> {
    setBoxUpdate({ versionBefore: serverVersion });
    begin('server');
    store().setUpdateError(null);
    // Another device's update may have left its last step there.
    store().setServerUpdateProgress(null);
    try {
      const reply = await boxApi().serverUpdateApply();
      if (reply?.ok === false) failBoxUpdate(reply.error || 'Server update failed', reply.error ?? '');
    } catch (error) {
      if (isTransientUpdateNetworkError(error)) return;
      failBoxUpdate(messageOf(error) || String(error), String(error));
    }
  }

  async function runCliUpdate({ id, current, disruption }: UpdateTarget): Promise<void> {
    if (store().updatingTargetId || boxUpgrading) return;
    begin(id);
    let checked = null as UpdateTarget[] | null;
    // Until the new list is there, the old one would offer the same update again.
    const recheck = async () => {
      checked = await recheckBox({ clientVersion, serverVersion });
      return checked;
    };
    const ending = await carryOut(
      async () => {
        if (disruption === 'ends-turns') {
          // Another device may have updated it since, and a second time would end all turns for nothing.
          const held = (await recheck())?.find(target => target.id === id);
          if (current && held?.current && held.current !== current) return;
        }
        const reply = await boxApi().serverCliUpdate(id);
        if (reply?.ok === false) return { ok: false, error: reply.error || 'Update failed' };
        if (disruption === 'ends-turns' && reply?.changed !== false) store().setOpencodeRestartNeeded(false);
      },
      {
        reload: recheck,
        isDone: targets => !targets.some(target => target.id === id && target.available),
      },
    );
    if (!ending.done) store().setTargetUpdateError(id, ending.message);
    else if (!checked) markUpdated(id);
    store().setUpdatingTarget(null);
  }

  function askIfItEndsTurns(target: UpdateTarget, run: () => void): void {
    if (target.disruption === 'ends-turns') setQuestion({ about: 'tool', target, run });
    else run();
  }

  async function runDesktopDownload(): Promise<void> {
    downloading.current = true;
    begin('desktop');
    store().setUpdateError(null);
    store().setDesktopDownloadPercent(0);
    try {
      await boxApi().autoUpdateDownload();
    } catch (error) {
      store().setTargetUpdateError('desktop', messageOf(error) || 'Update download failed');
    } finally {
      downloading.current = false;
      store().setUpdatingTarget(null);
      store().setDesktopDownloadPercent(null);
    }
  }

  async function finishUpdateAllOnce(): Promise<void> {
    if (!installOwed.current || !boxStepDone.current || !store().updatePrompt) return;
    installOwed.current = false;
    if (isTextHeld()) setRestartDue(true);
    else await restart();
  }

  async function restart(): Promise<void> {
    setRestartDue(false);
    setDesktopRestarting(true);
    try {
      await boxApi().autoUpdateInstall();
    } catch (error) {
      setDesktopRestarting(false);
      store().setUpdateError({ message: messageOf(error) || String(error), raw: String(error) });
    }
  }

  /** A target's failure stands in its row in the settings, which may be out of sight by then. */
  function tellFailure({ id, label }: Pick<UpdateTarget, 'id' | 'label'>): void {
    const { targetUpdateErrors, updateError, pushAppToast } = store();
    const failure = targetUpdateErrors[id];
    if (failure && !updateError)
      pushAppToast({ tone: 'error', message: failureText(failure, `Couldn't update ${label}`) });
  }

  const updateTool = (target: UpdateTarget): void =>
    askIfItEndsTurns(target, () => void runCliUpdate(target).then(() => tellFailure(target)));

  function startUpdateAll(plan: UpdateAllPlan): void {
    if (plan.desktopInstall) {
      installOwed.current = true;
      boxStepDone.current = true;
    }
    if (plan.desktopDownload)
      void runDesktopDownload().then(() => tellFailure({ id: 'desktop', ...DESKTOP_FIXED }));
    if (plan.box) {
      boxStepDone.current = false;
      void applyServerUpdate();
    }
    void finishUpdateAllOnce();
  }

  const banner = describeUpdateBanner(targets, {
    mandatory: chooseUpdateSkewVariant(clientVersion, serverMinClient) === 'outdated',
    failure: updateError?.message ?? null,
    restartDue,
  });

  function onBannerAction(): void {
    if (banner?.tone === 'danger') {
      void boxApi().openExternal(DESKTOP_DOWNLOAD_URL);
      return;
    }
    if (restartDue) {
      void restart();
      return;
    }
    const [first, ...others] = actionableTargets(targets);
    if (first && others.length === 0 && isCliTarget(first)) {
      updateTool(first);
      return;
    }
    const plan = planUpdateAll(targets);
    if (plan.needsConfirm) setQuestion({ about: 'all', plan });
    else startUpdateAll(plan);
  }

  const finishWhenDownloaded = useEffectEvent(finishUpdateAllOnce);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each landed download is looked at.
  useEffect(() => void finishWhenDownloaded(), [updatePrompt]);

  const landed = boxUpdate !== null && boxUpgradeLanded(boxUpdate.versionBefore, serverVersion);
  const onLanded = useEffectEvent(() => {
    endBoxUpdate();
    store().setUpdateError(null);
    store().setOpencodeRestartNeeded(false);
    boxStepDone.current = true;
    void finishUpdateAllOnce();
  });
  useEffect(() => {
    if (landed) onLanded();
  }, [landed]);

  // The box restarts in between; each time that it can be reached it may be the new version.
  useEffect(() => {
    if (boxUpgrading && boxReachable) rereadVersions();
  }, [boxUpgrading, boxReachable, rereadVersions]);

  const giveUp = useEffectEvent(endBoxUpdate);
  useEffect(() => {
    if (!boxUpgrading) return;
    const timer = setTimeout(() => giveUp(), BOX_UPGRADE_MAX_MS);
    return () => clearTimeout(timer);
  }, [boxUpgrading]);

  // The store outlives the shell, and the next one would show this update as running for ever.
  const leave = useEffectEvent(() => {
    if (boxUpgrading) endBoxUpdate();
  });
  useEffect(() => () => leave(), []);

  return {
    boxUpgrading,
    desktopRestarting,
    inFlight: updatingTargetId !== null,
    banner,
    onBannerAction,
    onBannerDismiss: () => {
      setRestartDue(false);
      store().setUpdateError(null);
      store().setUpdateTargets([]);
    },
    question,
    answer: yes => {
      setQuestion(null);
      if (!yes || !question) return;
      if (question.about === 'server') void applyServerUpdate();
      else if (question.about === 'tool') question.run();
      else startUpdateAll(question.plan);
    },
    askServerUpdate: () => setQuestion({ about: 'server' }),
    updateTool,
    runDesktopDownload,
  };
}
