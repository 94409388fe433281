/**
 * A teardown lists what happens in each chapter, and what other books can borrow. Models number the points through the whole
 * book, set their tags in other brackets, and spread a structure over several lines.
 */
import { fieldLine, LIST_MARKER_RE } from "../../text/field-lines.ts";
import { withoutBold } from "../../text/generated-document.ts";
import { withoutMark } from "../../text/list-marks.ts";
import { numberedLines } from "./report-reader.ts";
import { TEARDOWN_NOTE_TAGS, TEARDOWN_REVIEW_SECTIONS } from "./report-terms.ts";

const NUMBER_RE = /^(?:-\s*)?\d{1,2}\.\s*/;
const BRACKETED_RE = /^[〔【[［（(]([^〔〕【】[\]［］（()）]{1,12})[〕】\]］）)]\s?[：:]?/;
const LABELLED_RE = new RegExp(`^(${TEARDOWN_NOTE_TAGS.join("|")})[：:]`);

/** The lines of both lists as the readers of a report look for them; all others as they are. */
export function withPlainTeardownLists(report: readonly string[]): string {
  const written: string[] = [];
  let section = "";
  let points = 0;
  let structures: string[] = [];
  for (const line of [...report, "## "]) {
    const isSection = line.startsWith("## ");
    if (isSection) {
      written.push(...plainStructures(structures));
      structures = [];
      section = line.slice(3).trim();
    }
    if (section === TEARDOWN_REVIEW_SECTIONS.structures && !isSection) {
      structures.push(withoutBold(line));
      continue;
    }
    const point = section === TEARDOWN_REVIEW_SECTIONS.notes ? readPoint(line) : undefined;
    if (line.startsWith("#")) points = 0;
    if (point === undefined) written.push(line);
    else if (point) written.push(`- ${++points}. ${point}`);
  }
  return written.slice(0, -1).join("\n");
}

/** Nothing for a line that is no point; "" for a number with nothing behind it. */
function readPoint(line: string): string | undefined {
  const plain = withoutBold(line).trim();
  const text = plain.replace(NUMBER_RE, "");
  const bare = withoutMark(text);
  const [mark = "", name = ""] = BRACKETED_RE.exec(bare) ?? LABELLED_RE.exec(bare) ?? [];
  const tag = TEARDOWN_NOTE_TAGS.find((known) => name.trim().startsWith(known));
  if (tag) {
    const happening = bare.slice(mark.length).trim();
    return happening && `〔${tag}〕${happening}`;
  }
  return text === plain ? undefined : text.trim();
}

/** One line for each: what stands below its name, or its number, goes behind it. */
function plainStructures(lines: readonly string[]): string[] {
  const opens = [/^#{3,}\s/, /^\d{1,2}\./, /^-\s/].find((mark) => lines.some((line) => mark.test(line)));
  const isSpread = opens && lines.some((line) => line.trim() && !opens.test(line) && /^\s*-\s/.test(line));
  if (!isSpread) return [...lines];
  const structures: string[] = [];
  for (const line of lines.filter((written) => written.trim())) {
    const last = structures.at(-1);
    if (opens.test(line) || last === undefined) structures.push(line.replace(/^#+\s+/, "").replace(LIST_MARKER_RE, ""));
    else {
      const text = line.trim();
      const part = fieldLine(text)?.value ?? withoutMark(text);
      structures[structures.length - 1] = `${last}${/[：:]/.test(last) ? "｜" : "："}${part}`;
    }
  }
  return [...numberedLines(structures), ""];
}
