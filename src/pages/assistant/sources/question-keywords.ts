/** The words of a question that are worth looking for in the book. */
import { collapseBlanks } from "../../../../core/text/one-line.ts";
import { trimEndOf } from "../../../../core/text/trim-end.ts";

const MAX_KEYWORDS = 6;
const MAX_COMPANIONS = 16;
const MIN_LENGTH = 2;
const MAX_LENGTH = 24;
/** A longer piece between question words is half a sentence. */
const MAX_PIECE_LENGTH = 12;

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

/** The characters that are left of the question: 怕 in 沈清怕什么 tells which of the many lines with 沈清 is meant. */
export function companionsOf(question: string, keywords: readonly string[]): string[] {
  const rest = keywords.reduce((text, keyword) => text.replaceAll(keyword, "，"), question);
  const characters =
    rest
      .split(STOP_WORD_RE)
      .join("")
      .match(/[\u4e00-\u9fff]/g) ?? [];
  return [...new Set(characters)].slice(0, MAX_COMPANIONS);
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
