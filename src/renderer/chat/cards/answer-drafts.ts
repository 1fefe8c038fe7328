import { useState } from 'react';

/** What the user has written or chosen on cards, by question. */
const drafts = new Map<string, unknown>();

/** A card's state that outlives the card: one that comes back, as after an answer that failed, goes on from there. */
export function useAnswerDraft<Draft>(
  questionId: string,
  begin: () => Draft,
): [Draft, (next: Draft) => void] {
  const [draft, setDraft] = useState(() => (drafts.get(questionId) as Draft | undefined) ?? begin());
  const change = (next: Draft) => {
    drafts.set(questionId, next);
    setDraft(next);
  };
  return [draft, change];
}

export const forgetAnswer = (questionId: string): void => void drafts.delete(questionId);
