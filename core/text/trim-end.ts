/**
 * The text without the given marks at its end. By hand: a pattern such as /#+$/ tries every run of the marks within the
 * text, and takes minutes over a long line of them.
 */
export function trimEndOf(text: string, marks: string): string {
  let end = text.length;
  while (end > 0 && marks.includes(text.charAt(end - 1))) end--;
  return text.slice(0, end);
}
