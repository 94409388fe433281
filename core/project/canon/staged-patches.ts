/**
 * What a chapter changed in the ledgers, written by the model behind the chapter's prose. It is staged, one block for
 * each chapter, in a material file that the author may edit, until he merges all of it at once. Only blocks that can be
 * read are merged; the others stay for him.
 */
import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";
import type { Folding } from "../../text/folded-lines.ts";
import { replyLines } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { listItem } from "../../text/list-marks.ts";
import { headingSpans, type SectionSpan } from "../../text/markdown-sections.ts";
import { joinLines } from "../../text/one-line.ts";
import { type TableCell, withoutTables } from "../../text/reply-tables.ts";
import { insertSection, removeSections, replaceSection } from "../../text/section-edits.ts";
import { separatorLine } from "../../text/separator-line.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import { isNoChangeSection } from "./section-patches.ts";

export type PatchSection = "people" | "entities" | "timeline" | "foreshadow";

/** In the order in which a patch has them. */
export const PATCH_SECTION_TITLES: Readonly<Record<PatchSection, string>> = {
  people: "人物状态",
  entities: "新实体",
  timeline: "时间线",
  foreshadow: "伏笔",
};

const PATCH_SECTIONS = Object.keys(PATCH_SECTION_TITLES) as PatchSection[];

const PATCH_SECTION_ALIASES: ReadonlyMap<string, PatchSection> = new Map([
  ...PATCH_SECTIONS.map((section) => [PATCH_SECTION_TITLES[section], section] as const),
  ["人物", "people"],
  ["角色状态", "people"],
  ["状态", "people"],
  ["实体", "entities"],
  ["实体词表", "entities"],
  ["新词条", "entities"],
  ["故事时间线", "timeline"],
  ["事件", "timeline"],
  ["悬念", "foreshadow"],
  ["伏笔线索", "foreshadow"],
]);

export interface CanonPatch {
  /** One text for each thing that changed. */
  sections: Record<PatchSection, string[]>;
  /** "" when the patch only says that nothing has changed. */
  raw: string;
  /** Items of all sections. */
  count: number;
}

export interface StagedPatchBlock {
  /** 0 for a block that belongs to no chapter. */
  chapter: number;
  title: string;
  /** When the patch was written. */
  at: string;
  sections: CanonPatch["sections"];
  /** It has a chapter and something to merge. Every other block is the author's. */
  auto: boolean;
  /** The patch as the model wrote it, when nothing in it could be read. */
  manualText: string;
}

export const CANON_PATCH_SEPARATOR = separatorLine("正文", "设定补丁");

/** The prose of a reply, and the patch behind its separator line. */
export function splitCanonPatch(text: string): { prose: string; patch?: string } {
  const separator = CANON_PATCH_SEPARATOR.find(text);
  if (!separator) return { prose: text };
  const patch = text.slice(separator.end).trim();
  return { prose: text.slice(0, separator.start), ...(patch && { patch }) };
}

/** Above one of these stands somebody, or something, and no group. */
const PART_RE = /^(?:位置|状态|伤势|持有|身份|目标|关系|类型|别名|又名|亦称)[\s：:]/;

const FOLDING: Folding = { between: "；", isField: (_, below) => PART_RE.test(below), isGroup: () => true };

/** What says by itself what it is. */
const BARE_COLUMN_RE = /^(?:类型|类别|说明|内容|描述|事件|经过)$/;

/** "| 苏瑶 | 雁门关 | 左臂负伤 |" as "- 苏瑶：位置 雁门关；状态 左臂负伤" */
function listedItem([name, ...cells]: readonly TableCell[]): string[] {
  const parts = cells.map(({ label, value }) => {
    const isBare = BARE_COLUMN_RE.test(label) || /^(?:埋设|铺垫|提及|回收|废弃)$/.test(value);
    return isBare ? value : `${label}${label === "别名" ? "：" : " "}${value}`;
  });
  return name ? [`- ${[name.value, parts.join("；")].filter(Boolean).join("：")}`] : [];
}

