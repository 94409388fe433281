/**
 * Everything of a book that can be searched, folded and ready. After a change the texts are gathered again, which takes a
 * moment, but only those that are new are folded: a book has millions of characters.
 */
import { withoutHeadingIds } from "../../../core/project/outline/chapter-id.ts";
import { chapterName, type Outline } from "../../../core/project/outline/outline-model.ts";
import type { ChapterFile } from "../../platform/book/chapter-store.ts";
import { isDocBegun } from "../../platform/book/filled-documents.ts";
import { listProjectMaterials, type MaterialItem } from "../../platform/book/materials.ts";
import type { Project } from "../../platform/book/project.ts";
import { findProjectAt } from "../../platform/book/project-loader.ts";
import { onProjectChanged } from "../../platform/change-notification.ts";
import { type FileStore, readTextForUpdate } from "../../platform/file-store.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import { type DocKind, INBOX_FILE } from "../../platform/project-layout.ts";
import { joinPath } from "../../platform/store-paths.ts";
import type { SearchGroup, SearchHit, SearchSource } from "../../shell/router/found-places.ts";
import { numberedChapters } from "../book-chapters.ts";
import { foldSearchText } from "./fold-text.ts";
import {
  type FoldedText,
  foldText,
  matchBook,
  SEARCH_GROUPS,
  type SearchableText,
  type SearchIndexEntry,
  type SourceMatch,
} from "./match-sources.ts";
import { parseSearchQuery } from "./search-terms.ts";
import { type HitOptions, sourceHits } from "./source-hits.ts";

/**
 * The order ranks texts within their group when results are sorted; it does not place one group
 * before another.
 */
type DocSource = readonly [kind: DocKind, label: string, group: SearchGroup, order: number];

/** Word lists and readers' expectations are no part of the story: nobody looks for a passage in them. */
const SEARCH_DOC_SOURCES: readonly DocSource[] = [
  ["premise", "创作要求", "canon", 10],
  ["fandom", "原作档案", "canon", 11],
  ["world", "世界观设定", "canon", 12],
  ["characters", "人物设定", "canon", 13],
  ["synopsis", "故事主线", "canon", 14],
  ["outline", "大纲", "canon", 15],
  ["style", "文风样例", "canon", 16],
  ["foreshadowing", "伏笔台账", "canon", 17],
  ["entities", "实体词表", "canon", 18],
  ["timeline", "故事内时间线", "canon", 19],
  ["state", "人物当前状态", "canon", 20],
  ["review", "体检报告", "report", 40],
  ["contractReview", "签约评估报告", "report", 41],
  ["outlineReview", "大纲评审报告", "report", 42],
  ["synopsisReview", "主线评审报告", "report", 43],
  ["canonDeviation", "主线偏差报告", "report", 44],
  ["outlineDrift", "漂移检测报告", "report", 45],
];

/** How many texts of each kind a search goes through. */
interface SearchStats {
  chapters: number;
  docs: number;
  /** The idea inbox is one of them. */
  materials: number;
  reports: number;
}

export interface BookIndex {
  outline: Outline;
  entries: readonly SearchIndexEntry[];
  stats: SearchStats;
}

/** The index of one book. Whoever leafs through another one has done with the first. */
interface IndexedBook {
  readonly fs: FileStore;
  readonly root: string;
  /** Shared by all who ask until something changes. */
  index: Promise<BookIndex> | undefined;
  /**
   * Keyed by the text as it was gathered, before line breaks are unified, so an unchanged text is
   * found without folding it first.
   */
  folded: ReadonlyMap<string, FoldedText>;
}

/**
 * One slot for the whole module: asking for another book replaces it, together with its folded
 * texts.
 */
let indexed: IndexedBook | undefined;

// Drops the index but keeps the folded texts, from which the next build takes whatever has not
// changed. A build already running goes on for those who await it, while the next caller starts a
// new one.
onProjectChanged(() => {
  if (indexed) indexed.index = undefined;
});

