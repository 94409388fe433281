/** Notes that must fit on one line of their file: each run of line breaks becomes a blank. */
export function toSingleLine(text: string): string {
  return text.replace(/[\r\n]+/g, " ").trim();
}
