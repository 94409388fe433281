/**
 * Puts a word of its own into each value of a reply, so that it can be told afterwards what became of every single one:
 * the count of entries says nothing of a value that came to another's place.
 */

/** `asked` is the same reply in the form that was asked for: it tells what a ledger holds already. */
export type ReadReply = (reply: string, asked: string) => unknown;

/** No reader looks for any of them, and no word is part of another. */
const SYLLABLES = [..."鸢鲸鹭鸥鸦鹤鹊雁隼鹰鹂鸽鹮鸮鹳鹬"];
const WORD_PATTERN = `鹿[${SYLLABLES.join("")}]{2}`;

function wordOf(count: number): string {
  return `鹿${SYLLABLES[Math.floor(count / SYLLABLES.length)]}${SYLLABLES[count % SYLLABLES.length]}`;
}

export function wordsIn(text: string): string[] {
  return text.match(new RegExp(WORD_PATTERN, "g")) ?? [];
}

export function withoutWords(text: string): string {
  return text.replace(new RegExp(WORD_PATTERN, "g"), "");
}

/** The reply with a word in each value that its reader keeps as the text that it is. */
export function plantWords(reply: string, read: ReadReply): string {
  const plain = JSON.stringify(read(reply, reply));
  const takesWord = (place: number) => {
    const planted = reply.slice(0, place) + wordOf(0) + reply.slice(place);
    const record = JSON.stringify(read(planted, planted)) ?? "";
    return record.includes(wordOf(0)) && withoutWords(record) === plain;
  };
  const places = [...reply.matchAll(/[^｜；\n]+/g)].flatMap(({ 0: part, index }) => {
    const end = part.trimEnd().length;
    // The bracket at the end may be a field of its own.
    const closing = /(?:（[^（）]*）|[。！？」])+$/.exec(part.slice(0, end))?.index ?? end;
    const beginning = part.indexOf("：") + 1;
    const candidates = [end, closing, beginning].filter((at) => at > 0).map((at) => index + at);
    return candidates.find(takesWord) ?? [];
  });
  return places.reduceRight((text, place, count) => text.slice(0, place) + wordOf(count) + text.slice(place), reply);
}

/** Where the words stand in a record: in which fields, and whose. */
export function placesOfWords(record: unknown): Map<string, Set<string>> {
  const places = new Map<string, Set<string>>();
  const visit = (value: unknown, path: string) => {
    if (typeof value === "string") {
      let section = "";
      for (const line of value.split("\n")) {
        if (/^#{2,6} /.test(line)) section = ` ${nameOf(line)}`;
        for (const word of wordsIn(line)) places.set(word, (places.get(word) ?? new Set()).add(path + section));
      }
    } else if (Array.isArray(value)) {
      for (const [at, item] of value.entries()) visit(item, `${path}[${Array.isArray(item) ? at : ownerOf(item)}]`);
    } else if (typeof value === "object" && value) {
      for (const [key, field] of Object.entries(value)) visit(field, `${path}.${key}`);
    }
  };
  visit(record, "");
  return places;
}

/** An entry is known by its first field, and this by the first word in it. */
function ownerOf(entry: unknown): string {
  if (typeof entry === "object" && entry) return ownerOf(Object.values(entry)[0]);
  const text = String(entry);
  const [name = ""] = text.split(/[：｜]/);
  return wordsIn(name)[0] ?? wordsIn(text)[0] ?? nameOf(name);
}

function nameOf(text: string): string {
  return text.replace(/（[^（）]*）/g, "").replace(/[^\p{L}\p{N}]/gu, "");
}
