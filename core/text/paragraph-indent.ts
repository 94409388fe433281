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

/** Imported texts have four narrow blanks where others have two wide ones. */
const indentOf = ({ text }: Paragraph) => /^[\u3000 \t]+/.exec(text)?.[0] ?? "";
const isIndented = (paragraph: Paragraph) => indentOf(paragraph) !== "";
const isSpaced = ({ gap }: Paragraph) => gap > 0;

/** That of the most paragraphs, where there is a habit: a letter's last line stands further to the right. */
function usualIndent(paragraphs: readonly Paragraph[]): string {
  return paragraphs.map(indentOf).sort()[paragraphs.length >> 1] ?? "";
}

/**
 * Between paragraphs that stand close together a blank line parts two scenes, and between others the lines of a verse have
 * none: true for such a place in another version.
 */
function exceptionsTo(spaces: boolean, paragraphs: readonly Paragraph[]): (above: string, below: string) => boolean {
  const texts = paragraphs.map(({ text }) => text.trim());
  // “走。” is said in many places.
  const isUnique = (text: string) => texts.indexOf(text) === texts.lastIndexOf(text);
  const places = paragraphs.flatMap((paragraph, at) => (at > 0 && isSpaced(paragraph) !== spaces ? at : []));
  const ends = new Set(places.map((at) => texts[at - 1] ?? "").filter(isUnique));
  const starts = new Set(places.map((at) => texts[at] ?? "").filter(isUnique));
  return (above, below) => ends.has(above.trim()) || starts.has(below.trim());
}

/**
 * Models set paragraphs in a way of their own, and each line would count as changed. A rewritten text gets the indent and the
 * blank lines of `own`, where the author has a habit; in place of a `passage`, those of its lines. A part of a text keeps the
 * breaks at its ends.
 */
export function withLayoutOf(own: string, rewritten: string, passage = ""): string {
  const before = paragraphsOf(own);
  const after = paragraphsOf(rewritten);
  if (before.length < MIN_PARAGRAPHS || after.length === 0) return rewritten;
  // A verse, a letter or a list may be set in another way than the chapter.
  const replacing = paragraphsOf(passage);
  const model = replacing.length > 1 ? replacing : before;
  const [indents, spaces] = [habit(model.map(isIndented)), habit(model.slice(1).map(isSpaced))];
  const changesIndent = indents !== undefined && habit(after.map(isIndented)) === !indents;
  const changesSpace = spaces !== undefined && after.length > 1 && habit(after.slice(1).map(isSpaced)) === !spaces;
  if (!changesIndent && !changesSpace) return rewritten;
  // What he hasn't indented stays so.
  const unchanged = new Map(before.map(({ text }) => [text.trim(), text]));
  const [indent, replaced] = [usualIndent(model), usualIndent(after)];
  const setLine = (text: string) => {
    const isSet = text.startsWith(replaced) && (!indents || /^[^#]*[\p{L}\p{N}]/u.test(text));
    return unchanged.get(text.trim()) ?? (isSet ? indent + text.slice(replaced.length) : text);
  };
  const isException = exceptionsTo(spaces === true, changesSpace ? before : []);
  const set = after.map(({ text, gap }, at) => {
    const line = changesIndent ? setLine(text) : text;
    if (at === 0) return line;
    const isApart = isException(after[at - 1]?.text ?? "", text) !== (spaces === true);
    const blanks = changesSpace ? Math.max(spaces ? 0 : gap - 1, Number(isApart)) : gap;
    return "\n".repeat(blanks + 1) + line;
  });
  const setBreak = (blanks: string) => (changesSpace ? blanks.replace(/\n+/, spaces ? "\n\n" : "\n") : blanks);
  const start = "\n".repeat(after[0]?.gap ?? 0);
  return setBreak(start) + set.join("") + setBreak(rewritten.slice(rewritten.trimEnd().length));
}
