/** Tells the model who of a chapter's people knows what, and above all what they must not let slip yet. */

import { compareChinese } from "../../text/collation.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { MIN_NAME_FORM_LENGTH } from "../bible/person-names.ts";
import type { KnowledgeChapter, KnowledgeRecord } from "./ledger.ts";
import { type AliasMap, canonicalPerson, factKeys } from "./matching.ts";

export interface KnowledgeBoundaryOptions {
  records: readonly KnowledgeChapter[];
  /** The chapter to be written: what it and later ones note doesn't count yet. */
  chapter: number;
  /** The chapter's plan, which tells whom it is about. */
  scanText: string;
  aliases: AliasMap;
  /** The premise's words on the protagonist, who stands in when the plan names nobody. */
  protagonist: string;
  maxTokens?: number;
}

export interface PersonKnowledge {
  person: string;
  known: KnowledgeRecord[];
  unknown: KnowledgeRecord[];
}

const KNOWLEDGE_BLOCK_MAX_TOKENS = 400;
/** Facts pile up over a long book; the newest are those that a chapter may trip over. */
const NEWEST_FACTS = 12;
const INSTRUCTION = "写作时：仍不知情的人不得说出、点破或明显暗示这些事实；已知情的人可以自然使用。";

/** What each person knows and does not know before the chapter: first those who know something, then the others. */
export function foldKnowledge(
  notes: readonly KnowledgeChapter[],
  chapter: number,
  aliases: AliasMap,
): PersonKnowledge[] {
  const known = new Map<string, FactList>();
  const unknown = new Map<string, FactList>();
  const factsOf = (people: Map<string, FactList>, person: string) => {
    const facts = people.get(person) ?? new FactList();
    people.set(person, facts);
    return facts;
  };
  for (const note of notes.filter((entry) => entry.chapter < chapter)) {
    for (const record of note.known) {
      const person = canonicalPerson(record.person, aliases);
      factsOf(known, person).add(record);
      unknown.get(person)?.remove(record);
    }
    for (const record of note.unknown) {
      const person = canonicalPerson(record.person, aliases);
      if (!known.get(person)?.has(record)) factsOf(unknown, person).add(record);
    }
  }
  const people = new Set([...known.keys(), ...unknown.keys()]);
  return [...people]
    .map((person) => ({
      person,
      known: known.get(person)?.records ?? [],
      unknown: unknown.get(person)?.records ?? [],
    }))
    .filter((facts) => facts.known.length + facts.unknown.length > 0);
}

/** Facts in the order in which they came, each once. */
class FactList {
  readonly #records = new Set<KnowledgeRecord>();
  readonly #byKey = new Map<string, KnowledgeRecord[]>();

  get records(): KnowledgeRecord[] {
    return [...this.#records];
  }

  has(record: KnowledgeRecord): boolean {
    return this.#matching(record).length > 0;
  }

  add(record: KnowledgeRecord): void {
    if (this.has(record)) return;
    this.#records.add(record);
    for (const key of factKeys(record)) this.#byKey.set(key, [...(this.#byKey.get(key) ?? []), record]);
  }

  remove(record: KnowledgeRecord): void {
    for (const match of this.#matching(record)) this.#records.delete(match);
  }

  #matching(record: KnowledgeRecord): KnowledgeRecord[] {
    return factKeys(record)
      .flatMap((key) => this.#byKey.get(key) ?? [])
      .filter((match) => this.#records.has(match));
  }
}

/** "" when there is nothing to say of the chapter's people, or no room to say it. */
export function renderKnowledgeBoundary(options: KnowledgeBoundaryOptions): string {
  const { maxTokens = KNOWLEDGE_BLOCK_MAX_TOKENS } = options;
  // Nobody's line takes less than a token, so that the others need not be tried.
  const people = peopleOfChapter(options).slice(0, Math.max(0, maxTokens));
  const shown = people.map(({ person, known, unknown }) => ({
    person,
    known: known.slice(-NEWEST_FACTS),
    unknown: unknown.slice(-NEWEST_FACTS),
  }));
  const render = () => [INSTRUCTION, ...shown.map(formatPerson)].join("\n");
  while (shown.length > 0 && estimateTokens(render()) > maxTokens) {
    const alone = shown.length === 1 ? shown[0] : undefined;
    const facts = alone && [alone.known, alone.unknown].find((list) => list.length > 0);
    facts?.shift();
    if (!alone || alone.known.length + alone.unknown.length === 0) shown.pop();
  }
  return shown.length > 0 ? render() : "";
}

function peopleOfChapter({
  records,
  chapter,
  scanText,
  aliases,
  protagonist,
}: KnowledgeBoundaryOptions): PersonKnowledge[] {
  const people = foldKnowledge(records, chapter, aliases);
  const places = new Map(people.map(({ person }) => [person, placeOf(person, scanText, aliases)]));
  const named = people.filter(({ person }) => (places.get(person) ?? -1) >= 0);
  if (named.length > 0) {
    const place = ({ person }: PersonKnowledge) => places.get(person) ?? 0;
    return named.sort((a, b) => place(a) - place(b) || compareChinese(a.person, b.person));
  }
  const [name = ""] = protagonist.split(/[：:]/, 1);
  const hero = canonicalPerson(name.trim(), aliases);
  return people.filter(({ person }) => person === hero);
}

/** Where the text first calls the person, by whatever name; -1 when it doesn't. An empty text is about everybody. */
function placeOf(person: string, text: string, aliases: AliasMap): number {
  if (!text) return 0;
  const names = [person, ...(aliases.get(person) ?? [])].filter((name) => name.length >= MIN_NAME_FORM_LENGTH);
  const places = names.map((name) => text.indexOf(name)).filter((place) => place >= 0);
  return places.length > 0 ? Math.min(...places) : -1;
}

function formatPerson({ person, known, unknown }: PersonKnowledge): string {
  const parts = [
    { verb: "知道", facts: known },
    { verb: "还不知道", facts: unknown },
  ].filter(({ facts }) => facts.length > 0);
  return `- ${person}：${parts.map(({ verb, facts }) => `${verb}「${facts.map(({ fact }) => fact).join("、")}」`).join("；")}`;
}
