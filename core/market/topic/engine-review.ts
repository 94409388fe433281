/** An editor compares the story engines of one round and says in which order he would take them. He only advises. */

import { withoutMark } from "../../text/list-marks.ts";
import { CONS, PROS } from "../../text/pros-and-cons.ts";
import { sumsUp } from "../../text/words-on-all.ts";
import { headingIndex, linesWithoutBold, narrowDigits, splitSemicolons, stripReplyFence } from "./reply-reading.ts";

export interface CandidateNote {
  /** Number of the candidate. */
  index: number;
  strengths: string[];
  risks: string[];
  /** How it suits what the author wants. */
  fit: string;
  reason: string;
  /** What he should settle before he takes it. */
  question: string;
}

export interface EditorReview {
  /** Numbers of all candidates, the best first; empty when no order could be read. */
  order: number[];
  notes: CandidateNote[];
  raw: string;
  parsed: boolean;
}

/** `indexes` are the numbers of the candidates that the editor was shown. */
export function parseEditorRanking(reply: string, indexes: readonly number[]): EditorReview {
  const raw = stripReplyFence(reply);
  const lines = linesWithoutBold(narrowDigits(raw)).map((line) => line.trim());
  const ranked = editorRanking(lines, indexes);
  const parsed = ranked.length >= 2;
  const others = indexes.filter((index) => !ranked.includes(index)).sort((a, b) => a - b);
  return { order: parsed ? [...ranked, ...others] : [], notes: candidateNotes(lines, indexes), raw, parsed };
}

const RANKING_WORDS = ["推荐顺序", "排序结论", "推荐排序"];
const ORDINAL_RE = /^(?:[-*·•]\s*)?[0-9]{1,2}\s*[.．)）]\s*/;
const BARE_RANKING_RE = /^(?:候选\s*)?[0-9]+(?:\s*[>＞→、,，]\s*(?:候选\s*)?[0-9]+)+$/;

function editorRanking(lines: readonly string[], indexes: readonly number[]): number[] {
  // "以下是 3 个候选的推荐顺序和点评：" only announces the section, so that one is looked at first.
  const section = headingIndex(lines, RANKING_WORDS);
  const mention = lines.findIndex((line) => RANKING_WORDS.some((word) => line.includes(word)));
  for (const start of [section, mention]) {
    const ranked = start < 0 ? [] : rankingFrom(lines, start, indexes);
    if (ranked.length > 0) return ranked;
  }
  const bare = lines.map((line) => line.replace(ORDINAL_RE, "")).find((line) => BARE_RANKING_RE.test(line));
  return bare ? candidatesIn(bare, indexes) : [];
}

function rankingFrom(lines: readonly string[], start: number, indexes: readonly number[]): number[] {
  const [opening = "", ...following] = lines.slice(start);
  const words = RANKING_WORDS.find((word) => opening.includes(word)) ?? "";
  const ranked = new Set(candidatesIn(opening.slice(opening.indexOf(words) + words.length), indexes));
  for (const line of following) {
    if (ranked.size === indexes.length || /^#{1,4}\s/.test(line)) break;
    if (!line) {
      if (ranked.size > 0) break;
      continue;
    }
    const rest = line.replace(ORDINAL_RE, "");
    const opensNote = rest === line && /^候选\s*(?:#\s*)?[0-9]/.test(rest) && !/[>＞→]/.test(rest);
    if (!/[0-9]/.test(rest) || opensNote) break;
    const named = candidatesIn(rest, indexes);
    // "1. 候选 3——比候选 2 稳" is the place of one: the others stand in its reason.
    const isPlace = rest !== line && /^(?:候选\s*)?(?:#\s*)?[0-9]/.test(rest) && !/[>＞→]/.test(rest);
    for (const index of isPlace ? named.slice(0, 1) : named) ranked.add(index);
  }
  return [...ranked];
}

/** The numbers of candidates in a text; "3 个候选" says how many there are. */
function candidatesIn(text: string, indexes: readonly number[]): number[] {
  const numbers = Array.from(text.matchAll(/(?<![0-9])[0-9]+(?![0-9]|\s*个)/g), ([digits]) => Number(digits));
  return [...new Set(numbers)].filter((number) => indexes.includes(number));
}

// What he says of each

type NoteField = Exclude<keyof CandidateNote, "index">;

/** In this order: 一句追问 holds the word of another field. */
const EDITOR_NOTE_FIELDS: readonly (readonly [NoteField, RegExp])[] = [
  ["strengths", labelled(PROS)],
  ["risks", labelled(CONS)],
  ["fit", labelled("适配|匹配度|约束适配")],
  ["reason", labelled("理由|推荐理由")],
  ["question", labelled("追问|一句追问|问题")],
];

function labelled(words: string): RegExp {
  return new RegExp(`^(?:${words})\\s*(?:[：:]|[—–]+|$)`);
}

const NOTE_OPENING_RE = /^(?:#{1,4}\s*)?候选\s*(?:#\s*)?([0-9]+)(?![a-z0-9_])/i;

function candidateNotes(lines: readonly string[], indexes: readonly number[]): CandidateNote[] {
  const notes: { index: number; texts: Record<NoteField, string[]> }[] = [];
  let texts: Record<NoteField, string[]> | undefined;
  let field: NoteField | undefined;
  for (const line of lines) {
    const number = NOTE_OPENING_RE.exec(line)?.[1];
    if (number !== undefined) {
      const index = Number(number);
      texts = { strengths: [], risks: [], fit: [], reason: [], question: [] };
      field = undefined;
      if (indexes.includes(index)) notes.push({ index, texts });
      continue;
    }
    const content = withoutMark(line.replace(/^[\s>#]+/, ""));
    const found = EDITOR_NOTE_FIELDS.find(([, label]) => label.test(content));
    if (found) field = found[0];
    else if (sumsUp(content)) field = undefined;
    const text = found ? content.replace(found[1], "").trim() : content;
    if (texts && field && text) texts[field].push(text);
  }
  // "候选 2 > 候选 1" is a ranking, and says nothing of the second.
  const said = notes.filter((note) => Object.values(note.texts).some((lines) => lines.length > 0));
  return said.map(({ index, texts: { strengths, risks, fit, reason, question } }) => ({
    index,
    strengths: notePoints(strengths),
    risks: notePoints(risks),
    fit: fit.join(" "),
    reason: reason.join(" "),
    question: question.join(" "),
  }));
}

/** "甲案、乙案" are two. In a sentence these marks part what belongs together: 欠债、求情、送走，三步就会重样 */
function notePoints(texts: readonly string[]): string[] {
  return texts
    .flatMap(splitSemicolons)
    .flatMap((text) => (/[，。,]/.test(text) ? text : text.split("、")))
    .map(withoutMark)
    .filter((point) => point.length >= 2);
}

export function validateEditorRanking({ parsed, notes }: EditorReview, indexes: readonly number[]): string[] {
  if (!parsed) return ["编辑评审没有给出可解析的推荐顺序：已按原顺序展示，请自己选。"];
  const warnings = indexes.flatMap((index) => {
    const note = notes.find((candidate) => candidate.index === index);
    if (!note) return [`候选 ${index} 没有评审意见（缺强项/风险/理由）。`];
    return [
      ...(note.reason ? [] : [`候选 ${index} 没有推荐理由。`]),
      ...(note.risks.length ? [] : [`候选 ${index} 没有风险提示。`]),
    ];
  });
  return [...new Set(warnings)];
}
