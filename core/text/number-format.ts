const THOUSAND_RE = /\B(?=(?:\d{3})+$)/g;

/**
 * Whole figures as authors read them: 12345 is "12,345", whatever language the device speaks. On a phone the platform's
 * own formats take a tenth of a second to get ready, and the first screen would wait for them.
 */
export function formatThousands(count: number): string {
  return String(count).replace(THOUSAND_RE, ",");
}

/** Ascending numbers, those that follow each other in one: 1, 2, 3, 7 are "1~3" and "7". */
export function numberRuns(ascending: readonly number[]): string[] {
  const runs: [first: number, last: number][] = [];
  for (const number of ascending) {
    const run = runs.at(-1);
    if (run?.[1] === number - 1) run[1] = number;
    else runs.push([number, number]);
  }
  return runs.map(([first, last]) => (first === last ? `${first}` : `${first}~${last}`));
}
