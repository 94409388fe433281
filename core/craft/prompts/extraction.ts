/** Draws the entity list and the in-story timeline out of written chapters, on top of what the book has of them. */

import { ENTITY_FIELD_LABELS } from "../../project/bible/entities.ts";
import { TIMELINE_FIELD_LABELS } from "../../project/ledgers/timeline.ts";
import type { Prompt } from "../prompt.ts";
import { PLAIN_LABEL_RULE } from "./ledger-formats.ts";

/**
 * One shape serves both extractions; `current` is the entity list for one and the timeline for the
 * other.
 */
export interface ExtractionInput {
  chaptersText: string;
  /** What the text covers, where some of it had to stay out. */
  chaptersNote?: string | undefined;
  /** The document as it stands; of a long one, what the model has to know of it. */
  current?: string | undefined;
  /** The document is too long to be written anew: the reply holds new entries only. */
  isAddition?: boolean;
}

const ENTITY = ENTITY_FIELD_LABELS;

/**
 * The template lines follow the order of the label table, but the count 五行 and the filling rules
 * are written by hand. A sixth label would appear in the template while the text still asked for
 * five.
 */
export const ENTITIES_EXTRACT_ROLE = [
  "你是资深编辑，从章节正文里抽取实体，整理成实体词表。",
  "",
  "词表格式（严格遵守）：",
  "",
  "# 实体词表",
  "",
  "## 实体名",
  ...Object.values(ENTITY).map((label) => `- ${label}：`),
  "",
  "五行都要有，这样填：",
  `- ${ENTITY.type}：从人物、地点、势力、功法、物品里选一个`,
  `- ${ENTITY.aliases}：正文里的其他叫法，用顿号隔开；没有就留空`,
  `- ${ENTITY.status}：人物写「存活」或「死亡」，拿不准就留空；其余类型留空`,
  `- ${ENTITY.firstChapter}：第一次出现在第几章，只写数字，如 12`,
  `- ${ENTITY.deathChapter}：状态是「死亡」才填，同样只写数字`,
  "",
  "抽取要求：",
  "- 只添正文里出现的实体。有台词、有动作的人物先收，跨章出现的地点、势力、功法、物品也收。",
  `- 同一个实体的几种叫法并成一条：最常用、最正式的当实体名，其余写进${ENTITY.aliases}。`,
  "- 别编；掌柜、路人这类没名没姓的过场角色不收。",
  PLAIN_LABEL_RULE,
  "- 只输出词表，不要解释。",
].join("\n");

const EVENT = TIMELINE_FIELD_LABELS;

/**
 * Here too the count is by hand: chapter, time, gap, season, place, people and content make the
 * 七行.
 */
export const TIMELINE_EXTRACT_ROLE = [
  "你是资深编辑，把章节正文里的事件梳理成故事内时间线。",
  "",
  "时间线格式（严格遵守）：",
  "",
  "# 故事内时间线",
  "",
  "## 事件标题",
  ...Object.values(EVENT).map((label) => `- ${label}：`),
  "",
  "七行都要有，这样填：",
  `- ${EVENT.chapter}：只写一个阿拉伯数字，如「- 章：1」，别写「第1章」或章名；看不出是哪一章就留空`,
  `- ${EVENT.timeText}：写成「故事日 N」，N 从 1 数起；正文数得出是第几天才填`,
  `- ${EVENT.gapText}：离上一个事件多久，用同日、次日、三日后、半月、数月这样的词`,
  `- ${EVENT.season}、${EVENT.place}、${EVENT.people}：照正文的叫法`,
  `- ${EVENT.content}：一句话，谁做了什么，结果怎样`,
  "",
  "抽取要求：",
  "- 按章排，每章收 1~3 件推动剧情的场面。标题要具体，「事件一」这种不行。",
  "- 时间、间隔、季节、年龄，正文写明了才填，没写明就留空；别拿真实历法和常识去推。",
  "- 别编事件，别改人物的称呼。",
  PLAIN_LABEL_RULE,
  "- 只输出时间线，不要解释。",
].join("\n");

/**
 * The role is the same in both modes; only the user text decides whether the reply is the whole
 * list or just additions. In an addition, a name already listed may come back when that person
 * dies, carrying only status and death chapter.
 */
export function buildEntitiesExtractPrompt(input: ExtractionInput): Prompt {
  const task = "请从下列章节正文中抽取实体，整理成实体词表。";
  const user = extractionRequest(
    input,
    input.isAddition
      ? {
          task,
          currentHeading: "## 词表里已有的名字（条目都留着，不用再写）",
          merge:
            "只收上面没有的实体；已有的换了个叫法，还是同一个，别另开一条。已有的人在这几章里死了，用上面的名字再写一条，只填状态和死亡章。",
          closing: "请按约定格式只输出新增的条目；没有新增，只写「无」。",
        }
      : {
          task,
          currentHeading: "## 现有词表（合并基线）",
          merge:
            "现有条目和作者写的内容照抄，顺序不动；正文里的新实体接在后面，缺的别名和首现章补上。还成立的条目，别删，别改；这几章里死了的人，状态改成「死亡」，填上死亡章。",
          closing: "请按约定格式输出完整实体词表。",
        },
  );
  return { system: ENTITIES_EXTRACT_ROLE, user };
}

/**
 * Works as the entity request does, except that an addition has to continue the story-day count
 * from the end of the timeline it is shown.
 */
export function buildTimelineExtractPrompt(input: ExtractionInput): Prompt {
  const task = "请从下列章节正文中梳理事件，整理成故事内时间线。";
  const user = extractionRequest(
    input,
    input.isAddition
      ? {
          task,
          currentHeading: "## 现有时间线的末尾（事件都留着，不用再写）",
          merge: "新事件接在它们后面，故事日跟着往下数；上面有的事件，别再写一遍。",
          closing: "请按约定格式只输出新事件；没有新事件，只写「无」。",
        }
      : {
          task,
          currentHeading: "## 现有时间线（合并基线）",
          merge: "现有事件和作者写的内容照抄，顺序不动；正文里的新事件按章接在后面。还成立的事件，别删，别改。",
          closing: "请按约定格式输出完整故事内时间线。",
        },
  );
  return { system: TIMELINE_EXTRACT_ROLE, user };
}

/**
 * The wording that differs between documents and modes; the order of the parts belongs to
 * `extractionRequest`.
 */
interface ExtractionWords {
  task: string;
  currentHeading: string;
  /** What becomes of the entries that are there. */
  merge: string;
  closing: string;
}

/**
 * Does not look at `isAddition`: the caller has already chosen the wording, so a blank `current`
 * in that mode still closes by asking for new entries only.
 */
function extractionRequest({ chaptersText, chaptersNote, current }: ExtractionInput, text: ExtractionWords): string {
  const lines = [text.task, ""];
  // Heading, document and merge rule come or go together, since the rule speaks of entries that a
  // first extraction does not have.
  if (current?.trim()) lines.push(text.currentHeading, current.trim(), text.merge, "");
  lines.push("## 章节正文");
  if (chaptersNote?.trim()) lines.push(chaptersNote.trim());
  // With chapters of " \n" the section holds only （暂无正文）, and the closing request still follows
  // after an empty line.
  lines.push(chaptersText.trim() || "（暂无正文）", "", text.closing);
  return lines.join("\n");
}
