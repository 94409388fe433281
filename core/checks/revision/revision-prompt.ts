/**
 * Revision by an instruction. A model never writes a long document whole: it returns the sections, the blocks of the
 * story line or the volumes that it has changed, and they are put into the present text.
 */
import type { Prompt } from "../../craft/prompt.ts";
import { materialSection } from "../../craft/prompts/material-section.ts";
import { buildSystem, type CanonSection } from "../../craft/prompts/system-prompt.ts";
import { FANDOM_SECTION_TITLES } from "../../project/bible/fandom-archive.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { parseSynopsis, SYNOPSIS_SECTIONS } from "../../project/bible/storyline.ts";
import { findBoldLabelBlocks } from "../../project/bible/volume-blocks.ts";
import { planLine } from "../../project/outline/outline-excerpt.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";

export const REVISION_LABELS = {
  world: "世界观设定",
  characters: "人物设定",
  synopsis: "故事主线",
  outline: "大纲",
  fandom: "原作档案",
  chapter: "本章正文",
} as const;

export type RevisionKind = keyof typeof REVISION_LABELS;
export type RevisableDoc = Exclude<RevisionKind, "chapter">;
/** Those whose sections a model writes anew one by one. */
export type SectionedDoc = Exclude<RevisableDoc, "outline">;

export interface RevisionInput {
  kind: RevisionKind;
  persona: PersonaDocs;
  currentText: string;
  instruction: string;
  chapter?: Pick<OutlineChapter, "index" | "title" | "summary" | "purpose">;
  /** Setting cards that the text names, where the persona has only what always stays. */
  settingCards?: string;
  /** Says what `currentText` leaves out of the document. */
  scopeNote?: string;
  /** Of an outline: what has really been written, and who is dead. Of a story line: who was dead before the book began. */
  writtenDigest?: string;
}

/**
 * What is returned: whole volumes, changed sections, those of a document whose sections neither come nor go, blocks of the
 * story line, or all of it.
 */
type ReplyForm = "volumes" | "sections" | "updates" | "blocks" | "full";

const CHIEF = "你是一位资深中文小说主编，应作者要求修改其小说项目中已有的成稿。";
const ONLY_WHAT_WAS_ASKED =
  "- 只按作者给出的修改要求改动；未提及的内容、结构、信息量与文风尽量原样保留，不要借机全篇重写";
const NO_NEW_SETTINGS = "- 不要引入与创作要求、人物卡、世界观相矛盾的新设定";

const REVISION_ROLE = [
  CHIEF,
  "修改要求：",
  ONLY_WHAT_WAS_ASKED,
  "- 输出修改后的完整内容，不要输出片段、解释、说明或客套话",
  NO_NEW_SETTINGS,
].join("\n");

const REVISION_PATCH_ROLE = [
  CHIEF,
  "修改要求：",
  ONLY_WHAT_WAS_ASKED,
  "- 不要输出解释、说明或客套话",
  NO_NEW_SETTINGS,
].join("\n");

const SECTION_PATCH_RULE =
  "不要输出整份文档：只输出需要改动的小节，每个小节以「## 更新：小节名」（整节覆盖写，小节名与原文逐字一致）、「## 新增：小节名」（原文没有的新小节）或「## 移除：小节名」（只写这一行标题）起节；未提及的小节会原样保留，一个字都不要写；禁止代码围栏。";
const UPDATES_RULE =
  "不要输出整份文档：只输出需要改动的小节，每个小节以「## 更新：小节名」起节（整节覆盖写，小节名与原文逐字一致）；未提及的小节会原样保留，一个字都不要写；不要用「## 新增：」「## 移除：」，禁止代码围栏。";
const SECTIONS_RULE = `保持 Markdown 文档形态与原有的 ## 小节结构。${SECTION_PATCH_RULE}`;

const FANDOM_RULE = `文档固定只有「${FANDOM_SECTION_TITLES.join("、")}」六个小节：不要新增其他小节，也不要移除这六个小节（要清空一节，就在「## 更新：小节名」下面只写空字段，例如「- 红线：」）；原作人物名单保持 \`- 姓名：简介\` 逐行列表形态。${UPDATES_RULE}`;

const STORYLINE_SECTIONS = `故事主线固定六个小节：${SYNOPSIS_SECTIONS.map((title) => `「## ${title}」`).join("")}，不增、不减、不改名。`;
const BLOCKS_RULE = [
  STORYLINE_SECTIONS,
  "只输出要改的部分，没提到的一个字都不要写；不要用「## 新增：」「## 移除：」，禁止代码围栏。",
  "「## 主线梗概」是长小节，由一个个卷块组成，每块以单独一行「**【第N卷：卷名】**」起头。绝不能整节重写，会撞上输出上限。要改它，就写一节「## 更新：主线梗概」，里面只放要改的卷块：卷名与原文逐字一致，下面写这一卷完整的新内容。",
  "每个卷块 1500~3000 字；原来没有这么长的，就与原来的相当；作者要短就写短。只落实作者要求的改动；一次最多写两个卷块，其余的留到下一次。没写出来的卷块会原样保留。",
  "其他小节用「## 更新：小节名」整节替换。",
].join("\n");

const VOLUMES_RULE =
  "大纲很长，不要输出全书：只输出需要修改或新增的卷，未提及的卷一个字都不要写。每个输出的卷必须是完整的一块：## 卷标题（修改已有卷时与原文逐字一致）、卷走向、该卷全部 ### 章节标题（标题下一行写 60~120 字情节梗概；原章节梗概下带场景节拍列表或独立伏笔行的，按原格式保留并随修改更新，不要洗回单段梗概）。新增的卷按它应处的顺序排在你输出的各卷之间。标题中不要写“第X章”序号（序号由系统统一编排），不要输出 # 书名行，不要复制原文标题行尾的 HTML 注释标记；禁止表格与代码围栏。";

