/**
 * Markdown documents as they come back from authors, other editors and models: full-width blanks, mixed line endings,
 * headings without a title, entries that somebody stopped writing half-way. Seeded: two runs give the same documents.
 */
import { randomFrom } from "./random.ts";

const LINE_ENDINGS = ["\n", "\n", "\n", "\r\n", "\r\n", "\r"];
const BLANKS = [" ", " ", "　", "\t", "  "];
const ODD_LINES = [
  "",
  "",
  "　",
  "##",
  "## ",
  "###",
  "### 旧稿",
  "-",
  "- ",
  "- ：",
  "#",
  "> 备忘",
  "他还没写完",
  "　　他说：“走。”",
];

interface DocumentPieces {
  /** Titles of "## " sections; one may come twice, or never. */
  titles: readonly string[];
  lines: readonly string[];
}

export function untidyDocuments({ titles, lines }: DocumentPieces, count = 300): string[] {
  const draw = randomFrom(20260101);
  const pick = <Item>(items: readonly Item[]): Item => items[draw(items.length)] as Item;
  const line = () => {
    const kind = draw(10);
    if (kind < 3) return `##${pick(BLANKS)}${pick(titles)}${draw(4) === 0 ? pick(BLANKS) : ""}`;
    if (kind < 7) return `${draw(6) === 0 ? pick(BLANKS) : ""}${pick(lines)}${draw(6) === 0 ? pick(BLANKS) : ""}`;
    return pick(ODD_LINES);
  };
  return Array.from({ length: count }, () => {
    const usual = pick(LINE_ENDINGS);
    let text = "";
    for (let rest = draw(30); rest > 0; rest--) {
      text += line() + (rest > 1 || draw(3) > 0 ? (draw(5) === 0 ? pick(LINE_ENDINGS) : usual) : "");
    }
    return text;
  });
}
