/** Closing a session's window or a whole project: the box says what that will do, and the user confirms. */

import { useCallback, useEffect, useState } from 'react';
import type { BoxReply, CloseRequest, DirtyWorktreeQuestion } from '../../../shared/box-calls.ts';
import { terminalNote } from '../../files/terminal-owners.ts';
import { boxApi } from '../../foundation/api.ts';
import { useBoxCapability } from '../../foundation/capabilities.ts';
import { closeSession } from '../../foundation/change-sessions.ts';
import { ConfirmModal } from '../../foundation/kit/late-confirm.ts';
import { UPDATE_BOX_NOTE_TEXT } from '../../foundation/kit/notes.tsx';
import { late } from '../../foundation/late.tsx';
import { useStore } from '../../foundation/store/store.ts';
import { useRead } from '../../foundation/use-read.ts';
import { isUnknownChannelError } from '../../rules/failures.ts';
import { type PlaceOrProject, windowAt } from '../../rules/place.ts';
import { showFailure, showInfo } from './notices.ts';

/**
 * The import sits inside the function passed to late, so this module has no static import of the
 * dialog's code.
 */
const DirtyWorktreeDialog = late(() =>
  import('../../chat/dirty-worktree.tsx').then(code => code.DirtyWorktreeDialog),
);

/**
 * Null means both dialogs are closed. Without ask the confirm box is open, and with ask the
 * question about uncommitted work takes its place.
 */
interface Closing extends PlaceOrProject, Pick<CloseRequest, 'expect'> {
  /** The box has found work that was never committed, and asks what becomes of it. */
  ask?: DirtyWorktreeQuestion;
}

type ClosePreview = BoxReply<'sessions:close-preview'>;

/**
 * Stands in the confirm box until the preview arrives, and its confirm button stays disabled for
 * as long.
 */
const CHECKING: ClosePreview = {
  title: 'Checking…',
  body: 'Asking your server what closing this will do.',
  confirmLabel: 'Close',
};

const showCloseError = (error: unknown): void =>
  isUnknownChannelError(error) ? showInfo(UPDATE_BOX_NOTE_TEXT) : showFailure(error);

/** What the page believes the window holds: the box closes nothing else that has taken its place. */
function expectationOf({ project, window }: PlaceOrProject): Closing['expect'] {
  // A whole project has no single window to compare with, so nothing is expected of it.
  if (window === undefined) return undefined;
  // A window that is no longer listed still yields an expectation with two nulls, which differs
  // from the undefined of a whole project.
  const listed = windowAt(useStore.getState().projects, { project, window })?.window;
  return {
    opencodeSessionId: listed?.opencodeSessionId ?? null,
    worktreePath: listed?.worktreePath ?? null,
  };
}

export function useClosing() {
  const [closing, setClosing] = useState<Closing | null>(null);
  // Any answer but an explicit false lets the request through. A box that turns out not to know
  // the call is caught later by showCloseError.
  const boxCanClose = useBoxCapability('sessions-close-1') !== false;

  const requestClose = useCallback(
    (place: PlaceOrProject) => {
      // The expectation is taken when the user asks, not when they confirm, so a list that changes
      // while the box is open doesn't alter it.
      if (boxCanClose) setClosing({ ...place, expect: expectationOf(place) });
      else showInfo(UPDATE_BOX_NOTE_TEXT);
    },
    [boxCanClose],
  );
  return { closing, setClosing, requestClose };
}

interface CloseDialogsProps {
  closing: Closing | null;
  setClosing: (closing: Closing | null) => void;
}

export function CloseDialogs({ closing, setClosing }: CloseDialogsProps) {
  const ask = closing?.ask;
  const preview = useClosePreview(ask ? null : closing, setClosing);
  const cancel = () => setClosing(null);

  // Runs once from the confirm box without an answer and, if the box replies with a question,
  // again from the second dialog with the user's choice.
  const runClose = async (dirtyWorktree?: CloseRequest['dirtyWorktree']) => {
    if (!closing) return;
    const { project, window } = closing;
    // The user has answered about the worktree the question named, so its path replaces the one
    // first expected: with null expected and a question about /w/a, the second call sends /w/a.
    // The session id stays as it was, and a whole project still sends undefined.
    const expect = closing.expect && ask ? { ...closing.expect, worktreePath: ask.path } : closing.expect;
    // Both dialogs close before the call starts, so the same box can't be confirmed twice. The
    // values needed afterwards were read from closing above.
    setClosing(null);
    try {
      const question = await closeSession({ project, windowIndex: window, expect, dirtyWorktree });
      // Keeps the expectation that was just sent, so the answer is still tied to the session the
      // user first chose.
      if (question) setClosing({ project, window, expect, ask: question });
    } catch (error) {
      showCloseError(error);
    }
  };

  return (
    <>
      <ConfirmModal
        {...(preview ?? CHECKING)}
        body={[preview?.body ?? CHECKING.body, preview && terminalNote(closing)]}
        open={closing !== null && !ask}
        confirmDisabled={!preview}
        onConfirm={() => runClose()}
        onCancel={cancel}
      />
      <DirtyWorktreeDialog question={ask} onAnswer={runClose} onCancel={cancel} />
    </>
  );
}

/** The box's words for what closing will do, or null while it hasn't told. */
function useClosePreview(closing: Closing | null, setClosing: (closing: null) => void): ClosePreview | null {
  // Window 3 of project p reads under "p:3", the whole project under "p:undefined". The key is
  // null exactly when closing is, which the non-null assertions in the callback rely on.
  const { data, error } = useRead(closing && `${closing.project}:${closing.window}`, () =>
    boxApi().sessionsClosePreview({ project: closing!.project, windowIndex: closing!.window }),
  );
  // Without a preview the confirm button would stay disabled, so a failed read closes the box and
  // shows the reason as a notice instead.
  useEffect(() => {
    if (error === null) return;
    setClosing(null);
    showCloseError(error);
  }, [error, setClosing]);
  return data;
}
