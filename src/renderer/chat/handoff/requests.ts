/** What a chat asks of the box before there is a card: a new handoff, another mode. */
import type { HandoffMode, HandoffRecord } from '../../../shared/handoff.ts';
import { boxApi } from '../../foundation/api.ts';
import { UPDATE_BOX_NOTE_TEXT } from '../../foundation/kit/notes.tsx';
import { failureText, isUnanswered, isUnknownChannelError } from '../../rules/failures.ts';
import { readRecord } from './answers.ts';
import { describeHandoffError, normalizeHandoffMode } from './handoff.ts';
import { applyRecord, keptInfo, patchSessionInfo } from './records.ts';

/** A box that is too old or away is told as everywhere else; what it says itself is put into words by `describe`. */
export function describeCallError(error: unknown, describe = describeHandoffError): string {
  if (isUnknownChannelError(error)) return UPDATE_BOX_NOTE_TEXT;
  return isUnanswered(error) ? failureText(error) : describe(error);
}

/** Takes in the record that a call answers with. Fails in words that are ready to show, with the cause beneath. */
export async function takeRecord(
  call: Promise<{ handoff?: HandoffRecord }>,
  describe = describeHandoffError,
): Promise<HandoffRecord> {
  const reply = await call.catch(cause => {
    throw new Error(describeCallError(cause, describe), { cause });
  });
  const record = readRecord(reply?.handoff);
  if (!record) throw new Error("The box didn't return the handoff.");
  applyRecord(record);
  return record;
}

export function createHandoff(request: { sessionId: string; trigger: string; goal?: string }) {
  const { sessionId, trigger } = request;
  const goal = request.goal?.trim();
  return takeRecord(boxApi().handoffCreate({ sessionId, trigger, action: 'suggest', ...(goal && { goal }) }));
}

/** Shows at once, and goes back when the box doesn't take it. */
export async function setSessionHandoffMode(sessionId: string, mode: HandoffMode): Promise<void> {
  const before = keptInfo(sessionId);
  patchSessionInfo(sessionId, { mode, modeIsDefault: false });
  try {
    const reply = await boxApi().handoffSetMode({ sessionId, mode });
    patchSessionInfo(sessionId, { mode: normalizeHandoffMode(reply?.mode ?? mode), modeIsDefault: false });
  } catch (error) {
    patchSessionInfo(sessionId, { mode: before?.mode, modeIsDefault: before?.modeIsDefault });
    throw error;
  }
}
