/** The book's setting documents as an editor should read them: without the program's own marks and hints. */
import { SYNOPSIS_PLACEHOLDERS } from "../../../core/project/bible/storyline.ts";
import { PLACEHOLDER_CHAPTER_SUMMARY } from "../../../core/project/outline/outline-model.ts";
import { fieldLine } from "../../../core/text/field-lines.ts";
import { splitLines } from "../../../core/text/lines.ts";

const STORYLINE_GUIDE_START = "> 本文件是创作要求与大纲之间的故事脊柱";
const HINTS: ReadonlySet<string> = new Set([...Object.values(SYNOPSIS_PLACEHOLDERS), PLACEHOLDER_CHAPTER_SUMMARY]);
const ID_MARKER_RE = /<!--\s*cid:[A-Za-z0-9_-]{1,32}\s*-->/;

/** "" for a document in which nobody has written anything yet. */
export function exportableDocText(text: string): string {
  const lines: string[] = [];
  for (const line of splitLines(text)) {
    if (line.startsWith(STORYLINE_GUIDE_START)) continue;
    // A hint has a blank line on either side: one of them goes with it.
    if (HINTS.has(line.trim())) {
      if (lines.at(-1)?.trim() === "") lines.pop();
    } else lines.push(withoutIdMarkers(line));
  }
  return lines.some(isFilled) ? lines.join("\n").trim() : "";
}

function withoutIdMarkers(line: string): string {
  const parts = line.includes("<!--") ? line.split(ID_MARKER_RE) : [line];
  const last = parts.pop() ?? "";
  return parts.map((part) => part.trimEnd()).join("") + last;
}

function isFilled(line: string): boolean {
  const written = line.trim();
  if (written === "" || /^(?:#|>|<!--)/.test(written) || /^（[^）]*）$/.test(written)) return false;
  return fieldLine(written)?.value !== "";
}
