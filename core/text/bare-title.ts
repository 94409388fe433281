/** The title of a book without the 《》 that authors and models put around it. Those of a book within the title stay. */
export function bareTitle(text: string): string {
  return text
    .trim()
    .replace(/^《((?:[^《》]|《[^《》]*》)*)》$/, "$1")
    .trim();
}
