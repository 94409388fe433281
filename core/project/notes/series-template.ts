/**
 * A series template carries the settings of one book to others of the same series: a shared material that holds several
 * documents, each below a marker line.
 */
import { splitLines } from "../../text/lines.ts";

export const SERIES_DOC_LABELS = {
  world: "世界观设定",
  characters: "人物设定",
  entities: "实体词表",
  timeline: "时间线",
  foreshadowing: "伏笔台账",
} as const;

export type SeriesDocKind = keyof typeof SERIES_DOC_LABELS;

export const SERIES_DOC_KINDS = Object.keys(SERIES_DOC_LABELS) as SeriesDocKind[];

export const SERIES_FILE_PREFIX = "系列·";

const NAME_LENGTH_MAX = 40;
const MARKER_RE = /^<!--\s*系列档案:(\w+)\s*-->\s*$/;

export type SeriesDocs = Partial<Record<SeriesDocKind, string>>;

/** The name as the file bears it; what can't be a name is refused with a reason for the author. */
export function normalizeSeriesTemplateName(text: string): string {
  // The materials list opens and deletes only files whose names every system accepts.
  let name = text.replace(/[:*?"<>|]/g, "").trim();
  while (name.startsWith(SERIES_FILE_PREFIX)) name = name.slice(SERIES_FILE_PREFIX.length);
  name = name.trim();
  if (!name) throw new Error("系列模板名称不能为空。");
  if (/[\\/]/.test(name) || name.startsWith(".")) throw new Error("系列模板名称不能带路径分隔符或以点开头。");
  if ([...name].length > NAME_LENGTH_MAX) throw new Error("系列模板名称太长了（40 字以内）。");
  return name;
}

/** Undefined for the name of any other file. */
export function seriesTemplateNameFromFile(fileName: string): string | undefined {
  if (!fileName.startsWith(SERIES_FILE_PREFIX) || !fileName.endsWith(".md")) return undefined;
  return fileName.slice(SERIES_FILE_PREFIX.length, -".md".length).trim() || undefined;
}

export function renderSeriesTemplate(docs: SeriesDocs): string {
  const lines = ["分类：系列圣经", ""];
  for (const kind of SERIES_DOC_KINDS) {
    const text = docs[kind]?.trimEnd();
    if (text) lines.push(`<!-- 系列档案:${kind} -->`, text, "");
  }
  return lines.join("\n");
}

export function parseSeriesTemplate(text: string): SeriesDocs {
  const blocks = new Map<SeriesDocKind, string[]>();
  let block: string[] | undefined;
  for (const line of splitLines(text)) {
    const named = MARKER_RE.exec(line)?.[1];
    const kind = SERIES_DOC_KINDS.find((known) => known === named);
    if (kind) {
      block = [];
      blocks.set(kind, block);
    } else block?.push(line);
  }
  const docs: SeriesDocs = {};
  for (const [kind, lines] of blocks) {
    const content = lines.join("\n").trimEnd();
    if (content) docs[kind] = `${content}\n`;
  }
  return docs;
}
