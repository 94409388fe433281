/** The first ledgers of a new book, drawn from its story line before a chapter is written. */
import { parseSynopsis } from "../../project/bible/storyline.ts";
import {
  EXPECTATION_COLUMNS,
  EXPECTATION_KINDS,
  EXPECTATION_LEDGER_NAME,
  type VolumeHookBrief,
} from "../../project/ledgers/expectations.ts";
import { FORESHADOW_FIELD_LABELS, FORESHADOW_LEDGER_TITLE } from "../../project/ledgers/foreshadow-ledger.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { cutToLength } from "../../text/word-count.ts";
import type { Prompt } from "../prompt.ts";
import { CLUE_TITLE_RULE, PLAIN_LABEL_RULE } from "./ledger-formats.ts";
import { section } from "./user-sections.ts";

const WRITTEN_CHAPTERS = "已写各章提要";
const VOLUME_BRIEF_CHARS = 200;
const VOLUME_HOOK_CHARS = 160;

const { status, plantedAt, lastMentionAt, resolvedAt, related, content } = FORESHADOW_FIELD_LABELS;

export const FORESHADOW_SEED_ROLE = [
  "你是资深网文主编，把故事主线里的关键转折与伏笔展开成伏笔与悬念台账。",
  "",
  "台账的样子：",
  "",
  FORESHADOW_LEDGER_TITLE,
  "",
  "## 伏笔：标题",
  `- ${status}：埋设`,
  `- ${plantedAt}：`,
  `- ${lastMentionAt}：`,
  `- ${resolvedAt}：`,
  `- ${related}：`,
  `- ${content}：`,
  "",
  "输出要求：",
  `- 一条一节，六行都要有；悬念的标题行写「## 悬念：标题」。${CLUE_TITLE_RULE}。「伏笔一」这种标题不行。`,
  `- 「${plantedAt}」是计划埋下的那一章，「${resolvedAt}」是计划兑现或揭开的那一章。只写数字，如 12；定不下来就留空。`,
  `- 「${status}」写埋设，「${lastMentionAt}」留空；只有附了「${WRITTEN_CHAPTERS}」时，才按那里的说明改。「${related}」写牵涉到的主要人物，可以留空。`,
  `- 「${content}」用一句话说清谜面是什么，将来怎么兑现。`,
  PLAIN_LABEL_RULE,
  "- 条目跟着主线列出的转折和伏笔走，通常 3~10 条，别凭空添。",
  "- 只输出整份台账，不要解释。",
].join("\n");

/** `told` says what happens in the chapters that are written, a line each; "" while there is none. */
export function buildForeshadowSeedPrompt(synopsis: string, told = ""): Prompt {
  const user = [
    "请把下面故事主线里的关键转折与伏笔，展开成伏笔与悬念台账。",
    "",
    ...storylineSections(synopsis, "（主线未列出具体伏笔，请只依据主线梗概中明确的转折提炼）"),
    ...section(
      WRITTEN_CHAPTERS,
      told,
      `这些章已经写成，对得上的条目照实填，不再按计划写：「${plantedAt}」是实际埋下的那一章，「${lastMentionAt}」是最近提到的那一章；已经揭开的，「${status}」写回收，「${resolvedAt}」是揭开的那一章。提要里看不出来的留空，别猜。`,
    ),
    "",
    "请按约定格式输出完整台账。",
  ];
  return { system: FORESHADOW_SEED_ROLE, user: user.join("\n") };
}

function tableRow(cells: readonly string[]): string {
  return `| ${cells.join(" | ")} |`;
}

export const EXPECTATION_SEED_ROLE = [
  "你是资深网文主编，把故事主线和各卷的卷末钩子整理成一份期待线台账。台账只记读者在等什么，伏笔埋在哪里另有台账管。",
  "",
  "输出格式（严格遵守，表格列数对齐）：",
  "",
  `# ${EXPECTATION_LEDGER_NAME}`,
  "",
  tableRow(EXPECTATION_COLUMNS),
  `|${"---|".repeat(EXPECTATION_COLUMNS.length)}`,
  tableRow(["1", "父亲当年为什么认罪", "悬念", "3", "真相", "3", "15", "开", ""]),
  "",
  "表里这一行只示范写法，别抄进台账。各列这样填：",
  "- #：从 1 开始的序号",
  "- 期待：用一句具体的话写读者在等什么，「后续发展」这类空话不行",
  `- 类型：从${EXPECTATION_KINDS.join("、")}里选一个`,
  "- 开于：读者从第几章开始等，只写整数，按各卷走向和主线进度估",
  "- 承诺：读者等的是哪种兑现，例如真相、践诺、复仇、和解、得到、身份揭晓",
  "- 强度：3 贯穿全书，2 撑起一卷，1 是支线",
  "- 最迟还：最晚到第几章必须兑现，只写整数，过了就算逾期",
  `- 状态：写「开」；只有附了「${WRITTEN_CHAPTERS}」、那里看得出已经兑现的，才写「还」`,
  "- 还于：兑现的那一章，只写整数；还没兑现的留空",
  "",
  "硬性要求：",
  "- 条数和主线列出的转折、伏笔大致相当，通常 5~10 条，别凭空编。",
  "- 「开于」和「最迟还」宁可粗估，别留空。",
  "- 至少有一条全书级的期待（强度 3），「最迟还」要排到开它的那一卷之后。",
  "- 单元格里别出现竖线。",
  "- 只输出整份台账，不要解释。",
].join("\n");

/** `plannedTotal` is the book's length in chapters; 0 when nobody knows it yet. `told` as for the clues. */
export function buildExpectationSeedPrompt(
  synopsis: string,
  volumes: readonly VolumeHookBrief[] = [],
  plannedTotal = 0,
  told = "",
): Prompt {
  const user = [
    "请把下面故事主线里的关键转折与各卷卷末钩子，整理成一份期待线台账。",
    "",
    ...storylineSections(synopsis, "（主线未列出具体转折，请只依据主线梗概中明确的悬念提炼）"),
  ];
  if (volumes.length > 0) user.push("", "## 各卷走向与卷末钩子（读者被留在哪）", ...volumes.flatMap(volumeLines));
  if (plannedTotal > 0) user.push("", "## 全书规模", `全书计划约 ${plannedTotal} 章，「最迟还」按这个上限估。`);
  user.push(
    ...section(
      WRITTEN_CHAPTERS,
      told,
      "这些章已经写成：「开于」写读者真正开始等的那一章；已经兑现的，「状态」写「还」，「还于」写兑现的那一章；还没兑现的，「最迟还」排在已写的章后面。",
    ),
    "",
    "请按约定格式输出完整台账。",
  );
  return { system: EXPECTATION_SEED_ROLE, user: user.join("\n") };
}

/** Without turning points the story line itself goes along: with nothing to go by, the model would invent. */
function storylineSections(synopsis: string, withoutTurningPoints: string): string[] {
  const { turningPoints, mainline } = parseSynopsis(synopsis);
  const lines = ["## 故事主线 · 关键转折与伏笔", turningPoints || withoutTurningPoints];
  if (!turningPoints && mainline) lines.push("", "## 故事主线 · 主线梗概", mainline);
  return lines;
}

function volumeLines({ no, title, brief, lastHook }: VolumeHookBrief): string[] {
  const direction = cutToLength(collapseBlanks(brief), VOLUME_BRIEF_CHARS);
  const lines = [`- 第${no}卷「${title}」：${direction || "（未写）"}`];
  if (lastHook) lines.push(`  卷末钩子：${cutToLength(lastHook, VOLUME_HOOK_CHARS)}`);
  return lines;
}
