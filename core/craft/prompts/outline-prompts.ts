/** The requests that plan a book: its volumes, the chapters of one volume, a volume's direction and its sequence of units. */
import { hasFandomArchive } from "../../project/bible/fandom-archive.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import type { ForeshadowEntry } from "../../project/ledgers/foreshadow-ledger.ts";
import type { Fidelity } from "../../project/outline/outline-model.ts";
import { formatRhythmPhaseLine } from "../../project/outline/story-vocabulary.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { cutToLength } from "../../text/word-count.ts";
import { parseDirectives } from "../premise-directives.ts";
import type { Prompt } from "../prompt.ts";
import { type ChapterFormat, type ChapterListForm, chapterFormLines, chapterListForm } from "./chapter-list-forms.ts";
import {
  authorInstructionSection,
  type ChapterBeat,
  currentChaptersBasisSection,
  currentChaptersSection,
  editorFeedbackSection,
  existingVolumesSection,
  first12BeatsSection,
  hotspotSection,
  openForeshadowSection,
  phasePlanSection,
  type ReviewedPlan,
  type VolumeIntention,
  type VolumePhase,
  volumeDifferentiationSection,
  volumeScaleHint,
} from "./outline-prompt-sections.ts";
import {
  OUTLINE_SEQUENCE_ROLE,
  OUTLINE_SKELETON_FANDOM_ADDENDUM,
  OUTLINE_SKELETON_ROLE,
  OUTLINE_VOLUME_BRIEF_REVISE_ROLE,
} from "./outline-roles.ts";
import { followingVolumesSection, previousVolumesSection, type VolumeContext } from "./outline-volume-context.ts";
import { buildSystem } from "./system-prompt.ts";
import {
  developmentPackSection,
  inspirationSection,
  plotIntelSection,
  premiseFieldLines,
  section,
  volumeInspirationSection,
} from "./user-sections.ts";

/**
 * A first plan needs no more than the title and the persona. `existingVolumes` and `reviewed` do
 * not depend on each other: a missing list counts as empty, and editor feedback goes in when there
 * is a reviewed plan.
 */
interface SkeletonPromptInput {
  bookTitle: string;
  /** The style sample is never sent: a plan has no style. */
  persona: PersonaDocs;
  /** The structure that topic development prescribed. */
  packStructure?: string | undefined;
  recipeLines?: string;
  plotReference?: string;
  writtenDigest?: string;
  existingVolumes?: readonly VolumeIntention[];
  /** For a plan that takes the place of this one. */
  reviewed?: ReviewedPlan | undefined;
  hotspots?: string;
  inspiration?: string | undefined;
}

/** What every request about one volume tells of it and of the book around it. */
export interface VolumeFrame {
  bookTitle: string;
  persona: PersonaDocs;
  /** From 1. */
  volumeNo: number;
  volumeTitle: string;
  brief: string;
  phase?: string | undefined;
  canonProgress?: string | undefined;
  volumeInspiration?: string | undefined;
  /** The first chapter to arrange, counted through the book. */
  start: number;
  plannedTotal: number;
  previousVolumes: readonly VolumeContext[];
  followingVolumes: readonly VolumeContext[];
  foreshadowing: readonly ForeshadowEntry[];
  phasePlan: readonly VolumePhase[];
  hotspots?: string;
}

/**
 * Shared by the two requests that are answered with a chapter list, the new one and the revision.
 * `format` and `fidelity` together choose a ChapterListForm, and that one object supplies both the
 * role and the format lines, so the system and user messages ask for the same shape.
 */
interface ChapterListFrame extends VolumeFrame {
  format: ChapterFormat;
  /** Without one the format alone decides how far chapters are worked out. */
  fidelity?: Fidelity | undefined;
  recipe?: string;
  /** The units that the author confirmed; they take the place of the act structure. */
  sequence?: readonly string[] | undefined;
  actStructure?: string;
  openingBeats?: readonly ChapterBeat[] | undefined;
}

/**
 * To arrange a range, give `start`, `rangeEnd` and `count` together: chapters 31 to 40 are start
 * 31, rangeEnd 40, count 10. Without `count` the range is not mentioned, because scopeLine tests
 * for that first.
 */
