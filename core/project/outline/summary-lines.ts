/** A chapter's summary line by line: what happens in it, and what the author has written down below that. */
import { withoutBold } from "../../text/generated-document.ts";
import { lettersOf } from "../../text/letters.ts";
import { listItem, withoutMark } from "../../text/list-marks.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { withoutSummaryLabel } from "./outline-reply.ts";
import { splitChapterSummary } from "./scene-beats.ts";

export interface SummaryLine {
  text: string;
  /** Without the marks that the reader of a reply takes off. */
  words: string;
  /** What two notations of it have in common; "" for a blank line. */
  letters: string;
  /** What the line is called: 节拍, 伏笔, 备注. Else the mark before it, "" for the plot, and "¶" for a paragraph below that. */
  kind: string;
}

const LABELLED_RE = /^([^\s，。：:]{1,8}?)[0-9一二三四五六七八九十]*\s?[：:](.*)$/s;

const NOTE_RE = /^\s*(?:>|(?:- )?备?注[：:])/;
/** Some give the plot a name, too. */
const PLOT_LABEL_RE = /^(?:- )?(?:剧情|情节)[：:]\s*(?=\S)/;
const MARKED_RE = /^\s*(?:[->（(【*]|\d)/;
const LONGEST_NAME = 3;

export function summaryLines(summary: string): SummaryLine[] {
  const all = withNamesAbove(summary.split("\n").map(readLine));
  // Some plan in points.
  const hasPlot = all.some(({ letters, kind }) => letters && (!kind || kind === "-"));
  const lines = hasPlot ? all : all.map((line) => (isSentence(line) ? asPlot(line) : line));
  const start = lines.findIndex(({ letters, kind }) => letters && !kind);
  const end = start < 0 ? -1 : lines.findIndex(({ letters }, at) => at > start && !letters);
  return lines.map((line, at) => (end >= 0 && at > end && line.letters && !line.kind ? { ...line, kind: "¶" } : line));
}

function readLine(text: string): SummaryLine {
  const line = withoutSummaryLabel(withoutBold(text).trim()).replace(PLOT_LABEL_RE, "");
  const words = collapseBlanks(withoutMark(line));
  const [, label = "", told = words] = LABELLED_RE.exec(words) ?? [];
  const mark = listItem(line) === undefined ? /^[>（(【]/.exec(line)?.[0] : "-";
  return { text, words, letters: lettersOf(told) || lettersOf(words), kind: label || (mark ?? "") };
}

/** What stands in a list below 节拍： is one each. 他要做三件事： is no name. */
function withNamesAbove(lines: readonly SummaryLine[]): SummaryLine[] {
  let name = "";
  return lines.map((line) => {
    const isBelow = line.kind === "-" && name !== "";
    const isName = line.kind.length <= LONGEST_NAME && /[：:]$/.test(line.words);
    if (line.letters && !isBelow) name = isName ? line.kind : "";
    return isBelow ? { ...line, kind: name } : line;
  });
}

/** 老胡终于松口：人还活着 is no name with its value, as 视角：林舟 is. */
function isSentence({ text, words, kind }: SummaryLine): boolean {
  if (MARKED_RE.test(text) || /^(?:备?注|伏笔|节拍|[A-Za-z]+$)/.test(kind)) return false;
  return kind.length > LONGEST_NAME || /[。！？!?…”]$/.test(words);
}

function asPlot(line: SummaryLine): SummaryLine {
  return { ...line, letters: lettersOf(line.words), kind: "" };
}

/** What happens in the chapter, without what the author noted below it. Some plan in points, or give each line a name. */
export function plotLines(summary: string): string[] {
  // Of thousands of chapters at a time, most lines are marked.
  const plain = summary.replace(/^(?:>|-\s?(?:节拍|伏笔)).*\n?/gm, "");
  const plot = summaryLines(plain).filter(({ letters, kind }) => letters && !kind);
  // 他要做三件事： has them below it.
  if (plot.length > 0 && !/[：:]\s*$/.test(plot.at(-1)?.text ?? "")) return plot.map(({ letters }) => letters);
  const prose = splitChapterSummary(summary).prose.split("\n");
  return prose
    .filter((line) => !NOTE_RE.test(line))
    .map(lettersOf)
    .filter(Boolean);
}
