/** Lets the box pick the model of a session that is on Auto, where a turn's boundary gives reason to. */

import type { ModelSelection, PromptAttachment } from '../../../shared/chat.ts';
import type { RoutingQuestion } from '../../../shared/models.ts';
import type { Message, TokenUse } from '../../../shared/transcript.ts';
import { boxApi } from '../../foundation/api.ts';
import { modelCatalog } from '../../foundation/model-catalog.ts';
import {
  BOUNDARY,
  boundaryPhrase,
  crossesBoundary,
  providersFromExcludedKeys,
  shouldSwitch,
} from '../../models/routing.ts';
import { mimeToInputMode, resolveActiveModel } from '../../rules/models.ts';
import { isNonEmptyText } from '../../rules/values.ts';
import type { ChatParts } from '../chat-parts.ts';

const NO_HEALTHY_MODEL =
  "Auto couldn't pick a healthy model. The turn was not sent; switch off Auto, reset health below, or pick a model to send.";
const NOT_ROUTED = "Couldn't pick a model — sent on the default. Auto will try again next turn.";

/**
 * Cached tokens fill the context too. With input 1000, cache read 20000 and cache write 500 the
 * result is 21500; missing parts count as 0.
 */
const inputTokens = ({ input = 0, cache }: TokenUse): number =>
  input + (cache?.read ?? 0) + (cache?.write ?? 0);

/** What the context held last, as far as anybody has counted. */
function latestTokens(stepTokens: TokenUse | null, messages: readonly Message[] | null): TokenUse | null {
  // Passes over assistant messages without a positive count, so an uncounted reply doesn't hide an
  // earlier figure.
  const counted = messages?.findLast(
    ({ info }) => info.role === 'assistant' && info.tokens && inputTokens(info.tokens) > 0,
  );
  return stepTokens ?? counted?.info.tokens ?? null;
}

/** No model is fit to serve: the prompt stays here. */
export class NoHealthyModel extends Error {
  constructor(
    message: string,
    /** Those whose health can be reset. */
    readonly providerIDs: string[],
  ) {
    super(message);
  }
}

/**
 * Keeps between turns what `crossesBoundary` compares against: the last agent, the incumbent's
 * health and whether the context was compacted.
 */
export class AutoRouting {
  private lastAgent: string | undefined;
  private incumbentHealthy = true;
  private justCompacted = false;
  private folder = '';

  constructor(
    private readonly parts: ChatParts,
    /** How far the box saves, from 0. */
    private readonly onEcoLevel: (level: number) => void,
  ) {}

  start(): () => void {
    // Only the change into 'done' sets the flag. Later updates that still say 'done' would
    // otherwise set it again after `route` has cleared it.
    return this.parts.stream.store.subscribe(({ compactionState }, before) => {
      // The end shows for a while, and counts once.
      if (compactionState?.phase === 'done' && before.compactionState?.phase !== 'done')
        this.justCompacted = true;
    });
  }

  /** Returns the model to send with. Throws `NoHealthyModel`. */
  async route(media: readonly PromptAttachment[], agent = 'build'): Promise<ModelSelection | null> {
    const { composer, transcript, stream } = this.parts;
    const { model, config } = composer;
    const incumbent = model.fields.routedModel;
    // The answer for every path below that doesn't switch: no boundary, a failed question, no
    // model offered, or a verdict to stay.
    const modelOverride = model.keepRouted();
    // Health was reported for the earlier folder, so in another one the incumbent starts as
    // healthy again.
    if (this.folder !== config.cwd) this.incumbentHealthy = true;
    this.folder = config.cwd;

    const tokens = latestTokens(stream.fields.stepTokens, transcript.messages);
    // Undefined when nothing has been counted, which is different from an empty context.
    const contextTokens = tokens ? inputTokens(tokens) : undefined;
    const modes = media.map(({ mime }) => mimeToInputMode(mime));
    const incumbentModel = incumbent && resolveActiveModel(modelCatalog().models, incumbent, null);
    const { crossed, boundary, stillCapable } = crossesBoundary({
      hasRoutedModel: incumbent !== null,
      agent,
      previousAgent: this.lastAgent,
      contextTokens,
      incumbentModel,
      incumbentContextLimit: incumbentModel?.limit?.context,
      incumbentHealthy: this.incumbentHealthy,
      requiredModalities: modes,
      justCompacted: this.justCompacted,
      userRequested: model.pendingAutoUser,
    });
    // Cleared after `crossesBoundary` has read them, so each flag counts for one call. `lastAgent`
    // also has to wait until then, or an agent change would compare equal.
    this.justCompacted = false;
    model.pendingAutoUser = false;
    this.lastAgent = agent;
    // Within a boundary the box isn't asked at all.
    if (!crossed) return modelOverride;

    const question: RoutingQuestion = {
      sessionId: transcript.sessionId,
      directory: config.cwd,
      agent,
      surface: 'main',
      contextTokens,
      needs: { tools: true, image: modes.includes('image'), pdf: modes.includes('pdf') },
      incumbent,
      cachedPrefixTokens: tokens?.cache?.read,
    };
    const decision = await this.ask(question);
    if (!decision) return modelOverride;
    const { alternatives = [], copy, excluded, incumbentHealthy, savingsPerTurn, rewarmCost } = decision;
    // Kept for the next turn's boundary check. Only an explicit false counts as unhealthy; a
    // missing field doesn't.
    this.incumbentHealthy = incumbentHealthy !== false;
    // Reported before the throw below, so an answer without a healthy model updates the level too.
    // A missing value becomes 0.
    this.onEcoLevel(Number(decision.trace?.target?.eco ?? 0));
    // The one answer that stops the prompt instead of falling back to `modelOverride`.
    if (decision.kind === 'no-healthy-endpoint') {
      const text = isNonEmptyText(copy) ? copy : NO_HEALTHY_MODEL;
      throw new NoHealthyModel(text, providersFromExcludedKeys(excluded));
    }
    if (!decision.model) return modelOverride;
    // The box's choice is ranked first, but it is only a proposal: `shouldSwitch` weighs it
    // against the incumbent, with the savings and the cost of rewarming.
    const verdict = shouldSwitch({
      incumbent,
      ranked: [decision.model, ...alternatives],
      incumbentStillEligible: decision.incumbentStillEligible !== false,
      incumbentStillCapable: stillCapable,
      incumbentHealthy: this.incumbentHealthy,
      savingsPerTurn,
      rewarmCost,
      freeSwitch: boundary === BOUNDARY.COMPACTED,
    });
    if (!verdict.switch) return modelOverride;
    // Blank parts are dropped before joining, so a lone reason has no stray separator.
    const reason = [decision.reason, boundaryPhrase(boundary)].filter(Boolean).join(' · ');
    return model.applyRouted(decision.model, reason);
  }

  /**
   * A failed request becomes a notice and null, and `route` then returns its fallback, so the turn
   * still goes out.
   */
  private async ask(question: RoutingQuestion) {
    try {
      // The `await` matters: without it a rejected promise would leave this method without passing
      // through the catch.
      return await boxApi().routingChoose(question);
    } catch {
      this.parts.stream.setSendError(NOT_ROUTED);
      return null;
    }
  }
}