export interface VolumePromptInput extends ChapterListFrame {
  /** Absent while the model decides. */
  count?: number;
  /** The last chapter of a range to arrange, counted through the book. */
  rangeEnd?: number;
  /** The volume's chapters before the range, a line each. */
  priorChapters?: string;
  targetWords?: number;
  writtenDigest?: string;
  expectations?: string | undefined;
  inspiration?: string | undefined;
}

interface VolumeRevisionInput extends ChapterListFrame {
  /** Some of the chapters are worked out further than `fidelity`, or less far. */
  isMixed?: boolean;
  writtenDigest?: string;
  currentChapters: string;
  instruction: string;
}

/**
 * Leaves out format, fidelity and the structure fields, because the answer is one paragraph of
 * direction and not a chapter list.
 */
export type BriefRevisionInput = VolumeFrame &
  Pick<VolumeRevisionInput, "writtenDigest" | "currentChapters" | "instruction">;

/**
 * Plain strings in place of a persona: the system message of this request is the role alone, so
 * genre and story line have to be told in the user message.
 */
export interface SequencePromptInput {
  bookTitle: string;
  genre: string;
  synopsis: string;
  volumeNo: number;
  volumeTitle: string;
  brief: string;
  chapterCount: number;
  recipe?: string;
  /** The two before it. */
  previousVolumes: readonly { volumeNo: number; title: string; brief: string }[];
  nextBrief?: string | undefined;
  volumeInspiration?: string | undefined;
  /** Chapters of the volume that have a text already, a line each. */
  writtenChapters?: string;
  /** Who must not come back. */
  deadText?: string;
}

const PACK_STRUCTURE_RULE =
  "卷规划照这份处方来：卷级相位、黄金三章的承诺、承诺兑现的台阶都落进各卷，第一卷的相位和高潮放在处方写明的位置；别另起一套结构。";
/**
 * Goes in just before the format lines when a revised volume is mixed. One form has to serve all
 * its chapters, and without this rule the model could flatten the worked-out ones to it or fill in
 * those that have just an aim.
 */
const MIXED_FIDELITY_RULE =
  "本卷各章的细度不一样，下面的格式照顾的是多数章。现有安排里已经有梗概、伏笔或节拍的章，按它标着的细度写全，原有的一样别少；只写到目的的章，还是只写目的。";
/**
 * Says how the prior chapters are numbered because scopeLine counts through the book: in a volume
 * that opens at chapter 31, its fifth chapter is 35 there.
 */
const PRIOR_CHAPTERS_RULE =
  "（以上章号从本卷第一章数起。）从最后一章的钩子和局面接着往下排；卷走向里还没兑现的部分，接着兑现。";

/**
 * One heading for both uses of the written chapters. The rule below it differs: units have to
 * absorb these chapters in order, while a chapter list has to repeat them with their titles
 * unchanged.
 */
const WRITTEN_CHAPTERS_HEADING = "本卷已经写成的章（正文已定）";
const WRITTEN_UNITS_RULE =
  "单元从这些章排起：它们按原来的次序归进单元，写到的内容照实；后面的单元从它们留下的局面往下接。";
const WRITTEN_CHAPTERS_RULE =
  "这些章按原来的次序排进列表，标题照抄，写到的内容照实，情节一处别改。还没写的章，从它们留下的局面接着往下排。";

/**
 * The limits for the story line and for each neighbouring volume's brief, passed to cutToLength.
 * The brief of the planned volume itself is not cut.
 */
const SEQUENCE_STORYLINE_LENGTH = 3000;
const SEQUENCE_BRIEF_LENGTH = 240;

/**
 * Material comes first, then the request for output, then what the new plan has to answer to:
 * existing volumes, editor feedback, hotspots and inspiration.
 */
