/** Everything that a platform or an editor asks for with a new book, in one zip. */
import { parseUsageLedger } from "../../../../core/ai/usage/ledger.ts";
import { parseWritingStats } from "../../../../core/project/stats/writing-stats.ts";
import { readTextForUpdate } from "../../../platform/file-store.ts";
import { STATS_FILE, USAGE_FILE } from "../../../platform/project-layout.ts";
import { joinPath } from "../../../platform/store-paths.ts";
import type { Bytes } from "../../../platform/zip/zip-writer.ts";
import type { ExportChapter } from "../chapter-text.ts";
import type { ExportBook } from "../export-book.ts";
import { chapterExportFileName, chapterNumberWidth } from "../export-names.ts";
import { encodeUtf8, renderTxtBook, renderTxtChapter } from "../plain-text.ts";
import { zipEntries } from "../zip-entries.ts";
import { aiUsageStatement } from "./ai-usage.ts";
import { submissionInfoText, submissionSynopsisText, submissionTagsText } from "./information-sheet.ts";
import { submissionReadme } from "./readme.ts";
import { deriveSubmissionTags } from "./tags.ts";

interface SubmissionInput {
  /** Every file lies in it. */
  folder: string;
  samples: readonly ExportChapter[];
  /** Blank: the premise's summary. */
  synopsis?: string | undefined;
  /** None: those that follow from the premise. */
  tags?: readonly string[] | undefined;
  now: Date;
}

const NO_OUTLINE = "# 大纲\n\n（尚未生成大纲）\n";

export async function buildSubmissionPackage(book: ExportBook, input: SubmissionInput): Promise<Bytes[]> {
  const { title, premise, chapters, plannedChapters } = book;
  const { folder, samples, now } = input;
  // The statement says what the book has on record: records that can't be read must not pass for none.
  const [usage, stats] = await Promise.all(
    [USAGE_FILE, STATS_FILE].map((file) => readTextForUpdate(book.fs, joinPath(book.root, file))),
  );
  const tags = input.tags?.length ? input.tags : deriveSubmissionTags(premise);
  const synopsis = input.synopsis?.trim() || premise.summary.trim();

  /** What platforms and old editors open; Markdown is read by programs that need no mark. */
  const txt = (name: string, text: string) => ({ name, data: encodeUtf8(text, { bom: true }) });
  const md = (name: string, text: string) => ({ name, data: encodeUtf8(text) });
  const settings = [
    ["05-人物设定.md", book.characters],
    ["06-世界观.md", book.world],
    ["07-故事主线.md", book.synopsisDoc],
  ] as const;
  const width = chapterNumberWidth(chapters);
  const files = [
    txt("01-投稿信息.txt", submissionInfoText(title, premise, plannedChapters, chapters, tags)),
    txt("02-简介.txt", submissionSynopsisText(synopsis)),
    txt("03-标签.txt", submissionTagsText(tags)),
    md("04-大纲.md", book.outlineMarkdown || NO_OUTLINE),
    ...settings.flatMap(([name, text]) => (text ? [md(name, text)] : [])),
    ...samples.map((chapter) =>
      txt(`正文/${chapterExportFileName(chapter.index, chapter.title, "txt", width)}`, renderTxtChapter(chapter)),
    ),
    txt("全书.txt", renderTxtBook(title, chapters)),
    md(
      "AI使用说明.md",
      aiUsageStatement(title, parseUsageLedger(usage ?? ""), parseWritingStats(stats ?? ""), chapters),
    ),
    txt("投稿须知.txt", submissionReadme(title)),
  ];
  return zipEntries(files.map(({ name, data }) => ({ name: `${folder}/${name}`, data, mtime: now })));
}
