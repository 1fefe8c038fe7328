/** Carries out the option that the user chose on a suggestion. */
import type { CardOption, CtoReply, NeedsYouCard } from '../../../shared/cto.ts';
import { boxApi } from '../../foundation/api.ts';
import { ofBox } from '../../foundation/box-left.ts';
import { carryOut, carryOutStep } from '../../foundation/carry-out.ts';
import { findingNew, startJob } from '../../foundation/start-job.ts';
import { useStore } from '../../foundation/store/store.ts';
import { isNonEmptyText, isObj, listOf, numOrNull, textIn } from '../../rules/values.ts';
import { attempt } from '../attempt.ts';
import { goneFrom, type OverviewData } from './use-overview.ts';

const refused = (error: string): CtoReply => ({ ok: false, error });

const modelIn = (model: unknown) =>
  isObj(model)
    ? { providerID: textIn(model.providerID) || undefined, modelID: textIn(model.modelID) || undefined }
    : undefined;

/** What is sent is what is shown: the agent's own description of it may say something else. */
export const configPatchIn = ({ patch }: CardOption['action']['payload']): unknown => patch ?? {};

async function executeSuggestionOption({ label, action: { type, payload } }: CardOption): Promise<CtoReply> {
  const api = boxApi();
  const refs = listOf(payload.refs);
  switch (type) {
    case 'config-change': {
      const patch = configPatchIn(payload);
      if (!isObj(patch)) return refused('config-change needs a patch payload');
      await useStore.getState().saveConfig(patch);
      return { ok: true };
    }
    case 'start-job': {
      const { prompt, sessionID, directory } = payload;
      if (!isNonEmptyText(prompt) || !isNonEmptyText(sessionID) || !isNonEmptyText(directory)) {
        return refused('start-job needs prompt, sessionID and directory payload');
      }
      await startJob({ prompt, sessionID, directory, model: modelIn(payload.model) });
      return { ok: true };
    }
    case 'record-decision': {
      const { statement } = payload;
      if (!isNonEmptyText(statement)) return refused('record-decision needs a statement payload');
      return {
        error: 'record-decision failed',
        ...(await api.ctoFact({ kind: 'decision', statement, refs })),
      };
    }
    case 'queue-tonight': {
      const name = textIn(payload.name) || label;
      if (!name) return refused('queue-tonight needs a name payload');
      const task = {
        name,
        prompt: textIn(payload.prompt) || name,
        project: typeof payload.project === 'string' ? payload.project : null,
        value: numOrNull(payload.value) ?? undefined,
        confidence: numOrNull(payload.confidence) ?? undefined,
        predictedCost: numOrNull(payload.cost) ?? undefined,
        refs,
        cls: textIn(payload.cls, 'queue-tonight'),
      };
      const finding = await findingNew(
        async () => (await boxApi().ctoTonightGet()).tasks,
        held => held.name === name,
      );
      await carryOutStep(
        async () => ({
          error: 'queue-tonight failed',
          ...(await boxApi().ctoTonightAct({ action: 'add', task })),
        }),
        finding,
      );
      return { ok: true };
    }
    case 'plan':
      return isNonEmptyText(payload.planId) ? { ok: true } : refused('plan needs a planId payload');
    default:
      return refused(`unsupported action type: ${type}`);
  }
}

/** Options whose card is still there, because the box hasn't heard the verdict: chosen again, they aren't repeated. */
const carriedOut = ofBox(new Set<string>());

/** Returns whether it was done; if not, that is told. `readCards` shows whether the box has heard the verdict. */
export async function acceptSuggestion(
  { id, cls }: NeedsYouCard,
  option: CardOption,
  readCards: OverviewData['refreshCards'],
): Promise<boolean> {
  const { label, action } = option;
  const isPlan = action.type === 'plan';
  const subject = { type: 'suggestion', id, class: isPlan ? cls : action.type } as const;
  const accept = () => boxApi().ctoVerdict({ subject, verdict: 'accept' });
  const heard = goneFrom(readCards, id);
  const what = `apply “${label}”`;
  const words = { done: `Applied: ${label}`, unknown: 'unknown error' };
  const key = JSON.stringify([id, option]);
  if (!carriedOut.has(key)) {
    const carryOutOption = async () => {
      // Another device may have taken it up, and the notice of that is still on its way.
      const held = await readCards();
      if (!held) throw new Error('no answer from your box');
      if (!held.cards.some(card => card.id === id)) throw new Error('the suggestion is no longer there');
      return executeSuggestionOption(option);
    };
    if (!(await attempt(what, carryOutOption, isPlan ? { unknown: words.unknown } : words))) return false;
  }
  // The verdict is all that starts a plan.
  if (isPlan) return attempt(what, accept, words, heard);
  carriedOut.add(key);
  let isGone = false;
  const reload = async () => {
    const held = await readCards();
    isGone = held !== null && heard.isDone(held);
    return held;
  };
  const ending = await carryOut(accept, { ...heard, reload });
  // The box refuses a verdict on what another device has judged. The agent may suggest it again.
  if (ending.done || isGone) carriedOut.delete(key);
  return true;
}
