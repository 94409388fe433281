/** What the author is asked where a reply leaves out some of his text, and nobody can tell whether that is to go. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { cutToLength } from "../../text/word-count.ts";
import type { ShorterText } from "./kept-rest.ts";

const KEEP = "留着";
const SHOWN_ENTRIES = 3;
const SHOWN_LENGTH = 12;

/** Whether what a reply leaves out stays. */
export type Keeps<Left> = (left: Left) => boolean;
export const keepAll = (): boolean => true;
export const keepNone = (): boolean => false;

/**
 * One question for all that `merge` leaves out; nothing when the author backs out of it. A comparison that follows shows him what
 * becomes of his text: without an answer it is to be kept there.
 */
export async function askWhetherToKeep<Left>(
  { adapter }: ProjectContext,
  merge: (keeps: Keeps<Left>) => string | undefined,
  questionOn: (found: readonly [Left, ...Left[]]) => string,
): Promise<Keeps<Left> | undefined> {
  const found: Left[] = [];
  const kept = merge((left) => found.push(left) > 0);
  const [first, ...others] = found;
  // Both answers may come to the same: with a card that is removed its line in the overview goes in any case.
  if (first === undefined || kept === merge(keepNone)) return keepAll;
  const question = `${questionOn([first, ...others])}要留着，还是去掉？`;
  const answer = await adapter.interaction.confirm(question, [KEEP, "去掉"], { level: "warn", modal: true });
  return answer && (() => answer === KEEP);
}

/** A section that comes back shorter may be a whole one, or a part of it. */
export function questionOnShorter(found: readonly [ShorterText, ...ShorterText[]]): string {
  const sum = (length: "before" | "now") => found.reduce((total, shorter) => total + shorter[length], 0);
  const count = found.length > 1 ? `等 ${found.length} 节` : "";
  return `「${found[0].title}」${count}原来 ${sum("before")} 字，AI 写的是 ${sum("now")} 字。没写到的旧内容`;
}

export function questionOnEntries([titles]: readonly [readonly string[], ...unknown[]]): string {
  const shown = titles
    .slice(0, SHOWN_ENTRIES)
    .map((title) => (title.length > SHOWN_LENGTH ? `${cutToLength(title, SHOWN_LENGTH)}…` : title));
  const count = titles.length > SHOWN_ENTRIES ? `等 ${titles.length} 条` : "";
  return `AI 的新内容里没有「${shown.join("」「")}」${count}。`;
}
