/** Earlier prompts, gone through one by one as in a shell. */
import type { Message } from '../../shared/transcript.ts';
import { mergePromptHistory, readPromptHistory } from '../foundation/preferences.ts';
import { concatUserMessageText, isBackgroundJobCompletionTurn } from '../rules/parts.ts';
import type { Place } from '../rules/place.ts';
import type { WritingPlace } from './writing.ts';

/** Texts that were half written when an earlier prompt took their place in the field, by where they were written. */
const setAside = new WeakMap<WritingPlace, readonly string[]>();

export function keepAside(writing: WritingPlace, text: string): void {
  if (text.trim()) setAside.set(writing, [...(setAside.get(writing) ?? []), text]);
}

/**
 * What this device has sent from the window, then what the transcript tells of other devices too. What was set aside is
 * the newest.
 */
export function promptHistory(place: Place | null, messages: Message[] | null, writing: WritingPlace) {
  const written = (messages ?? [])
    .filter(message => message.info.role === 'user' && !isBackgroundJobCompletionTurn(message))
    .map(message => concatUserMessageText(message).trim());
  const sent = mergePromptHistory(place ? readPromptHistory(place) : [], written);
  return [...sent, ...(setAside.get(writing) ?? []).filter(text => !sent.includes(text.trim()))];
}

/** Where the user is among the prompts, and what they had been writing. */
export interface Recall {
  prompts: readonly string[];
  index: number;
  draft: string;
}

export const beginRecall = (prompts: readonly string[], draft: string): Recall | null =>
  prompts.length > 0 ? { prompts, index: prompts.length - 1, draft } : null;

/** Null when it steps past the newest prompt: the draft comes back then. At the oldest it stays. */
export function stepRecall(recall: Recall, direction: 1 | -1): Recall | null {
  const index = Math.max(0, recall.index + direction);
  return index < recall.prompts.length ? { ...recall, index } : null;
}
