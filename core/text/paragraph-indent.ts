const FULL_WIDTH_BLANKS = /^\u3000+/;

/** Trimming takes the indent of the first paragraph alone. It gets the one that the next has. */
export function withFirstIndent(text: string): string {
  if (/^[\s#]/.test(text)) return text;
  const next =
    text
      .split("\n")
      .slice(1)
      .find((line) => line.trim()) ?? "";
  return (FULL_WIDTH_BLANKS.exec(next)?.[0] ?? "") + text;
}
