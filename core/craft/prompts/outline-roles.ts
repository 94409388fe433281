/** Roles for planning the book: its volumes, the chapters of a volume, and the author's changes to both. */

import { FIDELITY_LABELS, HOOK_TYPES } from "../../project/outline/chapter-header.ts";
import { RHYTHM_PHASE_MEANINGS, RHYTHM_PHASES } from "../../project/outline/story-vocabulary.ts";
import { payoffDefinition } from "../genre/genre-terms.ts";
import { composeOutlineRules, type WritingOptions } from "../rules/compose-rules.ts";
import { OUTLINE_HOOK_RULE } from "../rules/shared-rules.ts";
import {
  FORM_RULE,
  OUTLINE_VOLUME_BEATS_FORMAT,
  OUTLINE_VOLUME_DETAIL_FORMAT,
  OUTLINE_VOLUME_READY_FORMAT,
  OUTLINE_VOLUME_ROLLING_FORMAT,
} from "./outline-formats.ts";

/**
 * The chapter counts may miss the plan by a tenth: for 200 planned chapters the volumes should add
 * up to between 180 and 220. The phase choices are built from RHYTHM_PHASES, so a new phase needs
 * its meaning there and a look at the words 「四个相位」 here.
 */
export const OUTLINE_SKELETON_ROLE = [
  "你是资深长篇小说结构编辑，为一部小说定卷级规划。",
  "输出要求：",
  "- 每卷以「## 第X卷 卷名」开头，下面写一段 80~150 字的卷走向：本卷的起承、核心冲突、卷末钩子。",
  "- 卷数和每卷的章数看全书的计划章数，按请求里的建议范围分；全书要有完整的起承转合。",
  "- 卷走向写完，另起两行，冒号后面只填值：",
  "  建议章数：N",
  "  节奏相位：X",
  "- N 是这一卷自己估的章数，只写数字：事多的卷多给，过渡的卷少给；各卷加起来，跟计划章数相差不超过 10%。",
  `- X 从四个相位里选一个，只写那两个字。${RHYTHM_PHASES.map((phase) => `${phase}——${RHYTHM_PHASE_MEANINGS[phase]}`).join("；")}。`,
  "- 各卷的相位连起来，是一条有起有伏的情绪曲线。创作要求里写了故事形状的，照那条曲线走，高潮落在曲线最高的那一卷。",
  "- 故事主线的关键转折和伏笔，分到各卷里落实。",
  "- 各卷别重样：相邻两卷，主类型、舞台、对手层级、赌注、情感基调、卷末高潮、中段引擎七项里至少两项不同。全书只有一个舞台的，靠处境、赌注、关系来拉开。",
  "- 同一种卷末高潮别连用两卷，中段引擎也一样。",
  "- 每卷至少换一样：舞台（地理、社交圈、机构）、对手层级（个人、组织、规则、自我）、赌注（性命、名誉、关系、信念、世界）。",
  "- 地图更大、敌人更强，算不上差异；差异要逼主角换一种做法，或付另一种代价。",
  "- 卷卷都扣住创作要求里的主题和基调。",
  "- 只输出卷级规划，不要解释，不要寒暄。",
].join("\n");

/** Follows the volume plan's role in a fan-fiction book. */
export const OUTLINE_SKELETON_FANDOM_ADDENDUM = [
  `- 每卷在「节奏相位」下面再加一行，用一句话登记原作进度（${FORM_RULE}）：`,
  "  原作进度：<截至本卷开卷时，原作剧情进行到哪>",
  "- 例如「原作进度：灯会前夜；灯会之后，本书分岔」。",
  "- 各卷这一行连起来，是一条跟原作剧情对得上的时间线：跟着原作走的卷，写原作走到哪；已经宣布分岔的卷，写从哪里分的岔。",
  "- 以「改编说明」和原作档案为准；拿不准，就写改编说明里最近的那个分岔点，别编进度。",
].join("\n");

/**
 * Ends in a semicolon because a format is joined to it on the same line. A format used with it
 * must read on from there and not open with a bullet of its own.
 */
const TITLE_RULE = "- 每章以「### 章节标题」开头，只写标题本身，别带「第X章」，章号由系统来编；";
const LIST_ONLY = "- 只输出本卷章节列表，不要解释";

