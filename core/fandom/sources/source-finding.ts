/** What an outside database tells of the source work, as text that the book may take in. */
import { collapseBlanks } from "../../text/one-line.ts";

export interface LookupOptions {
  sourceWork: string;
  signal: AbortSignal;
  onProgress(text: string): void;
}

export interface SourceCharacter {
  name: string;
  /** May be empty. */
  intro: string;
}

/** What a database knows of the source work. */
export interface SourceFinding {
  /** Text for the research brief; "" when nothing usable was found. */
  material: string;
  /** People under the names that Chinese readers know. */
  characters: SourceCharacter[];
  aborted: boolean;
  /** Names the source to the author. */
  origin: string;
}

export const NOTHING_FOUND: Readonly<SourceFinding> = { material: "", characters: [], aborted: false, origin: "" };

/** A name on one line and without a colon: that ends the name in an entry of the archive. */
export function sourceName(value: unknown): string {
  return sourceText(value)
    .replace(/\s?[：:]\s?/g, " ")
    .trim();
}

/** Anybody may write there: a line break would open a section of the archive. */
export function sourceText(value: unknown): string {
  return typeof value === "string" ? collapseBlanks(value) : "";
}

/** Adds a line for each person until the text has reached its limit. */
export function withPeople(lines: readonly string[], people: readonly SourceCharacter[], limit: number): string {
  let text = lines.join("\n");
  for (const { name, intro } of people) {
    const line = `\n- ${name}：${intro}`;
    if (text.length + line.length > limit) break;
    text += line;
  }
  return text.trim();
}
