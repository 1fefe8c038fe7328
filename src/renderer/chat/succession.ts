/** A window that gets a fresh session, from here or from another device, keeps what the user had in the old one. */

import { moveWriting, writingAt } from '../composer/writing.ts';
import { ofBox } from '../foundation/box-left.ts';
import { readPlanSaved, writePlanSaved } from '../foundation/preferences.ts';
import { useStore } from '../foundation/store/store.ts';
import { readSessionAuto, setSessionChoice, writeSessionAuto } from '../models/session-choice.ts';
import type { SessionModelChoice } from '../rules/models.ts';
import type { WindowChange } from '../rules/window-changes.ts';
import { forwardPendingNotes } from '../transcript/voice/notes.ts';
import { leaveWords } from './cards/written-answers.ts';
import { clearCarry } from './handoff/carry.ts';

/** The sessions that this page has asked to clear. Their model choice is read late: a clear may fail, and they go on. */
const clearing = ofBox(new Map<string, () => SessionModelChoice>());
/** Where each session's things have gone. The box's reply and its list both tell of it, in any order. */
const successors = ofBox(new Map<string, string>());

export const expectSuccessor = (sessionId: string, choice: () => SessionModelChoice): void =>
  void clearing.set(sessionId, choice);

export function handOn(from: string, to: string): void {
  if (from === to) return;
  successors.set(from, to).delete(to);
  const choice = clearing.get(from)?.();
  clearing.delete(from);
  if (choice) setSessionChoice(to, choice);
  else if (readSessionAuto(from)) writeSessionAuto(to, true);
  if (readPlanSaved(from)) writePlanSaved(to, true);
  // It came back because its answer was lost.
  const writing = writingAt(from);
  if (choice && writing.getState().input.trim() === '/clear') writing.setState({ input: '' });
  leaveWords(from);
  moveWriting(from, to);
  forwardPendingNotes(from, to);
  // A handoff has stored a copy of what has just arrived.
  clearCarry(to);
}

export const hasSuccessor = (sessionId: string): boolean => successors.has(sessionId);

function follow(changes: readonly WindowChange[]): void {
  // A reply may have been ahead of the list, with a session that is gone again by now.
  for (const { session, successor } of changes) {
    if (session && successor && session !== successor) handOn(successors.get(session) ?? session, successor);
  }
}

// The box's first list may have been here before this, with what has changed since the last run.
follow(useStore.getState().windowChanges);
// For as long as the page lives, and ahead of any drawing, so that the new panel finds it all there.
useStore.subscribe(
  ({ windowChanges }, before) => windowChanges === before.windowChanges || follow(windowChanges),
);
