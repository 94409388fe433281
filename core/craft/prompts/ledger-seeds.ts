/** The first ledger of a new book, drawn from its story line before a chapter is written. */
import { parseSynopsis } from "../../project/bible/storyline.ts";
import {
  EXPECTATION_COLUMNS,
  EXPECTATION_KINDS,
  EXPECTATION_LEDGER_NAME,
  type VolumeHookBrief,
} from "../../project/ledgers/expectations.ts";
import { cutToLength } from "../../text/word-count.ts";
import type { Prompt } from "../prompt.ts";

const VOLUME_BRIEF_CHARS = 200;
const VOLUME_HOOK_CHARS = 160;

function tableRow(cells: readonly string[]): string {
  return `| ${cells.join(" | ")} |`;
}

export const EXPECTATION_SEED_ROLE = [
  "你是资深网文主编，要把故事主线和各卷的卷末钩子整理成一份期待线台账。台账记的是读者在等什么，不是伏笔埋在哪里。",
  "",
  "输出格式（严格遵守，表格列数对齐）：",
  "",
  `# ${EXPECTATION_LEDGER_NAME}`,
  "",
  tableRow(EXPECTATION_COLUMNS),
  `|${"---|".repeat(EXPECTATION_COLUMNS.length)}`,
  tableRow(["1", "父亲当年为什么认罪", "悬念", "3", "真相", "3", "15", "开", ""]),
  "",
  "表里这一行只示范写法，不要抄进台账。各列这样填：",
  "- #：从 1 开始的序号",
  "- 期待：用一句具体的话写读者在等什么，不写「后续发展」这类空话",
  `- 类型：从${EXPECTATION_KINDS.join("、")}里选一个`,
  "- 开于：读者从第几章开始等，只写整数，按各卷走向和主线进度估算",
  "- 承诺：读者等的是哪种兑现，例如真相、践诺、复仇、和解、得到、身份揭晓",
  "- 强度：3 贯穿全书，2 撑起一卷，1 是支线",
  "- 最迟还：最晚到第几章必须兑现，只写整数，过了就算逾期",
  "- 状态：一律写「开」",
  "- 还于：留空",
  "",
  "硬性要求：",
  "- 条数和主线列出的转折、伏笔大致相当，通常 5~10 条，不凭空编造",
  "- 每条都要有章号范围：「开于」和「最迟还」宁可粗估，也不要留空",
  "- 至少有一条全书级的期待（强度 3），并且跨过卷末还没有还",
  "- 单元格里不要出现竖线",
  "- 只输出整份台账，不要解释",
].join("\n");

/** `plannedTotal` is the book's length in chapters; 0 when nobody knows it yet. */
export function buildExpectationSeedPrompt(
  synopsis: string,
  volumes: readonly VolumeHookBrief[] = [],
  plannedTotal = 0,
): Prompt {
  const { turningPoints, mainline } = parseSynopsis(synopsis);
  const user = [
    "请把下面故事主线里的关键转折与各卷卷末钩子，整理成一份期待线台账。",
    "",
    "## 故事主线 · 关键转折与伏笔",
    turningPoints || "（主线未列出具体转折，请只依据主线梗概中明确的悬念提炼）",
  ];
  // Without it the model would have nothing to go by, and invent.
  if (!turningPoints && mainline) user.push("", "## 故事主线 · 主线梗概", mainline);
  if (volumes.length > 0) user.push("", "## 各卷走向与卷末钩子（读者被留在哪）", ...volumes.flatMap(volumeLines));
  if (plannedTotal > 0) user.push("", "## 全书规模", `全书计划约 ${plannedTotal} 章，「最迟还」按这个上限估。`);
  user.push("", "请按约定格式输出完整台账。");
  return { system: EXPECTATION_SEED_ROLE, user: user.join("\n") };
}

function volumeLines({ no, title, brief, lastHook }: VolumeHookBrief): string[] {
  const direction = cutToLength(brief.trim().replace(/\s+/g, " "), VOLUME_BRIEF_CHARS);
  const lines = [`- 第${no}卷「${title}」：${direction || "（未写）"}`];
  if (lastHook) lines.push(`  卷末钩子：${cutToLength(lastHook, VOLUME_HOOK_CHARS)}`);
  return lines;
}