export function parseCanonPatch(patch: string): CanonPatch {
  const sections: CanonPatch["sections"] = { people: [], entities: [], timeline: [], foreshadow: [] };
  let current: PatchSection | undefined;
  let isEmpty = true;
  for (const raw of replyLines(withoutTables(patch, listedItem), FOLDING)) {
    const line = raw.trim();
    const section = PATCH_SECTION_ALIASES.get(plainTitle(line));
    isEmpty &&= section !== undefined || saysNothing(line);
    // Some models set a heading in bold instead of marking it.
    if (section || /^#{2,4}(?=[^#])/.test(line)) {
      current = section;
      continue;
    }
    const item = listItem(line);
    if (current && item && !isNoChangeSection(item)) sections[current].push(item);
  }
  const count = PATCH_SECTIONS.reduce((total, section) => total + sections[section].length, 0);
  return { sections, raw: isEmpty ? "" : patch.trim(), count };
}

/** 无, "- 伏笔：无", and the lines that only say what a patch is, or when it came. */
function saysNothing(line: string): boolean {
  const text = listItem(line) || line;
  const colon = text.search(/[：:]/);
  const label = text.slice(0, Math.max(0, colon)).trim();
  if (label === CAPTURED_LABEL || ["设定补丁", MANUAL_TITLE].includes(plainTitle(line))) return true;
  return isNoChangeSection(PATCH_SECTION_ALIASES.has(plainTitle(label)) ? text.slice(colon + 1) : text);
}