const CHAPTER_RULE = "输出本章完整正文；不要章节标题、Markdown 标题/列表/代码围栏；不要总结与解释。";

const KIND_RULES: Readonly<Record<RevisionKind, string>> = {
  world: SECTIONS_RULE,
  characters: SECTIONS_RULE,
  // While its main part isn't divided into volumes there are no blocks to send.
  synopsis: STORYLINE_SECTIONS + UPDATES_RULE,
  fandom: FANDOM_RULE,
  outline: VOLUMES_RULE,
  chapter: CHAPTER_RULE,
};

/** Stands in the request, or matters little to what is revised. */
const UNREAD_SECTIONS: Readonly<Record<RevisionKind, readonly CanonSection[]>> = {
  characters: ["characters", "synopsis"],
  world: ["world", "synopsis"],
  synopsis: ["characters", "world", "synopsis"],
  fandom: ["fandom"],
  outline: [],
  chapter: [],
};

export const OUTLINE_PATCH_CONTINUATION_HINT =
  "你正在写卷级补丁。请从上面的断点处接着写完当前这一卷剩余的章节（每章一行标题 + 梗概），写完这一卷就停：不要开始其他卷，不要重复已写的章节。";
export const SYNOPSIS_PATCH_CONTINUATION_HINT =
  "你正在写故事主线的「## 更新：主线梗概」补丁。请从上面的断点处接着写完当前这一卷块（**【第N卷：卷名】** 里剩下的内容），写完这一卷就停：不要开始其他卷块或小节，不要写全书结局、后记、偏移补记，不要重复已写内容。";

/** By the document's kind, and for a story line by whether it is divided into volumes. */
export function revisionOutputMode(kind: RevisionKind, currentText: string): ReplyForm {
  if (kind === "outline") return "volumes";
  if (kind === "chapter") return "full";
  if (kind === "world" || kind === "characters") return "sections";
  return kind === "synopsis" && hasVolumeBlocks(parseSynopsis(currentText).mainline) ? "blocks" : "updates";
}

/** A single block is no division: there is nothing else that would have to stay. */
export function hasVolumeBlocks(mainline: string): boolean {
  return findBoldLabelBlocks(mainline).length >= 2;
}

function requestLine(form: ReplyForm, label: string): string {
  const ask = `请按作者的修改要求修改${label}：`;
  switch (form) {
    case "volumes":
      return `${ask}只输出需要修改或新增的卷，其余卷保持原样、不要输出。`;
    case "blocks":
      return `${ask}只输出需要改动的小节（「## 更新：小节名」起节）；改「主线梗概」时只写要改的卷块（「**【第N卷：卷名】**」起块），其余卷块与小节保持原样、不要输出。`;
    case "sections":
      return `${ask}只输出需要更新、新增或移除的小节，其余小节保持原样、不要输出。`;
    case "updates":
      return `${ask}只输出需要更新的小节，其余小节保持原样、不要输出。`;
    case "full":
      return `请按作者的修改要求，改写出${label}的完整新版本。`;
  }
}

function closingLine(form: ReplyForm, label: string): string {
  switch (form) {
    case "volumes":
      return "请直接输出修改/新增的卷（## 卷标题 整块，含卷走向与该卷全部章节），不要输出未改动的卷，不要输出任何解释。";
    case "blocks":
      return "请直接输出改动的小节（「## 更新：小节名」起节；主线梗概只写改动的卷块，以「**【第N卷：卷名】**」起块），不要输出未改动的内容，不要输出任何解释。";
    case "sections":
      return "请直接输出改动的小节（「## 更新：小节名」/「## 新增：小节名」/「## 移除：小节名」起节），不要输出未改动的小节，不要输出任何解释。";
    case "updates":
      return "请直接输出改动的小节（「## 更新：小节名」起节），不要输出未改动的小节，不要输出任何解释。";
    case "full":
      return `请直接输出修改后的完整${label}，不要输出片段或任何解释。`;
  }
}

export function buildRevisionPrompt(input: RevisionInput): Prompt {
  const { kind, persona, currentText, instruction, chapter, settingCards, scopeNote = "", writtenDigest = "" } = input;
  const label = REVISION_LABELS[kind];
  const form = revisionOutputMode(kind, currentText);
  const role = form === "full" ? REVISION_ROLE : REVISION_PATCH_ROLE;
  const rule = form === "blocks" ? BLOCKS_RULE : KIND_RULES[kind];

  const lines = [requestLine(form, label), ""];
  if (chapter) {
    const { index, title } = chapter;
    lines.push("## 本章定位", `- 第${index}章 ${title}`, `- 大纲梗概：${planLine(chapter) || "（无）"}`, "");
  }
  lines.push(
    ...materialSection("相关设定", settingCards),
    scopeNote ? `## 现有${label}（${scopeNote}）` : `## 现有${label}全文`,
    currentText.trim() || "（暂无内容）",
    "",
    ...(writtenDigest ? [writtenDigest, ""] : []),
    "## 作者的修改要求",
    instruction.trim(),
    "",
    closingLine(form, label),
  );
  return {
    system: buildSystem(`${role}\n${rule}`, persona, new Set(UNREAD_SECTIONS[kind])),
    user: lines.join("\n"),
  };
}
