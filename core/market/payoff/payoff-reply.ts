/** Reads which promises of the development pack the first volume has kept. */

import { splitLines } from "../../text/lines.ts";
import { listItem, withoutMark, withoutPictures } from "../../text/list-marks.ts";
import {
  findLabelValue,
  labelledListLines,
  linesWithoutBold,
  nestedReplySection,
  stripReplyFence,
} from "../topic/reply-reading.ts";

type PayoffStatus = "kept" | "partial" | "missed" | "unknown";

interface PayoffItem {
  /** Counted from 1. */
  no: number;
  label: string;
  promise: string;
  status: PayoffStatus;
  evidence: string;
  fix: string;
}

export interface PayoffReview {
  verdict: "kept" | "partial" | "drift" | "unknown";
  /** Numbers of promises. */
  counts: { kept: number; partial: number; missed: number };
  items: PayoffItem[];
  /** What to make up for first. */
  priorities: string[];
  raw: string;
  parsed: boolean;
}

const ITEMS_MIN = 3;
const PRIORITIES_MAX = 3;

export function parsePayoffReview(reply: string): PayoffReview {
  const raw = stripReplyFence(reply);
  const lines = linesWithoutBold(raw);
  const items = payoffItems(lines);
  const verdict = payoffVerdict(lines);
  const count = (status: PayoffStatus) => items.filter((item) => item.status === status).length;
  // Below each there may be how.
  const priorities = splitLines(nestedReplySection(lines, "最该补的三件事")).flatMap((line) =>
    /^\s/.test(line) ? [] : listItem(line) || [],
  );
  return {
    verdict,
    counts: { kept: count("kept"), partial: count("partial"), missed: count("missed") },
    items,
    priorities: priorities.slice(0, PRIORITIES_MAX),
    raw,
    parsed: verdict !== "unknown" && items.length >= ITEMS_MIN,
  };
}

function payoffVerdict(lines: readonly string[]): PayoffReview["verdict"] {
  const line = lines.find((candidate) => /判定[：:]/.test(candidate)) ?? "";
  const text = line.slice(line.search(/判定[：:]/) + 3).trim();
  if (text.includes("部分")) return "partial";
  if (/漂移|跑偏|换题/.test(text) || isBroken(text)) return "drift";
  return /兑现|守住了/.test(text) ? "kept" : "unknown";
}

function payoffItems(lines: readonly string[]): PayoffItem[] {
  const blocks: { label: string; lines: string[] }[] = [];
  for (const line of lines) {
    const title = /^###\s(.*)$/s.exec(line)?.[1];
    if (title !== undefined) {
      blocks.push({ label: promiseLabel(title), lines: [] });
    } else blocks.at(-1)?.lines.push(line);
  }
  return blocks
    .filter(({ label }) => label)
    .map(({ label, lines: body }, at) => {
      const fields = labelledListLines(body);
      return {
        no: at + 1,
        label,
        promise: findLabelValue(fields, /^承诺$/),
        status: payoffStatus(findLabelValue(fields, /^(?:状态|兑现情况)$/)),
        evidence: findLabelValue(fields, /^证据$/),
        fix: findLabelValue(fields, /^(?:怎么补|如何补|补法)$/),
      };
    });
}

/** "1. [黄金三章] ✅", as the request lists them. */
function promiseLabel(title: string): string {
  const label = withoutPictures(withoutMark(title));
  return /^[[【]([^[\]【】]+)[\]】]/.exec(label)?.[1]?.trim() ?? label;
}

function payoffStatus(text: string): PayoffStatus {
  if (/无法判断|不确定|看不到|没给到/.test(text)) return "unknown";
  if (text.includes("部分")) return "partial";
  if (isBroken(text) || /未做到|缺失/.test(text)) return "missed";
  return /兑现|做到了/.test(text) ? "kept" : "unknown";
}

/** "没有兑现" and "改承诺" hold the words of a kept promise. */
function isBroken(text: string): boolean {
  const [before, ...kept] = text.split("兑现");
  const clause = before?.split(/[，。；、：,;:（(]/).at(-1) ?? "";
  return text.startsWith("改承诺") || (kept.length > 0 && /[未没不]/.test(clause));
}

export function validatePayoffReview({ parsed, items }: PayoffReview): string[] {
  const warnings: string[] = [];
  if (!parsed) warnings.push("核对结果解析不完整：已保留原文，可按原文手动判断。");
  if (items.length > 0 && items.length < ITEMS_MIN) {
    warnings.push(`只核对了 ${items.length} 条承诺：覆盖不足，建议重跑或补全开发包。`);
  }
  if (items.some(({ status }) => status === "unknown")) {
    warnings.push("有承诺没给出明确状态：按「证据」自己判断，别当成已兑现。");
  }
  if (items.some(({ evidence }) => !evidence)) warnings.push("有承诺没引用原文证据：这类结论只当线索。");
  return warnings;
}
