/** Has the first volume held against what its development pack promised. */

import type { Prompt } from "../../../craft/prompt.ts";
import { coverageLines, type PayoffPrecheck } from "../../payoff/precheck.ts";
import type { DevPackPromise } from "../../payoff/promises.ts";

export const PAYOFF_CHECK_ROLE = [
  "你是连载的责任编辑，来做一次承诺兑现核对：开发包许下的，第一卷正文兑现了多少。只核对，不改写，不添章，不评文笔，只看每条承诺兑没兑现。",
  "",
  "## 核对纪律",
  "1. 只查给出的清单，一条给一个状态；别合并，别跳过，别添承诺。",
  "2. 证据从节选里逐字抄一句，不超过 40 字，带上章号；找不到就写「未找到」。",
  "3. 材料只有每章的头尾，中段你没看见。拿不准就写「无法判断」，别编剧情。",
  "4. 正文把承诺改了（换了目标、机制或关系），状态写「改承诺」，不算兑现。",
  "5. 开发包没写到的方面（比如没有世界规则）不扣分，只在「怎么补」里说缺哪份材料。",
  "",
  "## 状态口径",
  "- 已兑现：有一件明确的情节，把承诺办到了。",
  "- 部分兑现：方向对，缺关键一步：代价没付，后果没写，关系没变。",
  "- 未兑现：已写的章里没有影子。",
  "- 无法判断：相关的章还没写，或者节选里看不到证据。",
  "",
  "## 输出格式（严格遵守，标题逐字照用）",
  "",
  "## 结论",
  "判定：兑现 / 部分兑现 / 承诺漂移",
  "- 兑现：N 条",
  "- 部分兑现：N 条",
  "- 未兑现：N 条",
  "",
  "## 逐条核对",
  "### <编号>. <标签，照清单抄>",
  "- 承诺：<一句话复述>",
  "- 状态：<已兑现 / 部分兑现 / 未兑现 / 无法判断，选一个>",
  "- 证据：<第 N 章「不超过 40 字的原文」，或「未找到」>",
  "- 怎么补：<在哪一章，补哪个动作；已兑现写「不用补」>",
  "",
  "## 最该补的三件事",
  "1. <先补哪条承诺，在哪一章，用什么动作>",
  "2. <……>",
  "3. <……>",
  "",
  "判定三选一，N 换成条数；尖括号连同里面的说明，都换成实际内容。清单有几条，就写几节，编号连着，一个不少。",
].join("\n");

interface PayoffRequest {
  title: string;
  promises: readonly DevPackPromise[];
  precheck: PayoffPrecheck;
  /** Excerpts of the written chapters; may be empty. */
  evidence: string;
}

const MISSING_CHAPTERS_SHOWN = 12;

export function buildPayoffCheckPrompt({ title, promises, precheck, evidence }: PayoffRequest): Prompt {
  const lines = [
    "## 作品",
    `《${title.trim() || "未命名"}》`,
    "",
    `## 承诺清单（共 ${promises.length} 条，逐条核对，编号与标签照用）`,
    ...promises.map(({ label, text }, at) => `${at + 1}. [${label}] ${text}`),
    "",
    "## 确定性预检（宿主机检，供参考）",
    ...precheckLines(precheck),
    "",
    "## 第一卷正文节选（每章首尾；「中略」表示中间未提供）",
    evidence || "（没有可用的正文节选：全部按「无法判断」处理）",
  ];
  return { system: PAYOFF_CHECK_ROLE, user: lines.join("\n") };
}

function precheckLines(precheck: PayoffPrecheck): string[] {
  const { planned, written, missingChapters, warnings } = precheck;
  const shown = missingChapters.slice(0, MISSING_CHAPTERS_SHOWN).join("、");
  const more = missingChapters.length > MISSING_CHAPTERS_SHOWN ? " 等" : "";
  return [
    `- 第一卷计划 ${planned} 章，已写 ${written} 章`,
    ...(missingChapters.length ? [`- 未写章节：${shown}${more}`] : []),
    ...coverageLines(precheck),
    ...warnings.map((warning) => `- ${warning}`),
  ];
}
