/** What of a document goes to the model when it can't have all of it: first what the question names. */
import { type DocCard, splitDocCards } from "../../../../core/project/bible/setting-cards.ts";
import { parseCharacterState, pickCharacterStateLines } from "../../../../core/project/ledgers/character-state.ts";
import { isForeshadowOpen, parseForeshadowLedger } from "../../../../core/project/ledgers/foreshadow-ledger.ts";
import { describeLedgerEntry, orderForeshadowForWriting } from "../../../../core/project/ledgers/foreshadow-lines.ts";
import { parseTimeline } from "../../../../core/project/ledgers/timeline.ts";
import { readHeadingChapterId } from "../../../../core/project/outline/chapter-id.ts";
import { flattenChapterBlocks, parseOutlineBlocks } from "../../../../core/project/outline/outline-blocks.ts";
import { fieldLine } from "../../../../core/text/field-lines.ts";
import { eachLine, splitLines } from "../../../../core/text/lines.ts";
import { inSlice, pauseWhenDue } from "../../../../core/text/long-work.ts";
import { afterFirstLine } from "../../../../core/text/markdown-sections.ts";
import { estimateTokens, headByTokens, takeWithinBudget } from "../../../../core/text/token-budget.ts";
import { cutToLength } from "../../../../core/text/word-count.ts";
import type { DocKind } from "../../../platform/project-layout.ts";

const MEANINGFUL_LINE_MAX = 140;
const DIGEST_LINE_MAX = 40;
/** So few sections are read from the top. */
const FEW_SECTIONS = 6;

/** Of the archive of a source work. */
const OWN_STORY_TITLES: readonly string[] = ["改编说明", "原作红线"];

interface ExcerptOptions {
  keywords: readonly string[];
  /** In tokens. */
  cap: number;
  /** The last chapter that the book's recaps tell. */
  written: number;
}

/** Outline, clues and events of a long book take a while each. */
export async function documentExcerpt(kind: DocKind, text: string, options: ExcerptOptions): Promise<string> {
  switch (kind) {
    case "characters":
      return inSlice(() => focusCharacterCards(text, options));
    case "outline":
      return outlineWindow(text, options);
    case "fandom":
      return ownStoryFirst(text, options);
    default:
      return focusSections(kind, text, options);
  }
}

/** Without the events of later chapters. */
export async function timelineUntil(text: string, chapter: number): Promise<string> {
  const { preamble, cards } = await inSlice(() => splitDocCards(text));
  const told = [preamble];
  for (const { section } of cards) {
    await pauseWhenDue();
    if ((parseTimeline(section)[0]?.chapter ?? 0) <= chapter) told.push(section);
  }
  return told.join("");
}

