/** The routines' place in the window: which of their screens shows, and the dialogs over it. */
import { type ReactNode, useCallback, useEffect, useEffectEvent, useState } from 'react';
import type { Routine, RoutineRun, RoutinesSummary } from '../../shared/routines.ts';
import { boxApi } from '../foundation/api.ts';
import { ErrorBoundary } from '../foundation/kit/error-boundary.tsx';
import { type Read, useRead } from '../foundation/use-read.ts';
import { couldNot, routinesToast } from './actions.ts';
import { runDetailIn } from './answers.ts';
import { ownTimeZone } from './dates.ts';
import { type MoveRequest, MoveToChatModal } from './editor/move-dialog.tsx';
import { RoutineEditor } from './editor/routine-editor.tsx';
import { NEW_ROUTINE, settleMaking } from './editor/saving.ts';
import { useDialogRequest } from './editor/use-dialog-request.ts';
import type { RunChat } from './in-chat/binding.ts';
import { PageLine, RoutinesPage } from './pages/frame.tsx';
import { RoutinesPane } from './pages/home.tsx';
import { RoutinePage } from './pages/routine-page.tsx';
import { RoutineRunView } from './pages/run-view.tsx';
import type { Revision } from './pages/use-routine-runs.ts';

/**
 * With a `runId` the routine's page opens on that run; without one it picks its default.
 * 'open-run' is only a stop on the way: it turns into 'routine' once the run's routine is known,
 * while 'run' shows the run by itself.
 */
export type RoutinesView =
  | { page: 'list' }
  | { page: 'routine'; id: string; runId?: string }
  | { page: 'open-run'; runId: string }
  | { page: 'run'; runId: string };

/**
 * Null leaves the routines altogether, as `onClosePane` does.
 */
type SetView = (view: RoutinesView | null) => void;

interface RoutinesRootProps {
  view: RoutinesView;
  setView: SetView;
  summary: Read<RoutinesSummary | null>;
  renderChat: (chat: RunChat) => ReactNode;
}

export function RoutinesRoot({ view, setView, summary, renderChat }: RoutinesRootProps) {
  // A null `routine` within the request means a new one is being made, which differs from having
  // no request at all.
  const editor = useDialogRequest<{ routine: Routine | null }>();
  const move = useDialogRequest<MoveRequest>();
  const [revision, setRevision] = useState<Revision>({ version: 0 });

  // Kept the same between renders, as long as `setView` is, and so is `openFinding`, which is
  // built on it. Rows held by `memo` would otherwise be drawn anew with each render here.
  const openRoutine = useCallback(
    (id: string, runId?: string) => setView({ page: 'routine', id, runId }),
    [setView],
  );
  const openFinding = useCallback((run: RoutineRun) => openRoutine(run.routineId, run.id), [openRoutine]);
  const openTranscript = (runId: string) => setView({ page: 'run', runId });
  // Handed whole to both the routine's page and the run's view, so that the ways out of them are
  // the same.
  const ways = {
    onBack: () => setView({ page: 'list' }),
    onOpenTranscript: openTranscript,
    onOpenRoutine: openRoutine,
    onClosePane: () => setView(null),
    onChanged: summary.reload,
  };
  // The end of every dialog that changed something. A higher `version` is a new key for
  // `useRoutineRuns`, say "1 false" after "0 false", so the open page reads everything again.
  // Until that answer is in, it shows `saved`.
  const closeAndRefresh = (dialog: { close: () => void }, saved?: Routine) => {
    dialog.close();
    // Not waited for: the dialog is closed already, and the page reads its own data.
    void summary.reload();
    // Counts on from the latest state, so that two closings in a row give two versions. Without a
    // `saved`, one from an earlier save is dropped.
    setRevision(({ version }) => ({ version: version + 1, saved }));
  };

  // The boundary is keyed by page, so going to another page mounts a new one and an error caught
  // on the last doesn't stay. The dialogs stand outside it and outlive a change of page.
  return (
    <>
      <ErrorBoundary key={view.page}>
        {view.page === 'list' && (
          <RoutinesPane
            summary={summary}
            onOpenRoutine={openRoutine}
            onOpenFinding={openFinding}
            onAnswer={openTranscript}
            onNew={() => {
              // Comes before the editor opens, with the routines known so far, or none while the
              // summary isn't there.
              settleMaking(NEW_ROUTINE, summary.data?.routines ?? []);
              editor.show({ routine: null });
            }}
          />
        )}
        {view.page === 'routine' && (
          <RoutinePage
            key={view.id}
            routineId={view.id}
            selected={view.runId}
            revision={revision}
            summary={summary.data}
            onEdit={routine => editor.show({ routine })}
            onMoveToChat={move.show}
            {...ways}
          />
        )}
        {view.page === 'open-run' && <OpenRun key={view.runId} runId={view.runId} setView={setView} />}
        {view.page === 'run' && (
          <RoutineRunView key={view.runId} runId={view.runId} renderChat={renderChat} {...ways} />
        )}
      </ErrorBoundary>

      {editor.request && (
        <RoutineEditor
          key={`editor-${editor.opening}`}
          open={editor.open}
          routine={editor.request.routine}
          latest={summary.data?.routines.find(({ id }) => id === editor.request?.routine?.id)}
          tz={summary.data?.tz ?? ownTimeZone()}
          onClose={editor.close}
          onSaved={saved => {
            closeAndRefresh(editor, saved);
            // A routine just made has no page on screen yet, so this goes to it. After an edit the
            // view stays where it is.
            if (!editor.request?.routine) openRoutine(saved.id);
          }}
          onTestRun={runId => {
            // Nothing is handed over as saved here, so the page keeps showing the routine it last
            // read until the new answer comes.
            closeAndRefresh(editor);
            openTranscript(runId);
          }}
        />
      )}
      {move.request && (
        <MoveToChatModal
          key={`move-${move.opening}`}
          open={move.open}
          {...move.request}
          onClose={move.close}
          onMoved={() => closeAndRefresh(move)}
        />
      )}
    </>
  );
}

/** A notification knows only its run: this looks up the routine and goes there. */
function OpenRun({ runId, setView }: { runId: string; setView: SetView }) {
  const { data, error } = useRead(runId, async () => runDetailIn(await boxApi().routinesRunGet(runId)));
  // An effect event sees the latest `error` and `setView` without being a dependency of the effect
  // that calls it.
  const giveUp = useEffectEvent(() => {
    routinesToast('error', couldNot('open the run', error));
    setView({ page: 'list' });
  });
  // Data wins over an error. Either way the view is replaced, which takes this component away;
  // until one of them is there the line below stands.
  useEffect(() => {
    if (data) setView({ page: 'routine', id: data.run.routineId, runId });
    else if (error) giveUp();
  }, [data, error, runId, setView]);
  return (
    <RoutinesPage path={[{ label: 'Routines', onClick: () => setView({ page: 'list' }) }]}>
      <PageLine>Opening the run…</PageLine>
    </RoutinesPage>
  );
}
