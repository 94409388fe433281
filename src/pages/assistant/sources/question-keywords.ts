/** The words of a question that are worth looking for in the book. */
import { collapseBlanks } from "../../../../core/text/one-line.ts";
import { trimEndOf } from "../../../../core/text/trim-end.ts";
import { cutToLength } from "../../../../core/text/word-count.ts";
import { foldSearchText } from "../../search/fold-text.ts";
import type { SoughtWord } from "./answering-lines.ts";
import type { NamesInTexts } from "./known-names.ts";

const MAX_KEYWORDS = 6;
const MIN_LENGTH = 2;
const MAX_LENGTH = 24;
/** A longer piece between question words is half a sentence. */
const MAX_PIECE_LENGTH = 12;

/** What a name and a character count beside a pair of characters. */
const NAME_SHARE = 1.2;
const CHARACTER_SHARE = 0.4;
/** What the words of an earlier question count beside those of this one. */
const SAID_BEFORE_SHARE = 0.3;
/** In characters: whoever pastes a whole chapter has said at its beginning what it is about. */
const MAX_SAID = 2000;

/** What questions are made of. */
const ASSISTANT_STOP_WORDS: readonly string[] = [
  "什么时候 什么 为什么 为何 怎么样 怎么 是不是 有没有 能不能 可不可以 在哪里 在哪 哪里 哪儿 哪个 哪位",
  "现在 目前 当前 最近 后来 之前 以前 以后 当年 今天 昨天 明天 这本书 本书 故事里 书里",
  "那枚 这枚 那个 这个 那本 这本 那位 这位 那条 这条 那只 这只 那件 这件 那座 这座 这样 那样",
  "知道 认识 了解 记得 告诉 请问 帮我 查一下 查查 说说 讲讲 看看 一下",
  "关系 身份 来历 结局 剧情 设定 人物 角色 时候 地方 东西 事情 多少 谁 哪 几",
  "的 了 吗 呢 吧 啊 呀 嘛 和 与 跟 及 或 在 是 有 要 会 能 想 说 做 去 来",
].flatMap((line) => line.split(" "));

const STOP_WORDS: ReadonlySet<string> = new Set(ASSISTANT_STOP_WORDS);
const BY_LENGTH = [...ASSISTANT_STOP_WORDS].sort((a, b) => b.length - a.length);
const STOP_WORD_RE = new RegExp(BY_LENGTH.join("|"));
/** Words that only count or point: nobody but the question says 把伞 for the 伞 in 那把伞. */
const MEASURE_WORDS = "[这那哪几][把匹批封颗道块面条张根间家位本枚只件座个种些棵场份]";
const WORD_BREAK_RE = new RegExp(`${MEASURE_WORDS}|${STOP_WORD_RE.source}`);
const QUESTION_WORDS_RE = /什么|怎么|为什么|是否|哪些|哪里|多少|如何|怎样|这个|那个/;

/** Cling to a word without being part of it: 把玉佩 may stand in the book, but not where the question is answered. */
const CLINGING_RE = /^[把被给让从向对]+|[把给着过到得只第上里中]+$/g;

