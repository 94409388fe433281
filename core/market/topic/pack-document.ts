/**
 * Writes the development pack: everything that topic development worked out for a new book, as one document that the author
 * can read and change. Planning and the payoff check read parts of it back by its headings and labels.
 */

import { maskMaterialHeaders } from "../../../src/platform/book/materials.ts";
import { type Premise, parsePremise } from "../../project/bible/premise.ts";
import { bareTitle } from "../../text/bare-title.ts";
import { splitLines } from "../../text/lines.ts";
import { formatTopicReasonLine } from "../development-pack.ts";
import { antagonistWithoutLevels, type StoryEngine } from "../story-engine.ts";
import type { CharacterBible } from "./character-bible.ts";
import type { OpeningPlan, ReaderSimulation } from "./opening-test.ts";
import { PACK_HEADINGS, PACK_PERSON_LABELS as PERSON } from "./pack-format.ts";
import type { PackRedTeam, PackRevision } from "./pack-review.ts";
import { oneLine } from "./reply-reading.ts";
import type { WorldStructure } from "./world-structure.ts";

interface DevPackInput {
  /** The book's working title. */
  title: string;
  /** YYYY-MM-DD. */
  date: string;
  /** Titles of the books that were taken apart for it, with or without 《》. */
  references?: readonly string[] | undefined;
  engine: StoryEngine;
  premiseText?: string | undefined;
  bible?: CharacterBible | undefined;
  world?: WorldStructure | undefined;
  opening?: { plan: OpeningPlan; reader: ReaderSimulation } | undefined;
  devReview?: PackRedTeam | undefined;
  devRevision?: PackRevision | undefined;
  /** The borrowed ideas that the steps were shown. */
  inspirations?: string | undefined;
}

export function renderDevelopmentPack(input: DevPackInput): string {
  const { engine, bible, world, opening, devReview, devRevision } = input;
  const premise = parsePremise(input.premiseText ?? "");
  const references = (input.references ?? []).flatMap((title) => bareTitle(title) || []);
  const books = references.map((title) => `《${title}》`).join("") || "无";
  const lines = [
    `# 选题开发：《${input.title.trim() || engine.title || "暂定名"}》`,
    "",
    `> ${input.date} · 参考：${books} · 模式：质量优先`,
    "",
    PACK_HEADINGS.market,
    ...marketLines(engine, premise),
    "",
    PACK_HEADINGS.engine,
    ...engineLines(engine),
    ...(bible ? ["", PACK_HEADINGS.bible, ...bibleLines(bible)] : []),
    "",
    PACK_HEADINGS.theme,
    ...field("主题问题", premise.theme || engine.theme),
    ...field("基调与视角", joined([premise.tone, premise.pov])),
    ...(world ? worldLines(world) : []),
    ...(opening || devReview ? ["", PACK_HEADINGS.greenlight] : []),
    ...(opening ? ["", PACK_HEADINGS.opening, ...openingLines(opening)] : []),
    ...(devReview ? ["", PACK_HEADINGS.review, ...reviewLines(devReview)] : []),
    ...(devRevision ? ["", PACK_HEADINGS.revision, ...revisionLines(devRevision)] : []),
    ...borrowingLines(input.inspirations),
  ];
  const text = lines.join("\n").replace(/\n{3,}/g, "\n\n");
  return `${maskMaterialHeaders(text).trim()}\n`;
}

// Lines

function field(label: string, value: string): string[] {
  const text = oneLine(value);
  return text ? [`- ${label}：${text}`] : [];
}

function joined(parts: readonly string[]): string {
  return parts.map(oneLine).filter(Boolean).join("；");
}

/** "欲望：…；需求：…", without the parts that are empty. */
function labelled(parts: readonly (readonly [label: string, value: string])[]): string {
  return joined(parts.map(([label, value]) => (value.trim() ? `${label}：${value}` : "")));
}

function person({ name, identity }: { name: string; identity: string }): string {
  return name.trim() && `${name}（${identity || "身份未填"}）`;
}

function chapterLine(
  chapter: number,
  { goal, conflict, turn, hook, promise = "" }: ChapterPlan & { promise?: string },
): string {
  const parts = [
    ["目标", goal],
    ["冲突", conflict],
    ["转折", turn],
    ["章末钩子", hook],
    ["承诺", promise],
  ] as const;
  return `第 ${chapter} 章：${labelled(parts)}`;
}

interface ChapterPlan {
  goal: string;
  conflict: string;
  turn: string;
  hook: string;
}

// Sections

function marketLines(engine: StoryEngine, premise: Premise): string[] {
  const { differentiation, promise, genre, risk } = engine;
  const reason = oneLine(differentiation) || oneLine(promise);
  return [
    ...field("频道 / 平台 / 赛道", premise.genre || genre),
    ...field("目标读者", premise.audience),
    ...field("对标与差异", differentiation.trim() && `参考只借机制；差异化：${differentiation}`),
    ...(reason ? [formatTopicReasonLine(reason, "pending")] : []),
    ...field("读者承诺（一句话）", promise),
    ...field("市场风险（饱和/过时/平台偏好）", risk),
  ];
}

