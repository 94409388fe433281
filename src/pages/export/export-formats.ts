/** The formats in which a book leaves the device, as the export centre lists them. */

export type ExportFormatId =
  "submission" | "docx-book" | "docx-chapters" | "txt-book" | "txt-chapters" | "epub" | "markdown" | "backup";

/**
 * These ids tie a format to its section of the page: the page filters the formats by them, and a
 * format whose group has no entry in `EXPORT_GROUPS` would get no row.
 */
type ExportGroup = "delivery" | "book" | "backup";

export interface ExportFormat {
  id: ExportFormatId;
  label: string;
  description: string;
  /**
   * Written without the dot, which the page puts in front when it shows the row.
   */
  extension: string;
  mime: string;
  group: ExportGroup;
  /** False for what can be exported before anything is written. */
  needsChapters: boolean;
}

/**
 * Spread into the entries that end up as an archive, so that their extension and MIME type can't
 * drift apart.
 */
const ZIP = { extension: "zip", mime: "application/zip" } as const;
const DOCX_MIME = "application/vnd.openxmlformats-officedocument.wordprocessingml.document";

/**
 * The page filters this list by group and keeps its order, so moving an entry moves its row within
 * the section.
 */
export const EXPORT_FORMATS: readonly ExportFormat[] = [
  {
    id: "submission",
    label: "投稿包",
    description: "简介、标签、大纲、人物、正文样章、全文、AI 使用说明一次备齐",
    ...ZIP,
    group: "delivery",
    needsChapters: true,
  },
  {
    id: "docx-book",
    label: "Word 合本",
    description: "封面 + 目录 + 全书，卷/章标题分层，适合投稿与打印",
    extension: "docx",
    mime: DOCX_MIME,
    group: "delivery",
    needsChapters: true,
  },
  {
    id: "docx-chapters",
    label: "Word 分章",
    description: "一章一个 .docx 打成 zip，按卷交稿或给编辑批注",
    ...ZIP,
    group: "delivery",
    needsChapters: true,
  },
  {
    id: "txt-book",
    label: "TXT 合本",
    description: "平台后台通用：UTF-8 + BOM，按「第N章」分章",
    extension: "txt",
    mime: "text/plain;charset=utf-8",
    group: "delivery",
    needsChapters: true,
  },
  {
    id: "txt-chapters",
    label: "TXT 分章",
    description: "一章一个 .txt 打包，文件名按章序排列",
    ...ZIP,
    group: "delivery",
    needsChapters: true,
  },
  {
    id: "epub",
    label: "EPUB 电子书",
    description: "手机阅读器可读，带目录、封面页与章节目录",
    extension: "epub",
    mime: "application/epub+zip",
    group: "book",
    needsChapters: true,
  },
  {
    id: "markdown",
    label: "Markdown",
    description: "保留卷/章标题结构，方便再加工或导入其它工具",
    extension: "md",
    mime: "text/markdown;charset=utf-8",
    group: "book",
    needsChapters: true,
  },
  {
    id: "backup",
    label: "项目备份",
    description: "原样打包全部项目文件，可用书架「导入」原样回导",
    ...ZIP,
    group: "backup",
    needsChapters: false,
  },
];

/**
 * The order here is the order of the sections on the page.
 */
export const EXPORT_GROUPS: readonly { id: ExportGroup; heading: string; note: string }[] = [
  { id: "delivery", heading: "交付稿", note: "给编辑与平台后台" },
  { id: "book", heading: "电子书", note: "给自己与读者" },
  { id: "backup", heading: "备份", note: "数据安全" },
];

/**
 * The compiler doesn't check that `EXPORT_FORMATS` has an entry for each id of the union. An id
 * added to the type alone compiles and then fails here, when somebody asks for it.
 */
export function exportFormatById(id: ExportFormatId): ExportFormat {
  const format = EXPORT_FORMATS.find((known) => known.id === id);
  if (!format) throw new Error(`未知导出格式：${id}`);
  return format;
}
