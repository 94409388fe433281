/**
 * Changes to the "## " sections of a story document as a model writes them: "## 更新：地理" and the section's whole new
 * text. What no change names keeps every byte.
 */
import { LIST_MARKER_RE } from "../../text/field-lines.ts";
import { withoutBold } from "../../text/generated-document.ts";
import { isExplainedAsLeft } from "../../text/left-as-is.ts";
import { splitLines } from "../../text/lines.ts";
import { type SectionSpan, sectionSpans } from "../../text/markdown-sections.ts";
import { joinLines } from "../../text/one-line.ts";
import { headingLevel } from "../../text/reply-headings.ts";
import { insertSection, removeSections, replaceSectionBody, sectionBody } from "../../text/section-edits.ts";
import { withWholeCastLines } from "../bible/cast-lines.ts";
import { CAST_OVERVIEW_HEADING } from "../bible/cast-overview.ts";
import { CHANGE_VERBS, withChangeHeadings } from "../ledgers/change-headings.ts";
import { itemsWithNote, nameKey, notedTitleFinder, stripNameQuotes, titleFinder } from "../ledgers/name-keys.ts";
import { firstText, newSectionText, type ShorterText } from "./kept-rest.ts";
import type { Keeps } from "./rest-question.ts";

export interface CanonSectionOp {
  /** "upsert" for a heading without a verb: it changes the section that is there, or adds one. */
  op: "add" | "update" | "upsert" | "remove";
  name: string;
  /** Empty when the section is to be removed. */
  body: string;
}

export interface MergeSectionsOptions {
  /** Without it the rest of a much longer section goes. */
  keepsRest?: Keeps<ShorterText> | undefined;
  /** The section's new text, where it isn't the one that came; the old one leaves the section alone. */
  mergeBody?(old: string, next: string, heading: string): string | undefined;
  /** Entries of a ledger have their fields right below the heading. */
  isLedger?: boolean;
}

const NO_CHANGE_RE =
  /^(?:[（(]?(?:本[章次])?[暂均]?(?:无|没有)(?:新增|新的?|任何|需)?(?:变化|条目|人物|设定|伏笔|实体|事件|更新|改动)?[）)]?。?)?$/;

/** True for a missing part, and for one that only says that there is nothing to change. */
export function isNoChangeSection(text = ""): boolean {
  return NO_CHANGE_RE.test(text.trim());
}

