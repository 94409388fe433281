/** Replies that make up the outline and its chapters. */

import { CHAPTER_BEATS_ROLE } from "../../core/craft/prompts/chapter-plan-roles.ts";
import {
  OUTLINE_SEQUENCE_ROLE,
  OUTLINE_SKELETON_FANDOM_ADDENDUM,
  OUTLINE_SKELETON_ROLE,
  outlineVolumePurposeRole,
  outlineVolumeReviseRole,
  outlineVolumeReviseRollingRole,
  outlineVolumeRole,
  outlineVolumeRollingRole,
} from "../../core/craft/prompts/outline-roles.ts";
import { buildStoryShapePrompt, parseStoryShapeReply } from "../../core/planning/outline/story-shape.ts";
import { parseVolumeSequence } from "../../core/planning/outline/volume-sequence.ts";
import { parsePremise } from "../../core/project/bible/premise.ts";
import { withPlainBeats } from "../../core/project/outline/outline-reply.ts";
import { formatBeatLine, splitChapterSummary } from "../../core/project/outline/scene-beats.ts";
import { parseVolumeChapterList, parseVolumePlan } from "../../core/project/outline/volume-plan.ts";
import { splitLines } from "../../core/text/lines.ts";
import type { ReplySample } from "./reply-sample.ts";

/** A summary taken apart: beats as they are written back, and every foreshadowing wherever it was marked. */
function readSummary(summary: string) {
  // Names marked on a line of the chapter's own arrive in foreshadow, those marked inside a beat
  // arrive with that beat. Records list the chapter's names first and then those of the beats, in
  // beat order.
  const { prose, beats, foreshadow } = splitChapterSummary(summary);
  return {
    prose,
    beats: beats.map(formatBeatLine),
    plant: [...foreshadow.plant, ...beats.flatMap((beat) => beat.foreshadowPlant)],
    resolve: [...foreshadow.resolve, ...beats.flatMap((beat) => beat.foreshadowResolve)],
  };
}

function readChapters(reply: string): unknown {
  // The index is dropped, so no record has to give one. The summary is replaced by its parts,
  // while title, fidelity, purpose and hook pass through as parsed. The parts are spread last and
  // would win over a chapter field of the same name.
  return parseVolumeChapterList("第一卷 旧祠", reply).map(({ index, summary, ...chapter }) => ({
    ...chapter,
    ...readSummary(summary),
  }));
}

/**
 * These lines serve as reply and as record, so they must be spelled exactly as formatBeatLine
 * writes them, with a space on both sides of each bar. Tighter spacing here would make the record
 * differ from the beats that are written back. The second beat also carries 反应, 两难 and 决定, which
 * the others lack.
 */
const BEAT_LINES = [
  "- 节拍：翻墙进祠堂 ｜ 目标：找到族谱 ｜ 冲突：守夜人提灯进来 ｜ 结果：他躲进供桌底下 ｜ 约800字",
  "- 节拍：守夜人认出他 ｜ 目标：脱身 ｜ 冲突：对方是他三叔 ｜ 结果：三叔把族谱塞给他 ｜ 反应：三叔锁了门 ｜ 两难：走还是问 ｜ 决定：留下来问 ｜ 约1200字 ｜ 爽点",
  "- 节拍：族谱上没有他的名字 ｜ 目标：弄清缘由 ｜ 冲突：那一页被撕了 ｜ 结果：天亮了，门还锁着 ｜ 约1000字 ｜ 低谷",
];
/**
 * The mark is added after the join, so it belongs to the last beat alone. It holds both directions
 * in one field: 埋缺角灵牌 is to give a planted name and 收半张地契 a resolved one, each without its verb.
 */
const BEATS_REPLY = `${BEAT_LINES.join("\n")} ｜ 伏笔：埋缺角灵牌、收半张地契`;
/**
 * The beats are expected without the foreshadowing mark that the reply has on the last one, since
 * the names are listed apart from them.
 */
const BEATS = { beats: BEAT_LINES, plant: ["缺角灵牌"], resolve: ["半张地契"] };
/**
 * readSummary returns all three lists even when there is nothing to put in them, so the record of
 * a chapter without beats has to name them too.
 */
const NO_BEATS = { beats: [], plant: [], resolve: [] };

/**
 * These are the words of the prompt, so the length stands as the placeholder 约<N>字, where a reply
 * has a number such as 约800字.
 */
const BEAT_WORDS = [
  "- 节拍：",
  "｜ 目标：",
  "｜ 冲突：",
  "｜ 结果：",
  "｜ 约<N>字",
  "｜ 爽点",
  "｜ 低谷",
  "｜ 伏笔：埋",
  "｜ 伏笔：收",
];
/**
 * The form for a chapter without beats: a line of its own, in place of the field at the end of a
 * beat. From 埋缺角灵牌、断香 ｜ 收半张地契 the reader gets two planted names and one resolved.
 */
