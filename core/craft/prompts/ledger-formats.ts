/**
 * How a model writes down what a chapter changed, each form as its ledger reads it. The bookkeeping asks for all of them
 * at once, for one alone, or lets them follow the prose of the chapter itself. No sample line is indented: the readers
 * know a field only at the start of its line.
 */

import { CLUE_NAME_RULE } from "./outline-formats.ts";

export const LEDGER_SECTION_LABELS = {
  recap: "前情提要",
  state: "人物状态",
  knowledge: "知情边界",
  foreshadow: "伏笔台账",
} as const;

export type LedgerSection = keyof typeof LEDGER_SECTION_LABELS;

/** The line that opens a section. */
export function ledgerMarker(section: LedgerSection): string {
  return `【${LEDGER_SECTION_LABELS[section]}】`;
}

export const RECAP_FORMAT = [
  "- 先写一段 100~200 字的提要：关键事件，人物的状态和关系变了什么，新埋的伏笔，还没兑现的承诺。",
  "- 只记事实，别评论，别解释，别写章节标题。",
  "- 最后另起一行，顶格写「重要性：N」，不带引号、短横、星号。N 是一个数字：3 是主线关键转折或重大伏笔，2 是普通推进，1 是过渡章、日常章。",
].join("\n");

export const STATE_PATCH_FORMAT = [
  "- 只写这一章有变化的人；谁都没变，只写「无」。",
  "- 一人一节：标题「## 更新：姓名」单独一行，下面每行一条「- 标签：值」，只写变了的几条。标签常用位置、状态、持有、关系，也可以自己起。没写到的照旧保留；值留空，就是删掉这一条。",
  "- 新登场的重要人物，标题写「## 新增：姓名」。确认死了，或再也不会出场的人，只写一行「## 移除：姓名」；死了的，下面再加一行「- 状态：死亡」。",
  "- 已经死了的人又活着出现（假死、复活；回忆不算），写「## 新增：姓名」，下面要有一行「- 状态：存活」。",
  "- 要记的是：人在哪，伤病，关键物品在谁手里，人和人之间变了什么。",
].join("\n");

/** For an early chapter that is written anew: where people stand is told by later ones, but nobody else tells of its dead. */
export const DEATHS_FORMAT =
  "- 只写在这一章里死去的、有名有姓的人：标题「## 移除：姓名」，下面一行「- 状态：死亡」。没有人死，只写「无」。";

/** For every form that names people. */
export const ROSTER_NAME_RULE = "- 名单里有的人，姓名逐字抄，别换称呼，别用简称。";

/** For every form with labels: one in bold is no label to its reader, and its line would be lost. */
export const PLAIN_LABEL_RULE = "- 行首的标签照写，别加粗。";

export const KNOWLEDGE_FORMAT = [
  "- 只记这一章改变了谁知道什么，每行一条；没有变化，只写「无」。",
  "- 谁得知了什么，写「- 已知：姓名｜关键词1、关键词2」；谁还蒙在鼓里，写「- 未知：姓名｜关键词1、关键词2」。正文写到隐瞒、欺骗、误会，或者他还没看见，才写「未知」。",
  "- 关键词 2~4 个，用顿号隔开，每个至少两个字，从正文里挑认得出是哪件事的短词：人名、物件、地点、动作。整句和「这件事」都不算关键词。",
].join("\n");

/** For a request that says who knows what: under other keywords he would go on not knowing it. */
export const KNOWN_FACT_RULE = "谁得知了原来不知道的事，关键词从「本章知情边界」里照抄。";

/** What may be said of an entry that the ledger has already. */
export const FORESHADOW_STATUS_LINES: readonly string[] = [
  "- 提及：标题",
  "- 铺垫：标题",
  "- 回收：标题",
  "- 废弃：标题",
];

export const FORESHADOW_STATUS_RULES = [
  "- 正文又说到一个条目，一笔带过也算，写「提及」。「铺垫」「回收」「废弃」要正文里有明确的依据，拿不准就写「提及」。",
  "- 标题从给出的条目里逐字抄：别改写，别补字，别加书名号和引号。没碰到的条目不写。",
].join("\n");

export const FORESHADOW_FORMAT = [
  `- 碰到的条目每行一条，写成${FORESHADOW_STATUS_LINES.map((line) => `「${line}」`).join("")}；都没碰到，只写「无」。`,
  FORESHADOW_STATUS_RULES,
].join("\n");

/** The outline lists the ledger's clues by their titles. */
export const CLUE_TITLE_RULE = `标题要具体，一眼分得清；${CLUE_NAME_RULE}`;