export function buildOutlineSkeletonPrompt(input: SkeletonPromptInput): Prompt {
  const { persona } = input;
  const { premise } = persona;
  // The addendum demands a line on the original's progress in each volume. A book without a fandom
  // archive has nothing to fill it from, so it keeps the plain role.
  const role = hasFandomArchive(persona.fandom ?? "")
    ? `${OUTLINE_SKELETON_ROLE}\n${OUTLINE_SKELETON_FANDOM_ADDENDUM}`
    : OUTLINE_SKELETON_ROLE;
  return prompt(role, persona, [
    "请为下面这部小说设计卷级规划。",
    "",
    `书名：${input.bookTitle}`,
    ...premiseFieldLines(premise, true),
    "",
    volumeScaleHint(premise.chapterCount),
    ...developmentPackSection("结构处方", input.packStructure, PACK_STRUCTURE_RULE),
    ...volumeDifferentiationSection(input.recipeLines, premise.genre),
    ...plotIntelSection(input.plotReference),
    ...block(input.writtenDigest),
    "",
    "请按约定的格式输出卷级规划。",
    ...existingVolumesSection(input.existingVolumes ?? []),
    ...(input.reviewed ? editorFeedbackSection(input.reviewed) : []),
    ...hotspotSection(input.hotspots),
    ...inspirationSection(input.inspiration),
  ]);
}

/**
 * Goes from the task and its scope through earlier volumes, open foreshadowing, direction and
 * structure to the volumes that follow, and then to the output format. Inspiration and hotspots
 * come after the format. Foreshadowing is told as aims when chapters are planned by purpose alone,
 * and as lines otherwise, also when no fidelity is given.
 */
export function buildOutlineVolumePrompt(input: VolumePromptInput): Prompt {
  const { persona, targetWords = 0, priorChapters = "" } = input;
  const { genre, directives } = persona.premise;
  const form = chapterListForm(input.fidelity, input.format);
  // The directives are raw text in the premise; they are parsed here so that the role can fit its
  // rules to them as well as to the genre.
  return prompt(form.role(genre, { directives: parseDirectives(directives) }), persona, [
    `请为《${input.bookTitle}》的第${input.volumeNo}卷「${input.volumeTitle}」设计章节列表。`,
    scopeLine(input),
    ...(priorChapters.trim()
      ? [
          "",
          "## 本卷已排章节（接在它们后面继续排，不要重复、不要空降新人物）",
          priorChapters.trim(),
          PRIOR_CHAPTERS_RULE,
        ]
      : []),
    ...(targetWords > 0 ? [targetWordsLine(targetWords, form)] : []),
    ...previousVolumesSection(input.previousVolumes),
    ...block(input.writtenDigest),
    ...openForeshadowSection(input.foreshadowing, input.fidelity === "purpose" ? "aims" : "lines"),
    ...block(input.expectations),
    ...directionLines(input, "## 本卷走向", "（未提供，请依据全书规划自行设计）"),
    ...structureLines(input),
    ...followingVolumesSection(input.followingVolumes),
    "",
    ...chapterFormLines(form),
    ...volumeInspirationSection(input.volumeInspiration),
    ...hotspotSection(input.hotspots),
    ...inspirationSection(input.inspiration),
  ]);
}

/** Only samples with scene beats hold word counts to convert. */
function targetWordsLine(words: number, { samples }: ChapterListForm): string {
  const target = `本书每章目标篇幅约 ${words} 字`;
  // Looks for digits directly between the two characters, so a sample with 「约300字」 counts and one
  // with 「约N字」 or with spaces does not. Where none matches, the target stands alone, since a
  // remark about converting beats would point at nothing.
  if (!samples.some((sample) => /约\d+字/.test(sample))) return `${target}。`;
  return `${target}：下面示例里的「约N字」只是格式示意，请按本书目标折算各拍字数，各拍之和接近每章目标。`;
}

/**
 * Three cases, tested in this order: the model decides the length, a range is arranged, or a whole
 * volume of about `count` chapters is. All three tell the model to leave numbers out of its
 * answer.
 */
function scopeLine({ plannedTotal, start, count, rangeEnd = 0 }: VolumePromptInput): string {
  if (count === undefined) {
    return `全书计划约 ${plannedTotal} 章，本卷从第 ${start} 章开始；本卷写多少章由你按本卷走向与灵感决定，要与全书篇幅相称（仅供把握进度，输出时不要带序号）。`;
  }
  // `rangeEnd` defaults to 0 and `start` is at least 1, so a call without a range never gets in
  // here. A range of one chapter does, since both ends count: start 31 and rangeEnd 31.
  if (rangeEnd >= start) {
    return `全书计划约 ${plannedTotal} 章；本次只排第 ${start}~${rangeEnd} 章（共 ${count} 章），这几章接在本卷已排章节之后，不要重排、不要复述前面已经排过的章（输出时不要带序号）。`;
  }
  return `全书计划约 ${plannedTotal} 章，本卷请写约 ${count} 章；本卷从第 ${start} 章开始（仅供把握进度，输出时不要带序号）。`;
}