const FORESHADOW_WORDS = ["- 伏笔：埋<伏笔名> ｜ 收<伏笔名>"];
/**
 * The first entry must stay the one with the label in front. The purpose role shows 钩子 with a
 * placeholder for the type, so its sample skips that entry with slice(1) and adds its own wording
 * to the other five types.
 */
const HOOK_WORDS = ["- 钩子：悬念未解｜", "决定将做", "关系裂变", "代价逼近", "信息反转", "局面失控"];

const PROSE = "林舟夜里翻进祠堂找族谱，被守夜的三叔撞见，才知道自己那一页早被人撕了。";

/**
 * Each row holds the act, title and goal of one unit. The sequence sample builds both its reply
 * and its record from these rows, and the unit number is the row's position plus one in both.
 */
const UNITS = [
  ["入卷", "空着的那一页", "看一眼族谱"],
  ["试错", "撬锁", "进祠堂"],
  ["决战", "开门议事", "让二伯当众说实话"],
] as const;

/** Both roles that plan chapters in one form: for a new list and for a revised one. */
function forNewAndRevised(
  [name, prompt]: [name: string, prompt: string],
  [revisionName, revisionPrompt]: [name: string, prompt: string],
  sample: Omit<ReplySample, "name" | "prompt" | "read">,
): ReplySample[] {
  // Both entries share one set of fixed words, one reply and one record. A change of form in only
  // one of the two prompts therefore shows up as a fixed word that the other still has.
  return [
    { name, prompt, read: readChapters, ...sample },
    { name: revisionName, prompt: revisionPrompt, read: readChapters, ...sample },
  ];
}

/**
 * The 细度 line decides the fidelity of a chapter: 目的 is read as purpose, 细纲 as detail and 成稿 as
 * ready. Replies without that line have records without a fidelity, so the parser must not fill in
 * a default. In the volume plan, 建议章数：18 becomes the number 18, while the brief keeps neither that
 * line nor the ones for phase and progress.
 */
