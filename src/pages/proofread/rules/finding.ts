/** What a rule says of a place in a chapter, and the characters that the rules tell apart. */

export type ProofRule =
  | "punctWidth"
  | "ellipsis"
  | "dash"
  | "quoteWidth"
  | "cjkSpace"
  | "dupPunct"
  | "typo"
  | "markdown"
  | "authorNote"
  | "platformLength"
  | "platformTitle";

export type ProofSeverity = "warning" | "info";

export interface ProofFinding {
  rule: ProofRule;
  severity: ProofSeverity;
  message: string;
  start: number;
  end: number;
  /** "" deletes the place. Absent where only the author can tell what is right. */
  replacement?: string;
}

/** In a pattern's brackets. */
export const HAN = "\\u3400-\\u4dbf\\u4e00-\\u9fff\\uf900-\\ufaff";
const PUNCTUATION = "，。！？；：、…—“”‘’（）《》〈〉【】「」『』";

const HAN_RE = new RegExp(`[${HAN}]`);
const CJK_TEXT_CLASS = new RegExp(`[${HAN}${PUNCTUATION}]`);

export function hasHan(text: string): boolean {
  return HAN_RE.test(text);
}

/** A Han character or a mark that stands among them; false for "". */
export function isChinese(character: string): boolean {
  return CJK_TEXT_CLASS.test(character);
}

export function isAsciiWord(character: string): boolean {
  return /[0-9A-Za-z]/.test(character);
}
