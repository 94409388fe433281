/** Reads what the model answers: numbers of sources, three ways for the plot, three readers of a chapter. */
import { replyLines } from "../../../core/text/generated-document.ts";
import { normalizeNewlines } from "../../../core/text/lines.ts";
import { withoutMark } from "../../../core/text/list-marks.ts";
import { entryWriter, listedRow, withoutTables, withTabledEntries } from "../../../core/text/reply-tables.ts";
import { sumsUp } from "../../../core/text/words-on-all.ts";

interface AnswerToken {
  kind: "text" | "strong" | "cite";
  text: string;
  /** Of a citation, from 1 to 99. */
  index?: number;
}

const STRONG_OR_CITE_RE = /\*\*([^*\n]+)\*\*|\[([0-9]{1,2})\]/g;

/** Headings become bold lines and list marks dots, and there is never more than one empty line. */
export function normalizeAnswerText(answer: string): string {
  return normalizeNewlines(answer)
    .replace(/^#{1,6}[ \t]([^[\n]+)$/gm, (_, heading: string) => {
      const title = heading.replaceAll("**", "").trim();
      return title && `**${title}**`;
    })
    .replace(/^([ \t]*)[-*+][ \t]+/gm, "$1· ")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

/** 【3】 and [1、3] name sources, too. */
function withPlainCitations(answer: string): string {
  return answer.replace(/[[［【]([0-9]{1,2}(?: ?[,，、] ?[0-9]{1,2}){0,9})[\]］】]/g, (_, numbers: string) =>
    numbers.replace(/[0-9]+/g, "[$&]").replace(/[ ,，、]/g, ""),
  );
}

export function splitAnswerTokens(written: string): AnswerToken[] {
  const answer = withPlainCitations(written);
  const tokens: AnswerToken[] = [];
  const addText = (text: string) => {
    const last = tokens.at(-1);
    if (last?.kind === "text") last.text += text;
    else if (text) tokens.push({ kind: "text", text });
  };
  let end = 0;
  for (const match of answer.matchAll(STRONG_OR_CITE_RE)) {
    const [text, strong, digits] = match;
    addText(answer.slice(end, match.index));
    if (strong !== undefined) tokens.push({ kind: "strong", text: strong });
    else if (Number(digits) > 0) tokens.push({ kind: "cite", text, index: Number(digits) });
    else addText(text);
    end = match.index + text.length;
  }
  addText(answer.slice(end));
  return tokens;
}

export function answerHasCitation(answer: string): boolean {
  return splitAnswerTokens(answer).some(({ kind }) => kind === "cite");
}

export interface PlotBranch {
  title: string;
  direction: string;
  cost: string;
  gain: string;
  hook: string;
}

export interface BranchReply {
  /** Two at least. */
  branches: PlotBranch[];
  /** What holds for all of them. */
  notes: string[];
}

export interface ReviewReply {
  editor: string[];
  reader: string[];
  critic: string[];
  /** What to mend first. */
  fixes: string[];
  /** What the three say of the whole, below that. */
  summary: string[];
}

export const BRANCH_FIELDS = { 走向: "direction", 代价: "cost", 收益: "gain", 后续钩子: "hook" } as const;
export const BRANCH_NOTES_HEADING = "共同提醒";
/** The request has the title in brackets. */
const BRANCH_HEADING_RE = /^分支\s?[一二三123](?:\s*[:：]|\s)\s*〈?(.*?)〉?$/s;

const REVIEW_LISTS: Readonly<Record<string, keyof ReviewReply>> = {
  编辑: "editor",
  责编: "editor",
  读者: "reader",
  杠精: "critic",
  最该改: "fixes",
};

/** 最该改的三件事（编辑、读者都提到） is no list of the editor's, and 杠精视角（比读者刻薄） none of the reader's. */
function reviewList(heading: string): keyof ReviewReply | undefined {
  const [word = ""] = /最该改/.exec(heading) ?? /编辑|责编|读者|杠精/.exec(heading) ?? [];
  return REVIEW_LISTS[word] ?? (sumsUp(heading) ? "summary" : undefined);
}

/** The first cell of a row that gives all that one of them says. Other tables list places in the chapter. */
const READER_RE = /^(?:\*\*)?.{0,3}(?:(?:编辑|责编|读者|杠精)(?:视角|评论家)?(?:\*\*)?$|最该改)/;

/** The lines under each heading, without emphasis; a heading that comes again goes on with its first section. */
function replySections(reply: string): Map<string, string[]> {
  const sections = new Map<string, string[]>();
  let open: string[] | undefined;
  for (const written of replyLines(reply)) {
    const line = written.trim();
    const heading = /^#{1,4}([^#].*)$/s.exec(line)?.[1]?.trim();
    if (heading) {
      open = sections.get(heading) ?? [];
      sections.set(heading, open);
    } else if (line) open?.push(line);
  }
  return sections;
}

/** Nothing for a reply in another form: then it is shown as it is. */
export function parseBranchReply(reply: string): BranchReply | undefined {
  const sections = replySections(withTabledEntries(reply));
  const branches = [...sections].flatMap(([heading, lines]) => {
    const title = BRANCH_HEADING_RE.exec(heading)?.[1]?.trim();
    const branch = title === undefined ? undefined : readBranch(title, lines);
    return branch?.direction ? [branch] : [];
  });
  if (branches.length < 2) return undefined;
  return { branches, notes: (sections.get(BRANCH_NOTES_HEADING) ?? []).map(withoutMark) };
}

/** A line that begins no field goes on with the one above it. */
function readBranch(title: string, lines: readonly string[]): PlotBranch {
  const branch: PlotBranch = { title, direction: "", cost: "", gain: "", hook: "" };
  let open: keyof PlotBranch | undefined;
  for (const line of lines.map(reviewPoint)) {
    const [, label = "", value = ""] = /^([^:：\s]{2,4})\s?[:：](.*)$/s.exec(line) ?? [];
    const field = Object.hasOwn(BRANCH_FIELDS, label) ? BRANCH_FIELDS[label as keyof typeof BRANCH_FIELDS] : undefined;
    // The first of two with one label counts.
    if (field) open = branch[field] ? undefined : field;
    if (open) branch[open] = [branch[open], field ? value.trim() : line].filter(Boolean).join("\n");
  }
  return branch;
}

/** Nothing when none of the three readers says anything. */
export function parseReviewReply(reply: string): ReviewReply | undefined {
  const review: ReviewReply = { editor: [], reader: [], critic: [], fixes: [], summary: [] };
  const writeReader = entryWriter([]);
  const listed = withoutTables(reply, (row) =>
    READER_RE.test(row[0]?.value ?? "") ? writeReader(row) : [listedRow(row)],
  );
  for (const [heading, lines] of replySections(listed)) {
    const list = reviewList(heading);
    const points = lines.map(reviewPoint).filter(Boolean);
    if (list) review[list].push(...(list === "summary" ? [heading] : []), ...points);
  }
  if (review.editor.length + review.reader.length + review.critic.length === 0) return undefined;
  const end = review.fixes.findIndex((fix, at) => at > 0 && sumsUp(fix));
  if (end > 0) review.summary.unshift(...review.fixes.splice(end));
  return review;
}

/** A number is the point's own, unless a digit follows: "1.5 倍" is what the point says. */
function reviewPoint(line: string): string {
  return withoutMark(withoutMark(line));
}
