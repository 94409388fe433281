/** Replies that make up the story bible. */

import {
  CHARACTER_CARD_ROLE,
  CHARACTERS_ROSTER_ROLE,
  PREMISE_ROLE,
  SYNOPSIS_ROLE,
} from "../../core/craft/prompts/bible-roles.ts";
import { buildWorldRole } from "../../core/craft/prompts/world-role.ts";
import { takeCardBody } from "../../core/planning/bible/card-writing.ts";
import { rosterLines } from "../../core/planning/bible/generate-characters.ts";
import { sanitizePremiseDraft } from "../../core/planning/premise/premise-draft.ts";
import { parseCastOverview, replaceCastOverview } from "../../core/project/bible/cast-overview.ts";
import { relationLineNames } from "../../core/project/bible/character-cards.ts";
import { parsePremise } from "../../core/project/bible/premise.ts";
import { splitDocCards } from "../../core/project/bible/setting-cards.ts";
import { parseSynopsis, storylineTemplate } from "../../core/project/bible/storyline.ts";
import { generatedSections } from "../../core/text/generated-document.ts";
import type { ReplySample } from "./reply-sample.ts";

const MAINLINE = `林舟回乡奔丧，发现族谱上没有自己。

卷级转折表：
- 族中无名 → 翻出认罪书 → 再也当不成外人 → 落款的日子，父亲已经死了`;

const CARD = `## 林舟

- 身份：守祠人的儿子
- 弧光：先信规矩，后信自己

### 性格
欠人的，当天就要还。

### 与其他人的关系
- 林舟 → 林远山：替他守着一句谎话
- 林舟 ↔ 苏瑶：同门`;

export const BIBLE_SAMPLES: readonly ReplySample[] = [
  {
    name: "buildWorldRole",
    prompt: buildWorldRole(["时代背景", "规矩"], "民俗"),
    fixedWords: ["`## 时代背景`", "`## 规矩`", "`### `"],
    reply: "## 时代背景\n\n- 年份：1986\n\n### 镇子\n\n一条河，两个姓。\n\n## 规矩\n\n夜里不过桥。",
    read: (reply) =>
      splitDocCards(generatedSections(reply, "## 时代背景\n\n## 规矩")).cards.map(({ title, section }) => [
        title,
        section.trim(),
      ]),
    record: [
      ["时代背景", "## 时代背景\n\n- 年份：1986\n\n### 镇子\n\n一条河，两个姓。"],
      ["规矩", "## 规矩\n\n夜里不过桥。"],
    ],
  },
  {
    name: "SYNOPSIS_ROLE",
    prompt: SYNOPSIS_ROLE,
    fixedWords: [
      "`## 一句话故事`、`## 主线梗概`、`## 主角目标与人物弧光`、`## 反派与阻力线`、`## 结局`、`## 关键转折与伏笔`",
      "卷级转折表：",
    ],
    reply: `## 一句话故事\n守祠人的儿子查自己的名字。\n\n## 主线梗概\n${MAINLINE}\n\n## 主角目标与人物弧光\n从信规矩到信自己。\n\n## 反派与阻力线\n二伯要保住族产。\n\n## 结局\n他把族谱烧了。\n\n## 关键转折与伏笔\n- 缺角灵牌\n- 半张地契`,
    read: (reply) => parseSynopsis(generatedSections(reply, storylineTemplate())),
    record: {
      logline: "守祠人的儿子查自己的名字。",
      mainline: MAINLINE,
      arc: "从信规矩到信自己。",
      antagonist: "二伯要保住族产。",
      ending: "他把族谱烧了。",
      turningPoints: "- 缺角灵牌\n- 半张地契",
    },
  },
  {
    name: "PREMISE_ROLE",
    prompt: PREMISE_ROLE,
    fixedWords: ["`# 创作要求`", "`## 计划章数`", "斩妖除魔 / 探险寻宝"],
    reply: `# 创作要求

## 一句话简介
守祠人的儿子查自己的名字。

## 题材
民俗悬疑

## 故事形状
谜题

## 核心冲突
他要上族谱，二伯不让。

## 卖点（民俗 / 规矩）
每条族规背后都压着一桩旧案。

## 目标读者
爱看乡土悬疑的读者

## 主题
名字是谁给的

## 基调
冷峻

## 主角
林舟，守祠人的儿子，欠人的当天就要还

## 叙事人称
第三人称限知

## 计划章数
120`,
    read: (reply) => parsePremise(sanitizePremiseDraft(reply)),
    record: {
      summary: "守祠人的儿子查自己的名字。",
      genre: "民俗悬疑",
      storyShape: "谜题",
      conflict: "他要上族谱，二伯不让。",
      hook: "每条族规背后都压着一桩旧案。",
      audience: "爱看乡土悬疑的读者",
      theme: "名字是谁给的",
      tone: "冷峻",
      protagonist: "林舟，守祠人的儿子，欠人的当天就要还",
      pov: "第三人称限知",
      directives: "",
      chapterCount: 120,
    },
  },
  {
    name: "CHARACTERS_ROSTER_ROLE",
    prompt: CHARACTERS_ROSTER_ROLE,
    fixedWords: ["- 姓名：一句话定位（档级）", "主角、重要配角、配角"],
    reply: "- 林舟：守祠人的儿子，族谱上没有他（主角）\n- 林远山：外号老账房，替二伯管族产（重要配角）",
    read: (reply) => parseCastOverview(replaceCastOverview("", rosterLines(reply))),
    record: [
      { name: "林舟", blurb: "守祠人的儿子，族谱上没有他", tier: "主角" },
      { name: "林远山", blurb: "外号老账房，替二伯管族产", tier: "重要配角" },
    ],
  },
  {
    name: "CHARACTER_CARD_ROLE",
    prompt: CHARACTER_CARD_ROLE,
    fixedWords: ["`## 姓名`", "`### 与其他人的关系`", "- 甲 → 乙：关系", "↔"],
    reply: CARD,
    read(reply) {
      const card = takeCardBody(reply, { name: "林舟", blurb: "", tier: "" });
      return { card, relations: relationLineNames(card ?? "") };
    },
    record: { card: CARD.slice("## 林舟".length).trim(), relations: ["林舟", "林远山", "苏瑶"] },
  },
];
