/**
 * What the session in front shows, asked for at the start while the chat's code is still on its way. Nobody hears
 * the box's frames yet, so the answer only stands in until the chat's own reads have landed.
 */

import type { BoxReply } from '../../shared/box-calls.ts';
import type { Message } from '../../shared/transcript.ts';
import { boxApi } from '../foundation/api.ts';
import { ofBox } from '../foundation/box-left.ts';
import { opencodeMessagesTracked } from '../foundation/run-map.ts';
import { TRANSCRIPT_TAIL_LIMIT } from './transcript-fetch.ts';

/** A chat that opens later than this would show what may be long over. */
const FRESH_MS = 3000;

export interface FirstSight {
  messages: Message[];
  permissions: BoxReply<'opencode:permissions'>;
  questions: BoxReply<'opencode:questions'>;
}

const asked = ofBox(new Map<string, Promise<FirstSight | null>>());

export function askFirstSight(sessionId: string): void {
  const sight = Promise.all([
    opencodeMessagesTracked(sessionId, { limit: TRANSCRIPT_TAIL_LIMIT, view: true }),
    boxApi().opencodePermissions(sessionId),
    boxApi().opencodeQuestions(sessionId),
  ]).then(
    ([messages, permissions, questions]) => ({ messages, permissions, questions }),
    // The chat's own reads tell of a failure.
    () => null,
  );
  asked.set(sessionId, sight);
  setTimeout(() => asked.delete(sessionId), FRESH_MS);
}

/** Gives it once, if it was asked for. It comes as null when it couldn't be had. */
export function takeFirstSight(sessionId: string): Promise<FirstSight | null> | undefined {
  const sight = asked.get(sessionId);
  asked.delete(sessionId);
  return sight;
}
