/** A window goes on with the session that has replaced its own. */

import type { HandoffEvent } from '../../../shared/handoff.ts';
import { writingAt } from '../../composer/writing.ts';
import { ofBox } from '../../foundation/box-left.ts';
import { useStore } from '../../foundation/store/store.ts';
import { failureText } from '../../rules/failures.ts';
import { resolveSessionOwner } from '../../rules/place.ts';
import type { ChatParts } from '../chat-parts.ts';
import { handOn, hasSuccessor } from '../succession.ts';
import { clearCarry, readEntry, writeCarry } from './carry.ts';
import { carriableAttachments, isEmptyCarry, shouldSwitchPane } from './handoff.ts';
import { copySessionPrefs } from './session-prefs.ts';

const SWITCH_FAILED = 'This conversation was handed off to a new session, but the switch failed';

/** The box's event, the page's own word after a start and the session's link all tell of the same handoff. */
const claimed = ofBox(new Set<string>());

const claimSwitch = (id: string): boolean => !claimed.has(id) && Boolean(claimed.add(id));
const releaseSwitch = (id: string): void => void claimed.delete(id);

export async function switchToSuccessor(
  { transcript, composer, stream }: ChatParts,
  event: HandoffEvent,
): Promise<void> {
  const from = transcript.sessionId;
  if (!shouldSwitchPane(from, event) || !claimSwitch(event.id)) return;
  const to = event.successorId!;
  copySessionPrefs(from, to, composer.model.fields.choice);
  // The list was first, and the writing has gone ahead.
  if (hasSuccessor(from)) return;

  // The user writes on meanwhile. The carry is a copy, which gives way to the writing itself when that moves.
  const { input, attachments } = writingAt(from).getState();
  const carried = { text: input, attachments: carriableAttachments(attachments) };
  writeCarry(to, carried);
  try {
    await useStore.getState().refresh();
    if (!resolveSessionOwner(useStore.getState().projects, to)) {
      throw new Error("the new session isn't listed yet");
    }
    const wasTaken = !isEmptyCarry(carried) && !readEntry(to);
    if (!hasSuccessor(from) && !wasTaken) handOn(from, to);
  } catch (error) {
    clearCarry(to);
    releaseSwitch(event.id);
    stream.setSendError(failureText(error, SWITCH_FAILED));
  }
}
