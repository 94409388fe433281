/** A craft tip is a short Markdown text: a title, a tag, the words that call it into a chapter, and the advice. */
import { trimEndOf } from "../../text/trim-end.ts";
import { cutToLength } from "../../text/word-count.ts";

export interface CraftTip {
  /** The file name without its ending, or `MATERIAL_TIP_PREFIX` and the name of a material. Stored counters rely on it. */
  id: string;
  title: string;
  tag: string;
  /** Words of a chapter's title and summary, or `FIRST_CHAPTER_TRIGGER`. */
  triggers: readonly string[];
  /** Genres that the tip is for; none means every book. */
  genres: readonly string[];
  body: string;
}

/** Material tips: the rest of their id is the material's name. */
export const MATERIAL_TIP_PREFIX = "material:";

/** Fires on the first chapter of a book, whatever it is about. */
export const FIRST_CHAPTER_TRIGGER = "firstChapter";
/** Tips with this tag are offered to every chapter, after those that its words called. */
export const GENERAL_TIP_TAG = "通用";
const CRAFT_TIP_BODY_MAX = 800;

/** Nothing when the text lacks a title, a tag or a body. */
export function parseCraftTip(id: string, source: string): CraftTip | undefined {
  const title = /^##[ \t]+(.+)$/m.exec(source)?.[1]?.trim();
  const tag = labelValue(source, "标签").trim();
  const body = tipBody(source, /^##\s|^(?:标签|触发词|题材)[：:]/);
  if (!title || !tag || !body) return undefined;
  const triggers = splitTipWords(labelValue(source, "触发词"));
  return { id, title, tag, triggers, genres: splitTipWords(labelValue(source, "题材")), body };
}

function labelValue(source: string, label: string): string {
  return new RegExp(`^${label}[：:][ \\t]*(.+)$`, "m").exec(source)?.[1] ?? "";
}

function splitTipWords(list: string): string[] {
  return list
    .split(/[、，,；;]/)
    .map((word) => word.trim())
    .filter((word) => word !== "");
}

/**
 * The text without the lines that `dropped` matches, and no more than one blank line at a time. Reads no further than
 * the advice may be long: a material can be a whole book.
 */
export function tipBody(source: string, dropped: RegExp): string {
  let body = "";
  for (const [, line = ""] of source.matchAll(/([^\r\n]*)(?:\r\n?|\n|$)/g)) {
    if (dropped.test(line)) continue;
    const text = trimEndOf(line, " \t");
    if (text !== "" || !body.endsWith("\n\n")) body += `${text}\n`;
    body = body.trimStart();
    if (body.length > CRAFT_TIP_BODY_MAX) break;
  }
  return cutToLength(body.trimEnd(), CRAFT_TIP_BODY_MAX).trimEnd();
}
