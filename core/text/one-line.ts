/** Texts that have to fit on one line: of a file that gives its lines a meaning, of a prompt, of a list. */

/** What somebody typed or pasted, without its line breaks and tabs; the blanks within it stay. */
export function joinLines(text: string): string {
  return text.replace(/[\r\n\t]+/g, " ").trim();
}

/** Prose in little room: each run of white space becomes one blank. */
export function collapseBlanks(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}
