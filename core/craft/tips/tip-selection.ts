/** Which tips go into a prompt: by the words of the chapter's plan, by the kind of task, and by the room there is. */
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { loadCraftTips } from "./tip-library.ts";
import type { TipScene } from "./tip-scenes.ts";
import { type CraftTip, FIRST_CHAPTER_TRIGGER, GENERAL_TIP_TAG } from "./tip-source.ts";

export type TipChapter = Pick<OutlineChapter, "index" | "title" | "summary">;

/** What is chosen among: tips beside the built-in ones, and what the author switched off. */
interface TipChoice {
  /** Without it no tip is left out for its genre. */
  genre?: string | undefined;
  disabledIds?: readonly string[];
  extraTips?: readonly CraftTip[];
}

export interface TipSection {
  /** "" when nothing was picked. */
  section: string;
  picked: readonly CraftTip[];
}

const CRAFT_TIP_PICK_MAX = 5;
/** Characters of a section, its heading included. */
const CRAFT_TIP_CHAR_BUDGET = 2000;
/** One word of a chapter's plan is a coincidence. */
const CRAFT_TIP_MIN_HITS = 2;
const FIRST_CHAPTER_SCORE = 1000;

const SCENE_TIPS_HEADINGS: Record<TipScene, string> = {
  write: "## 本章可参照的写作技巧（融入叙事，不要把条目名写进正文）",
  review: "## 本次修改可参照的写作技巧（落实到改后文本，不要把条目名写进正文）",
  outline: "## 设计大纲可参照的写作技巧（融入卷章结构与梗概，不要把条目名写进大纲）",
  beats: "## 设计节拍可参照的写作技巧（融入节拍安排，不要把条目名写进节拍）",
  premise: "## 起草创作要求可参照的写作技巧（融入立意设计，不要把条目名写进文档）",
};

const SCENE_CRAFT_TIPS: Record<Exclude<TipScene, "write">, readonly string[]> = {
  review: ["alive-text", "human-voice", "style-economy", "show-dont-tell", "dialogue"],
  outline: ["plot-design", "core-emotion", "foreshadow-plant", "three-senses", "multiline"],
  beats: ["reader-thinking", "transition-chapters"],
  premise: ["core-emotion", "reader-thinking"],
};

/** A tip's genre word and a book's genre text meet in a group, though they rarely use the same word. */
const TIP_GENRE_GROUPS: readonly (readonly string[])[] = [
  ["玄幻", "仙侠", "修真", "修仙", "东方", "洪荒", "武侠", "高武"],
  ["都市", "现实", "职场", "现代", "商战", "娱乐", "重生", "系统"],
  ["言情", "爱情", "甜宠", "婚恋", "古言", "现言"],
  ["悬疑", "推理", "惊悚", "灵异", "恐怖"],
  ["历史", "战争", "军事", "架空"],
  ["科幻", "末日", "末世", "星际", "赛博"],
  ["西幻", "奇幻", "魔法", "中世纪", "克苏鲁", "蒸汽"],
];

export function selectChapterCraftTips(chapter: TipChapter, choice: TipChoice = {}): TipSection {
  const candidates = [...loadCraftTips(), ...(choice.extraTips ?? [])].filter(isOpenTo(choice));
  const plan = `${chapter.title}\n${chapter.summary}`;
  const called = candidates
    .filter(({ tag }) => tag !== GENERAL_TIP_TAG)
    .map((tip) => ({ tip, score: scoreCraftTip(tip, plan, chapter.index) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .map(({ tip }) => tip);
  const general = candidates.filter(({ tag }) => tag === GENERAL_TIP_TAG);
  return packCraftTips([...called, ...general], SCENE_TIPS_HEADINGS.write);
}

export function selectSceneCraftTips(scene: keyof typeof SCENE_CRAFT_TIPS, choice: TipChoice = {}): TipSection {
  const tips = loadCraftTips();
  const listed = SCENE_CRAFT_TIPS[scene].flatMap((id) => tips.find((tip) => tip.id === id) ?? []);
  return packCraftTips(listed.filter(isOpenTo(choice)), SCENE_TIPS_HEADINGS[scene]);
}

function isOpenTo({ genre, disabledIds = [] }: TipChoice): (tip: CraftTip) => boolean {
  return (tip) => !disabledIds.includes(tip.id) && (genre === undefined || tipMatchesGenre(tip, genre));
}

/** A book that belongs to no group gets every tip: better one too many than none for a new kind of book. */
export function tipMatchesGenre({ genres }: Pick<CraftTip, "genres">, genre: string): boolean {
  const book = genre.trim();
  const groups = tipGenreGroups(book);
  if (genres.length === 0 || groups.length === 0) return true;
  return genres.some((word) => {
    const own = tipGenreGroups(word);
    if (own.length === 0) return book.includes(word) || word.includes(book);
    return own.some((group) => groups.includes(group));
  });
}

function tipGenreGroups(genre: string): (readonly string[])[] {
  return TIP_GENRE_GROUPS.filter((words) => words.some((word) => genre.includes(word)));
}

function scoreCraftTip({ triggers }: CraftTip, plan: string, chapterIndex: number): number {
  const hits = triggers.filter((word) => word !== FIRST_CHAPTER_TRIGGER && plan.includes(word)).length;
  if (chapterIndex === 1 && triggers.includes(FIRST_CHAPTER_TRIGGER)) return FIRST_CHAPTER_SCORE + hits;
  return hits >= CRAFT_TIP_MIN_HITS ? hits : 0;
}

/** The first tip always goes in; a later one that finds no room leaves it to a shorter one. */
function packCraftTips(tips: readonly CraftTip[], heading: string): TipSection {
  const picked: CraftTip[] = [];
  let section = heading;
  for (const tip of tips) {
    if (picked.length === CRAFT_TIP_PICK_MAX) break;
    const entry = `\n- 【${tip.tag}】${tip.title}：${tip.body}`;
    if (picked.length > 0 && section.length + entry.length > CRAFT_TIP_CHAR_BUDGET) continue;
    picked.push(tip);
    section += entry;
  }
  return { section: picked.length > 0 ? section : "", picked };
}
