/** Replies that tell an author what is read now, and why. */

import { parseRankScanReport } from "../../core/market/hot-list/hot-list-reply.ts";
import { hotListReply } from "../../core/market/hot-list/scan-hot-list.ts";
import { RANK_SCAN_ROLE } from "../../core/market/hot-list/scan-prompt.ts";
import { extractTeardownInsight, parseTeardownPlot } from "../../core/market/web-teardown/teardown-insight.ts";
import { RANK_TEARDOWN_ROLE, rankTeardownRole } from "../../core/market/web-teardown/teardown-prompt.ts";
import { tidyReply } from "../../core/text/generated-document.ts";
import type { ReplySample } from "./reply-sample.ts";

/**
 * Pairs a hot list and two book teardowns with the records that the market readers make of them.
 * The hot list is cleaned by hotListReply and then parsed, while both teardowns go through
 * readTeardown, which parses the plot section in a second step. In the hot list the first book
 * names no author or platform, and the second has no hook and 无 for its source; the record leaves
 * such fields out.
 */
export const HOT_LIST_REPLY = `## 榜单速览
番茄女频这阵子古言在涨，悬疑稳住了。

## 热门书目
- 《甲书》｜题材：古言｜亮点：退婚当天反手验货｜来源：https://x.test/a
- 《乙书》｜作者：阿丙｜平台：番茄｜题材：悬疑｜来源：无`;

/** The sections that a report can't do without, and no more in them than a reader of the web might find. */
export const SHORT_TEARDOWN_REPLY = `## 题材定位与差异化
- 赛道与标签：都市异能、重生

## 金手指与爽点结构
- 金手指公式：看见旧主人，用一次丢一段记忆

## 黄金三章与卖点
当铺里第一件东西就会说话。

## 可借鉴灵感清单
- 3 章之内让第一个客人付出代价`;

/**
 * Its second section has another heading and other labels than the short teardown, yet fills the
 * same fields: 核心钩子 goes to mechanism, 兑现类型 to payoff and 与题材耦合点 to coupling. The plot heading
 * carries a remark in brackets, and the section must be found all the same.
 */
const EMOTION_TEARDOWN_REPLY = `## 题材定位与差异化
- 赛道与标签：古言

## 情感钩子与情绪结构
- 核心钩子：被休那天救了他的命
- 兑现类型：护短、掉马
- 与题材耦合点：休书能撕，名声撕不掉

## 黄金三章与卖点
休书写到一半，圣旨到了。

## 可借鉴灵感清单
- 让旁人先看出他动心

## 情节结构拆解（只写结构，不写桥段）
- 开篇钩子类型：情绪
- 前 10 章推进序列：第1章立关系，第3章头一回试探
- 卷级转折模板：休书作废、身份揭晓；卷末高潮类型：当众认亲
- 兑现间距：3 章一次小兑现
- 情绪曲线：甜 → 虐 → 回暖
- 可复用结构公式：先欠人情，再还真心

## 读者知道的和角色知道的
- 秘密：她是当年的医女｜实际第1章｜读者第2章｜角色（王爷）第9章｜效果：读者替他急`;

/**
 * The title 某书 is handed in and not read from the reply, which is why both records have it.
 */
const readTeardown = (reply: string) => {
  // The plot section comes out as plain text; taking it from the rest lets the parsed plot stand
  // in its place.
  const { plotStructure, ...insight } = extractTeardownInsight(tidyReply(reply), "某书");
  // One line can fill two plot fields: volumeTurns keeps all of 休书作废、身份揭晓；卷末高潮类型：当众认亲, and
  // climaxTypes gets just 当众认亲.
  return { ...insight, plot: parseTeardownPlot(plotStructure) };
};
/**
 * What the plot parser makes of no text, for the teardown without a plot section. Since the record
 * is computed by that same parser, the sample shows that the section was found missing but doesn't
 * fix what an empty plot looks like.
 */
const NO_PLOT = parseTeardownPlot("");

export const MARKET_SAMPLES: readonly ReplySample[] = [
  {
    name: "RANK_SCAN_ROLE",
    prompt: RANK_SCAN_ROLE,
    fixedWords: ["## 榜单速览", "## 热门书目", "- 《书名》｜作者：", "｜平台：", "｜题材：", "｜亮点：", "｜来源："],
    reply: HOT_LIST_REPLY,
    // The empty rawText comes after the spread and so replaces the parser's own value. The record
    // fixes the parsed fields and leaves the raw text open.
    read: (reply) => ({ ...parseRankScanReport(hotListReply(reply)), rawText: "" }),
    record: {
      overview: "番茄女频这阵子古言在涨，悬疑稳住了。",
      entries: [
        { title: "甲书", genre: "古言", hook: "退婚当天反手验货", source: "https://x.test/a" },
        { title: "乙书", author: "阿丙", platform: "番茄", genre: "悬疑" },
      ],
      unparsed: false,
      rawText: "",
    },
  },
  {
    name: "RANK_TEARDOWN_ROLE",
    prompt: RANK_TEARDOWN_ROLE,
    fixedWords: [
      "## 题材定位与差异化",
      "- 赛道与标签：",
      "## 金手指与爽点结构",
      "- 金手指公式：",
      "- 爽点类型：",
      "- 与题材耦合点：",
      "## 黄金三章与卖点",
      "## 可借鉴灵感清单",
      "## 情节结构拆解",
      "- 前 10 章冲突序列：",
      "- 爽点/兑现间距：",
    ],
    reply: SHORT_TEARDOWN_REPLY,
    read: readTeardown,
    record: {
      title: "某书",
      positioning: "- 赛道与标签：都市异能、重生",
      mechanism: "看见旧主人，用一次丢一段记忆",
      payoff: "",
      coupling: "",
      opening: "当铺里第一件东西就会说话。",
      inspirations: ["3 章之内让第一个客人付出代价"],
      dualTimeline: [],
      plot: NO_PLOT,
    },
  },
  {
    name: "rankTeardownRole, for a romance",
    prompt: rankTeardownRole("古言"),
    fixedWords: [
      "## 情感钩子与情绪结构",
      "- 核心钩子：",
      "- 兑现类型：",
      "- 开篇钩子类型：",
      "- 前 10 章推进序列：",
      "- 卷级转折模板：",
      "卷末高潮类型：",
      "- 兑现间距：",
      "- 情绪曲线：",
      "- 可复用结构公式：",
      "## 不建议模仿",
      "## 还不确定的地方",
      "## 读者知道的和角色知道的",
      "- 秘密：…｜实际第x章｜读者第x章｜角色（谁）第x章｜效果：…",
    ],
    reply: EMOTION_TEARDOWN_REPLY,
    read: readTeardown,
    record: {
      title: "某书",
      positioning: "- 赛道与标签：古言",
      mechanism: "被休那天救了他的命",
      payoff: "护短、掉马",
      coupling: "休书能撕，名声撕不掉",
      opening: "休书写到一半，圣旨到了。",
      inspirations: ["让旁人先看出他动心"],
      dualTimeline: [
        { secret: "她是当年的医女", actual: "第1章", reader: "第2章", character: "第9章", effect: "读者替他急" },
      ],
      plot: {
        openingHooks: "情绪",
        conflictSequence: "第1章立关系，第3章头一回试探",
        volumeTurns: "休书作废、身份揭晓；卷末高潮类型：当众认亲",
        climaxTypes: "当众认亲",
        payoffSpacing: "3 章一次小兑现",
        emotionCurve: "甜 → 虐 → 回暖",
        formulas: "先欠人情，再还真心",
      },
    },
  },
];