export function getBookSearchIndex(ctx: ProjectContext, root: string): Promise<BookIndex> {
  const { fs } = ctx.adapter;
  // The store counts as well as the path, since the same root in another store is another book.
  if (indexed?.fs !== fs || indexed.root !== root) indexed = { fs, root, index: undefined, folded: new Map() };
  // Held in a local variable because the slot may pass to another book while this build is still
  // waiting for its files.
  const book = indexed;
  if (book.index) return book.index;
  const index = buildBookSearchIndex(ctx, root, book);
  book.index = index;
  // A failed build must not stay cached, or each later search would fail with it until the project
  // changed. The comparison keeps a late failure from clearing a newer build that has taken its
  // place. The caller still receives the rejection, as the original promise is returned.
  index.catch(() => {
    if (book.index === index) book.index = undefined;
  });
  return index;
}

async function buildBookSearchIndex(ctx: ProjectContext, root: string, book: IndexedBook): Promise<BookIndex> {
  const project = await findProjectAt(ctx, root);
  if (!project) throw new Error("这本书打不开了：项目文件可能已被删除或改名。");
  const [chapters, materials, inbox] = await Promise.all([
    numberedChapters(project),
    listProjectMaterials(project),
    readTextForUpdate(project.fs, joinPath(root, INBOX_FILE)),
  ]);
  // Blank texts are left out before anything is counted, so the statistics cover texts with
  // content and an empty inbox does not appear among the materials.
  const sources = [
    ...chapters.map(chapterText),
    ...documentTexts(project),
    ...materials.map(materialText),
    inboxText(inbox),
  ].filter(({ text }) => text.trim() !== "");

  // A new map on each build, so that texts no longer in the book are let go. Each text is looked
  // up in the last build, then in this one, which spares folding two equal texts twice. After an
  // edit to one chapter of 300, that chapter alone is folded anew if the other texts are the same.
  const folded = new Map<string, FoldedText>();
  const entries = sources.map((source) => {
    const text = book.folded.get(source.text) ?? folded.get(source.text) ?? foldText(source.text);
    folded.set(source.text, text);
    return { source, ...text, foldedTitle: foldSearchText(source.title) };
  });
  book.folded = folded;
  const count = (group: SearchGroup) => sources.filter((source) => source.group === group).length;
  return {
    outline: project.outline,
    entries,
    stats: {
      chapters: count("chapter"),
      docs: count("canon"),
      materials: count("material"),
      reports: count("report"),
    },
  };
}

/**
 * The chapter number serves as both key and rank, so chapters whose titles match, or do not, stay
 * in book order among themselves.
 */
function chapterText(chapter: ChapterFile): SearchableText {
  const { index, id, title, content } = chapter;
  return {
    key: `chapter:${index}`,
    group: "chapter",
    label: chapterName(chapter),
    title,
    text: content,
    order: index,
    meta: { kind: "chapter", index, id },
  };
}

/**
 * Returning an empty list drops a document that has not been begun, since flatMap joins the lists.
 * The label doubles as the title, so searching for "大纲" can mark a title match.
 */
function documentTexts(project: Project): SearchableText[] {
  return SEARCH_DOC_SOURCES.flatMap(([docKind, label, group, order]) => {
    const text = withoutHeadingIds(project.rawDocs[docKind]);
    if (!isDocBegun(project, docKind)) return [];
    return [{ key: `doc:${docKind}`, group, label, title: label, text, order, meta: { kind: "doc", docKind } }];
  });
}

function materialText({ name, text, scope, benchmark, benchmarkDoc }: MaterialItem): SearchableText {
  const label = name.replace(/\.md$/, "");
  // A missing benchmarkDoc becomes an empty array that flat() removes. The key is then
  // "material:benchmark:A" for benchmark A alone, "material:benchmark:A:B" with document B, and
  // "material:" plus the file name for any other material.
  const place = benchmark ? ["benchmark", benchmark, benchmarkDoc ?? []].flat() : [name];
  // No order is given, so materials fall back to sorting by label. The conditional spreads leave
  // absent fields out of meta instead of setting them to undefined.
  return {
    key: ["material", ...place].join(":"),
    group: "material",
    label,
    title: label,
    text,
    meta: {
      kind: "material",
      name,
      ...(scope && { scope }),
      ...(benchmark && { benchmark }),
      ...(benchmarkDoc && { benchmarkDoc }),
    },
  };
}