/** The first line that says something: no heading, no note, no field without a value. */
export function firstMeaningfulLine(text: string): string {
  for (const written of eachLine(text)) {
    const line = written.trim();
    if (line !== "" && !/^[#>]/.test(line) && fieldLine(line)?.value !== "")
      return cutToLength(line, MEANINGFUL_LINE_MAX);
  }
  return cutToLength(text.trim(), MEANINGFUL_LINE_MAX);
}

/**
 * The cards that a keyword heads, then those that mention one with their neighbours, and a line on each of the others. An
 * earlier card that only mentions somebody must not take the room of his own.
 */
function focusCharacterCards(text: string, { keywords, cap }: Omit<ExcerptOptions, "written">): string {
  const { preamble, cards } = splitDocCards(text);
  const mentions = cards.map(({ section }) => keywords.some((keyword) => section.includes(keyword)));
  if (estimateTokens(text) <= cap || cards.length <= FEW_SECTIONS || !mentions.includes(true)) {
    return headByTokens(text.trim(), cap);
  }
  const heads = cards.map(({ title }) => keywords.some((keyword) => title.includes(keyword)));
  const isMarked = (at: number) => Boolean(mentions[at - 1] || mentions[at] || mentions[at + 1]);
  const pieces = [
    preamble,
    ...cards.filter((_, at) => heads[at]).map(({ section }) => section),
    ...cards.filter((_, at) => !heads[at] && isMarked(at)).map(({ section }) => section),
  ];
  const packed = pack(pieces, cap);
  let room = cap - estimateTokens(packed.join("\n\n"));
  for (const { title, section } of cards.filter((_, at) => !isMarked(at))) {
    const line = `- ${title}：${cutToLength(firstMeaningfulLine(afterFirstLine(section)), DIGEST_LINE_MAX)}`;
    room -= estimateTokens(line);
    if (room < 0) break;
    packed.push(line);
  }
  return packed.join("\n\n");
}

/** Those that fit, in order. When not even one does, the beginning of the first is better than nothing. */
function pack(pieces: readonly string[], cap: number): string[] {
  const written = pieces.map((piece) => piece.trim()).filter((piece) => piece !== "");
  const packed = takeWithinBudget(written, cap, estimateTokens);
  return packed.length > 0 ? packed : written.slice(0, 1).map((piece) => headByTokens(piece, cap));
}

/** From the last chapter that was told on, with the note of its volume. */
async function outlineWindow(text: string, { cap, written }: Omit<ExcerptOptions, "keywords">): Promise<string> {
  const withoutIds = () => splitLines(text).map((line) => readHeadingChapterId(line).text);
  const plain = (await inSlice(withoutIds)).join("\n").trim();
  const { volumes, ...blocks } = await inSlice(() => parseOutlineBlocks(plain));
  const chapters = flattenChapterBlocks({ ...blocks, volumes });
  const first = chapters[Math.min(Math.max(written, 1), chapters.length) - 1];
  if (!first || estimateTokens(plain) <= cap) return headByTokens(plain, cap);
  const lines: string[] = [];
  for (const [at, { heading, intro }] of volumes.entries()) {
    const coming = chapters.filter(({ volumeIndex, position }) => volumeIndex === at && position >= first.position);
    if (coming.length > 0)
      lines.push(heading, ...intro, ...coming.flatMap(({ block }) => [block.heading, ...block.body]));
  }
  return headByTokens(lines.join("\n").trim(), cap);
}

/** What holds in this book comes before what happens in its source work: the one often says the opposite of the other. */
async function ownStoryFirst(text: string, options: ExcerptOptions): Promise<string> {
  const { preamble, cards } = splitDocCards(text);
  const own = OWN_STORY_TITLES.flatMap((title) => cards.filter((card) => card.title === title));
  const told = headByTokens(own.map(({ section }) => section.trim()).join("\n\n"), options.cap);
  const rest = [preamble, ...cards.filter((card) => !own.includes(card)).map(({ section }) => section)].join("");
  const room = options.cap - estimateTokens(told);
  return [told, await focusSections("fandom", rest, { ...options, cap: room })].filter(Boolean).join("\n\n");
}

/** The sections that a keyword heads, those that mention one, and in the room that is left what matters now. */
async function focusSections(kind: DocKind, text: string, { keywords, cap, written }: ExcerptOptions): Promise<string> {
  const { preamble, cards } = await inSlice(() => splitDocCards(text));
  if (estimateTokens(text) <= cap || cards.length <= FEW_SECTIONS) return headByTokens(text.trim(), cap);
  const headed = new Set(cards.filter(({ title }) => keywords.some((keyword) => title.includes(keyword))));
  const mentioning = cards.filter(
    (card) => !headed.has(card) && keywords.some((keyword) => card.section.includes(keyword)),
  );
  const named = [...latestFirst(kind, [...headed]), ...latestFirst(kind, mentioning)];
  const packed = pack(
    named.map(({ section }) => section),
    cap,
  );
  // They were taken from the latest back, and read as they happened.
  if (kind === "timeline") packed.reverse();
  const left = cards.map(({ section }) => section).filter((section) => !packed.includes(section.trim()));
  const room = cap - estimateTokens(packed.join("\n\n"));
  const rest = await inSlice(() => whatMattersNow(kind, preamble, left, room, written));
  return [...packed, rest].filter(Boolean).join("\n\n");
}

/** A thing that a long book names everywhere would otherwise be known as it was at the beginning. */
function latestFirst(kind: DocKind, cards: readonly DocCard[]): DocCard[] {
  const latest = [...cards].reverse();
  if (kind === "timeline") return latest;
  if (kind !== "foreshadowing") return [...cards];
  const open = new Set(latest.filter(({ section }) => parseForeshadowLedger(section).some(isForeshadowOpen)));
  return [...open, ...latest.filter((card) => !open.has(card))];
}

function whatMattersNow(
  kind: DocKind,
  preamble: string,
  sections: readonly string[],
  room: number,
  written: number,
): string {
  const text = sections.join("\n");
  switch (kind) {
    case "state":
      return pickCharacterStateLines(parseCharacterState(text), room);
    case "foreshadowing": {
      const lines = orderForeshadowForWriting(parseForeshadowLedger(text), written + 1).map((entry) =>
        describeLedgerEntry(entry, written + 1),
      );
      return takeWithinBudget(lines, room, estimateTokens).join("\n");
    }
    case "timeline":
      return takeWithinBudget(sections.map((section) => section.trim()).reverse(), room, estimateTokens)
        .reverse()
        .join("\n\n");
    default:
      return headByTokens([preamble, ...sections].join("").trim(), room);
  }
}