export const OUTLINE_SAMPLES: readonly ReplySample[] = [
  {
    name: "OUTLINE_SKELETON_ROLE with its fan-fiction addendum",
    prompt: `${OUTLINE_SKELETON_ROLE}\n${OUTLINE_SKELETON_FANDOM_ADDENDUM}`,
    fixedWords: ["## 第X卷 卷名", "建议章数：N", "节奏相位：X", "蓄势", "攀升", "高潮", "收尾", "原作进度："],
    reply: `## 第一卷 旧祠
林舟回乡奔丧，发现族谱上没有自己。他借住祠堂查旧账，得罪了管事的二伯；卷末，他在供桌下翻出父亲的认罪书。
建议章数：18
节奏相位：蓄势
原作进度：灯会前夜；灯会之后，本书分岔

## 第二卷 河灯
认罪书是假的。
建议章数：22
节奏相位：高潮
原作进度：从灯会起分岔`,
    read: parseVolumePlan,
    record: [
      {
        title: "第一卷 旧祠",
        brief:
          "林舟回乡奔丧，发现族谱上没有自己。他借住祠堂查旧账，得罪了管事的二伯；卷末，他在供桌下翻出父亲的认罪书。",
        suggestedCount: 18,
        phase: "蓄势",
        canonProgress: "灯会前夜；灯会之后，本书分岔",
      },
      {
        title: "第二卷 河灯",
        brief: "认罪书是假的。",
        suggestedCount: 22,
        phase: "高潮",
        canonProgress: "从灯会起分岔",
      },
    ],
  },
  {
    name: "outlineVolumePurposeRole",
    prompt: outlineVolumePurposeRole(),
    fixedWords: ["### 章节标题", "\n  细度：目的\n", "- 目的：", "- 钩子：<类型>｜", ...HOOK_WORDS.slice(1)],
    reply: `### 空着的那一页
细度：目的
- 目的：让林舟在族里没了名分，逼他留下来查
- 钩子：决定将做｜三叔问他，这门是开还是不开

### 认罪书
细度：目的
- 目的：兑现「父亲为什么认罪」的第一笔期待
- 钩子：信息反转｜落款的日子，父亲已经死了`,
    read: readChapters,
    record: [
      {
        title: "空着的那一页",
        fidelity: "purpose",
        purpose: "让林舟在族里没了名分，逼他留下来查",
        hook: "决定将做｜三叔问他，这门是开还是不开",
        prose: "",
        ...NO_BEATS,
      },
      {
        title: "认罪书",
        fidelity: "purpose",
        purpose: "兑现「父亲为什么认罪」的第一笔期待",
        hook: "信息反转｜落款的日子，父亲已经死了",
        prose: "",
        ...NO_BEATS,
      },
    ],
  },
  ...forNewAndRevised(
    ["outlineVolumeRollingRole", outlineVolumeRollingRole("玄幻")],
    ["outlineVolumeReviseRollingRole", outlineVolumeReviseRollingRole("玄幻")],
    {
      fixedWords: ["### 章节标题", ...FORESHADOW_WORDS],
      reply: `### 夜探旧祠\n${PROSE}\n- 伏笔：埋缺角灵牌、断香 ｜ 收半张地契\n\n### 晨钟\n族里开门议事，林舟当众要看族谱。`,
      record: [
        { title: "夜探旧祠", prose: PROSE, beats: [], plant: ["缺角灵牌", "断香"], resolve: ["半张地契"] },
        { title: "晨钟", prose: "族里开门议事，林舟当众要看族谱。", ...NO_BEATS },
      ],
    },
  ),
  ...forNewAndRevised(
    ["outlineVolumeRollingRole, detailed", outlineVolumeRollingRole("玄幻", {}, true)],
    ["outlineVolumeReviseRollingRole, detailed", outlineVolumeReviseRollingRole("玄幻", {}, true)],
    {
      fixedWords: ["### 章节标题", ...HOOK_WORDS, ...FORESHADOW_WORDS],
      reply: `### 夜探旧祠\n细度：细纲\n${PROSE}\n- 钩子：局面失控｜天亮了，门还锁着\n- 伏笔：埋缺角灵牌`,
      record: [
        {
          title: "夜探旧祠",
          fidelity: "detail",
          hook: "局面失控｜天亮了，门还锁着",
          prose: PROSE,
          beats: [],
          plant: ["缺角灵牌"],
          resolve: [],
        },
      ],
    },
  ),
  ...forNewAndRevised(
    ["outlineVolumeRole", outlineVolumeRole("悬疑")],
    ["outlineVolumeReviseRole", outlineVolumeReviseRole("悬疑")],
    {
      fixedWords: ["### 章节标题", ...BEAT_WORDS],
      reply: `### 夜探旧祠\n${PROSE}\n${BEATS_REPLY}`,
      record: [{ title: "夜探旧祠", prose: PROSE, ...BEATS }],
    },
  ),
  ...forNewAndRevised(
    ["outlineVolumeRole, ready", outlineVolumeRole("悬疑", {}, true)],
    ["outlineVolumeReviseRole, ready", outlineVolumeReviseRole("悬疑", {}, true)],
    {
      fixedWords: ["### 章节标题", ...HOOK_WORDS, ...BEAT_WORDS],
      reply: `### 夜探旧祠\n细度：成稿\n${PROSE}\n- 钩子：局面失控｜天亮了，门还锁着\n${BEATS_REPLY}`,
      record: [
        {
          title: "夜探旧祠",
          fidelity: "ready",
          hook: "局面失控｜天亮了，门还锁着",
          prose: PROSE,
          ...BEATS,
        },
      ],
    },
  ),
  {
    name: "OUTLINE_SEQUENCE_ROLE",
    prompt: OUTLINE_SEQUENCE_ROLE,
    fixedWords: ["### 第1单元 入卷：", "- 章数：", "- 目标：", "- 冲突：", "- 转折：", "- 钩子：", "- 涉及人物："],
    reply: UNITS.map(
      ([act, title, goal], at) =>
        `### 第${at + 1}单元 ${act}：${title}\n- 章数：3\n- 目标：${goal}\n- 冲突：二伯锁了祠堂\n- 转折：钥匙是假的\n- 钩子：谁换了钥匙\n- 涉及人物：林舟、二伯`,
    ).join("\n\n"),
    read: parseVolumeSequence,
    record: {
      units: UNITS.map(([act, title, goal], at) => ({
        index: at + 1,
        act,
        title,
        goal,
        conflict: "二伯锁了祠堂",
        turn: "钥匙是假的",
        hook: "谁换了钥匙",
        characters: "林舟、二伯",
        chapters: 3,
      })),
    },
  },
  {
    name: "buildStoryShapePrompt",
    prompt: buildStoryShapePrompt({ title: "旧祠", premise: parsePremise(""), synopsis: "" }).system,
    fixedWords: ["`故事形状：<名称>`"],
    reply: "故事形状：谜题",
    // A reply that can't be read as a shape gives undefined here and so a mismatch with the
    // record, not an exception.
    read: (reply) => parseStoryShapeReply(reply)?.name,
    record: "谜题",
  },
  {
    name: "CHAPTER_BEATS_ROLE",
    prompt: CHAPTER_BEATS_ROLE,
    fixedWords: BEAT_WORDS,
    reply: BEATS_REPLY,
    // This reply is bare beat lines without a chapter heading, so it goes to readSummary directly
    // and not through readChapters. withPlainBeats works on lines, hence the split before it and
    // the join after. The empty prose comes last and replaces whatever was found, so that the
    // sample fixes only the beats and the foreshadowing.
    read: (reply) => ({ ...readSummary(withPlainBeats(splitLines(reply)).join("\n")), prose: "" }),
    record: { prose: "", ...BEATS },
  },
];
