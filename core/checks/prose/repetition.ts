/** Characters and sentences that stand twice: most are slips, but Chinese doubles many words on purpose. */

const FUNCTION_CHARACTERS: ReadonlySet<string> = new Set("的了是在和就都也还又把被让对从向但我你他她它");
const DOUBLED_PUNCTUATION: ReadonlySet<string> = new Set("，。、；：");

/** Where two words meet in one character, or one word holds it twice. */
const CORRECT_DOUBLES: readonly string[] = [
  "不了了之",
  "一了了之",
  "小时了了",
  "现在在",
  "对对方",
  "不了了",
  "了了解",
  "的的确",
  "目的的",
  "标的的",
  "之的的",
  "语中的的",
  "箭中的的",
  "一击中的的",
  "打的的",
  "的的士",
  "的的卢",
  "靶的的",
  "鹄的的",
  "是是否",
  "一把把",
  "一对对",
  "把把手",
  "被被子",
  "和和尚",
  "和和平",
  "在在意",
  "在在乎",
  "在在场",
  "在在座",
  "对对手",
  "对对面",
  "对对联",
  "把把柄",
  "把把戏",
  "从从前",
  "向向导",
  "被被褥",
  "被被告",
  "了了一桩",
  "了了心",
];

const REPEAT_IGNORED_RE = /[\s，。！？、；：…—·（）《》〈〉【】「」『』,.!?;:()[\]"']+/g;

interface DoubledMark {
  offset: number;
  character: string;
  isPunctuation: boolean;
}

/** Pairs of one character that look like a slip, from left to right; of three in a row, the first two. */
export function findDoubledMarks(text: string): DoubledMark[] {
  const found: DoubledMark[] = [];
  for (let at = 0; at + 1 < text.length; at++) {
    if (text.charCodeAt(at) !== text.charCodeAt(at + 1)) continue;
    const character = text.charAt(at);
    const isPunctuation = DOUBLED_PUNCTUATION.has(character);
    if (!isPunctuation && (!FUNCTION_CHARACTERS.has(character) || isCorrectDouble(text, at))) continue;
    found.push({ offset: at, character, isPunctuation });
    at++;
  }
  return found;
}

function isCorrectDouble(text: string, at: number): boolean {
  const first = text.charAt(at);
  const isOtherPair = (start: number) => {
    const character = text.charAt(start);
    return character !== "" && character === text.charAt(start + 1) && character !== first;
  };
  // 的的确确, 实实在在
  if (isOtherPair(at + 2) || isOtherPair(at - 2)) return true;
  return CORRECT_DOUBLES.some((idiom) => {
    const place = idiom.indexOf(first + first);
    return place >= 0 && at >= place && text.startsWith(idiom, at - place);
  });
}

/** A text as it is compared with others: neither white space nor punctuation makes a difference. */
export function normalizeForRepeat(text: string): string {
  return text.replace(REPEAT_IGNORED_RE, "");
}

/** What densities are measured by. */
export function meaningfulCharCount(text: string): number {
  return normalizeForRepeat(text).length;
}
