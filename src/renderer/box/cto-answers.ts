/** The overseeing agent's records with every field that the views draw. The box may leave any out. */
import type {
  CtoDigest,
  FinishedItem,
  HeldSuggestion,
  NeedsYouCard,
  TonightTask,
  TonightWindow,
} from '../../shared/cto.ts';
import type {
  BlackboardRender,
  CtoFact,
  CtoHealth,
  LedgerRow,
  ProfileRender,
  ToolIntegration,
} from '../../shared/cto-details.ts';
import {
  isNonEmptyText,
  isObj,
  listOf,
  numOrNull,
  recordOf,
  recordsIn,
  strOrNull,
  textIn,
  textsIn,
} from '../rules/values.ts';

/**
 * For figures where a missing value may be drawn as zero. Where the difference matters, the
 * readers below use `numOrNull` and keep the null.
 */
const num = (value: unknown): number => numOrNull(value) ?? 0;
/** A figure also counts when it is written as text. */
const figureIn = (value: unknown) => numOrNull(typeof value === 'string' ? Number.parseFloat(value) : value);
/**
 * An id may come as a number or as text: 7 and "7" both end as "7", so that ids can be compared as
 * texts.
 */
const idIn = (value: unknown): string => String(numOrNull(value) ?? textIn(value));
/**
 * A Set keeps the first of equal entries in its place, so ['b', 'a', 'b'] becomes ['b', 'a'].
 */
const uniqueTexts = (list: unknown): string[] => [...new Set(listOf(list).filter(isNonEmptyText))];

/** The named fields, each as a text. */
const fields = <Name extends string>(record: Record<string, unknown>, ...names: Name[]) =>
  Object.fromEntries(names.map(name => [name, textIn(record[name])])) as Record<Name, string>;

/**
 * `repeatCount` is at least 1, since a card that is there has been raised once. `refs` serves as
 * evidence only when `evidence` is no list; an empty list counts as given and stays empty. The
 * action is unwrapped in two steps, so an option without one still gets a type and a payload.
 */
export const cardsIn = (cards: unknown): NeedsYouCard[] =>
  recordsIn(cards).map(card => ({
    id: idIn(card.id),
    ...fields(card, 'variant', 'title', 'body', 'sourceKind', 'why', 'cls'),
    options: recordsIn(card.options).map(({ label, action }) => ({
      label: textIn(label),
      action: { type: textIn(recordOf(action).type), payload: recordOf(recordOf(action).payload) },
    })),
    sourceId: strOrNull(card.sourceId),
    sessionID: strOrNull(card.sessionID),
    pendingSince: num(card.pendingSince),
    repeatCount: Math.max(1, num(card.repeatCount)),
    evidence: textsIn(Array.isArray(card.evidence) ? card.evidence : card.refs),
    score: numOrNull(card.score),
    dueMs: numOrNull(card.dueMs),
  }));

/**
 * The id comes from `generated` if that is a number, so 1700 gives "1700" and even 0 gives the
 * usable text "0". Otherwise the digest's own id is taken, and an empty one becomes undefined.
 * Anything that is no record gives null, which keeps "no digest" apart from a digest without
 * items.
 */
export const digestIn = (digest: unknown): CtoDigest | null =>
  isObj(digest)
    ? {
        id: numOrNull(digest.generated)?.toString() || textIn(digest.id) || undefined,
        items: recordsIn(digest.items).map(item => ({
          ...fields(item, 'tier', 'text', 'sub', 'deep'),
          refs: textsIn(item.refs),
        })),
        heldSuggestions: num(digest.heldSuggestions),
      }
    : null;

/**
 * `ts` stays null when there is no number, so a missing time isn't mistaken for the time 0.
 */
export const finishedIn = (items: unknown): FinishedItem[] =>
  recordsIn(items).map(item => ({
    ...fields(item, 'kind', 'sessionID', 'oneLiner', 'name', 'status', 'branch', 'detail'),
    ts: numOrNull(item.ts),
  }));

/**
 * The two numbers differ on purpose in how they fall back: a missing score becomes 0, a missing
 * time stays null.
 */
export const heldIn = (rows: unknown): HeldSuggestion[] =>
  recordsIn(rows).map(row => ({
    ...fields(row, 'id', 'text', 'class', 'reason'),
    score: num(row.score),
    ts: numOrNull(row.ts),
  }));

export const tasksIn = (tasks: unknown): TonightTask[] =>
  recordsIn(tasks).map(task => fields(task, 'id', 'name', 'prompt', 'cls'));

/**
 * Null means that there is no window at all; a record with neither field still counts as one.
 */
export const windowIn = (window: unknown): TonightWindow | null =>
  isObj(window) ? { state: textIn(window.state), pinnedOrder: textsIn(window.pinnedOrder) } : null;

/**
 * `stats` and `calibration` are read independently, so a reply without a calibration still shows
 * its figures. `tau` may come as a number or as text, "0.7" giving 0.7, and stays null when it is
 * missing.
 */
export const healthIn = ({ stats, calibration }: Record<string, unknown>): CtoHealth => ({
  stats: recordsIn(stats).map(stat => ({
    ...fields(stat, 'id', 'label', 'value', 'collectingText'),
    n: num(stat.n),
    min: num(stat.min),
  })),
  calibration: isObj(calibration)
    ? {
        tau: figureIn(calibration.tau),
        classes: recordsIn(calibration.classes).flatMap(({ cls, successes, outcomes, ...row }) => {
          // Taken from the rest of the row, since only the three fields named above are pulled out
          // of it.
          const value = figureIn(row.value);
          // The empty list makes `flatMap` drop the row: a class without a name or a figure is
          // left out instead of being drawn as 0. The test is against null, so a real 0 stays.
          if (typeof cls !== 'string' || value === null) return [];
          return { cls, value, successes: num(successes), outcomes: num(outcomes) };
        }),
      }
    : null,
});

