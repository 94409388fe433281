/** Makes sections of the archive of what a model wrote: its lists stay, and nothing else of its reply. */
import { KNOWLEDGE_NOTICE, subFieldLabel } from "../../project/bible/fandom-roster.ts";
import { splitNameParts } from "../../project/bible/person-names.ts";
import { isNoChangeSection } from "../../project/canon/section-patches.ts";
import { splitLines } from "../../text/lines.ts";
import { listItem } from "../../text/list-marks.ts";
import { sectionTitle } from "../../text/markdown-sections.ts";
import { formatEntry, readEntry } from "./entry-line.ts";

/** In a heading, they announce people whom the book made up. */
const OWN_CHARACTER_WORDS = ["原创", "自创", "非原作", "本书人物", "本书角色", "本作人物", "本作角色"];
const SOURCE_HEADING_RE = /^(?:原作|原著)/;

const LATIN_WORDS_PER_LINE = 3;
const LATIN_LINES = 8;

/** Searching models leave the marks of their citations in the middle of a sentence. */
export function stripCitationMarks(line: string): string {
  return line
    .replace(/\[(?:ref_?)?\d{1,3}\]|【\d{1,3}(?:†[^【】]*)?】|\^\d{1,3}\^/gi, "")
    .replace(/['"][\u4e00-\u9fff]{1,4}['"]?\d{1,3}[A-Za-z]?\/?/g, "")
    .replace(/([\u4e00-\u9fff])\d{1,3}[A-Za-z]?\/(?!\d)/g, "$1")
    .trimEnd()
    .replace(/['"]\d{1,3}$/, "")
    .trimEnd()
    .replace(/([\u4e00-\u9fff])[A-Za-z]\d{1,2}\/?$/, "$1")
    .trimEnd();
}

interface RosterCleaning {
  /** The model's word that it knows little of the work. */
  keepNotes?: boolean;
  /** What is said of a person who isn't in the list. */
  orphanSubfields?: "drop";
}

export function sanitizeRosterLines(text: string, { keepNotes, orphanSubfields }: RosterCleaning = {}): string[] {
  const kept: string[] = [];
  const isRoster = orphanSubfields === "drop";
  let hasOwner = !isRoster;
  for (const written of splitLines(text)) {
    const line = stripCitationMarks(written.trim().replaceAll("**", ""));
    const note = line.replace(/^[-*]\s*/, "");
    const entry = /^[-*]/.test(line) && !subFieldLabel(line) ? readEntry(line, { isPerson: isRoster }) : undefined;
    if (subFieldLabel(line)) {
      if (hasOwner) kept.push(line.replace(/([：:])\s+/, "$1"));
    } else if (entry) {
      kept.push(formatEntry(entry));
      hasOwner = true;
    } else if (keepNotes && note.startsWith(KNOWLEDGE_NOTICE)) {
      kept.push(note);
      hasOwner = false;
    } else if (isRoster && /^(?:[-*#]|\d+\s*[.、)])/.test(line)) {
      // Somebody who is left out: what follows is about him, not about the one above.
      hasOwner = false;
    }
  }
  return kept;
}

/** Shorter than this, a list line without a colon is the name of a group. */
const TOLD_MIN_LENGTH = 10;

/** List lines that say something, but of nothing that they name: they don't come into the archive. */
export function unreadEntryLines(text: string): string[] {
  return splitLines(text).flatMap((written) => {
    const line = written.trim().replaceAll("**", "");
    const item = listItem(line) ?? "";
    const isRead = subFieldLabel(line) !== null || item.startsWith(KNOWLEDGE_NOTICE) || readEntry(`- ${item}`);
    return item.length < TOLD_MIN_LENGTH || isRead ? [] : item;
  });
}

/** Red lines are free text: "- 绝不复活死者" says as much as "- 绝不：复活死者". */
export function sanitizeListLines(text: string): string[] {
  return splitLines(text).flatMap((written) => {
    const line = stripCitationMarks(written.trim().replaceAll("**", ""));
    const item = listItem(line) ?? "";
    return isNoChangeSection(item) || /[：:]$/.test(item) ? [] : `- ${item}`;
  });
}

export function dropOwnCharacterSections(text: string): string {
  let dropLevel: number | undefined;
  const kept = splitLines(text).filter((line) => {
    const [, marks = "", title = ""] = /^ {0,3}(#{1,6})\s(.*)$/.exec(line) ?? [];
    if (!marks) return dropLevel === undefined;
    const isSource = SOURCE_HEADING_RE.test(title.trim());
    if (dropLevel !== undefined && marks.length > dropLevel && !isSource) return false;
    const isOwn = !isSource && OWN_CHARACTER_WORDS.some((word) => title.includes(word));
    dropLevel = isOwn ? marks.length : undefined;
    return !isOwn;
  });
  return kept.join("\n");
}

interface LatinWordLine {
  line: string;
  words: string[];
}

/** List lines with English words, which some models drop into Chinese settings. */
export function collectLatinWordLines(text: string, ignored: readonly string[] = []): LatinWordLine[] {
  const known = new Set(ignored.map((word) => word.toLowerCase()));
  const found: LatinWordLine[] = [];
  for (const written of splitLines(text)) {
    if (found.length === LATIN_LINES) break;
    const line = written.trim();
    if (!line.startsWith("- ")) continue;
    const words = (line.match(/[A-Za-z]{2,}/g) ?? []).filter((word) => !known.has(word.toLowerCase()));
    if (words.length > 0)
      found.push({ line: line.slice(2), words: [...new Set(words)].slice(0, LATIN_WORDS_PER_LINE) });
  }
  return found;
}

/** Headings as models write them, without their numbers and what they add in brackets. */
export function plainSectionTitle(line: string): string | null {
  const title = sectionTitle(line)?.replace(/^[0-9一二三四五六七八九十]+[、.．]/, "");
  return title === undefined ? null : splitNameParts(title).base;
}

/** Events and red lines stand below headings of their own; everything else is a setting. */
export function splitCanonDraftSections(reply: string): { settings: string; events: string; redline: string } {
  const lines = { settings: [] as string[], events: [] as string[], redline: [] as string[] };
  let target = lines.settings;
  for (const line of splitLines(reply)) {
    const title = plainSectionTitle(line);
    if (title === null) target.push(line);
    else if (title === "原作关键事件") target = lines.events;
    else if (title === "原作红线") target = lines.redline;
    else target = lines.settings;
  }
  return {
    settings: lines.settings.join("\n"),
    events: lines.events.join("\n"),
    redline: lines.redline.join("\n"),
  };
}
