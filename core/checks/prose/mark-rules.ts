/** Quotation marks, brackets and doubled characters: slips that a reader sees at once. */
import type { ChapterProse, LintFinding, LintRule } from "./lint-rule.ts";
import { findDoubledMarks } from "./repetition.ts";

const PAIRS = ["“”", "‘’", "「」", "『』", "（）", "《》", "〈〉", "【】"];
const CLOSER_OF = new Map(PAIRS.map(([opener = "", closer = ""]) => [opener, closer]));
const OPENER_OF = new Map(PAIRS.map(([opener = "", closer = ""]) => [closer, opener]));
/** Speech that goes on in a new paragraph opens again there, without having been closed. */
const REOPENING = "“‘「『";
/**
 * Has to list the same marks as `PAIRS`: one missing here would never be looked at.
 */
const MARKS_RE = /[“”‘’「」『』（）《》〈〉【】]/g;

export const pairing: LintRule = {
  id: "pairing",
  severity: "warning",
  run({ text }, options) {
    return options.pairing ? unpairedMarks(text) : [];
  },
};

/**
 * Keeps the openers still waiting on a stack, and a closer must fit the topmost. Wrong nesting
 * therefore shows up more than once: in （“） the closer meets “ and is reported as stray, then “
 * and （ are both reported as unclosed.
 */
function unpairedMarks(text: string): LintFinding[] {
  const findings: LintFinding[] = [];
  const open: { mark: string; at: number }[] = [];
  const span = (at: number) => ({ start: at, end: at + 1 });
  for (const { 0: mark, index: at } of text.matchAll(MARKS_RE)) {
    const top = open.at(-1);
    if (CLOSER_OF.has(mark)) {
      // The new opener replaces the one from the paragraph before, so a single closer at the end
      // of the speech settles both. Without this, each continued paragraph would leave an unclosed
      // mark behind.
      if (top?.mark === mark && REOPENING.includes(mark) && opensLine(text, at)) open.pop();
      open.push({ mark, at });
    } else if (top?.mark === OPENER_OF.get(mark)) {
      open.pop();
    } else {
      // The stack stays as it is, so a stray closer does not use up an opener that its own closer
      // may still follow.
      findings.push({ span: span(at), message: `孤立的「${mark}」，没有匹配的开符号` });
    }
  }
  const leftOpen = open.map(({ mark, at }) => ({
    span: span(at),
    message: `「${mark}」未闭合，缺少对应的「${CLOSER_OF.get(mark)}」`,
  }));
  // Stray closers come first, then unclosed openers; each group is in text order, the whole list
  // is not.
  return [...findings, ...leftOpen];
}

function opensLine(text: string, at: number): boolean {
  let before = at - 1;
  while (before >= 0 && " \t\u3000".includes(text.charAt(before))) before--;
  return before < 0 || text.charAt(before) === "\n" || text.charAt(before) === "\r";
}

export const repetition: LintRule = {
  id: "repetition",
  severity: "warning",
  run(prose, options) {
    return options.repetition ? doubledMarks(prose) : [];
  },
};

function doubledMarks({ text }: ChapterProse): LintFinding[] {
  const doubled = findDoubledMarks(text).map(({ offset, character, isPunctuation }) => ({
    span: { start: offset, end: offset + 2 },
    message: isPunctuation
      ? `重复标点「${character}${character}」`
      : `相邻重复字「${character}${character}」，疑似笔误`,
  }));
  const runs = (pattern: RegExp, message: string) =>
    [...text.matchAll(pattern)].map(({ 0: dots, index }) => ({
      span: { start: index, end: index + dots.length },
      message,
    }));
  // Two … are the proper form, so that pattern starts at three.
  return [
    ...doubled,
    ...runs(/\.{3,}/g, "连续英文句点应改为省略号「……」"),
    ...runs(/…{3,}/g, "省略号应为「……」（两个 …）"),
  ];
}
