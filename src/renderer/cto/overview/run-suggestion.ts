/** Carries out the option that the user chose on a suggestion. */
import type { CardOption, CtoReply, NeedsYouCard } from '../../../shared/cto.ts';
import { boxApi } from '../../foundation/api.ts';
import { useStore } from '../../foundation/store/store.ts';
import { isNonEmptyText, isObj, listOf, numOrNull, textIn } from '../../rules/values.ts';
import { attempt } from '../attempt.ts';

const refused = (error: string): CtoReply => ({ ok: false, error });

const modelIn = (model: unknown) =>
  isObj(model)
    ? { providerID: textIn(model.providerID) || undefined, modelID: textIn(model.modelID) || undefined }
    : undefined;

async function executeSuggestionOption({ label, action: { type, payload } }: CardOption): Promise<CtoReply> {
  const api = boxApi();
  const refs = listOf(payload.refs);
  switch (type) {
    case 'config-change': {
      const patch = payload.patch ?? {};
      if (!isObj(patch)) return refused('config-change needs a patch payload');
      await useStore.getState().saveConfig(patch);
      return { ok: true };
    }
    case 'start-job': {
      const { prompt, sessionID, directory } = payload;
      if (!isNonEmptyText(prompt) || !isNonEmptyText(sessionID) || !isNonEmptyText(directory)) {
        return refused('start-job needs prompt, sessionID and directory payload');
      }
      return api.delegateStart({
        prompt,
        sessionID,
        directory,
        model: modelIn(payload.model),
      });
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
      return { error: 'queue-tonight failed', ...(await api.ctoTonightAct({ action: 'add', task })) };
    }
    case 'plan':
      return isNonEmptyText(payload.planId) ? { ok: true } : refused('plan needs a planId payload');
    default:
      return refused(`unsupported action type: ${type}`);
  }
}

/**
 * Null when it failed, which is told. Ends once the box has answered the verdict, so that the cards read afterwards
 * lack this one.
 */
export function acceptSuggestion(card: NeedsYouCard, option: CardOption): Promise<CtoReply | null> {
  const { type } = option.action;
  const apply = async () => {
    const outcome = await executeSuggestionOption(option);
    if (!outcome?.ok) return outcome;
    const subject = { type: 'suggestion', id: card.id, class: type === 'plan' ? card.cls : type } as const;
    const verdict = await boxApi().ctoVerdict({ subject, verdict: 'accept' });
    // The verdict is all that starts a plan.
    return type === 'plan' ? verdict : outcome;
  };
  return attempt(`apply “${option.label}”`, apply, {
    done: `Applied: ${option.label}`,
    unknown: 'unknown error',
  });
}
