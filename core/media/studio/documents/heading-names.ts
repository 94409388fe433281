/** Whose section it is: a card's heading may say more than the name. */

/** The names that the heading may stand for, the longest first: 林青（前世） is one of 林青's, unless somebody bears just that name. */
export function headingNames(heading: string): string[] {
  const names = [heading];
  for (let end = heading.length - 1; end > 0; end--) {
    if (heading[end] === "（" || heading[end] === "(") names.push(heading.slice(0, end));
  }
  return names;
}