const OUTER_MARKS = '，。！？、；：,.!?;:"“”「」『』';
const SENTENCE_MARKS_RE = /[，。！？、；：,.!?;:\s]+/;
const QUOTED_RE = /["“「『]([^"”」』]{2,40})["”」』]/g;

/** `standsInBook` tells of a word whether any text of the book has it. */
export function extractQuestionKeywords(
  question: string,
  knownNames: readonly string[],
  standsInBook: (word: string) => boolean,
): string[] {
  const keywords = new Map<string, string>();
  const offer = (candidate: string) => {
    const keyword = cleanKeyword(candidate);
    const folded = keyword.toLowerCase();
    const isWord = keyword.length >= MIN_LENGTH && keyword.length <= MAX_LENGTH && /[\p{L}\p{N}]/u.test(keyword);
    if (isWord && keywords.size < MAX_KEYWORDS && !STOP_WORDS.has(keyword) && !keywords.has(folded)) {
      keywords.set(folded, keyword);
    }
  };
  for (const [, phrase = ""] of question.matchAll(QUOTED_RE)) offer(phrase);
  const isQuoted = keywords.size > 0;

  const asked = question.toLowerCase();
  const named = knownNames.filter((name) => name.length >= MIN_LENGTH && asked.includes(name.toLowerCase()));
  let rest = question;
  for (const name of named.sort((a, b) => b.length - a.length)) {
    const folded = name.toLowerCase();
    const isPart = [...keywords.keys()].some((known) => known.includes(folded) || folded.includes(known));
    if (!isPart) offer(name);
    rest = rest.replaceAll(name, "，");
  }
  // A hero stands in every chapter: what he is asked about tells which one is meant.
  const isNamed = keywords.size > 0;
  const pieces = isQuoted ? [] : rest.split(STOP_WORD_RE).flatMap((piece) => piece.split(SENTENCE_MARKS_RE));
  for (const piece of pieces.map(cleanKeyword)) {
    if (keywords.size === MAX_KEYWORDS) break;
    if (!mayBeName(piece)) continue;
    const parts = knownParts(piece, standsInBook);
    if (parts.length === 0 && !isNamed) offer(piece);
    for (const part of parts) offer(part);
  }
  return [...keywords.values()];
}

/**
 * Everything that a line may have in common with the question. "谁买的？" only says what it is about together with what was
 * said before.
 */
export function wordsToSeek(question: string, saidBefore: readonly string[], names: NamesInTexts): SoughtWord[] {
  const phrases = [...foldSearchText(question).matchAll(QUOTED_RE)].map(([, phrase = ""]) => phrase);
  const said = [
    ...phrases.map((phrase) => ({ forms: [phrase], share: NAME_SHARE })),
    ...wordsOf(question, names),
    ...saidBefore.flatMap((text) => wordsOf(text, names, SAID_BEFORE_SHARE)),
  ];
  const words = new Map<string, SoughtWord>();
  for (const word of said) {
    const key = word.forms.join(" ");
    if (!words.has(key)) words.set(key, word);
  }
  return [...words.values()];
}

/** Each name with its aliases is one word. Nothing parts the others: each pair of characters may be one, and each character. */
function wordsOf(text: string, { names, aliasesOf }: NamesInTexts, share = 1): SoughtWord[] {
  const words: SoughtWord[] = [];
  let rest = foldSearchText(cutToLength(text, MAX_SAID));
  const named = names
    .map((name) => ({ name, folded: foldSearchText(name) }))
    .filter(({ folded }) => rest.includes(folded));
  for (const { name, folded } of named.sort((a, b) => b.folded.length - a.folded.length)) {
    if (!rest.includes(folded)) continue;
    words.push({ forms: aliasesOf(name).map(foldSearchText), share: share * NAME_SHARE });
    rest = rest.replaceAll(folded, "，");
  }
  for (const piece of rest.split(WORD_BREAK_RE).flatMap((part) => part.match(/[\p{L}\p{N}]+/gu) ?? [])) {
    const units = piece.match(/\p{Script=Han}|\P{Script=Han}+/gu) ?? [];
    for (const [at, unit] of units.entries()) {
      // 狗 is a word in 那只狗叫什么. Of all that was said before, single characters would be in every line.
      const isWord = units.length === 1 || unit.length > 1;
      if (isWord || share === 1) words.push({ forms: [unit], share: share * (isWord ? 1 : CHARACTER_SHARE) });
      if (at > 0) words.push({ forms: [`${units[at - 1]}${unit}`], share });
    }
  }
  return words;
}

/** Nothing parts a word from the next: of 玉佩丢 in 玉佩丢在哪里 the book has only 玉佩. */
function knownParts(piece: string, standsInBook: (word: string) => boolean): string[] {
  for (let length = piece.length; length >= MIN_LENGTH; length--) {
    for (let start = 0; start + length <= piece.length; start++) {
      const part = piece.slice(start, start + length);
      if (!standsInBook(part)) continue;
      const [before, after] = [piece.slice(0, start), piece.slice(start + length)];
      const word = part.replaceAll(CLINGING_RE, "");
      return [
        ...knownParts(before, standsInBook),
        word.length < MIN_LENGTH ? part : word,
        ...knownParts(after, standsInBook),
      ];
    }
  }
  return [];
}

function mayBeName(piece: string): boolean {
  return (
    piece.length <= MAX_PIECE_LENGTH &&
    !/^[些个件种这那哪每某几]/.test(piece) &&
    !/[还没了吗呢吧么呀]/.test(piece) &&
    !QUESTION_WORDS_RE.test(piece)
  );
}

function cleanKeyword(text: string): string {
  const words = collapseBlanks(text);
  const start = [...words].findIndex((mark) => !OUTER_MARKS.includes(mark));
  return start < 0 ? "" : trimEndOf([...words].slice(start).join(""), OUTER_MARKS).trim();
}
