/**
 * What the author's wish says of chapters: which ones it is about, whether they are to go, or lines of theirs, and where a new
 * one belongs.
 */
import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";
import { titleOf } from "./chapter-identity.ts";
import { chapterNumbersIn } from "./omitted-chapters.ts";
import type { OutlineChapter } from "./outline-model.ts";

type NamedChapter = Pick<OutlineChapter, "index" | "title">;

/** By number or title. A title of one character is a part of many words. */
export function namedIn(wish: string): (chapter: NamedChapter) => boolean {
  const numbers = chapterNumbersIn(wish);
  return (chapter) => numbers.has(chapter.index) || (titleOf(chapter).length > 1 && wish.includes(titleOf(chapter)));
}

/** 第1章的节拍留着，其他章的都删掉 */
const OTHERS_RE = /其[他余它].{0,3}章|除了?第/;

/** For each chapter the wish without what it says of others: 第1章改成夜里，第2章的备注太长，删掉 */
export function saidOf(wish: string, chapters: readonly NamedChapter[]): (chapter: NamedChapter) => string {
  const isNamedAtAll = namedIn(wish);
  let isAbout: (chapter: NamedChapter) => boolean = () => true;
  // In 第1章，第2章都删掉 the comma only parts their names.
  const parts = wish.split(/(?<=[^章][，,]|[。；;！!\n])/).map((said) => {
    const isNamed = namedIn(said);
    if (OTHERS_RE.test(said)) isAbout = (chapter) => !isNamedAtAll(chapter);
    else if (chapters.some(isNamed)) isAbout = isNamed;
    return { said, isAbout };
  });
  return (chapter) => parts.flatMap((part) => (part.isAbout(chapter) ? part.said : [])).join("");
}

/** 其他的不要动 and 埋伏笔的章不删 take nothing away. */
const REMOVAL_RE = /(?<!不要?|别|勿)(?:删|去掉|拿掉|砍)|不要(?!再?[动改碰变删去拿砍])|取消/;
const MERGER_RE = /合并|合[成为]|并[成入到为进]|少/;
const SPLIT_RE = /拆|分[成为]/;
const ADDITION_RE = /[增添插]|[加补][0-9一两二三四五六七八九十几个]|新[增写]|多写?[0-9一两]/;

function asksForRemoval(wish: string): boolean {
  return REMOVAL_RE.test(wish);
}

const sentencesOf = (wish: string) => wish.split(/[。；;！!\n]/);

/** Those that take something away: in 节拍太碎，都去掉。结尾别动 that is the first. */
export function removalsIn(wish: string): string[] {
  return sentencesOf(wish).filter(asksForRemoval);
}

/** 梗概只留一句, but not 标题改短. */
export function asksForShorterPlots(wish: string): boolean {
  const isOnPlots = (said: string) => /梗概|情节|章/.test(said) && !asksForNewTitles(said);
  return sentencesOf(wish).some((said) => isOnPlots(said) && /短|简|缩|一句/.test(said));
}

export function asksForNewTitles(wish: string): boolean {
  return /标题|题目|章名|改名|名字/.test(wish);
}

export function asksForHeaders(wish: string): boolean {
  return /钩子|目的|细度|悬念|章的?[末尾结]/.test(wish);
}

/** Of two chapters that become one, the list lacks the other. */
export function asksForFewer(wish: string): boolean {
  return asksForRemoval(wish) || MERGER_RE.test(wish);
}

/**
 * Whether what a reply lists may stand in the place of the chapters that the wish names: of as many, of one that is split, of
 * several that are joined.
 */
export function mayReplace(wish: string, named: number, listed: number): boolean {
  if (SPLIT_RE.test(wish)) return named === 1 && listed > 1;
  if (MERGER_RE.test(wish)) return named > 1 && listed === 1;
  return named === listed && !ADDITION_RE.test(wish) && !asksForRemoval(wish);
}

/** 第4章后面, 「断桥」之前, 第3章和第4章之间, 第二卷开头: the number that a new chapter gets there. */
export function placeIn(wish: string, chapters: readonly NamedChapter[]): number | undefined {
  if (/卷的?(?:最前|前面|开[头篇]|首)/.test(wish)) return chapters[0]?.index;
  const text = wish.replace(NUMBER_RE, (_, number: string) => `第${parseChineseNumber(number)}章`);
  const [, between] = BETWEEN_RE.exec(text) ?? [];
  if (between) return Number(between) + 1;
  if (/之间|中间/.test(text)) {
    const [before, behind] = chapters.filter(namedIn(wish));
    return before && behind && before.index + 1;
  }
  for (const chapter of chapters) {
    for (const name of [`第${chapter.index}章`, titleOf(chapter)]) {
      const at = name.length > 1 ? text.indexOf(name) : -1;
      const [, side] = at < 0 ? [] : (SIDE_RE.exec(text.slice(at + name.length)) ?? []);
      if (side) return side === "后" ? chapter.index + 1 : chapter.index;
    }
  }
  return undefined;
}

const NUMBER_RE = new RegExp(`第\\s?(${NUMERAL_PATTERN})\\s?章`, "g");
/** 5和6之间 */
const BETWEEN_RE = /([0-9]{1,4})章?\s?[、和与跟到]\s?第?[0-9]{1,4}章?(?:之间|中间)/;
const SIDE_RE = /^[》」”"]?[这那]?一?章?[的之以]?([前后])(?![半后])/;
