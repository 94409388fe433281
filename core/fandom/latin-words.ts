/** Some models drop English words into Chinese settings, and every later request would learn them from there. */
import { parseFandomArchive } from "../project/bible/fandom-archive.ts";
import { truncateWithEllipsis } from "../text/word-count.ts";
import { exampleNames } from "./fandom-request.ts";
import { collectLatinWordLines } from "./replies/reply-cleaning.ts";

const LINE_MAX = 40;

/** Undefined for an archive without any. The words of the source's own title are none. */
export function latinWordsWarning(documentName: string, archive: string): string | undefined {
  const titleWords = parseFandomArchive(archive).source.match(/[A-Za-z]+/g) ?? [];
  const lines = collectLatinWordLines(archive, titleWords).map(({ line }) => truncateWithEllipsis(line, LINE_MAX));
  if (lines.length === 0) return undefined;
  return `${documentName}里有 ${lines.length} 行含英文单词（${exampleNames(lines)}）。多模型把英文词当口头禅写进设定（如“possessive 表达”）——可在 diff 里放弃重 roll，或接受后在编辑器里改掉；确属专名请保留。`;
}
