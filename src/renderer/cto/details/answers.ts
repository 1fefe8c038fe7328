/** The box's answers for the drill-downs, with every field that the views draw. */
import type {
  BlackboardRender,
  CtoFact,
  LedgerRow,
  ProfileRender,
  ToolIntegration,
} from '../../../shared/cto-details.ts';
import { isNonEmptyText, isObj, listOf, numOrNull, recordOf, textIn } from '../../rules/values.ts';

/**
 * Unusable input becomes 0, so 0 may also mean "not given". Fields whose views must tell the two
 * apart go through numOrNull instead.
 */
const num = (value: unknown): number => numOrNull(value) ?? 0;
/**
 * Entries that fail isObj are dropped and the rest keep their order, so the mappings below can
 * read fields without a check of their own.
 */
const records = (value: unknown) => listOf(value).filter(isObj);
/**
 * The Set drops repeats and keeps the order of first appearance: a, b, a gives a, b. Project chips
 * and evidence buttons use these texts as React keys, which a repeat would make collide.
 */
const texts = (value: unknown): string[] => [...new Set(listOf(value).filter(isNonEmptyText))];

/**
 * A row is kept even if its fields are unusable: ts then is 0.
 */
export const ledgerRowsIn = (rows: unknown): LedgerRow[] =>
  records(rows).map(row => ({
    ts: num(row.ts),
    kind: textIn(row.kind),
    reason: textIn(row.reason),
    actor: textIn(row.actor),
    sessionID: textIn(row.sessionID),
  }));

/**
 * Serves live, superseded and archived facts alike, so archivedAt is 0 for a fact that carries
 * none. Expired needs an exact true; a 1 or "true" counts as not expired.
 */
export const factsIn = (facts: unknown): CtoFact[] =>
  records(facts).map(fact => ({
    id: textIn(fact.id),
    kind: textIn(fact.kind, 'status'),
    statement: textIn(fact.statement),
    confidence: num(fact.confidence),
    senderLabel: textIn(fact.senderLabel),
    ageMs: num(fact.ageMs),
    expired: fact.expired === true,
    supersededBy: textIn(fact.supersededBy),
    refs: texts(fact.refs),
    archivedAt: num(fact.archivedAt),
  }));

/**
 * Both fact lists take the same path through factsIn, so a superseded fact has the same shape as
 * an active one.
 */
export function boardIn(reply: unknown): BlackboardRender {
  const { project, projects, active, superseded } = recordOf(reply);
  // An empty project name becomes null, the one value that the view tests before it offers
  // corrections, pins or the archive.
  return {
    project: textIn(project) || null,
    projects: texts(projects),
    active: factsIn(active),
    superseded: factsIn(superseded),
  };
}

/**
 * Each nested group is passed through recordOf before its fields are read, down to the correction
 * counts two levels deep.
 */
export function profileIn(reply: unknown): ProfileRender {
  const profile = recordOf(reply);
  const rhythm = recordOf(profile.rhythm);
  const interaction = recordOf(profile.interaction);
  const { corrected, total } = recordOf(interaction.correctionRate);
  const verbosity = recordOf(interaction.verbosityPref);
  // A stated value stays a number if it is one, otherwise non-empty text, otherwise undefined; the
  // ?? lets a stated 0 stand. In the histogram an unusable count becomes 0 instead of being
  // dropped, because a bar's position is its hour and a gap would shift the later hours.
  return {
    skills: records(profile.skills).map(skill => ({
      dimension: textIn(skill.dimension),
      label: textIn(skill.label),
      mu: num(skill.mu),
      sigma: num(skill.sigma),
      expertise: num(skill.expertise),
      source: textIn(skill.source),
      statedValue: numOrNull(skill.statedValue) ?? (textIn(skill.statedValue) || undefined),
      topEvidence: texts(skill.topEvidence),
    })),
    rhythm: {
      tzOffset: numOrNull(rhythm.tzOffset),
      tzConfidence: num(rhythm.tzConfidence),
      lowConfidence: rhythm.lowConfidence === true,
      dayCount: num(rhythm.dayCount),
      histogram: listOf(rhythm.histogram).map(num),
      components: records(rhythm.components).map(peak => ({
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
    sensitive: records(profile.sensitive).map(each => ({
      label: textIn(each.label),
      text: textIn(each.text),
      class: textIn(each.class),
    })),
    journal: records(profile.journal).map(entry => ({
      id: textIn(entry.id),
      text: textIn(entry.text),
      created: num(entry.created),
      refs: texts(entry.refs),
    })),
  };
}

/**
 * The list sits under tools in the reply, not at its top.
 */
export const toolsIn = (reply: unknown): ToolIntegration[] =>
  records(recordOf(reply).tools).map(tool => {
    const vitality = recordOf(tool.vitality);
    // The name probes occurs twice: the outer one is a record with the two flags, the inner one is
    // the list of probes.
    const { configured, consented, probes } = recordOf(tool.probes);
    // Times and averages that may be unknown stay null here, while uses and weeks fall to 0. The
    // last status is turned into text whatever its type, so a number 200 becomes "200" and null
    // becomes an empty text.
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
        probes: records(probes).map(probe => ({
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