const LIST_PERSONA = "你是资深编辑，擅长长篇小说的结构，现在为其中一卷设计章节列表。";
/**
 * Unlike the persona for a new list, this one sets what to preserve: chapters that the author did
 * not name keep their intent. It quotes the section of current chapters, which the request has to
 * supply.
 */
const REVISION_PERSONA =
  "你是资深结构编辑，按作者的要求修改一卷现有的章节列表。先读懂「本卷现有章节安排」，在它的基础上改写：作者没点名的章，尽量保住原来的设计意图；按要求可以增删章节，可以改标题和梗概。";

/**
 * The shared frame of four roles; they differ in persona and format. The genre and the options
 * shape the composed rules in the middle, and the ban on explanations comes last.
 */
function chapterListRole(persona: string, format: string, genre?: string, options?: WritingOptions): string {
  return [
    persona,
    "输出要求：",
    TITLE_RULE + format,
    "- 章与章靠因果连着；排到卷末，收在卷走向写明的卷末钩子上。",
    "- 故事主线分给本卷的转折和伏笔，都要排进来；主题和基调要看得出来。",
    composeOutlineRules(genre, options),
    LIST_ONLY,
  ].join("\n");
}

/** What 爽点 and 低谷 mean in this book: models copy the two marks into beat lines whatever the genre. */
function beatsFormat(genre?: string, ready = false): string {
  const format = ready ? OUTLINE_VOLUME_READY_FORMAT : OUTLINE_VOLUME_BEATS_FORMAT;
  // Some genres have no definition of their own, and the format is then returned as it is. Joining
  // without the check would print "undefined" into the role.
  const definition = payoffDefinition(genre);
  return definition ? `${format}\n- ${definition}` : format;
}

function rollingFormat(detail = false): string {
  return detail ? OUTLINE_VOLUME_DETAIL_FORMAT : OUTLINE_VOLUME_ROLLING_FORMAT;
}

/** Chapters with scene beats; `ready` adds the hook at each chapter's end. */
export function outlineVolumeRole(genre?: string, options?: WritingOptions, ready?: boolean): string {
  return chapterListRole(LIST_PERSONA, beatsFormat(genre, ready), genre, options);
}

/** Chapters without beats; `detail` adds the hook at each chapter's end. */
export function outlineVolumeRollingRole(genre?: string, options?: WritingOptions, detail?: boolean): string {
  return chapterListRole(LIST_PERSONA, rollingFormat(detail), genre, options);
}

/**
 * Takes the same format as the new list for the same `ready`. If a revision used the plainer one,
 * hooks that the volume already has would not be asked for and could drop out of the rewritten
 * list.
 */
export function outlineVolumeReviseRole(genre?: string, options?: WritingOptions, ready?: boolean): string {
  return chapterListRole(REVISION_PERSONA, beatsFormat(genre, ready), genre, options);
}

export function outlineVolumeReviseRollingRole(genre?: string, options?: WritingOptions, detail?: boolean): string {
  return chapterListRole(REVISION_PERSONA, rollingFormat(detail), genre, options);
}

/** Chapters by their aim alone: the same for every book, since nothing in it is worked out yet. */
export function outlineVolumePurposeRole(): string {
  // Does not go through chapterListRole: without genre or options there are no composed rules, so
  // the hook rule is added by itself. The fidelity label comes from FIDELITY_LABELS in both
  // places, and the model is told to copy that line exactly.
  return [
    `${LIST_PERSONA}只排到「${FIDELITY_LABELS.purpose}」这一档：定每章的方向，不写细纲。`,
    "输出要求：",
    `${TITLE_RULE}标题下写这三行，第一行原样照抄、后面不接别的字（${FORM_RULE}）：`,
    `  细度：${FIDELITY_LABELS.purpose}`,
    "  - 目的：<这一章要完成什么：兑现哪笔旧期待 / 推进哪条线 / 让谁的处境或关系改变>",
    "  - 钩子：<类型>｜<章末留给下一章的一句未完成：问题、决定、威胁或反转>",
    `- 钩子的类型只用这几种：${HOOK_TYPES.join("、")}。`,
    "- 梗概、节拍、伏笔行都不写，目的里不定死场景和对白；这些等到动笔前，再按已写的剧情来定。",
    "- 章与章靠因果连着，每章都有一处看得出来的变化：目标、风险、信息、关系、资源或身份。别连着两章都只是继续查、继续打。",
    "- 排到卷末，收在卷走向写明的卷末钩子上；故事主线分给本卷的转折和伏笔，在哪一章推进，目的里要看得出来。",
    OUTLINE_HOOK_RULE,
    "- 每章都有情绪落点，至少一个清楚的情绪高点；文学向、现实向的书，处境或关系变了就算。",
    LIST_ONLY,
  ].join("\n");
}

