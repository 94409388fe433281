/** "outline-drift.md": planned chapters that no longer fit what has been written. Each check writes the report anew. */
import { DRIFT_KINDS, type DriftKind, NO_DRIFT_MARKER } from "../../project/review/report-terms.ts";
import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";
import type { Folding } from "../../text/folded-lines.ts";
import { plainChoice } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { withoutMark } from "../../text/list-marks.ts";

export interface DriftItem {
  chapterIndex: number;
  kind: DriftKind;
  /** What happened, and which part of the plan it overtook. */
  detail: string;
  suggestion: string;
}

interface DriftReport {
  /** First chapter of the compared recap. */
  recapFrom: number;
  checkedThrough: number;
  /** Planned chapters that were compared. */
  upcomingCount: number;
  totalPending: number;
  items: readonly DriftItem[];
}

export function renderDriftReport(report: DriftReport): string {
  const { recapFrom, checkedThrough, upcomingCount, totalPending, items } = report;
  const found =
    items.length === 0
      ? ["## 漂移清单", "", "本次检测未发现漂移：后续梗概与已写剧情一致。"]
      : [
          `## 漂移清单（${items.length} 处）`,
          "",
          ...items.map(
            ({ chapterIndex, kind, detail, suggestion }) =>
              `- 第${chapterIndex}章｜${kind}｜${detail}｜建议：${suggestion}`,
          ),
        ];
  return [
    "# 正文↔大纲漂移检测",
    "",
    `> 检测范围：已写至第 ${checkedThrough} 章（本次对照第 ${recapFrom}~${checkedThrough} 章已写剧情 × 后续 ${upcomingCount} 章梗概，未写共 ${totalPending} 章）`,
    "> 只报不改：列出的后续梗概请人工微调（或走 AI 卷补丁）；本报告每次检测整份重写。",
    "",
    ...found,
    "",
    "",
  ].join("\n");
}

/** The findings in a reply, or in the report made of it, by chapter. */
export function parseDriftLines(text: string): DriftItem[] {
  return splitLines(text)
    .flatMap((line) => readItem(line) ?? [])
    .sort((a, b) => a.chapterIndex - b.chapterIndex);
}

/** For a finding that says nothing of what to do. */
const DEFAULT_SUGGESTION = "照已写剧情改这一章的梗概";

const CHAPTER_RE = new RegExp(`^第\\s?(${NUMERAL_PATTERN})(?:[~～—-]第?${NUMERAL_PATTERN})?\\s?章`);

const ENTRY_RE = new RegExp(`${CHAPTER_RE.source}\\s?(?:《[^《》]*》\\s?)?(?:[：:｜|]|$)`);

/** The parts of a finding may stand below its chapter. */
export const DRIFT_FOLDING: Folding = { between: "｜", standsAlone: (line) => ENTRY_RE.test(line) };

/** The parts of a finding may have labels. */
const LABEL_RE = /^(?:类型|类别|判定|说明|建议)\s?[：:]\s?/;

/** Cut at its bars: one pattern for the whole line takes minutes over a long row of blanks. */
function readItem(written: string): DriftItem | undefined {
  // A row of a table has a bar at each end, too.
  const line = written.trim().replace(/^\||\|$/g, "");
  const [first, second, third] = [...line.matchAll(/[｜|]/g)].map(({ index }) => index);
  if (first === undefined || second === undefined) return undefined;
  const part = (start: number, end?: number) => line.slice(start, end).trim().replace(LABEL_RE, "");
  // Models copy the title along, 第12章《夜雨》, or have one finding for two chapters, 第12~13章.
  const chapter = CHAPTER_RE.exec(withoutMark(part(0, first)))?.[1];
  const wanted = plainChoice(part(first + 1, second), DRIFT_KINDS);
  const kind = DRIFT_KINDS.find((name) => name === wanted);
  const detail = part(second + 1, third);
  const advice = third === undefined ? "" : part(third + 1);
  if (!chapter || !kind || !detail) return undefined;
  const suggestion = advice.trim() || DEFAULT_SUGGESTION;
  return { chapterIndex: parseChineseNumber(chapter) ?? 0, kind, detail, suggestion };
}

const NAMED_CHAPTER_RE = new RegExp(`第\\s?${NUMERAL_PATTERN}\\s?章`);
const NAMED_KIND_RE = new RegExp(`^[^无没未不]*(?:${DRIFT_KINDS.join("|")})`);

/** 无漂移, and no line beside it that speaks of a chapter's conflict: such a line is a finding that couldn't be read. */
export function saysNoDrift(reply: string): boolean {
  const speaksOfDrift = (line: string) =>
    NAMED_CHAPTER_RE.test(line) && line.split(/[，。；,;]/).some((clause) => NAMED_KIND_RE.test(clause));
  return reply.includes(NO_DRIFT_MARKER) && !splitLines(reply).some(speaksOfDrift);
}

/** `checkedThrough` is 0 for a text that is no report. */
export function parseDriftReport(text: string): { checkedThrough: number; items: DriftItem[] } {
  const [, chapter = "0"] = /已写至第\s*([0-9]+)\s*章/.exec(text) ?? [];
  return { checkedThrough: Number(chapter), items: parseDriftLines(text) };
}
