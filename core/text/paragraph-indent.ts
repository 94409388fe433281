import { splitLines } from "./lines.ts";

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

const INDENT = "　　";
/** So many paragraphs show how an author sets them. */
const MIN_PARAGRAPHS = 4;

/** True and false where nearly all of them do, or don't; undefined for a text that does now this, now that. */
function habit(cases: readonly boolean[]): boolean | undefined {
  const share = cases.filter(Boolean).length / cases.length;
  return share >= 0.8 ? true : share <= 0.2 ? false : undefined;
}

interface Paragraph {
  text: string;
  /** Blank lines above it. */
  gap: number;
}

function paragraphsOf(text: string): Paragraph[] {
  const paragraphs: Paragraph[] = [];
  let gap = 0;
  for (const line of splitLines(text)) {
    if (line.trim()) paragraphs.push({ text: line, gap });
    gap = line.trim() ? 0 : gap + 1;
  }
  return paragraphs;
}

const isIndented = ({ text }: Paragraph) => text.startsWith("\u3000");
const isSpaced = ({ gap }: Paragraph) => gap > 0;

/** Between paragraphs that stand close together a blank line parts two scenes: true for the same place in another version. */
function sceneBreaks(paragraphs: readonly Paragraph[]): (above: string, below: string) => boolean {
  const texts = paragraphs.map(({ text }) => text.trim());
  // “走。” is said in many places.
  const isUnique = (text: string) => texts.indexOf(text) === texts.lastIndexOf(text);
  const places = paragraphs.flatMap((paragraph, at) => (at > 0 && isSpaced(paragraph) ? at : []));
  const ends = new Set(places.map((at) => texts[at - 1] ?? "").filter(isUnique));
  const starts = new Set(places.map((at) => texts[at] ?? "").filter(isUnique));
  return (above, below) => ends.has(above.trim()) || starts.has(below.trim());
}

/**
 * Models set paragraphs in a way of their own, and each line would count as changed. A rewritten text gets the indent and the
 * blank lines of `own`, where the author has a habit.
 */
export function withLayoutOf(own: string, rewritten: string): string {
  const before = paragraphsOf(own);
  const after = paragraphsOf(rewritten);
  if (before.length < MIN_PARAGRAPHS || after.length === 0) return rewritten;
  const [indents, spaces] = [habit(before.map(isIndented)), habit(before.slice(1).map(isSpaced))];
  const changesIndent = indents !== undefined && habit(after.map(isIndented)) === !indents;
  const changesSpace = spaces !== undefined && after.length > 1 && habit(after.slice(1).map(isSpaced)) === !spaces;
  if (!changesIndent && !changesSpace) return rewritten;
  // What he hasn't indented stays so.
  const unchanged = new Map(before.map(({ text }) => [text.trim(), text]));
  const setLine = (text: string) => {
    const bare = text.replace(FULL_WIDTH_BLANKS, "");
    return unchanged.get(text.trim()) ?? (indents && /[\p{L}\p{N}]/u.test(bare) ? INDENT + bare : bare);
  };
  const partsScenes = sceneBreaks(changesSpace && !spaces ? before : []);
  return after
    .map(({ text, gap }, at) => {
      const line = changesIndent ? setLine(text) : text;
      if (at === 0) return line;
      const close = Math.max(gap - 1, partsScenes(after[at - 1]?.text ?? "", text) ? 1 : 0);
      const blanks = !changesSpace ? gap : spaces ? 1 : close;
      return "\n".repeat(blanks + 1) + line;
    })
    .join("");
}