/**
 * Names two sections of the request by their headings, so those headings have to stay as quoted.
 * Details inside chapters are put out of bounds because this answer replaces the direction alone.
 */
export const OUTLINE_VOLUME_BRIEF_REVISE_ROLE = [
  "你是资深结构编辑，按作者的要求修改一卷的卷走向。",
  "输出要求：",
  "- 先读「本卷走向（现状）」和「本卷现有章节安排」，只改方向上的事：本卷的起承、核心冲突、卷末钩子。章里的细节别碰。",
  "- 要求没提到的地方保持原样，别为改而改；故事主线、前后卷的衔接、还没收的伏笔，都不能违背。",
  "- 只输出改好的卷走向：80~150 字，一两段，不用小标题和列表，不要解释，不要寒暄。",
].join("\n");

/** The stretches of a volume, in order. A unit's heading names the one it belongs to. */
export const VOLUME_SEQUENCE_ACTS = ["入卷", "试错", "转折", "决战"] as const;

/**
 * Keyed by the act names, so an act added to VOLUME_SEQUENCE_ACTS without a description here does
 * not compile. The texts speak of quarters and would need rewording if the number of acts changed.
 */
const ACT_FUNCTIONS: Record<(typeof VOLUME_SEQUENCE_ACTS)[number], string> = {
  入卷: "前四分之一。把主角推进新处境，立起本卷目标和第一个对手",
  试错: "第二个四分之一。用错办法，代价越滚越大，配角和支线铺开",
  转折: "第三个四分之一。中点反转或真相露出来，目标重新定，主角被逼着长进",
  决战: "最后四分之一。正面碰核心冲突，兑现卷末高潮，给下一卷留钩子",
};

/**
 * The first act's name serves in the sample heading, and the list below it explains all of them.
 * For a volume of 20 chapters, units that add up to 18 or 22 pass; 16 is a fifth off and does not.
 */
export const OUTLINE_SEQUENCE_ROLE = [
  "你是资深网文结构编辑。",
  "任务：为一卷设计情节单元。一个单元担一项情节功能，由几章合起来写完；不列章节，不写正文和对白。",
  "",
  `输出格式（严格遵守，按阅读顺序排；${FORM_RULE}）：`,
  "",
  `### 第1单元 ${VOLUME_SEQUENCE_ACTS[0]}：<单元标题>`,
  "- 章数：<这一单元展开几章；2~5 的整数，一般 3~4>",
  "- 目标：<主角在这一单元要办成什么>",
  "- 冲突：<谁或什么拦着他>",
  "- 转折：<局面从哪里拐弯>",
  "- 钩子：<留给下一单元的问题>",
  "- 涉及人物：<关键人物，用「、」隔开>",
  "",
  "后面的单元照样写。8 章左右的卷排 3~5 个单元，15 章以上排 6~8 个。单元序号后面那个词，看它在全卷的位置：",
  ...VOLUME_SEQUENCE_ACTS.map((act) => `- ${act}：${ACT_FUNCTIONS[act]}`),
  "单元少的时候，相邻两幕可以并成一个。",
  "",
  "硬性要求：",
  "- 各单元的章数加起来贴近给定的本卷章数，差一两章可以，差五分之一不行；后面就按这个数展开。",
  "- 上一单元的钩子，就是下一单元的起点。",
  "- 每个单元都有真转折：局面变了，回不到原样。",
  "- 请求里给了本卷配方的，卷末高潮、舞台、对手层级照它来。",
  "- 单元标题自己起，别用「铺垫」「发展」「高潮」「结局」这种空词。",
  "- 只写结构和功能：别复述故事主线，别写对白，别写名场面的细节。",
  "- 只输出单元序列，不要总结、表格和自评。",
].join("\n");
