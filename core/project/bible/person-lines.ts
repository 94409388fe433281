/** "- 林舟：守祠人的儿子" as models spread it: over several lines, some of them with labels. */

import { splitLines } from "../../text/lines.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import { colonAfterName } from "./person-names.ts";

/** What comes first behind a name has no label of its own. */
const ABOUT_RE = /^(?:\*\*)?(?:身份|简介|定位)(?:\*\*)?\s?[：:](?:\*\*)?\s?/m;
const LABEL_RE = /^[^：:，。；]{1,10}[：:]/;
const NAME_LABEL_RE = /^(?:姓名|名字)\s?[：:]\s?(?=\S)/;

/** Below "- 姓名：林舟", which is "- 林舟：", there may be a line for each of his fields, on the same level. */
export function withFieldsBelowNames(reply: string): string {
  let indent: string | undefined;
  return splitLines(reply)
    .map((line, at, all) => {
      const [, blanks = "", text = ""] = /^(\s*)(?:-|\d{1,2}\.)\s*(?:\*\*)?(\S.*)$/s.exec(line) ?? [];
      const name = text.replaceAll("**", "");
      if (NAME_LABEL_RE.test(name)) {
        // Where his fields stand deeper already, this level is that of other people.
        indent = (all[at + 1] ?? "").search(/\S/) > blanks.length ? undefined : blanks;
        return /[：:；｜|].*[：:；｜|]/.test(name) ? line : `${blanks}- ${name.replace(NAME_LABEL_RE, "").trim()}：`;
      }
      if (/^\s*#/.test(line)) indent = undefined;
      else if (text && blanks === indent) return `  ${line}`;
      return line;
    })
    .join("\n");
}

/** Of several lines about him one is enough: "身份" may stand below "别名". */
export function isAboutPerson(lines: string): boolean {
  return ABOUT_RE.test(lines);
}

/** Whether the line has a name and says nothing of him yet: "林舟：", "姓名：林舟". */
export function isNameAlone(line: string): boolean {
  const colon = colonAfterName(line);
  return NAME_LABEL_RE.test(line) || (!/[｜|]/.test(line) && (colon < 0 || colon === line.length - 1));
}

/** The line of a person with more that is said of him. Who he is comes first, whatever the model has begun with. */
export function withPersonPart(line: string, part: string): string {
  const text = part.replace(ABOUT_RE, "");
  if (isNameAlone(line)) return `${line.replace(NAME_LABEL_RE, "").replace(/[：:]$/, "")}：${text}`;
  const textStart = colonAfterName(line) + 1;
  const told = line.slice(textStart);
  if (isAboutPerson(part) && LABEL_RE.test(told)) return `${line.slice(0, textStart)}${text}；${told}`;
  return /[：:]$/.test(line) ? line + part : `${trimEndOf(line, "；;。 ")}；${part}`;
}