function withoutMarks(text: string): string {
  return text.replace(/^[\s#*+•-]+/, "");
}

/** "更新：林舟" without a mark. */
const OPEN_CHANGE_RE = new RegExp(`^\\s*(?:${[...CHANGE_VERBS.keys()].join("|")})[^：:，。]{0,4}[：:]`);
const TABLE_RULE_RE = /^\s*\|[\s:|-]+$/;

/** Below the titles of a table. */
function isFilledRow(line: string, next = ""): boolean {
  if (!line.trimStart().startsWith("|") || TABLE_RULE_RE.test(line) || TABLE_RULE_RE.test(next)) return false;
  return line.split("|").some((cell) => !isNoChangeSection(cell));
}

/** Whether headings or labelled lines of the patch say more than that. Where nothing could be read of it, a change is lost. */
export function namesChanges(patch: string): boolean {
  const lines = splitLines(patch).flatMap((line) => line.trim() || []);
  const saysNothing = (line: string) => {
    const text = withoutMarks(line);
    return isNoChangeSection(text.slice(Math.max(text.lastIndexOf("："), text.lastIndexOf(":")) + 1) || text);
  };
  return lines.some((line, at) => {
    if (isFilledRow(line, lines[at + 1])) return true;
    const isHeading = headingLevel(line) > 0;
    const isLabelled = OPEN_CHANGE_RE.test(line) || (LIST_MARKER_RE.test(line) && /[：:]/.test(line));
    if (saysNothing(line) || !(isHeading || isLabelled)) return false;
    return !(isHeading || /[：:]$/.test(line)) || !saysNothing(lines[at + 1] ?? line);
  });
}

/**
 * The first change of each section. A heading with a word before its colon that is no verb of ours opens nothing. `nameOf`
 * tells sections apart that the reply calls alike.
 */
export function parseCanonSectionPatches(
  reply: string,
  nameOf = ({ name }: CanonSectionOp): string => name,
): CanonSectionOp[] {
  const text = withChangeHeadings(reply);
  const ops = new Map<string, CanonSectionOp>();
  for (const section of sectionSpans(text)) {
    const opened = readHeading(section.heading);
    if (!opened) continue;
    const written = opened.op === "remove" ? "" : withoutNextGroup(sectionBody(text, section));
    const body = written.slice(0, written.length - closingRule(written).length);
    if (!nameKey(opened.name) || (opened.op !== "remove" && (!body || isExplainedAsLeft(body)))) continue;
    // "## 新增：无", and "## 新增人物" above a 无.
    const isGroup = opened.op === "upsert" && hasVerb(opened.name);
    if (isNoChangeSection(opened.name) || (isGroup && isNoChangeSection(withoutMarks(body)))) continue;
    const name = nameOf({ ...opened, body });
    const key = nameKey(name);
    if (ops.has(key)) continue;
    ops.set(key, { ...opened, name, body: name === CAST_OVERVIEW_HEADING ? withWholeCastLines(body) : body });
  }
  return [...ops.values()];
}

/** "# 新增的人物" stands above the changes that follow, and belongs to no section. */
function withoutNextGroup(body: string): string {
  const start = body.lastIndexOf("\n") + 1;
  const line = body.slice(start);
  return line.startsWith("#") && hasVerb(line) ? body.slice(0, start).trimEnd() : body;
}

function hasVerb(title: string): boolean {
  return [...CHANGE_VERBS.keys()].some((verb) => title.includes(verb));
}

/** The line of dashes that parts a section from the next: the author's stays, a model's own doesn't come in. */
function closingRule(body: string): string {
  const start = body.lastIndexOf("\n");
  return /^\n(?:-{3,}|\*{3,})$/.test(body.slice(start)) ? body.slice(body.slice(0, start).trimEnd().length) : "";
}

function readHeading(heading: string): Pick<CanonSectionOp, "op" | "name"> | undefined {
  const title = withoutBold(heading);
  const colon = title.search(/[：:]/);
  const op = colon < 0 ? "upsert" : CHANGE_VERBS.get(title.slice(0, colon).trim());
  const name = stripNameQuotes(title.slice(colon + 1));
  return op && name ? { op, name } : undefined;
}

/** The section that a change is about. A new one is nobody else's, and in the name of an event a note tells it from others. */
export function sectionFinder(doc: string, isLedger = false): (op: CanonSectionOp) => SectionSpan | undefined {
  const sections = sectionSpans(doc);
  const titleOf = ({ heading }: SectionSpan) => withoutBold(heading);
  const find = titleFinder(sections, titleOf);
  const findNoted = isLedger ? find : notedTitleFinder(sections, titleOf);
  return ({ op, name }) => {
    if (op !== "update") return op === "remove" ? findNoted(name) : find(name);
    // 更新：江船长 is about 江船长（老江）, if there is no other one.
    const [noted, another] = isLedger ? [] : itemsWithNote(sections, titleOf, name);
    return findNoted(name) ?? (another ? undefined : noted);
  };
}

/** Names of the updates that `mergeCanonSections` has no section for. What is to be removed may well be gone. */
export function updatesWithoutSection(
  doc: string,
  ops: readonly CanonSectionOp[],
  { isLedger = false }: Pick<MergeSectionsOptions, "isLedger"> = {},
): string[] {
  const find = sectionFinder(doc, isLedger);
  return ops.flatMap((op) => (op.op === "update" && !isNoChangeSection(op.name) && !find(op) ? op.name : []));
}

/** "### 更新：沈舟" within the new text of 林青 is no part of it, where he has a section of his own. */
function withInnerChanges(op: CanonSectionOp, find: ReturnType<typeof sectionFinder>): CanonSectionOp[] {
  let open: CanonSectionOp = { ...op, body: "" };
  const ops = [open];
  for (const line of splitLines(op.body)) {
    const inner = headingLevel(line) > 2 ? readHeading(line.replace(/^[#\s]+/, "")) : undefined;
    const changes = inner?.op === "update" || inner?.op === "remove" ? { ...inner, body: "" } : undefined;
    const section = changes && find(changes);
    if (section && section !== find(op)) {
      ops.push(changes);
      // Nothing belongs to what is to be removed.
      if (changes.op === "update") open = changes;
    } else open.body += `${line}\n`;
  }
  return ops.length > 1 ? ops.map((each) => ({ ...each, body: each.body.trim() })) : [op];
}

/** Of several changes of one section the first counts. */
export function mergeCanonSections(
  doc: string,
  ops: readonly CanonSectionOp[],
  { mergeBody, isLedger = false, keepsRest }: MergeSectionsOptions = {},
): string {
  const find = sectionFinder(doc, isLedger);
  const changes = new Map<SectionSpan, CanonSectionOp>();
  const added: string[] = [];
  const all = isLedger ? ops : ops.flatMap((each) => withInnerChanges(each, find));
  for (const op of all) {
    const section = find(op);
    if (section) {
      if (op.op !== "add" && !changes.has(section)) changes.set(section, op);
    } else if (op.op === "add" || op.op === "upsert") {
      const heading = `## ${joinLines(op.name)}`;
      added.push(
        isLedger ? `${heading}\n${op.body}` : `${heading}\n\n${firstText(op.body, { isAtEnd: op === all.at(-1) })}`,
      );
    }
  }
  let text = doc;
  // From the last to the first, so that the places of the others stay what they are.
  for (const [section, { op, body }] of [...changes].sort(([a], [b]) => b.start - a.start)) {
    if (op === "remove") {
      text = removeSections(text, [section]);
    } else {
      const written = sectionBody(text, section);
      const rule = closingRule(written);
      const old = written.slice(0, written.length - rule.length);
      const next =
        mergeBody?.(old, body, section.heading) ?? newSectionText(old, body, { title: section.heading, keepsRest });
      text = replaceSectionBody(text, section, next + rule);
    }
  }
  return added.length > 0 ? insertSection(text, text.length, added.join("\n\n")) : text;
}