/**
 * Differs from the new list in what it starts from: the current chapters are shown and the
 * author's instruction closes the message. In a mixed volume foreshadowing stays in the fuller
 * "lines" form even at purpose fidelity, because some chapters may be worked out further than
 * that.
 */
export function buildOutlineVolumeRevisePrompt(input: VolumeRevisionInput): Prompt {
  const { persona } = input;
  const { genre, directives } = persona.premise;
  const form = chapterListForm(input.fidelity, input.format);
  return prompt(form.reviseRole(genre, { directives: parseDirectives(directives) }), persona, [
    `请按下面的修改要求改写《${input.bookTitle}》的第${input.volumeNo}卷「${input.volumeTitle}」的章节列表。`,
    `全书计划约 ${input.plannedTotal} 章，本卷从第 ${input.start} 章开始；章数可在现有安排基础上按修改要求增减（仅供把握进度，输出时不要带序号）。`,
    ...previousVolumesSection(input.previousVolumes),
    ...block(input.writtenDigest),
    ...openForeshadowSection(input.foreshadowing, input.fidelity === "purpose" && !input.isMixed ? "aims" : "lines"),
    ...directionLines(input, "## 本卷走向", "（未提供，请依据全书规划自行设计）"),
    ...structureLines(input),
    ...followingVolumesSection(input.followingVolumes),
    ...currentChaptersSection(input.currentChapters),
    "",
    ...(input.fidelity && input.isMixed ? [MIXED_FIDELITY_RULE] : []),
    ...chapterFormLines(form),
    ...volumeInspirationSection(input.volumeInspiration),
    ...hotspotSection(input.hotspots),
    ...authorInstructionSection(input.instruction),
  ]);
}

/**
 * The heading 「本卷走向（现状）」 is quoted by the role, which tells the model to read that section first,
 * so change the two together. The current chapters are given as a basis; the closing lines forbid
 * titles and beats in the answer.
 */
export function buildOutlineVolumeBriefRevisePrompt(input: BriefRevisionInput): Prompt {
  return prompt(OUTLINE_VOLUME_BRIEF_REVISE_ROLE, input.persona, [
    `请按下面的修改要求改写《${input.bookTitle}》的第${input.volumeNo}卷「${input.volumeTitle}」的卷走向（整卷概要）。`,
    `全书计划约 ${input.plannedTotal} 章，本卷从第 ${input.start} 章开始（仅供把握进度）。`,
    ...previousVolumesSection(input.previousVolumes),
    ...block(input.writtenDigest),
    ...openForeshadowSection(input.foreshadowing, "direction"),
    ...directionLines(input, "## 本卷走向（现状）", "（未提供，请依据全书规划与现有章节安排自行设计）"),
    ...followingVolumesSection(input.followingVolumes),
    ...currentChaptersBasisSection(input.currentChapters),
    "",
    "请输出修改后的卷走向：一段 80~150 字的整卷走向（本卷的起承、核心冲突、卷末钩子），",
    "落实修改要求中方向层面的调整；不要输出章节标题、节拍或任何解释。",
    ...volumeInspirationSection(input.volumeInspiration),
    ...hotspotSection(input.hotspots),
    ...authorInstructionSection(input.instruction),
  ]);
}

