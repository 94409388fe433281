/** The cast of a book as models spread it: what is said of a person stands below him, and people below their group. */
import { type Folding, foldedLines } from "../../text/folded-lines.ts";
import { splitLines } from "../../text/lines.ts";
import { withPlainMarks } from "../../text/list-marks.ts";
import { parseCastEntry } from "./cast-overview.ts";
import { subFieldLabel } from "./fandom-roster.ts";
import { isAboutPerson, withFieldsBelowNames, withPersonPart } from "./person-lines.ts";

const WEIGHT_RE = /主角|配角|反派|龙套|主要|重要|次要/;

/** His weight in the book stays behind all that is said of him: 守祠人的儿子；性格：倔（主角）. */
function withCastPart(line: string, part: string): string {
  const [, weight = ""] = /^(?:档级|分量)\s?[：:](.*)$/s.exec(part) ?? [];
  if (weight) return `${line}（${weight.trim()}）`;
  const { tier = "" } = parseCastEntry(`- ${line}`) ?? {};
  // A bracket behind one of several parts may be about that part alone.
  if (!tier || (line.includes("；") && !WEIGHT_RE.test(tier))) return withPersonPart(line, part);
  const end = Math.max(line.lastIndexOf("（"), line.lastIndexOf("("));
  return withPersonPart(line.slice(0, end).trim(), part) + line.slice(end);
}

export const CAST_FOLDING: Folding = {
  between: withCastPart,
  // 性格：倔（其实心软） is nobody.
  standsAlone: (line) => /[：:]/.test(line) && /[）)]$/.test(line) && !subFieldLabel(line),
  isField: (_, below) => isAboutPerson(below),
  isGroup: () => true,
};

/** The overview with a line for each person: every list line in it is one, and gets a card. */
export function withWholeCastLines(overview: string): string {
  return foldedLines(splitLines(withFieldsBelowNames(withPlainMarks(overview))), CAST_FOLDING).join("\n");
}
