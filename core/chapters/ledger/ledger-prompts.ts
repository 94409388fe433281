/** What a model is asked to note after a chapter: behind its prose, in one request of its own, or section by section. */
import type { Prompt } from "../../craft/prompt.ts";
import {
  DEATHS_FORMAT,
  FORESHADOW_FORMAT,
  KNOWLEDGE_FORMAT,
  KNOWN_FACT_RULE,
  LEDGER_SECTION_LABELS,
  type LedgerSection,
  ledgerMarker,
  PLAIN_LABEL_RULE,
  RECAP_FORMAT,
  ROSTER_NAME_RULE,
  STATE_PATCH_FORMAT,
} from "../../craft/prompts/ledger-formats.ts";
import {
  CHAPTER_LEDGER_ROLE,
  FORESHADOW_SCAN_ROLE,
  RECAP_ROLE,
  STATE_PATCH_ROLE,
  VOLUME_SUMMARY_ROLE,
} from "../../craft/prompts/ledger-roles.ts";
import { formatRecapLines, type RecapEntry } from "../../project/ledgers/recap.ts";
import { numberRuns } from "../../text/number-format.ts";
import { INLINE_LEDGER_SEPARATOR } from "./ledger-reply.ts";

/** What the ledgers hold that the notes must fit to. */
export interface LedgerMaterial {
  /** The people on record; undefined when their ledger takes no notes from this chapter, which then tells of its dead alone. */
  previousState: string | undefined;
  /** The clues to check, a line each; "" when there is none. */
  scanIndex: string;
}

interface LedgerChapter {
  index: number;
  title: string;
  text: string;
}

const STATE_HEADING = "## 上一版人物状态（更新与移除只能针对这份名单，新人物用「新增」）";
const CLUES_HEADING = "## 已登记的伏笔与悬念（伏笔台账小节只能从这些条目里选）";
const KNOWLEDGE_HEADING = "## 本章知情边界（这一章开始时，谁知道什么，谁还不知道什么）";
const NO_STATE_YET = "（尚无记录，请从本章正文建立）";

/** In the order in which they are asked for. */
function askedSections({ scanIndex }: LedgerMaterial): LedgerSection[] {
  const order: LedgerSection[] = ["recap", "state", "knowledge", "foreshadow"];
  return order.filter((section) => section !== "foreshadow" || scanIndex.trim() !== "");
}

const markersOf = (sections: readonly LedgerSection[]) => sections.map(ledgerMarker).join("、");
const stateText = (state: string) => (state.trim() ? state.trim() : NO_STATE_YET);
const knowledgeLines = (knowledge: string) => (knowledge ? [KNOWLEDGE_HEADING, "", knowledge, ""] : []);
const chapterText = ({ index, title, text }: LedgerChapter) => [`## 第${index}章《${title}》正文`, "", text.trim(), ""];

/** No role speaks for the notes behind the prose, so their forms stand here in full. */
const INLINE_FORMATS: Record<LedgerSection, string> = {
  recap: RECAP_FORMAT,
  state: `${STATE_PATCH_FORMAT}\n${ROSTER_NAME_RULE}`,
  knowledge: KNOWLEDGE_FORMAT,
  foreshadow: FORESHADOW_FORMAT,
};

/** `hasKnowledge`: the request for the chapter says who knows what. */
export function renderInlineLedgerInstruction(material: LedgerMaterial, hasKnowledge = false): string {
  const { previousState, scanIndex } = material;
  const sections = askedSections(material);
  return [
    "## 章后记账（写完正文后接着输出，务必遵守）",
    `正文写完，另起一行，单独写一行「${INLINE_LEDGER_SEPARATOR.text}」，再按次序写${markersOf(sections)}。每一节先写节名标记，标记单独占一行，前后不加任何字符；内容从下一行写起。各节的写法：`,
    ...sections.flatMap((section) => [
      ledgerMarker(section),
      section === "state" && previousState === undefined ? DEATHS_FORMAT : INLINE_FORMATS[section],
      ...(section === "knowledge" && hasKnowledge ? [`- ${KNOWN_FACT_RULE}`] : []),
    ]),
    PLAIN_LABEL_RULE,
    ...(previousState === undefined ? [] : [STATE_HEADING, stateText(previousState)]),
    ...(scanIndex.trim() ? [CLUES_HEADING, scanIndex] : []),
    "分隔行后面只写这几节：只记正文写到的事，别解释，也别再写正文。",
  ].join("\n");
}

const SECTION_REMINDERS: Record<LedgerSection, string> = {
  recap: "100~200 字提要，末尾另起一行「重要性：N」",
  state: "只写本章有变化的人，姓名从上面的名单里逐字抄；谁都没变，只输出「无」",
  knowledge:
    "只输出本章变化的知情变化，每行一条「- 已知：姓名｜关键词1、关键词2」或「- 未知：姓名｜关键词1、关键词2」；关键词 2~4 个短词，没有就只输出「无」",
  foreshadow: "只输出本章碰到的条目（- 提及/铺垫/回收/废弃：标题），标题逐字照抄上面的清单；都没碰到时只输出「无」",
};

