/** The statement on the use of AI that platforms ask for, drawn from what the book itself has on record. */
import type { UsageLedger } from "../../../../core/ai/usage/ledger.ts";
import { summarizeUsage } from "../../../../core/ai/usage/summary.ts";
import { isActiveDay, type WritingStats } from "../../../../core/project/stats/writing-stats.ts";
import { formatThousands } from "../../../../core/text/number-format.ts";
import { type ExportChapter, totalWords } from "../chapter-text.ts";

/**
 * Joins fixed wording with two computed blocks: `modelLines` draws on the ledger, `writingLines`
 * on the daily statistics. The blank strings between them become the empty lines that Markdown
 * needs around headings and lists.
 */
export function aiUsageStatement(
  title: string,
  ledger: UsageLedger,
  stats: WritingStats,
  written: readonly ExportChapter[],
): string {
  // A book that was written by hand must not declare anything else.
  const isOnRecord = summarizeUsage(ledger).models.length > 0 || Object.values(stats.days).some(({ ai }) => ai > 0);
  // One model in the ledger or one day with AI words above 0 is enough for the declaration.
  // Otherwise the paragraph begins directly with the sentence on the records.
  const declaration = isOnRecord ? "本书在创作过程中使用了 AI 辅助。" : "";
  return [
    `# AI 使用说明 ·《${title}》`,
    "",
    `${declaration}以下调用记录由写作工具「墨灯」在本机自动统计，`,
    "供投稿平台声明、版权留痕或合规自查参考；具体声明方式以平台要求为准。",
    "",
    "## 作者声明（请按实际情况修改）",
    "",
    "- AI 参与范围：构思 / 起草 / 修改建议 / 资料整理（保留适用项，删除不适用项）；",
    "- 所有写入正文的内容均经作者核对后定稿，作者对全书内容、观点与版权承担责任。",
    "",
    "## 模型调用记录",
    "",
    ...modelLines(ledger),
    "",
    "## 写作记录",
    "",
    `- 已成章：${written.length} 章，约 ${formatThousands(totalWords(written))} 字；`,
    ...writingLines(stats),
    "",
    "## 作者补充声明",
    "",
    "- 投稿平台 / 日期：",
    "- AI 参与范围（如：仅大纲与设定 / 部分章节初稿 / 仅润色建议）：",
    "- 其他需要说明的事项：",
    "",
  ].join("\n");
}

function modelLines(ledger: UsageLedger): string[] {
  const { models, calls, totalTokens, cost } = summarizeUsage(ledger);
  if (models.length === 0) {
    return ["（本机没有 AI 调用记录：可能是纯手写项目，或项目迁移时未携带 .novel/usage.json。）"];
  }
  // The empty string after the rows ends the table; without it Markdown would take the total for
  // another row.
  return [
    "| 模型 | 调用次数 | 输入 tokens | 输出 tokens |",
    "|---|---:|---:|---:|",
    ...models.map((used) => {
      const cells = [
        used.model,
        used.calls,
        formatThousands(used.promptTokens),
        formatThousands(used.completionTokens),
      ];
      return `| ${cells.join(" | ")} |`;
    }),
    "",
    `合计：${calls} 次调用、${formatThousands(totalTokens)} tokens；按工具内置单价估算约 ¥${cost.toFixed(2)}（仅供参考）。`,
  ];
}

function writingLines({ days }: WritingStats): string[] {
  // Days without activity count neither towards the number of days nor as the earliest one. The
  // keys are sorted as text, so the first is the earliest as long as they are written year first
  // with padded numbers.
  const active = Object.keys(days)
    .filter((key) => isActiveDay(days[key]))
    .sort();
  // Adds up one figure over all days, including those that `isActiveDay` leaves out of the day
  // count.
  const sum = (part: "net" | "ai" | "manual") =>
    formatThousands(Object.values(days).reduce((words, day) => words + day[part], 0));
  // Without an active day there is no earliest one, and the bracket is dropped.
  const first = active[0] ? `（最早 ${active[0]}）` : "";
  return [
    `- 有写作记录的天数：${active.length} 天${first}；`,
    `- 工具统计净增字数：${sum("net")} 字（其中 AI 产出 ${sum("ai")} 字、手写 ${sum("manual")} 字）。`,
  ];
}
