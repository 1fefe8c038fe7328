/** The answers of a question card: the options chosen, and what the user typed beside them. */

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