function inboxText(text: string): SearchableText {
  return { key: "inbox", group: "material", label: "灵感速记", title: "灵感速记", text, meta: { kind: "inbox" } };
}

interface SearchOptions {
  /** Lines of each text. */
  maxHitsPerSource?: number;
  /** Texts of each group: chapters must not crowd out the one document that has the word. */
  maxSources?: number;
  snippetRadius?: number;
  /** Places looked at in one text. */
  maxScanPerTerm?: number;
}

export interface SearchSourceResult extends Required<SearchSource> {
  key: string;
  group: SearchGroup;
  titleMatched: boolean;
  /** Lines with one of the words. */
  hitCount: number;
  hits: SearchHit[];
  /** There are more lines than the hits show, or than were counted. */
  truncated: boolean;
}

export interface SearchResult {
  query: string;
  terms: string[];
  sources: SearchSourceResult[];
  /** Of the whole book, like the numbers below. */
  sourceCount: number;
  totalHits: number;
  /**
   * Counted over all matches of a group, before maxSources cuts the list, so the numbers can
   * exceed what is shown.
   */
  groups: Record<SearchGroup, { hits: number; sources: number }>;
  truncated: boolean;
}

export interface SearchResponse {
  result: SearchResult;
  elapsedMs: number;
  stats: SearchStats;
}

export async function searchBook(
  ctx: ProjectContext,
  root: string,
  query: string,
  options: SearchOptions = {},
): Promise<SearchResponse> {
  // A blank query returns before the index is asked for, so an empty search box costs no reading
  // of files; the zeros in its statistics mean that nothing was searched.
  if (!query.trim()) {
    const stats = { chapters: 0, docs: 0, materials: 0, reports: 0 };
    return { result: summarize(query, [], [], options), elapsedMs: 0, stats };
  }
  // The clock starts before the index is fetched, so the first search after a change includes the
  // time of the rebuild.
  const start = performance.now();
  const { entries, stats } = await getBookSearchIndex(ctx, root);
  const terms = parseSearchQuery(query);
  const result = summarize(query, terms, matchBook(entries, terms, options.maxScanPerTerm), options);
  return { result, elapsedMs: Math.max(0, Math.round(performance.now() - start)), stats };
}

function summarize(
  query: string,
  terms: string[],
  matches: readonly SourceMatch[],
  { maxHitsPerSource = 20, maxSources = 80, snippetRadius }: SearchOptions,
): SearchResult {
  const ofGroup = (group: SearchGroup) => matches.filter(({ entry }) => entry.source.group === group);
  // A hit is a line, not an occurrence: two words found in the same line count once.
  const countHits = (some: readonly SourceMatch[]) => some.reduce((sum, { lines }) => sum + lines.size, 0);
  // The matches arrive ranked and filtering keeps their order, so each group gives its best ones.
  // With the default of 80, matches in 200 chapters and one setting document show 81 texts, while
  // sourceCount stays 201. Even a limit of 0 lets one text of each group through.
  const shown = SEARCH_GROUPS.flatMap((group) => ofGroup(group).slice(0, Math.max(1, maxSources)));
  const sources = shown.map((match) => toResult(match, terms, { maxHits: maxHitsPerSource, snippetRadius }));
  const groups = Object.fromEntries(
    SEARCH_GROUPS.map((group) => [group, { hits: countHits(ofGroup(group)), sources: ofGroup(group).length }]),
  ) as SearchResult["groups"];
  // True if whole texts were left out, or if any text shown has lines missing.
  return {
    query,
    terms,
    sources,
    sourceCount: matches.length,
    totalHits: countHits(matches),
    groups,
    truncated: shown.length < matches.length || sources.some(({ truncated }) => truncated),
  };
}

function toResult(match: SourceMatch, terms: readonly string[], options: HitOptions): SearchSourceResult {
  const { entry, titleMatched, lines, scanTruncated } = match;
  const { key, group, label, meta } = entry.source;
  const hits = sourceHits(match, terms, options);
  const hitCount = lines.size;
  // Two separate causes: the scan stopped at its limit, so hitCount is a lower bound, or fewer
  // lines are shown than were counted, such as 20 of 35.
  return { key, group, label, titleMatched, hitCount, hits, truncated: scanTruncated || hits.length < hitCount, meta };
}
