/** The payoff check as a document that stays with the book. */

import { maskMaterialHeaders } from "../../../src/platform/book/materials.ts";
import type { PayoffReview } from "./payoff-reply.ts";
import { coverageLines, type PayoffPrecheck } from "./precheck.ts";

const MISSING_CHAPTERS_SHOWN = 12;

interface PayoffReport {
  title: string;
  /** YYYY-MM-DD. */
  date: string;
  precheck: PayoffPrecheck;
  review: PayoffReview;
}

export function renderPayoffReport({ title, date, precheck, review }: PayoffReport): string {
  const { volumeTitle, planned, written, missingChapters, warnings } = precheck;
  const missing = missingChapters.slice(0, MISSING_CHAPTERS_SHOWN).map((chapter) => `第 ${chapter} 章`);
  const more = missingChapters.length > MISSING_CHAPTERS_SHOWN ? ` 等 ${missingChapters.length} 章` : "";
  const lines = [
    `# 兑现核对：《${title.trim() || "未命名"}》`,
    "",
    `> ${date} · ${volumeTitle} · 已写 ${written}/${planned} 章 · 模型核对（正文为每章首尾节选）`,
    "",
    "## 确定性预检",
    "",
    `- 第一卷：已写 ${written}/${planned} 章`,
    ...(missing.length ? [`- 未写章节：${missing.join("、")}${more}`] : []),
    ...coverageLines(precheck),
    ...warnings.map((warning) => `- 提醒：${warning}`),
    "",
    "## 模型核对",
    "",
    review.raw || "（模型没有返回可解析的内容）",
  ];
  // Only our own first line says what kind of material this is.
  const text = `分类：兑现核对\n\n${maskMaterialHeaders(lines.join("\n"))}`;
  return `${text.replace(/\n{3,}/g, "\n\n").trim()}\n`;
}
