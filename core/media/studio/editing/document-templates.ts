/** What an empty editor shows of the form that its document has. */
import type { DocKind } from "../../../studio/studio-protocol.ts";
import { headingSpans } from "../../../text/markdown-sections.ts";
import { insertSection, replaceSectionBody, sectionBody } from "../../../text/section-edits.ts";

const REPORT_NOTE =
  "报告由 AI 评估生成，此处手改通常只做微调（改判定、修措辞、删过时条目）。\n\n注意：下次评估会整份重写，手改内容会被覆盖。";

const CLICHE_PHRASES = [
  "嘴角勾起一抹冷笑",
  "嘴角勾起一抹弧度",
  "眼中闪过一丝精光",
  "空气仿佛凝固了",
  "时间仿佛静止了",
  "嘴角微微上扬",
  "倒吸一口凉气",
  "心脏猛地一跳",
  "眼神变得锐利起来",
  "一抹不易察觉的",
].join("\n");

const CLICHE_LIST = [
  "# 套话与 AI 腔词表",
  "",
  "> 每行一条短语：生成/续写时注入提示词禁用，同时本地扫描正文，命中在检查中心报提示。",
  "> 宁少勿滥：只收高置信度的 AI 高频套句；词条写全长短语，单词/短词极易误报。",
  "",
  "## 必改",
  "",
  "## 提示",
  "",
  CLICHE_PHRASES,
  "",
  "## 白名单",
  "",
].join("\n");

const CLICHE_NOTE = "必改=发布前必须处理；提示=作者可保留刻意使用；白名单=语境豁免（命中区间不报告）。";

/** The note is marked as such: a line without the mark would be a phrase to allow. */
const CLICHE_TEMPLATE = `${CLICHE_LIST}\n> ${CLICHE_NOTE}\n`;

/** A list to begin with, around what the author's own has already: words that he allows. */
export function withClichePhrases(list: string): string {
  if (!list.trim()) return CLICHE_TEMPLATE;
  if (list.includes(CLICHE_PHRASES)) return list;
  const sections = headingSpans(list);
  const hints = sections.find(({ heading }) => heading.includes("提示"));
  if (!hints) return insertSection(list, sections[0]?.start ?? list.length, `## 提示\n\n${CLICHE_PHRASES}`);
  return replaceSectionBody(list, hints, `${sectionBody(list, hints)}\n\n${CLICHE_PHRASES}`.trim());
}

export const PLACEHOLDERS: { readonly [Kind in DocKind]?: string } = {
  entities: [
    "## 实体名",
    "- 类型：人物",
    "- 别名：其他写法一、其他写法二",
    "- 状态：存活",
    "- 首现章：1",
    "- 死亡章：",
    "",
    "类型推荐：人物 / 地点 / 势力 / 功法 / 物品；状态含「死亡」且填了死亡章才会参与复活检查。",
  ].join("\n"),
  profanity: [
    "# 平台敏感词表",
    "",
    "> 词表由作者自行维护，软件不内置任何词条；每行一个词。",
    "",
    "## 必改",
    "",
    "## 提示",
    "",
    "## 白名单",
    "",
    "必改=发布前必须处理；提示=请人工确认语境；白名单=语境豁免（如「杀菌」豁免「杀」）。",
  ].join("\n"),
  cliche: `${CLICHE_LIST}\n${CLICHE_NOTE}`,
  review: [
    "# 体检报告",
    "",
    "## 第1章 章节标题",
    "",
    "### 开篇三段没有钩子",
    "- 类型：章节体检",
    "- 维度：开篇钩子",
    "- 严重度：高",
    "- 引文：逐字摘录正文里的原句，用于定位跳转",
    "- 问题：问题出在哪。",
    "- 建议：具体怎么改。",
    "",
    "类型填「章节体检」或「一致性体检」；严重度填「高 / 中 / 低」；删掉某条即视为不再关心。",
  ].join("\n"),
  contractReview: REPORT_NOTE,
  outlineReview: REPORT_NOTE,
  synopsisReview: REPORT_NOTE,
  canonDeviation: REPORT_NOTE,
  outlineDrift: REPORT_NOTE,
  foreshadowing: [
    "## 伏笔：标题",
    "- 状态：埋设",
    "- 埋设章：1",
    "- 最近提及：",
    "- 回收章：",
    "- 关联人物：",
    "- 内容：这条伏笔是什么、计划怎么收",
    "",
    "状态只能取：埋设 / 铺垫 / 回收 / 废弃；悬念把「伏笔：」换成「悬念：」。",
  ].join("\n"),
  timeline: [
    "## 事件标题",
    "- 章：1",
    "- 时间：故事日 1",
    "- 间隔：",
    "- 季节：冬",
    "- 地点：",
    "- 人物：",
    "- 事件：发生了什么。",
    "",
    "时间用「故事日 N」表达；间隔可写「同日 / 次日 / 三日后 / 半月 / 数月」；时间不确定就留空。",
  ].join("\n"),
};
