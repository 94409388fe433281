/**
 * What the author's own words say of a section's new text: how much of it there should be, and which of its points he means. Where
 * they say nothing, and where nobody was asked, the two texts decide alone.
 */
import { NUMERAL_PATTERN, parseChineseNumber } from "../../text/chinese-number.ts";

export interface SectionWish {
  /** A shorter text, or so many points: what a reply leaves out is to go. */
  wantsLess: boolean;
  /** Something is to go, and nothing else: 弱点不要晕血，换成怕黑 changes a text. */
  removes: boolean;
  /** What he says of the things that are to go, whatever else he wants. */
  removals: readonly string[];
  /** Something is to come, and nothing else. */
  adds: boolean;
  rewrites: boolean;
  /** What he says of a text that is to be written from nothing: 重写, 推翻. */
  anew: readonly string[];
  /** The wish is about one point of a list. */
  isAboutPoint: boolean;
  words: string;
}

const NUMERAL = "[0-9一两二三四五六七八九十]{1,3}";
const LESS_RE = new RegExp(
  `压缩|精简|简化|瘦身|[缩写越更]短|短[点些]|合并|太[长多]|一句话(?!故事|简介)|全[部都]?换|只[留剩要]|[成到]${NUMERAL}(?:[条段节句行项]|个(?:阶段|部分|小节|要点))`,
);
/** 其他内容不要动 and 不要提他妹妹 take nothing away. */
const REMOVAL_RE = /删|去掉|不要(?!再?[动改碰变提])|移除|拿掉|划掉|砍|取消|作废/;
const ONLY_RE = /只[留剩要]/;
const REWRITING_RE = /改|换|重写|写[成得]/;
/** Somebody in the story may be 推翻, too. */
const ANEW_RE = /重写|重新(?:设计|写)|(?:全部?|都)推翻|推[翻倒]重/;
const ONE_POINT_RE = new RegExp(`第${NUMERAL}[条点项段]|[那这]一?[条点项段行](?!线)`);

export function readSectionWish(words = ""): SectionWish {
  const rewrites = REWRITING_RE.test(words);
  const adds = /[加添补插]|新增/.test(words) && !rewrites;
  const clauses = words.split(/[，,。；;！!\n]/);
  // 规矩改成：不要点灯 is a new text, 删掉：规矩 is not.
  const asked = clauses.map((clause) =>
    clause.replace(/^([^：:]*)[：:].*$/s, (all, verb) => (REMOVAL_RE.test(verb) ? all : verb)),
  );
  return {
    wantsLess: LESS_RE.test(words),
    removes: (REMOVAL_RE.test(words) || ONLY_RE.test(words)) && !rewrites,
    removals: adds ? [] : asked.filter((clause) => REMOVAL_RE.test(clause) && !ONLY_RE.test(clause)),
    adds,
    rewrites,
    anew: adds ? [] : asked.filter((clause) => ANEW_RE.test(clause)),
    isAboutPoint: ONE_POINT_RE.test(words),
    words,
  };
}

const CALLED_RE = new RegExp(
  `第(${NUMERAL_PATTERN})(?:[条点项段行]?[到至~—-]第?(${NUMERAL_PATTERN}))?[条点项段行]|(最后|末尾|倒数)第?(${NUMERAL_PATTERN})?[条点项段行]`,
  "g",
);

/** The places, from 0 on, of which he speaks by their numbers in a list of so many: 第2条, 第3到第5条, 最后两段. */
export function placesCalled(words: string, count: number): number[] {
  return Array.from(words.matchAll(CALLED_RE)).flatMap(([, first = "", last = first, fromEnd, many = "一"]) => {
    const from = fromEnd ? Math.max(0, count - (parseChineseNumber(many) ?? 1)) : (parseChineseNumber(first) ?? 0) - 1;
    const to = fromEnd === "倒数" ? from : fromEnd ? count - 1 : (parseChineseNumber(last) ?? 0) - 1;
    return Array.from({ length: Math.max(0, Math.min(to, count - 1) - from + 1) }, (_, at) => from + at);
  });
}