export function buildVolumeSequencePrompt(input: SequencePromptInput): Prompt {
  const { chapterCount, genre, volumeNo } = input;
  const synopsis = input.synopsis.trim();
  // Tells the model that the story line goes on beyond what it sees. A trimmed synopsis of exactly
  // 3000 gets no mark; one of 3001 does.
  const cut = synopsis.length > SEQUENCE_STORYLINE_LENGTH ? "……（已截断）" : "";
  const nextBrief = cutToLength(input.nextBrief?.trim() ?? "", SEQUENCE_BRIEF_LENGTH);
  // Keeps the last two entries, so the list must run from the earliest volume to the latest: given
  // volumes 1 to 4, the fifth is told of 3 and 4. Each brief is collapsed before it is cut, to
  // stay on its own bullet.
  const previous = input.previousVolumes.slice(-2).map(({ volumeNo: no, title, brief }) => {
    const short = cutToLength(collapseBlanks(brief), SEQUENCE_BRIEF_LENGTH);
    return `- 第${no}卷「${title}」：${short || "（未写）"}`;
  });
  // The genre label is built only for a genre that is not blank; otherwise `block` gets an empty
  // string and adds no line. The allowed numbers of units and chapters per unit are also in
  // OUTLINE_SEQUENCE_ROLE, and the two must agree.
  const lines = [
    `请为《${input.bookTitle}》第 ${volumeNo} 卷「${input.volumeTitle}」设计 4 幕 8 单元的情节序列。`,
    ...block(genre.trim() && `题材：${genre.trim()}`),
    ...section(
      "故事主线（只取与本卷相关的部分，不要复述）",
      synopsis && cutToLength(synopsis, SEQUENCE_STORYLINE_LENGTH) + cut,
    ),
    ...section("本卷走向", input.brief.trim() || "（未写，请按主线与卷配方自行设计）"),
    ...section("本卷灵感（作者手记，优先落实）", input.volumeInspiration),
    ...block(input.recipe),
    ...section(
      "本卷规模",
      `本卷约 ${chapterCount} 章：按 3~8 个单元分配（8 章左右 3~5 个，15 章以上 6~8 个），每个单元 2~5 章；每个单元开头先写一行 \`章数：<2~5 的整数>\`，各单元章数之和要贴近本卷规模（差 1~2 章可以）；单元按情节功能来分，别为了凑数把一章或一项功能拆成两个单元。`,
    ),
    ...section(WRITTEN_CHAPTERS_HEADING, input.writtenChapters, WRITTEN_UNITS_RULE),
    ...block(input.deadText),
    ...section("前卷脉络（承接人物状态与未收的钩子，不要重复前卷情节）", previous.join("\n")),
    ...section("后续卷方向（本卷只做铺垫，不得提前兑现）", nextBrief),
    "",
    "请严格按约定格式输出单元序列（单元数按本卷规模定）。",
  ];
  return { system: OUTLINE_SEQUENCE_ROLE, user: lines.join("\n") };
}

/** For whoever lists a volume's chapters: those that have a text already, a line each. */
export function writtenChaptersSection(lines: string): string {
  // Joined and trimmed to one text, so that no empty lines at its edges add to those of the
  // request it is put into.
  return section(WRITTEN_CHAPTERS_HEADING, lines, WRITTEN_CHAPTERS_RULE).join("\n").trim();
}

function prompt(role: string, persona: PersonaDocs, lines: readonly string[]): Prompt {
  // `style` has to come after the spread to override the persona's own. The copy leaves the
  // caller's persona as it was.
  return { system: buildSystem(role, { ...persona, style: "" }), user: lines.join("\n") };
}

/** A finished text of several lines, set apart by an empty one. */
function block(text = ""): string[] {
  // A blank text gives an empty array, which vanishes when spread. The separating line therefore
  // appears only together with content.
  return text.trim() ? ["", text.trim()] : [];
}

function directionLines(frame: VolumeFrame, heading: string, nothing: string): string[] {
  // Phase and canon progress are optional, and the filter drops whichever is empty; otherwise each
  // would leave a blank line under the brief. A blank brief is replaced by `nothing`, so the
  // heading always has text below it.
  const { brief, phase = "", canonProgress = "", phasePlan, volumeNo } = frame;
  return [
    "",
    heading,
    brief.trim() || nothing,
    ...[formatRhythmPhaseLine(phase), canonProgress.trim() && `原作剧情进度：${canonProgress.trim()}`].filter(Boolean),
    ...phasePlanSection(phasePlan, volumeNo),
  ];
}

/**
 * Tests the length and not just the presence of `sequence`: an empty list falls back to the act
 * structure. Units and act structure are never both sent, as they would be two competing layouts
 * of one volume.
 */
function structureLines({ recipe, sequence, actStructure, openingBeats }: ChapterListFrame): string[] {
  return [
    ...block(recipe),
    ...block(sequence?.length ? sequence.join("\n") : actStructure),
    ...first12BeatsSection(openingBeats),
  ];
}
