/*
 * Shows what can be updated, checks for newer versions on request and opens the release notes. The
 * update targets, the running update and its errors live in the store, so the rows follow it
 * whichever part of the app changes it. The updates themselves are started by callbacks from the
 * parent, while installing a desktop update that is ready and fetching the notes happen here.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { ChangelogEntry, UpdateTarget } from '../../../shared/box-services.ts';
import { boxApi } from '../../foundation/api.ts';
import { nowMs } from '../../foundation/clock.ts';
import { Button } from '../../foundation/kit/buttons.tsx';
import { ConfirmModal } from '../../foundation/kit/dialogs.tsx';
import { useStore } from '../../foundation/store/store.ts';
import { useBusy } from '../../foundation/use-busy.ts';
import { isUnknownChannelError } from '../../rules/failures.ts';
import { formatClockTime } from '../../rules/format.ts';
import { isObj, listOf } from '../../rules/values.ts';
import { refreshUpdateTargets } from '../../updates/refresh.ts';
import { desktopUpdateBusy, FINISH_FIRST, isCliTarget, rowUpdateState } from '../../updates/targets.ts';
import { UpdateTargetRow } from '../../updates/update-target-row.tsx';
import { isTextHeld } from '../../updates/use-update-flows.ts';
import { reported, toast } from '../failure-notice.tsx';
import { FLUSH_END, Help, Line, Offer, Zone } from '../page-parts.tsx';
import type { Versions } from '../use-versions.ts';
import { ReclaimRow } from './reclaim-row.tsx';
import styles from './sections.module.css';

export interface UpdateProps {
  /** The box upgrades, or something is being updated. */
  busy: boolean;
  desktopRestarting: boolean;
  onUpdateServer: () => void;
  onUpdateDesktop: () => void;
  onUpdateTool: (target: UpdateTarget) => void;
  onShowWhatsNew: (entry: ChangelogEntry) => void;
}

export interface AboutProps extends UpdateProps {
  versions: Versions;
}

/** The rows start from the last check, without old failures. An update that runs keeps its marks. */
export function useFreshUpdateRows(busy: boolean): void {
  // An effect event sees the current busy without making it a dependency, so the effect below runs
  // on mount and not again whenever an update starts or ends. While busy, the spread of false adds
  // nothing and the marks of the running update stay.
  const clear = useEffectEvent(() => {
    useStore.setState({
      targetUpdateErrors: {},
      ...(!busy && { updatingTargetId: null, desktopDownloadPercent: null }),
    });
  });
  useEffect(() => clear(), []);
}

/**
 * Failures are left to reported, which is why the callers can drop the promise.
 */
const installUpdate = () =>
  reported(boxApi().autoUpdateInstall(), 'err-install', "Couldn't restart to update.");

export function About({ versions, onShowWhatsNew, ...rows }: AboutProps) {
  // Besides showing the offer, a prompt that is present tells the rows, as installReady, that an
  // update waits to be installed.
  const prompt = useStore(state => state.updatePrompt);
  // Only becomes true when text is held at the moment of the click; otherwise the install starts
  // at once, without a question.
  const [asking, setAsking] = useState(false);
  const [checkedAt, setCheckedAt] = useState<number | null>(null);
  const check = useBusy(async () => {
    await refreshUpdateTargets(versions);
    // Read after the refresh has ended, so the time shown is that of a finished check. If the
    // refresh rejects, the earlier time stays.
    setCheckedAt(nowMs());
  });

  return (
    <>
      {prompt && (
        <Zone slim>
          <Offer text={<b>Update ready: {prompt.releaseName || prompt.version}</b>}>
            <Button tone="primary" onClick={() => (isTextHeld() ? setAsking(true) : void installUpdate())}>
              Restart to update
            </Button>
          </Offer>
        </Zone>
      )}
      <ConfirmModal
        open={asking}
        title="Restart to update?"
        body={FINISH_FIRST}
        confirmLabel="Restart to update"
        onCancel={() => setAsking(false)}
        onConfirm={() => {
          // Closes the question before the install starts, so a failed install doesn't leave it
          // open.
          setAsking(false);
          void installUpdate();
        }}
      />
      <Zone>
        <Line>
          <Button tone="default" ariaDisabled={check.busy} onClick={() => check.run()}>
            {check.busy ? 'Checking…' : 'Check for updates'}
          </Button>
          {checkedAt !== null && !check.busy && (
            <Help role="status">Checked {formatClockTime(checkedAt)}</Help>
          )}
          <WhatsNewButton onShow={onShowWhatsNew} />
        </Line>
        <UpdateRows {...rows} versions={versions} installReady={prompt !== null} />
      </Zone>
      <ReclaimRow />
    </>
  );
}

