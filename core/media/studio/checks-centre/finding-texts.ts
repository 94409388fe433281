/** What findings say in words, and what a model is told to do about them. */
import { INSTRUCTION_MAX } from "../../../ai/author-text.ts";
import type { ConsistencyIssue } from "../../../project/review/check-issue.ts";
import type { ReviewIssueState, StudioState } from "../../../studio/studio-protocol.ts";
import { splitLines } from "../../../text/lines.ts";
import { collapseBlanks } from "../../../text/one-line.ts";
import { cutToLength, truncateWithEllipsis } from "../../../text/word-count.ts";

const LISTED_MAX = 10;
const MESSAGE_MAX = 120;
const SUMMARY_LENGTH = 46;

const KEEP_THE_REST = "其余内容（情节、人物、文风）保持不变：";

export function issueInstruction({ problem, advice }: ReviewIssueState): string {
  return `请按下面这条体检意见修改本章，${KEEP_THE_REST}\n问题：${problem}\n建议：${advice}`;
}

/** As many whole opinions as an instruction may hold: half a list would end in the middle of one. */
export function chapterInstruction(issues: readonly ReviewIssueState[]): string {
  const lead = (count: number) => `请按下面 ${count} 条体检意见修改本章，${KEEP_THE_REST}`;
  const items = issues.map(
    ({ dimension, title, problem, advice }, at) =>
      `\n${at + 1}. 【${dimension}】${title}\n问题：${problem}\n建议：${advice}`,
  );
  let count = 0;
  let length = lead(items.length).length;
  for (const item of items) {
    length += item.length;
    if (length > INSTRUCTION_MAX) break;
    count++;
  }
  return cutToLength(lead(Math.max(1, count)) + items.slice(0, Math.max(1, count)).join(""), INSTRUCTION_MAX);
}

/** In the order of the book, with what was found in each chapter. */
export function messagesByChapter(issues: readonly ConsistencyIssue[]): Map<number, string[]> {
  const byChapter = new Map<number, string[]>();
  for (const { message, occurrences } of issues) {
    for (const chapter of new Set(occurrences.map((place) => place.chapter))) {
      if (chapter < 1) continue;
      const messages = byChapter.get(chapter);
      if (messages) messages.push(message);
      else byChapter.set(chapter, [message]);
    }
  }
  return new Map([...byChapter].sort(([a], [b]) => a - b));
}

export function consistencyInstruction(messages: readonly string[]): string {
  const listed = messages.slice(0, LISTED_MAX).map((message, at) => `${at + 1}. ${cutToLength(message, MESSAGE_MAX)}`);
  return ["请修复以下一致性问题，其余内容（情节、人物、文风）保持不变：", ...listed].join("\n");
}

/** The ids of findings are made of their kind and what they are about. */
export function readableIssueLabel(id: string): string {
  const colon = id.indexOf(":");
  if (colon < 1) return id;
  const [kind, rest] = [id.slice(0, colon), id.slice(colon + 1)];
  if (kind === "drift") return `写法漂移「${rest}」`;
  if (kind === "resurrection") return `疑似复活「${rest}」`;
  if (kind !== "health") return id;
  const [chapter, title] = rest.split(":");
  return title === undefined ? "体检意见（已不在报告中）" : `第${chapter}章 ${title}（已不在报告中）`;
}

/** Whether the archive lists any event to check the book against. */
export function fandomEventsFilled(archive: string): boolean {
  const lines = splitLines(archive);
  const start = lines.findIndex((line) => /^##\s*原作关键事件/.test(line));
  if (start < 0) return false;
  const body = lines.slice(start + 1);
  const end = body.findIndex((line) => /^##\s/.test(line));
  return body.slice(0, end < 0 ? undefined : end).some((line) => line.trimStart().startsWith("-"));
}

export function continuitySummary({ chapterIndex, slots }: StudioState["continuityCard"]): string {
  const line = slots.find(({ lines }) => lines.length > 0)?.lines[0] ?? "";
  return truncateWithEllipsis(collapseBlanks(line), SUMMARY_LENGTH) || `第${chapterIndex}章 · 点开看五栏速览`;
}

/** Most findings only tell; a few hold the author up before a text goes into the book. */
export function blockingNote({ rule, blocking }: StudioState["checkPolicy"]): string {
  if (blocking.length === 0) return "";
  return `本页只有 ${blocking.length} 处会拦你：${blocking.join(" / ")}。${rule || "新增检查默认只报不改。"}`;
}