/**
 * A row without a time gets 0 here, unlike the finished items, whose `ts` can be null.
 */
export const ledgerRowsIn = (rows: unknown): LedgerRow[] =>
  recordsIn(rows).map(row => ({
    ts: num(row.ts),
    ...fields(row, 'kind', 'reason', 'actor', 'sessionID'),
  }));

/**
 * Shared by the board's two lists and the archive, so a change here reaches all three. `expired`
 * needs a literal true: 1 or "true" leaves the fact as not expired. A fact that was never archived
 * has `archivedAt` 0.
 */
export const factsIn = (facts: unknown): CtoFact[] =>
  recordsIn(facts).map(fact => ({
    id: textIn(fact.id),
    kind: textIn(fact.kind, 'status'),
    statement: textIn(fact.statement),
    confidence: num(fact.confidence),
    senderLabel: textIn(fact.senderLabel),
    ageMs: num(fact.ageMs),
    expired: fact.expired === true,
    supersededBy: textIn(fact.supersededBy),
    refs: uniqueTexts(fact.refs),
    archivedAt: num(fact.archivedAt),
  }));

/**
 * An empty project name becomes null, so callers have one value to test for "no project". The
 * active and the superseded facts have the same shape and go through the same reader.
 */
export function boardIn(reply: unknown): BlackboardRender {
  const { project, projects, active, superseded } = recordOf(reply);
  return {
    project: textIn(project) || null,
    projects: uniqueTexts(projects),
    active: factsIn(active),
    superseded: factsIn(superseded),
  };
}

/**
 * Reads the profile itself and also the replies to changes of it, so both have the same shape.
 * `statedValue` may be a number or a text: 0 is kept, because `??` passes over null only, while an
 * empty text becomes undefined. Bad histogram entries turn into 0 instead of being dropped, so the
 * others keep their positions.
 */
export function profileIn(reply: unknown): ProfileRender {
  const profile = recordOf(reply);
  const rhythm = recordOf(profile.rhythm);
  // Unwrapped before its own parts are read, as those are records one level further down.
  const interaction = recordOf(profile.interaction);
  // A missing rate ends as 0 corrected of 0 in total, so whoever divides the two has to look at
  // `total` first.
  const { corrected, total } = recordOf(interaction.correctionRate);
  const verbosity = recordOf(interaction.verbosityPref);
  return {
    skills: recordsIn(profile.skills).map(skill => ({
      dimension: textIn(skill.dimension),
      label: textIn(skill.label),
      mu: num(skill.mu),
      sigma: num(skill.sigma),
      expertise: num(skill.expertise),
      source: textIn(skill.source),
      statedValue: numOrNull(skill.statedValue) ?? (textIn(skill.statedValue) || undefined),
      topEvidence: uniqueTexts(skill.topEvidence),
    })),
    rhythm: {
      tzOffset: numOrNull(rhythm.tzOffset),
      tzConfidence: num(rhythm.tzConfidence),
      lowConfidence: rhythm.lowConfidence === true,
      dayCount: num(rhythm.dayCount),
      histogram: listOf(rhythm.histogram).map(num),
      components: recordsIn(rhythm.components).map(peak => ({
        mu_hour: num(peak.mu_hour),
        kappa: numOrNull(peak.kappa),
        w: numOrNull(peak.w),
      })),
    },
    interaction: {
      promptFreqEwma: numOrNull(interaction.promptFreqEwma),
      sessionLenMedian: numOrNull(interaction.sessionLenMedian),
      questionMix: recordOf(interaction.questionMix),
      correctionRate: { corrected: num(corrected), total: num(total) },
      verbosityPref: { value: num(verbosity.value), source: textIn(verbosity.source) },
    },
    sensitive: recordsIn(profile.sensitive).map(each => ({
      label: textIn(each.label),
      text: textIn(each.text),
      class: textIn(each.class),
    })),
    journal: recordsIn(profile.journal).map(entry => ({
      id: textIn(entry.id),
      text: textIn(entry.text),
      created: num(entry.created),
      refs: uniqueTexts(entry.refs),
    })),
  };
}

/**
 * `lastStatus` may be a number or a text: 200 becomes "200", and null or a missing one becomes the
 * empty text. The probe times stay null when unknown, so they can't pass for the time 0.
 */
export const toolsIn = (reply: unknown): ToolIntegration[] =>
  recordsIn(recordOf(reply).tools).map(tool => {
    const vitality = recordOf(tool.vitality);
    // The outer `probes` is a record with two flags and a list that is called `probes` again. Both
    // flags need a literal true.
    const { configured, consented, probes } = recordOf(tool.probes);
    return {
      tool: textIn(tool.tool),
      displayName: textIn(tool.displayName),
      status: textIn(tool.status),
      derivedRole: textIn(tool.derivedRole),
      uses: num(tool.uses),
      weeksActive: num(tool.weeksActive),
      ewmaPerWeek: num(tool.ewmaPerWeek),
      vitality: { ewma: numOrNull(vitality.ewma), last_event: numOrNull(vitality.last_event) },
      accessKey: textIn(tool.accessKey),
      probes: {
        configured: configured === true,
        consented: consented === true,
        probes: recordsIn(probes).map(probe => ({
          name: textIn(probe.name),
          effectiveMs: numOrNull(probe.effectiveMs),
          lastAt: numOrNull(probe.lastAt),
          lastOk: probe.lastOk === true,
          lastStatus: String(probe.lastStatus ?? ''),
          lastError: textIn(probe.lastError),
        })),
      },
    };
  });
