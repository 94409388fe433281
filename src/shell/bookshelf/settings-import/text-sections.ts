/**
 * Cuts an author's notes into sections at the lines that look like headings. No line with something to say is lost: a
 * numbered line that nothing follows was no heading but an entry of a list.
 */
import { parseChineseNumber } from "../../../../core/text/chinese-number.ts";
import { splitLines } from "../../../../core/text/lines.ts";
import { isPersonPoint, isPoint } from "./person-points.ts";

export interface TxtSection {
  /** "" for what stands before the first heading. */
  heading: string;
  body: string;
  /** How far the heading stands below others: what follows a lesser depth belongs to it. */
  depth: number;
  /** The heading is the title line of a chapter. */
  chapter?: true;
}

interface SectionHeading {
  text: string;
  /**
   * "marked": by "#" or 【】; "chapter": the title line of a chapter. A numbered line has the depth at which its kind of
   * number usually stands, and is perhaps only an entry of a list.
   */
  form: "marked" | "chapter" | number;
}

const TXT_HEADING_MAX = 40;
/** Room for the marks around a heading. */
const HEADING_LINE_MAX = TXT_HEADING_MAX + 6;

const CHAPTER_NUMBER = "第[0-9〇零一二三四五六七八九十百千两]{1,7}[章卷部篇节]";
const OPENING_WORDS = "(?:序章|楔子|引子)";

/** The label of a chapter, a volume or a prologue. */
export const CHAPTER_LABEL_RE = new RegExp(`^(?:${CHAPTER_NUMBER}|${OPENING_WORDS})`);

/** The first form that a line has counts. What a pattern captures is the heading, else the whole line is. */
const HEADING_FORMS: readonly (readonly [SectionHeading["form"], RegExp])[] = [
  ["marked", /^#{1,6}\s*([^#\s].*?)\s*#*$/],
  ["marked", /^【([^【】]{1,30})】$/],
  ["chapter", new RegExp(`^${CHAPTER_NUMBER}.{0,30}$`)],
  ["chapter", new RegExp(`^${OPENING_WORDS}.{0,20}$`)],
  [1, /^[一二三四五六七八九十]{1,3}[、.．]\s*(\S.*)$/],
  [2, /^[（(][一二三四五六七八九十]{1,3}[)）]\s*(\S.*)$/],
  [3, /^[0-9]{1,3}[、.．]\s*([^0-9\s].*)$/],
  [4, /^[（(][0-9]{1,3}[)）]\s*(\S.*)$/],
];
const IDEOGRAPH_RE = /[\u4e00-\u9fff]/;

export function detectSectionHeading(line: string): SectionHeading | null {
  const trimmed = line.trim();
  if (!trimmed || trimmed.length > HEADING_LINE_MAX) return null;
  for (const [form, pattern] of HEADING_FORMS) {
    const match = pattern.exec(trimmed);
    const text = match && (match[1] ?? match[0]);
    if (!text || text.length > TXT_HEADING_MAX) continue;
    // "2. 2024" counts something; a heading names it.
    if (typeof form === "string" || IDEOGRAPH_RE.test(text)) return { text, form };
  }
  return null;
}

/** Of marks: "#" to "######", then 【】, then the numbers. */
function depthOf({ form, line }: OpenSection): number {
  if (typeof form === "number") return 7 + form;
  return form === "chapter" ? 0 : (/^#+/.exec(line.trim())?.[0].length ?? 7);
}

/** Of a numbered line. */
function numberOf({ line }: OpenSection): number {
  return parseChineseNumber(/[0-9一二三四五六七八九十]+/.exec(line)?.[0] ?? "") ?? 0;
}

interface OpenSection extends SectionHeading {
  line: string;
  body: string[];
}

/** `isTitle` knows by its words what is a title, wherever it stands. */
export function splitTxtSections(text: string, isTitle: (heading: string) => boolean = () => false): TxtSection[] {
  const sections: OpenSection[] = [{ text: "", form: "marked", line: "", body: [] }];
  for (const line of splitLines(text)) {
    const heading = detectSectionHeading(line);
    if (heading) sections.push({ ...heading, line, body: [] });
    else sections.at(-1)?.body.push(line);
  }
  // First the lists come under their titles; then the titles that have none are known.
  return joinLists(joinLists(sections, isTitle, true), isTitle, false)
    .map(
      (section): TxtSection => ({
        heading: section.text.trim(),
        body: section.body
          .join("\n")
          .replace(/\n{3,}/g, "\n\n")
          .trim(),
        depth: depthOf(section),
        ...(section.form === "chapter" && { chapter: true }),
      }),
    )
    .filter((section) => section.heading || section.body);
}

/**
 * Puts numbered lines that nothing follows back into the text before them, and with them the line that goes on with their
 * list and has something to add. What a deeper number follows may be a title; only while lists are still to come under
 * their titles, it stays without having the words of one. So does the name of a person above what is told of him.
 */
function joinLists(
  sections: readonly OpenSection[],
  isTitle: (heading: string) => boolean,
  isFirst: boolean,
): OpenSection[] {
  const joined: OpenSection[] = [];
  /** Of the list that the last section holds. */
  let listForm: SectionHeading["form"] | undefined;
  let listNumber = 0;
  sections.forEach((section, index) => {
    const { form, text, line, body } = section;
    const next = sections[index + 1];
    const isAboveList = typeof next?.form === "number" && next.form > Number(form);
    // The last name of a list is none above a 背景 of the whole.
    const isBelowName = isAboveList || form !== listForm ? isPoint : isPersonPoint;
    const isName = !isPoint(text) && isBelowName(next?.text ?? "");
    const mayBeTitle = isName || (isAboveList && (isFirst || isTitle(text)));
    const last = joined.at(-1);
    const number = numberOf(section);
    // Behind 1、沈青 and his own list of rules, 2、陆沉 is the next person.
    const isNextTitle =
      form === last?.form && number === numberOf(last) + 1 && !(form === listForm && number === listNumber + 1);
    const goesOn = isFirst && form === listForm && last?.text && !isTitle(text) && !isNextTitle;
    const hasText = body.some((textLine) => textLine.trim());
    if (typeof form === "string" || mayBeTitle || isNextTitle || (hasText && !goesOn)) {
      joined.push(section);
      listForm = undefined;
    } else {
      last?.body.push(line, ...body);
      listForm = form;
      listNumber = number;
    }
  });
  return joined;
}

/** Only headings too long or too odd to be told as such: nothing to import. */
export function isHeadingOnlyBody(body: string): boolean {
  const lines = body.split("\n").filter((line) => line.trim());
  return lines.length > 0 && lines.every((line) => line.trim().startsWith("#"));
}
