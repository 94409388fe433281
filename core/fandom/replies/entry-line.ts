/**
 * Entries of the archive, "- 姓名：内容", from names as models and databases write them: bold, with doubts and aliases in
 * brackets, or longer than a name may be. Whatever comes from outside becomes an entry here.
 */
import { colonAfterName, splitNameParts, withoutAliasLabel } from "../../project/bible/person-names.ts";
import { LABEL_MAX_LENGTH } from "../../text/field-lines.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { cutToLength } from "../../text/word-count.ts";

interface ArchiveEntry {
  name: string;
  text: string;
}

/** They are about an entry, and no part of its name. */
export const DOUBT_WORDS: ReadonlySet<string> = new Set(["存疑", "待查", "待核", "待确认", "未确认", "疑似"]);

const NAME_BEFORE_DASH_RE = /^([^：:—，。；！？]{0,23}[^：:—，。；！？\s0-9])(?:\s?——|\s—\s)\s?(?=\S)/;

/**
 * The entry that a list line holds; undefined for prose, and where nothing is said. In 沈白——塔中药师：话只说半句 the dash ends
 * a person's name, while an event may have it in its own: 第一部——火之晨曦：入学.
 */
export function readEntry(line: string, { isPerson = false } = {}): ArchiveEntry | undefined {
  const written = line.replaceAll("**", "").replace(/^[-*]/, "").trim();
  const colon = colonAfterName(written);
  const [opening = "", name = ""] = NAME_BEFORE_DASH_RE.exec(written) ?? [];
  if (name && (isPerson || colon <= 0)) return createEntry(name, written.slice(opening.length));
  return colon > 0 ? createEntry(written.slice(0, colon), written.slice(colon + 1)) : undefined;
}

/** A name as the archive can hold it, in full, and the doubt that stood in its brackets. */
interface EntryName {
  name: string;
  full: string;
  doubt: string;
}

/** Undefined for prose. */
function readName(written: string): EntryName | undefined {
  let doubt = "";
  const full = collapseBlanks(
    written
      .replace(/[*`]/g, "")
      .replace(/([（(])([^（()）]*)([）)])/g, (_, opening: string, content: string, closing: string) => {
        const inner = content.trim();
        if (!DOUBT_WORDS.has(inner)) return opening + withoutAliasLabel(inner) + closing;
        doubt = `（${inner}）`;
        return "";
      })
      .replace(/[：:]/g, " "),
  );
  if (!full) return undefined;
  if (full.length <= LABEL_MAX_LENGTH) return { name: full, full, doubt };
  const bare = splitNameParts(full).base || full;
  if (/[，,。]/.test(bare)) return undefined;
  const first = bare.length > LABEL_MAX_LENGTH ? (bare.split(/[·・•‧･]/)[0]?.trim() ?? "") : bare;
  return { name: cutToLength(first || bare, LABEL_MAX_LENGTH), full, doubt };
}

/** The name under which the archive has the entry that a model or a database calls so. */
export function entryNameOf(written: string): string | undefined {
  return readName(written)?.name;
}

export function createEntry(writtenName: string, writtenText: string): ArchiveEntry | undefined {
  const read = readName(writtenName);
  const text = writtenText.trim();
  if (!read || !text) return undefined;
  const { name, full, doubt } = read;
  const marked = text.endsWith(doubt) ? text : text + doubt;
  return { name, text: name.length < full.length ? `${full}，${marked}` : marked };
}

export function formatEntry({ name, text }: ArchiveEntry): string {
  return `- ${name}：${text}`;
}
