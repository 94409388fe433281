/** "- 林舟：守祠人的儿子" as models spread it: over several lines, some of them with labels. */

import { splitLines } from "../../text/lines.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import { colonAfterName } from "./person-names.ts";

/** What comes first behind a name has no label of its own. */
const ABOUT_RE = /^(?:\*\*)?(?:身份|简介|定位)(?:\*\*)?\s?[：:](?:\*\*)?\s?/;
const NAME_LABEL_RE = /^(?:姓名|名字)\s?[：:]\s?(?=\S)/;

/** Below "- 姓名：林舟", which is "- 林舟：", there may be a line for each of his fields, on the same level. */
export function withFieldsBelowNames(reply: string): string {
  let indent: string | undefined;
  return splitLines(reply)
    .map((line) => {
      const [, blanks = "", text = ""] = /^(\s*)(?:-|\d{1,2}\.)\s*(?:\*\*)?(\S.*)$/s.exec(line) ?? [];
      const name = text.replaceAll("**", "");
      if (NAME_LABEL_RE.test(name)) {
        indent = blanks;
        return /[：:；｜|].*[：:；｜|]/.test(name) ? line : `${blanks}- ${name.replace(NAME_LABEL_RE, "").trim()}：`;
      }
      if (/^\s*#/.test(line)) indent = undefined;
      else if (text && blanks === indent) return `  ${line}`;
      return line;
    })
    .join("\n");
}

export function isAboutPerson(line: string): boolean {
  return ABOUT_RE.test(line);
}

/** Whether the line has a name and says nothing of him yet: "林舟：", "姓名：林舟". */
export function isNameAlone(line: string): boolean {
  const colon = colonAfterName(line);
  return NAME_LABEL_RE.test(line) || (!/[｜|]/.test(line) && (colon < 0 || colon === line.length - 1));
}

/** The line of a person with more that is said of him. */
export function withPersonPart(line: string, part: string): string {
  if (!isNameAlone(line)) return /[：:]$/.test(line) ? line + part : `${trimEndOf(line, "；;。 ")}；${part}`;
  const name = line.replace(NAME_LABEL_RE, "").replace(/[：:]$/, "");
  return `${name}：${part.replace(ABOUT_RE, "")}`;
}
