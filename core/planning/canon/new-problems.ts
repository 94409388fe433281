/** An old blemish of a ledger is the author's: only what a change would add to it may stand in its way. */
export function newProblem(
  validate: (text: string) => readonly string[],
  next: string,
  before: string,
): string | undefined {
  return newProblems(validate, next, before)[0];
}

export function newProblems(validate: (text: string) => readonly string[], next: string, before: string): string[] {
  const problems = validate(next);
  if (problems.length === 0) return [];
  const known = new Set(validate(before));
  return problems.filter((problem) => !known.has(problem));
}