function UpdateRows(props: Omit<AboutProps, 'onShowWhatsNew'> & { installReady: boolean }) {
  const { busy, desktopRestarting, installReady } = props;
  const targets = useStore(state => state.updateTargets);
  const updatingTargetId = useStore(state => state.updatingTargetId);
  const desktopDownloadPercent = useStore(state => state.desktopDownloadPercent);
  // Looked up by target id. A Map finds only the entries put into it, where a plain object would
  // also answer to inherited names such as 'constructor'.
  const errors = new Map(Object.entries(useStore(state => state.targetUpdateErrors)));

  function handleRowUpdate(target: UpdateTarget): void {
    // The order matters: command-line tools are sorted out first, then the app by its id, and
    // whatever remains is taken to be the server.
    if (isCliTarget(target)) props.onUpdateTool(target);
    else if (target.id === 'desktop') props.onUpdateDesktop();
    else props.onUpdateServer();
  }

  // The first check runs as the line opens, which may be before the app's own version has been read.
  const withVersion = (target: UpdateTarget): UpdateTarget =>
    target.id === 'desktop' ? { ...target, current: target.current ?? props.versions.clientVersion } : target;

  // Stands below the hooks, which React needs to run in the same order on each render, whether or
  // not there are targets.
  if (targets.length === 0) return null;
  return (
    <div className={styles.updates}>
      {targets.map(target => (
        <UpdateTargetRow
          key={target.id}
          target={withVersion(target)}
          desktopBusy={desktopUpdateBusy({ updatingTargetId, desktopDownloadPercent, desktopRestarting })}
          installReady={installReady}
          onUpdate={handleRowUpdate}
          rowState={rowUpdateState(target.id, { updatingTargetId, busy })}
          error={errors.get(target.id) ?? null}
        />
      ))}
    </div>
  );
}

/** Nothing when there is none; then a toast has said why. */
async function newestReleaseNotes(): Promise<ChangelogEntry | undefined> {
  try {
    const reply = await boxApi().serverChangelog();
    // Takes the first entry as the newest, so it relies on the order in the reply. An unavailable
    // changelog or an empty list leaves newest undefined, and the code goes on to the last toast.
    const [newest] = reply?.unavailable ? [] : listOf(reply?.entries);
    if (isObj(newest)) return newest;
  } catch (error) {
    // A box that doesn't know this channel is treated like one without notes and falls through to
    // the last toast. Other failures are logged and get their own toast, and the return keeps the
    // second one from following.
    if (!isUnknownChannelError(error)) {
      console.warn('[whats-new] changelog fetch failed:', error);
      toast('err-whatsnew', "Couldn't load release notes from the server — try again.", 'error');
      return;
    }
  }
  toast('whatsnew', 'This server has no release notes yet.');
}

function WhatsNewButton({ onShow }: { onShow: (entry: ChangelogEntry) => void }) {
  // React empties this ref when the button leaves the page; the action reads it after its wait to
  // tell whether the reader is still here.
  const button = useRef<HTMLButtonElement>(null);
  const openWhatsNew = useBusy(async () => {
    const entry = await newestReleaseNotes();
    // Whoever has gone elsewhere meanwhile is left there.
    if (entry && button.current) onShow(entry);
  });
  return (
    <Button
      tone="ghost"
      hook={FLUSH_END}
      buttonRef={button}
      ariaDisabled={openWhatsNew.busy}
      onClick={() => openWhatsNew.run()}
    >
      What's new
    </Button>
  );
}
