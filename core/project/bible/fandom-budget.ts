/** How much of the source-work archive fits into a prompt, and what goes first when it is too long. */
import { splitLines } from "../../text/lines.ts";
import { headingSpans } from "../../text/markdown-sections.ts";
import { estimateTokens, leastDropped } from "../../text/token-budget.ts";
import { FANDOM_SECTION_KEYS, type FandomArchive, parseFandomArchive } from "./fandom-archive.ts";
import { splitRosterBlocks } from "./fandom-roster.ts";
import { sameCharacterName } from "./person-names.ts";

export const FANDOM_INJECTION_MAX_TOKENS = 4000;
const FANDOM_INJECTION_MIN_TOKENS = 1000;
const FANDOM_INJECTION_SHARE = 0.1;

const FANDOM_TRIM_NOTE =
  "> 注：原作档案超出注入预算，已按「原作红线 > 本章登场人物条目 > 事件条目 > 设定条目」优先级裁剪，被裁条目以清单与本章命中为准。";
/** The blank lines around the note, and what rounding takes. */
const NOTE_MARGIN_TOKENS = 8;

/** What may go, most dispensable group first, each from its end. */
const DISPENSABLE = ["roster", "settings", "events"] as const;

export interface FandomTrimInput {
  markdown: string;
  budgetTokens: number;
  /** People whom the prompt is about: their entries stay. */
  highlightedNames: readonly string[];
  /** The parsed markdown, from a caller who has it. */
  parsed?: FandomArchive;
}

/** The archive's share of a prompt. */
export function fandomInjectionBudget(contextTokenBudget: number): number {
  const share = Math.floor(contextTokenBudget * FANDOM_INJECTION_SHARE);
  return Math.min(FANDOM_INJECTION_MAX_TOKENS, Math.max(FANDOM_INJECTION_MIN_TOKENS, share));
}

export function trimFandomForBudget(input: FandomTrimInput): { markdown: string; trimmed: boolean } {
  const { markdown, budgetTokens, highlightedNames } = input;
  if (!markdown.trim() || estimateTokens(markdown) <= budgetTokens) return { markdown, trimmed: false };

  const archive = input.parsed ?? parseFandomArchive(markdown);
  const isHighlighted = (name: string) =>
    name !== "" && highlightedNames.some((other) => sameCharacterName(other, name));
  const people = splitRosterBlocks(archive.roster).map(({ name, block }) => ({ block, stays: isHighlighted(name) }));
  const staying = people.filter(({ stays }) => stays).map(({ block }) => block);
  const entries = {
    roster: people.filter(({ stays }) => !stays).map(({ block }) => block),
    settings: entryLines(archive.settings),
    events: entryLines(archive.events),
  };
  const head = headOf(markdown);
  const render = (dropped: number) => {
    let left = dropped;
    const kept = { roster: "", settings: "", events: "" };
    for (const section of DISPENSABLE) {
      const items = entries[section];
      const drop = Math.min(left, items.length);
      left -= drop;
      const rest = items.slice(0, items.length - drop);
      kept[section] = (section === "roster" ? [...staying, ...rest] : rest).join("\n");
    }
    const texts = { ...archive, ...kept };
    const sections = [...FANDOM_SECTION_KEYS].map(([title, section]) => {
      const text = section === "source" ? "" : texts[section].trim();
      return text && `## ${title}\n\n${text}`;
    });
    return [head, ...sections].filter((part) => part !== "").join("\n\n");
  };

  const target = budgetTokens - estimateTokens(FANDOM_TRIM_NOTE) - NOTE_MARGIN_TOKENS;
  const all = DISPENSABLE.reduce((count, section) => count + entries[section].length, 0);
  const dropped = leastDropped(all, target, render);
  const text = render(dropped);
  return dropped > 0
    ? { markdown: `${text}\n\n${FANDOM_TRIM_NOTE}`, trimmed: true }
    : { markdown: text, trimmed: false };
}

function entryLines(section: string): string[] {
  return splitLines(section).flatMap((line) => line.trim() || []);
}

/** Title and source name, which always stay. */
function headOf(markdown: string): string {
  const first = headingSpans(markdown).find(({ heading }) => {
    const section = FANDOM_SECTION_KEYS.get(heading);
    return section !== undefined && section !== "source";
  });
  return markdown.slice(0, first?.start).trim();
}
