/** A successor inherits its predecessor's model choice and plan mode, once. */
import { boxApi } from '../../foundation/api.ts';
import { pageStorage, writeText } from '../../foundation/page-storage.ts';
import { readPlanSaved, writePlanSaved } from '../../foundation/preferences.ts';
import {
  readSessionAuto,
  sessionSelectionFromRecord,
  setSessionChoice,
} from '../../models/session-choice.ts';
import type { SessionModelChoice } from '../../rules/models.ts';
import { recordOf } from '../../rules/values.ts';

const copiedKey = (sessionId: string) => `brelo:handoff:prefs-copied:${sessionId}`;

/** Without storage every look would copy again, over what the user has chosen since. */
function isSettled(sessionId: string): boolean {
  try {
    return pageStorage().getItem(copiedKey(sessionId)) === '1';
  } catch {
    return true;
  }
}

function snapshotSessionChoice(sessionId: string, boxSelections: unknown): SessionModelChoice {
  if (readSessionAuto(sessionId)) return { kind: 'auto' };
  const model = sessionSelectionFromRecord(recordOf(boxSelections)[sessionId]);
  return model ? { kind: 'model', model } : { kind: 'server-default' };
}

export function copySessionPrefs(from: string, to: string, choice: SessionModelChoice): void {
  if (choice.kind !== 'server-default') setSessionChoice(to, choice);
  if (readPlanSaved(from)) writePlanSaved(to, true);
  writeText(copiedKey(to), '1');
}

/** For a successor whose window wasn't switched over by this page. Returns whether anything was copied. */
export async function reconcileSessionPrefs(from: string, to: string): Promise<boolean> {
  if (isSettled(to)) return false;
  // A page that has just opened doesn't know the box's choices yet, and would settle for none.
  const { sessions } = await boxApi().modelPrefsGet();
  if (isSettled(to)) return false;
  const hasOwn = snapshotSessionChoice(to, sessions).kind !== 'server-default';
  if (hasOwn) writeText(copiedKey(to), '1');
  else copySessionPrefs(from, to, snapshotSessionChoice(from, sessions));
  return !hasOwn;
}
