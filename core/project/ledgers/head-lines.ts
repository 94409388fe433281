/** What an author writes above the first entry of a ledger. Writers that build the file anew put it back there. */
import { splitLines } from "../../text/lines.ts";

/** Without the file's own title and the blank lines around the text. */
export function readHeadLines(text: string, opensEntry: (line: string) => boolean): string[] {
  const lines = splitLines(text);
  const firstEntry = lines.findIndex(opensEntry);
  const head = (firstEntry < 0 ? lines : lines.slice(0, firstEntry)).filter((line) => !/^#\s/.test(line));
  const isText = (line: string) => line.trim() !== "";
  return head.slice(Math.max(0, head.findIndex(isText)), head.findLastIndex(isText) + 1);
}

/** The first lines of a ledger: its title, then the author's own. */
export function ledgerHead(title: string, headLines: readonly string[]): string[] {
  return headLines.length > 0 ? [title, "", ...headLines, ""] : [title, ""];
}