/** `knowledge` says who knew what before the chapter, a line each. */
export function buildChapterLedgerPrompt(chapter: LedgerChapter, material: LedgerMaterial, knowledge = ""): Prompt {
  const { previousState, scanIndex } = material;
  const sections = askedSections(material);
  const reminders = { ...SECTION_REMINDERS, ...(previousState === undefined && { state: DEATHS_FORMAT.slice(2) }) };
  const user = [
    ...(previousState === undefined ? [] : [STATE_HEADING, "", stateText(previousState), ""]),
    ...(scanIndex.trim() ? [CLUES_HEADING, "", scanIndex, ""] : []),
    ...knowledgeLines(knowledge),
    ...chapterText(chapter),
    `请依次输出${markersOf(sections)}${sections.length === 4 ? "四" : "三"}个小节，每节以节名标记单独一行开头：`,
    ...sections.map((section) => `-【${LEDGER_SECTION_LABELS[section]}】：${reminders[section]}`),
    ...(knowledge ? [KNOWN_FACT_RULE] : []),
    "不要输出解释。",
  ];
  return { system: CHAPTER_LEDGER_ROLE, user: user.join("\n") };
}

export function buildRecapPrompt(chapter: LedgerChapter): Prompt {
  const request = "请为这一章写前情提要：先输出提要正文，末尾另起一行输出「重要性：N」。";
  return { system: RECAP_ROLE, user: [...chapterText(chapter), request].join("\n") };
}

export function buildStatePatchPrompt(chapter: LedgerChapter, previousState: string | undefined): Prompt {
  if (previousState === undefined) {
    return { system: STATE_PATCH_ROLE, user: [...chapterText(chapter), "本次只要：", DEATHS_FORMAT].join("\n") };
  }
  const request =
    "只输出这一章有变化的人：「## 更新：姓名」下面只写变了的几条，要删的一条把值留空；新人物写「## 新增：姓名」，退场的写「## 移除：姓名」，死了的，下面再加一行「- 状态：死亡」。姓名从名单里逐字抄。没变的人不写；谁都没变，只输出「无」。不要输出解释。";
  const user = [STATE_HEADING, "", stateText(previousState), "", ...chapterText(chapter), request];
  return { system: STATE_PATCH_ROLE, user: user.join("\n") };
}

export function buildForeshadowScanPrompt(chapter: LedgerChapter, scanIndex: string): Prompt {
  const request =
    "只输出这一章碰到的条目，每行一条：「- 提及：标题」「- 铺垫：标题」「- 回收：标题」或「- 废弃：标题」，标题从清单里逐字抄。没碰到的不写；都没碰到，只输出「无」。不要输出解释。";
  const user = [
    "## 已登记的伏笔与悬念（只能从这些条目里选）",
    "",
    scanIndex.trim() || "（无）",
    "",
    ...chapterText(chapter),
    request,
  ];
  return { system: FORESHADOW_SCAN_ROLE, user: user.join("\n") };
}

/** For chapters that were written before anybody noted who knows what; `wantsRecap` for those that have none either. */
export function buildKnowledgeScanPrompt(
  chapter: LedgerChapter,
  knowledge = "",
  { wantsRecap = false }: { wantsRecap?: boolean } = {},
): Prompt {
  const form = "每行一条「- 已知：姓名｜关键词1、关键词2」或「- 未知：姓名｜关键词1、关键词2」；";
  const sections = wantsRecap
    ? [
        `本次只输出${markersOf(["recap", "knowledge"])}两个小节，每节以节名标记单独一行开头：`,
        `-${ledgerMarker("recap")}：${SECTION_REMINDERS.recap}`,
        `-${ledgerMarker("knowledge")}：${form}`,
      ]
    : [`本次只输出【知情边界】一节：${form}`];
  const user = [
    ...knowledgeLines(knowledge),
    ...chapterText(chapter),
    ...sections,
    ...(knowledge ? [KNOWN_FACT_RULE] : []),
    `这一章没有任何知情变化时${wantsRecap ? "，【知情边界】" : ""}只输出「无」。不要输出其它小节，不要输出解释。`,
  ];
  return { system: CHAPTER_LEDGER_ROLE, user: user.join("\n") };
}

interface SummarizedVolume {
  /** 1-based position in the outline. */
  volumeIndex: number;
  title: string;
  fromChapter: number;
  toChapter: number;
  recapEntries: readonly RecapEntry[];
  /** Chapters of which nothing is known here, or for which there is no room. */
  untold?: readonly number[];
}

export function buildVolumeSummaryPrompt(volume: SummarizedVolume): Prompt {
  const { volumeIndex, title, fromChapter, toChapter, recapEntries, untold = [] } = volume;
  const gaps = numberRuns(untold).map((run) => `第${run}章`);
  const user = [
    `## 第${volumeIndex}卷《${title}》（第${fromChapter}~${toChapter}章）各章前情提要`,
    "",
    formatRecapLines(recapEntries),
    ...(gaps.length > 0 ? ["", `这几章没有提要，别猜写了什么：${gaps.join("、")}。`] : []),
    "",
    "请为这一卷写 200~400 字的卷摘要：只输出摘要正文。",
  ];
  return { system: VOLUME_SUMMARY_ROLE, user: user.join("\n") };
}
