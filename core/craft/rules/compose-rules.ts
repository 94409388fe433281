/** Puts the rules of one book together: what every book is held to, then its genre, tone, romance and platform. */
import { detectDarkTone, detectNoCp } from "../genre/genre-matching.ts";
import type { Directives, Relationship, Tone } from "../premise-directives.ts";
import { type ChapterProfile, resolveChapterProfile } from "./chapter-profiles.ts";
import { PACING_OPENING_RULES, PACING_WRITING_RULES } from "./platform-rules.ts";
import {
  CHAPTER_CRAFT_RULES,
  CORE_WRITING_RULES,
  GENERAL_CRAFT_RULES,
  OUTLINE_CLOSING_RULES,
  OUTLINE_CRAFT_RULES,
} from "./shared-rules.ts";
import { darkToneRules, noCpRuleLines } from "./tone-and-viewpoint.ts";

export interface WritingOptions {
  directives?: Directives | undefined;
  /** The premise's 叙事人称. Only the chapter roles read it, for `povDisciplineRule`. */
  pov?: string | undefined;
}

/** What holds for a book: the author's directives, and where they are silent, what his genre text says. */
interface BookReading {
  profile: ChapterProfile;
  relationship: Relationship | undefined;
  tone: Tone | undefined;
  /** Never set for a literary book, which follows no platform. */
  pacing: Directives["pacing"];
}

function readBook(genre: string | undefined, { directives = {} }: WritingOptions): BookReading {
  const relationship = directives.relationship ?? detectNoCp(genre);
  const profile = resolveChapterProfile(genre, relationship);
  const pacing = profile.id === "literary" ? undefined : directives.pacing;
  return { profile, relationship, tone: directives.tone ?? detectDarkTone(genre), pacing };
}

/** For whoever writes prose: a chapter or its continuation. */
export function composeWritingRules(genre?: string, options: WritingOptions = {}): string {
  const { profile, relationship, tone, pacing } = readBook(genre, options);
  return [
    ...CORE_WRITING_RULES,
    profile.harvest,
    ...GENERAL_CRAFT_RULES,
    ...darkToneRules(tone, pacing),
    ...noCpRuleLines(profile, relationship),
    ...(pacing ? PACING_WRITING_RULES[pacing] : []),
  ].join("\n");
}

/** For whoever writes a chapter from its first line to its last. */
export function composeChapterRules(genre?: string, options: WritingOptions = {}): string {
  const { profile, pacing } = readBook(genre, options);
  return [...CHAPTER_CRAFT_RULES, ...profile.chapter, ...(pacing ? PACING_OPENING_RULES[pacing] : [])].join("\n");
}

/** For whoever plans the chapters of a volume. */
export function composeOutlineRules(genre?: string, options: WritingOptions = {}): string {
  const { profile, relationship, tone } = readBook(genre, options);
  return [
    ...OUTLINE_CRAFT_RULES,
    ...profile.outline,
    ...OUTLINE_CLOSING_RULES,
    ...darkToneRules(tone),
    ...noCpRuleLines(profile, relationship),
  ].join("\n");
}
