/** The title of a book without the 《》 that authors and models put around it. */
export function bareTitle(text: string): string {
  return text
    .trim()
    .replace(/^《([^《》]*)》$/, "$1")
    .trim();
}
