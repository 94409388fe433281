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
  /** The names of the book's people. */
  people: ReadonlySet<string>;
  /** The premise's words on the protagonist, who stands in when the plan names nobody. */
  protagonist: string;
  maxTokens?: number;
}

interface LearnedFact {
  record: KnowledgeRecord;
  isKnown: boolean;
}

const KNOWLEDGE_BLOCK_MAX_TOKENS = 400;
/** Facts pile up over a long book; the newest are those that a chapter may trip over. */
const NEWEST_FACTS = 12;
const INSTRUCTION = "写作时：仍不知情的人不得说出、点破或明显暗示这些事实；已知情的人可以自然使用。";

/** What the chapters before this one note of each person, in their order. */
function factsByPerson({ records, chapter, aliases }: KnowledgeBoundaryOptions): Map<string, LearnedFact[]> {
  const people = new Map<string, LearnedFact[]>();
  const note = (record: KnowledgeRecord, isKnown: boolean) => {
    const person = canonicalPerson(record.person, aliases);
    const facts = people.get(person);
    if (facts) facts.push({ record, isKnown });
    else people.set(person, [{ record, isKnown }]);
  };
  for (const { known, unknown } of records.filter((entry) => entry.chapter < chapter)) {
    for (const record of known) note(record, true);
    for (const record of unknown) note(record, false);
  }
  return people;
}

/** What one person knows in the end, and what not yet: of each the newest. */
function foldKnowledge(facts: readonly LearnedFact[], people: ReadonlySet<string>) {
  const known = new FactList(people);
  const unknown = new FactList(people);
  for (const { record, isKnown } of facts) {
    if (isKnown) {
      known.add(record);
      unknown.remove(record);
    } else if (!known.has(record)) {
      unknown.add(record);
    }
  }
  return { known: known.records.slice(-NEWEST_FACTS), unknown: unknown.records.slice(-NEWEST_FACTS) };
}

/** Facts in the order in which they came, each once. */
class FactList {
  readonly #records = new Set<KnowledgeRecord>();
  readonly #byKey = new Map<string, KnowledgeRecord[]>();
  readonly #people: ReadonlySet<string>;

  constructor(people: ReadonlySet<string>) {
    this.#people = people;
  }

  get records(): KnowledgeRecord[] {
    return [...this.#records];
  }

  has(record: KnowledgeRecord): boolean {
    return this.#matching(record).length > 0;
  }

  add(record: KnowledgeRecord): void {
    if (this.has(record)) return;
    this.#records.add(record);
    for (const key of factKeys(record, this.#people)) this.#byKey.set(key, [...(this.#byKey.get(key) ?? []), record]);
  }

  remove(record: KnowledgeRecord): void {
    for (const match of this.#matching(record)) this.#records.delete(match);
  }

  #matching(record: KnowledgeRecord): KnowledgeRecord[] {
    return factKeys(record, this.#people)
      .flatMap((key) => this.#byKey.get(key) ?? [])
      .filter((match) => this.#records.has(match));
  }
}

/** "" when there is nothing to say of the chapter's people, or no room to say it. */
export function renderKnowledgeBoundary(options: KnowledgeBoundaryOptions): string {
  const { maxTokens = KNOWLEDGE_BLOCK_MAX_TOKENS } = options;
  const facts = factsByPerson(options);
  let block = "";
  for (const person of peopleOfChapter([...facts.keys()], options)) {
    const { known, unknown } = foldKnowledge(facts.get(person) ?? [], options.people);
    const longer = () => `${block || INSTRUCTION}\n${formatPerson(person, known, unknown)}`;
    // The first person's facts may go one by one, oldest first; after him, whoever doesn't fit ends the list.
    while (!block && known.length + unknown.length > 1 && estimateTokens(longer()) > maxTokens) {
      (known.length > 0 ? known : unknown).shift();
    }
    if (estimateTokens(longer()) > maxTokens) break;
    block = longer();
  }
  return block;
}

/** Those whom the plan names, in its order; the protagonist when it names nobody. */
function peopleOfChapter(
  people: readonly string[],
  { scanText, aliases, protagonist }: KnowledgeBoundaryOptions,
): string[] {
  const named = people
    .map((person) => ({ person, place: placeOf(person, scanText, aliases) }))
    .filter(({ place }) => place >= 0)
    .sort((a, b) => a.place - b.place || compareChinese(a.person, b.person));
  if (named.length > 0) return named.map(({ person }) => person);
  const [name = ""] = protagonist.split(/[：:]/, 1);
  const hero = canonicalPerson(name.trim(), aliases);
  return people.filter((person) => person === hero);
}

/** Where the text first calls the person, by whatever name; -1 when it doesn't. An empty text is about everybody. */
function placeOf(person: string, text: string, aliases: AliasMap): number {
  if (!text) return 0;
  const names = [person, ...(aliases.get(person) ?? [])].filter((name) => name.length >= MIN_NAME_FORM_LENGTH);
  const places = names.map((name) => text.indexOf(name)).filter((place) => place >= 0);
  return places.length > 0 ? Math.min(...places) : -1;
}

/** Each fact in quotes of its own: whoever takes notes copies the keywords of the one that came out, and of no other. */
function formatPerson(person: string, known: readonly KnowledgeRecord[], unknown: readonly KnowledgeRecord[]): string {
  const parts = [
    { verb: "知道", facts: known },
    { verb: "还不知道", facts: unknown },
  ].filter(({ facts }) => facts.length > 0);
  return `- ${person}：${parts.map(({ verb, facts }) => verb + facts.map(({ fact }) => `「${fact}」`).join("")).join("；")}`;
}
