/**
 * Finds sentences in which somebody seems to know a fact before the ledger says that he learned it: those that hold one
 * of his names and one of the fact's keywords.
 */

import { type SentenceSpan, splitSentences } from "../../text/sentences.ts";
import { cutToLength } from "../../text/word-count.ts";
import { wordFinder } from "../../text/word-finder.ts";
import { MIN_NAME_FORM_LENGTH } from "../bible/person-names.ts";
import { type ChapterText, type IssueOccurrence, occurrenceAt } from "../review/issue-occurrence.ts";
import type { KnowledgeChapter } from "./ledger.ts";
import { type AliasMap, createPersonLookup, factKeys } from "./matching.ts";

export interface UnknownFactSpan {
  person: string;
  fact: string;
  keywords: string[];
  /** The first chapter in which the person is registered as not knowing the fact. */
  from: number;
  /** The chapter in which he learns it; absent while he doesn't. */
  until?: number;
}

export interface KnowledgeLeak {
  id: string;
  chapter: number;
  person: string;
  fact: string;
  keyword: string;
  message: string;
  quote: string;
  occurrences: [IssueOccurrence];
}

type Sentence = SentenceSpan & { text: string };

const QUOTE_MAX_LENGTH = 120;

/** Questions, hearsay and pretence, and what is kept from him: who speaks so doesn't show that he knows. */
const HEDGES = /不知道|不知情|不晓得|不清楚|蒙在鼓里|以为|误会|[瞒骗](?!不)|听说|据说|传闻|假装|装作|难道|是否|会不会/;
/** 谁也没告诉他, 没有人把账册说给他听. 未婚妻 and 未来 deny nothing. */
const UNTOLD =
  /(?:没|未(?![婚来])|不曾)[^，,；;：:。！!？?…—\n]{0,8}(?:告诉|提起|提过|说给|看见|看到|瞧见|听见|听到|察觉|发现|料到)/;
const QUESTION_END_RE = /[？?][\s”’」』）)]*$/;

function isHedgedSentence(sentence: string): boolean {
  const written = sentence.trim();
  return written === "" || HEDGES.test(written) || UNTOLD.test(written) || QUESTION_END_RE.test(written);
}

/** `notes` in ascending order of their chapters; `people` are the names of the book's people. */
export function computeUnknownFactSpans(
  notes: readonly KnowledgeChapter[],
  aliases: AliasMap,
  people: ReadonlySet<string>,
): UnknownFactSpan[] {
  const spans = new Map<string, UnknownFactSpan>();
  /** Person → key of a fact → the chapters in which he learned it, ascending. */
  const learned = new Map<string, Map<string, number[]>>();
  for (const { chapter, known, unknown } of notes) {
    for (const { person, fact, keywords } of unknown) {
      const key = `${person}\0${fact}`;
      if (!spans.has(key)) spans.set(key, { person, fact, keywords, from: chapter });
    }
    for (const record of known) {
      const facts = learned.get(record.person) ?? new Map<string, number[]>();
      learned.set(record.person, facts);
      for (const key of factKeys(record, people)) {
        const chapters = facts.get(key);
        if (chapters) chapters.push(chapter);
        else facts.set(key, [chapter]);
      }
    }
  }
  const lookUp = createPersonLookup(aliases);
  const namesOf = new Map<string, ReadonlySet<string>>();
  for (const span of spans.values()) {
    const names = namesOf.get(span.person) ?? lookUp(span.person);
    namesOf.set(span.person, names);
    for (const name of names) {
      for (const key of factKeys(span, people)) {
        const chapter = learned
          .get(name)
          ?.get(key)
          ?.find((number) => number >= span.from);
        if (chapter !== undefined && chapter < (span.until ?? Number.POSITIVE_INFINITY)) span.until = chapter;
      }
    }
  }
  return [...spans.values()];
}

/** What each person doesn't know yet, gathered once for all chapters. */
export interface OpenFacts {
  names: string[];
  spans: UnknownFactSpan[];
}

export function gatherOpenFacts(
  notes: readonly KnowledgeChapter[],
  aliases: AliasMap,
  people: ReadonlySet<string>,
): OpenFacts[] {
  const open = new Map<string, OpenFacts>();
  for (const span of computeUnknownFactSpans(notes, aliases, people)) {
    let person = open.get(span.person);
    if (!person) {
      const names = [...new Set([span.person, ...(aliases.get(span.person) ?? [])])].filter(
        // 青 stands in 青石板, too.
        (name) => name.length >= MIN_NAME_FORM_LENGTH,
      );
      person = { names, spans: [] };
      open.set(span.person, person);
    }
    person.spans.push(span);
  }
  return [...open.values()];
}

/** At most one leak of each fact in a chapter. `people` is what `gatherOpenFacts` found for the book. */
export function findKnowledgeLeaks({ index, content }: ChapterText, people: readonly OpenFacts[]): KnowledgeLeak[] {
  const leaks = new Map<string, KnowledgeLeak>();
  // A protagonist may have thousands of open facts in every chapter.
  const isMentioned = wordFinder(content);
  let sentences: SentenceSpan[] | undefined;
  for (const { names, spans } of people) {
    if (!names.some(isMentioned)) continue;
    const present = names.filter(isMentioned);
    let naming: Sentence[] | undefined;
    for (const { person, fact, keywords, from, until = Number.POSITIVE_INFINITY } of spans) {
      // They stand in the order in which he was found not to know them.
      if (index < from) break;
      if (index >= until) continue;
      // Nearly always none: a list for each would keep the browser busy clearing up.
      if (!keywords.some(isMentioned)) continue;
      const mentioned = keywords.filter(isMentioned);
      sentences ??= splitSentences(content);
      naming ??= sentencesWith(present, content, sentences);
      for (const { start, end, text } of naming) {
        const keyword = mentioned.find((candidate) => text.includes(candidate));
        if (!keyword || isHedgedSentence(text)) continue;
        const name = present.find((candidate) => text.includes(candidate));
        const id = `knowledge:${index}:${person}:${keyword}`;
        if (!leaks.has(id)) {
          leaks.set(id, {
            id,
            chapter: index,
            person,
            fact,
            keyword,
            message: `第${index}章这一句同时出现了「${name}」与「${keyword}」，但台账登记「${person}」在第${from}章仍不知道「${fact}」。若是转述、假设或反讽可忽略；否则这是角色提前知情。`,
            quote: cutToLength(text.trim(), QUOTE_MAX_LENGTH),
            occurrences: [occurrenceAt({ index, content }, start, Math.max(1, end - start))],
          });
        }
        break;
      }
    }
  }
  return [...leaks.values()];
}

/** Follows each name through the text: most sentences hold none of them, and a chapter has many people. */
function sentencesWith(names: readonly string[], content: string, sentences: readonly SentenceSpan[]): Sentence[] {
  const found = new Set<SentenceSpan>();
  for (const name of names) {
    let at = content.indexOf(name);
    for (const sentence of sentences) {
      if (at >= 0 && at < sentence.start) at = content.indexOf(name, sentence.start);
      if (at < 0) break;
      if (at + name.length <= sentence.end) found.add(sentence);
    }
  }
  return [...found]
    .sort((a, b) => a.start - b.start)
    .map(({ start, end }) => ({ start, end, text: content.slice(start, end) }));
}