function engineLines(engine: StoryEngine): string[] {
  const mechanism = labelled([
    ["能力", engine.mechanism],
    ["形态", engine.mechanismForm],
    ["代价", engine.mechanismCost],
    ["边界", engine.mechanismLimit],
    ["冲突用法", engine.mechanismUses.join("；")],
  ]);
  const escalation = labelled([[PERSON.escalation, engine.escalation.join("；")]]);
  return [
    ...field("一句话故事（logline）", engine.logline),
    ...field("题材壳与读者承诺", engine.promise || engine.genre),
    ...field("金手指 / 核心机制", mechanism),
    ...field("主角内核", engine.protagonist),
    ...field("对手与升级", joined([antagonistWithoutLevels(engine), escalation])),
    ...field("差异化变量", engine.differentiation),
    ...field("可持续性", engine.sustainability.join("；")),
    ...field("最大风险", engine.risk),
  ];
}

function bibleLines({ protagonist, antagonist, supporting, relationshipMap, voiceNotes }: CharacterBible): string[] {
  const hero = labelled([
    [PERSON.want, protagonist.want],
    [PERSON.need, protagonist.need],
    [PERSON.wound, protagonist.wound],
    [PERSON.lie, protagonist.lie],
    [PERSON.arc, protagonist.arc],
    [PERSON.voice, protagonist.voice],
    [PERSON.relationships, protagonist.relationships],
  ]);
  const opponent = labelled([
    [PERSON.want, antagonist.want],
    [PERSON.need, antagonist.need],
    [PERSON.lie, antagonist.lie],
    [PERSON.opposition, antagonist.opposition],
    [PERSON.escalation, antagonist.escalation.join("；")],
  ]);
  const others = supporting.flatMap((character) => {
    const traits = labelled([
      [PERSON.identity, character.identity],
      [PERSON.function, character.function],
      [PERSON.relationships, character.relationship],
      [PERSON.arc, character.arc],
    ]);
    return field(PERSON.supporting, joined([character.name, traits]));
  });
  return [
    ...field(PERSON.protagonist, joined([person(protagonist), hero])),
    ...field(PERSON.antagonist, joined([person(antagonist), opponent])),
    ...others,
    ...field(PERSON.relationshipMap, relationshipMap),
    ...field(PERSON.voiceNotes, voiceNotes),
  ];
}

function worldLines({ worldRules, structure, first12Beats }: WorldStructure): string[] {
  const rules = worldRules.flatMap(({ rule, cost, consequence, hooks }) => {
    const text = labelled([
      ["规则", rule],
      ["代价/压力", cost],
      ["社会后果", consequence],
      ...hooks.map((hook) => ["钩子", hook] as const),
    ]);
    return text ? `- ${text}` : [];
  });
  const beats = first12Beats.map((beat) => chapterLine(beat.chapter, beat));
  return [
    "",
    PACK_HEADINGS.world,
    ...rules,
    "",
    PACK_HEADINGS.structure,
    ...field("故事形状", structure.shape),
    ...field("卷级相位", structure.volumePhases),
    ...field("黄金三章", structure.goldenThree),
    ...field("承诺-兑现阶梯", structure.promiseLadder),
    ...field("第一卷高潮/卷末钩子", structure.firstVolumeClimax),
    ...(beats.length ? ["", PACK_HEADINGS.beats, ...beats] : []),
  ];
}

function openingLines({ plan, reader }: { plan: OpeningPlan; reader: ReaderSimulation }): string[] {
  return [
    ...plan.chapters.map((chapter) => chapterLine(chapter.index, chapter)),
    ...field("读者第 1 章为什么留下", plan.whyStay),
    ...field("第 3 章兑现了什么承诺", plan.promisePaid),
    ...field("最大的风险", plan.risk),
    ...field("读者模拟", [reader.willContinue, oneLine(reader.reason)].filter(Boolean).join("：")),
  ];
}

function reviewLines({ verdict, issues, crashPoints, mustKeep }: PackRedTeam): string[] {
  const remarks = issues.map(({ severity, problem, why, fix }, at) => {
    const rest = labelled([
      ["为什么", why],
      ["怎么改", fix],
    ]);
    return `- 问题 ${at + 1}（${severity}）：${[`问题：${oneLine(problem)}`, rest].filter(Boolean).join("；")}`;
  });
  return [
    `- 结论：${verdict}`,
    ...remarks,
    ...field("三个最可能写崩的点", crashPoints.join("；")),
    ...field("必须保留的", mustKeep.join("；")),
  ];
}

function revisionLines({ changes }: PackRevision): string[] {
  if (changes.length === 0) return ["- 修订稿缺少修改说明：请人工核对改动。"];
  return changes.map((change) => `- ${oneLine(change)}`);
}

function borrowingLines(inspirations = ""): string[] {
  if (!inspirations.trim()) return [];
  const note = "> 下列借鉴只用于生成人物圣经与世界规则；与引擎冲突时以引擎为准。";
  return ["", PACK_HEADINGS.borrowings, note, ...splitLines(inspirations).filter((line) => line.startsWith("- "))];
}