/** "**人物状态**（本章）：" → "人物状态". */
function plainTitle(title: string): string {
  const words = title.replace(/[#*`]/g, "").replace(/[（(][^（(）)]*[）)]/g, "");
  return trimEndOf(words.trim(), "：:").trim();
}

// The staging file

export const STAGE_HEADER = [
  "分类：设定补丁",
  "",
  "# 设定补丁暂存",
  "",
  "> 每写完一章，正文之后顺带写出的设定补丁会攒在这里，等「并账设定补丁」合并进",
  "> 人物状态 / 实体词表 / 时间线 / 伏笔台账（圣经 characters/world 不在此列，仍走手动回流）。",
  "> 本文件可手改手删：并账只处理认得出的章块，认不出的原文原样留着。",
  "",
].join("\n");

const UNKNOWN_BLOCK = "未识别章块";
const BLOCK_HEADING_RE = new RegExp(`^第\\s*(${NUMERAL_PATTERN})\\s*章`);
const CAPTURED_LABEL = "采集";
const MANUAL_TITLE = "原文";

/**
 * Every line stays behind a bullet: a bare "触发词：…" would bring the whole file into chapter prompts. `notes` are the author's
 * and stand above the sections, where no line is taken for an item.
 */
function renderBlock(
  { chapter, title, at, sections, manualText }: StagedPatchBlock,
  notes: readonly string[] = [],
): string {
  const lines = [chapterHeading(chapter, title)];
  if (at) lines.push(`- ${CAPTURED_LABEL}：${at}`);
  lines.push(...notes);
  for (const section of PATCH_SECTIONS) {
    const items = sections[section];
    if (items.length > 0) lines.push(`### ${PATCH_SECTION_TITLES[section]}`, ...items.map(bullet));
  }
  if (manualText.trim()) lines.push(`### ${MANUAL_TITLE}（需人工）`, ...splitLines(manualText.trim()).map(bullet));
  return lines.join("\n");
}

function chapterHeading(chapter: number, title: string): string {
  return chapter > 0 ? `## 第${chapter}章 ${joinLines(title)}`.trimEnd() : `## ${UNKNOWN_BLOCK}`;
}

function bullet(text: string): string {
  const line = joinLines(text);
  return line && `- ${line}`;
}

/** What the author wrote into a block, between the lines of the program. */
function notesIn(stage: string, { headingEnd, end }: BlockSpan): string[] {
  let isOurs = false;
  return splitLines(stage.slice(headingEnd, end)).filter((written) => {
    const line = written.trim();
    if (line.startsWith("#")) {
      const title = plainTitle(line);
      isOurs = title === MANUAL_TITLE || PATCH_SECTION_ALIASES.has(title);
      return !isOurs;
    }
    return line !== "" && !line.startsWith(`- ${CAPTURED_LABEL}：`) && !(isOurs && listItem(line));
  });
}

interface BlockSpan extends SectionSpan {
  chapter: number;
  title: string;
}

/**
 * The chapters' blocks as places in the file. A block ends at the next heading that is no part of a patch, too: the
 * author may have opened a section of his own below it.
 */
function blockSpans(stage: string): BlockSpan[] {
  const blocks: BlockSpan[] = [];
  let open: BlockSpan | undefined;
  for (const section of headingSpans(stage)) {
    const block = readBlockHeading(section.heading);
    if (block) {
      open = { ...section, ...block };
      blocks.push(open);
    } else if (open && PATCH_SECTION_ALIASES.has(plainTitle(section.heading))) {
      open.end = section.end;
    } else {
      open = undefined;
    }
  }
  return blocks;
}

function readBlockHeading(heading: string): Pick<BlockSpan, "chapter" | "title"> | undefined {
  if (heading === UNKNOWN_BLOCK) return { chapter: 0, title: "" };
  const [start, number = ""] = BLOCK_HEADING_RE.exec(heading) ?? [];
  if (start === undefined) return undefined;
  return { chapter: parseChineseNumber(number) ?? 0, title: heading.slice(start.length).replace(/^[·:：\s]+/, "") };
}

export function readStagedBlocks(stage: string): StagedPatchBlock[] {
  return blockSpans(stage).map(({ chapter, title, headingEnd, end }) => {
    const body = stage.slice(headingEnd, end);
    const { sections, count, raw } = parseCanonPatch(body);
    const captured = splitLines(body).find((line) => line.trim().startsWith(`- ${CAPTURED_LABEL}：`)) ?? "";
    const auto = chapter > 0 && count > 0;
    const at = captured.slice(captured.indexOf("：") + 1).trim();
    return { chapter, title, at, sections, auto, manualText: auto ? "" : raw };
  });
}

/** Puts the block in the place of its chapter's, or at the end. */
export function stageBlock(stage: string, block: StagedPatchBlock): string {
  const text = stage.trim() ? stage : STAGE_HEADER;
  const current = block.chapter > 0 && blockSpans(text).find(({ chapter }) => chapter === block.chapter);
  return current
    ? replaceSection(text, current, renderBlock(block, notesIn(text, current)))
    : insertSection(text, text.length, renderBlock(block));
}

/** The file without the blocks of these chapters that had something to merge. */
export function dropMergedBlocks(stage: string, isMerged: (chapter: number) => boolean): string {
  return dropBlocks(stage, ({ auto, chapter }) => auto && isMerged(chapter));
}

/** The file without these blocks; the author's notes in them stay. */
export function dropBlocks(stage: string, isDropped: (block: StagedPatchBlock) => boolean): string {
  const droppedIn = (text: string) => {
    const blocks = readStagedBlocks(text);
    return blockSpans(text).filter((_, i) => blocks[i] && isDropped(blocks[i]));
  };
  const left = removeSections(
    stage,
    droppedIn(stage).filter((block) => notesIn(stage, block).length === 0),
  );
  // From the last to the first, so that the places of the others stay what they are.
  return droppedIn(left).reduceRight((text, block) => {
    const heading = `## 备注：${chapterHeading(block.chapter, block.title).slice("## ".length)}`;
    return replaceSection(text, block, [heading, ...notesIn(left, block)].join("\n"));
  }, left);
}

/** Follows the outline: `chapterAfter` answers nothing for a chapter that is gone, whose block is the author's then. */
export function renumberStagedBlocks(stage: string, chapterAfter: (chapter: number) => number | undefined): string {
  let text = "";
  let position = 0;
  for (const { start, headingEnd, chapter, title } of blockSpans(stage)) {
    const moved = chapter > 0 ? (chapterAfter(chapter) ?? 0) : chapter;
    if (moved === chapter) continue;
    text += stage.slice(position, start) + chapterHeading(moved, title);
    position = headingEnd;
  }
  return text + stage.slice(position);
}
