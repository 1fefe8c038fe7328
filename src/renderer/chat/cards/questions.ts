/** The answers of a question card: the options chosen, and what the user typed beside them. */

/** Stands at the end of an option's label. */
const RECOMMENDED_RE = /\(Recommended\)\s*$/i;

/** The label as it is shown. An answer carries it as it came. */
export function parseRecommended(label: string): { text: string; recommended: boolean } {
  const marker = RECOMMENDED_RE.exec(label);
  return marker
    ? { text: label.slice(0, marker.index).trim(), recommended: true }
    : { text: label, recommended: false };
}

/** One list of answers for each question. */
export const buildQuestionAnswers = (
  chosen: readonly ReadonlySet<string>[],
  custom: readonly string[],
): string[][] =>
  chosen.map((labels, i) => {
    const typed = custom[i]?.trim();
    return typed ? [...labels, typed] : [...labels];
  });

export const canSubmitQuestion = (
  chosen: readonly ReadonlySet<string>[],
  custom: readonly string[],
): boolean => buildQuestionAnswers(chosen, custom).every(answers => answers.length > 0);
