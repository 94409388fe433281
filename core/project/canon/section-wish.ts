/**
 * What the author's own words say of a section's new text: how much of it there should be. Where they say nothing, and where
 * nobody was asked, the two texts decide alone.
 */
export interface SectionWish {
  /** A shorter text, or so many points: what a reply leaves out is to go. */
  wantsLess: boolean;
  /** Something is to go, and nothing else: 弱点不要晕血，换成怕黑 changes a text. */
  removes: boolean;
  /** Something is to come, and nothing else. */
  adds: boolean;
  rewrites: boolean;
  /** The wish is about one point of a list. */
  isAboutPoint: boolean;
  words: string;
}

const NUMERAL = "[0-9一两二三四五六七八九十]{1,3}";
const LESS_RE = new RegExp(
  `压缩|精简|简化|瘦身|[缩写越更]短|短[点些]|合并|太[长多]|一句话(?!故事|简介)|全[部都]?换|只[留剩要]|[成到]${NUMERAL}(?:[条段节句行项]|个(?:阶段|部分|小节|要点))`,
);
const REMOVAL_RE = /删|去掉|不要|移除|拿掉|划掉|砍|取消|只[留剩要]/;
const REWRITING_RE = /改|换|重写|写[成得]/;
const ONE_POINT_RE = new RegExp(`第${NUMERAL}[条点项段]|[那这][条点项段]`);

export function readSectionWish(words = ""): SectionWish {
  const rewrites = REWRITING_RE.test(words);
  return {
    wantsLess: LESS_RE.test(words),
    removes: REMOVAL_RE.test(words) && !rewrites,
    adds: /[加添补]|新增/.test(words) && !rewrites,
    rewrites,
    isAboutPoint: ONE_POINT_RE.test(words),
    words,
  };
}
