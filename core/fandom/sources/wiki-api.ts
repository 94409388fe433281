/** What an encyclopedia is asked, and what is read of its answers. */
import { mediaWikiRequest } from "../../ai/settings/lookup-sources.ts";
import { isRecord } from "../../text/json-record.ts";
import { sourceText } from "./source-finding.ts";
import { askSource, SourceRefusal, type SourceVisit } from "./source-visit.ts";

export interface WikiHit {
  title: string;
  snippet: string;
}

export interface WikiPage {
  title: string;
  text: string;
}

/** One address of an encyclopedia. Its requests fail once the time for it is used up. */
export interface WikiVisit extends SourceVisit {
  api: string;
  /** For the next request. */
  timeoutMs(): number;
}

/** Twenty pages with all their tables. */
const PAGES_MAX_LENGTH = 16_000_000;
const CATEGORY_PREFIX_RE = /^(?:Category|分类|分類):/i;

async function query(visit: WikiVisit, parameters: Record<string, string>, maxLength?: number): Promise<unknown> {
  const options = { timeoutMs: visit.timeoutMs(), ...(maxLength !== undefined && { maxLength }) };
  const answer = await askSource(visit, mediaWikiRequest(visit.api, parameters), options);
  if (!isRecord(answer)) throw new Error("百科的回答读不懂");
  // Some of them let strangers read, but not search.
  if (answer.error !== undefined && !isRecord(answer.query)) throw new SourceRefusal("百科没有放行这次查询");
  return answer.query;
}

export async function searchWiki(visit: WikiVisit, term: string): Promise<WikiHit[]> {
  const found = await query(visit, { list: "search", srsearch: term, srlimit: "8", srnamespace: "0" });
  return recordsIn(found, "search").flatMap((hit) => {
    const title = sourceText(hit.title);
    return title ? { title, snippet: sourceText(hit.snippet).replace(/<[^<>]*>/g, "") } : [];
  });
}

export async function wikiCategories(visit: WikiVisit, title: string): Promise<string[]> {
  const found = await query(visit, { prop: "categories", cllimit: "100", clshow: "!hidden", titles: title });
  const names = recordsIn(found, "pages")
    .flatMap((page) => recordsIn(page, "categories"))
    .map((category) => sourceText(category.title).replace(CATEGORY_PREFIX_RE, ""));
  return [...new Set(names)].filter(Boolean);
}

export async function wikiCategoryMembers(visit: WikiVisit, category: string): Promise<string[]> {
  const found = await query(visit, {
    list: "categorymembers",
    cmtitle: `Category:${category}`,
    cmlimit: "200",
    cmtype: "page",
  });
  return recordsIn(found, "categorymembers").flatMap(({ ns, title }) => (ns === 0 && sourceText(title)) || []);
}

/** In the wiki's own markup. */
export async function wikiSources(visit: WikiVisit, titles: readonly string[]): Promise<WikiPage[]> {
  const parameters = { prop: "revisions", rvprop: "content", rvslots: "main", titles: titles.join("|") };
  const found = await query(visit, parameters, PAGES_MAX_LENGTH);
  return recordsIn(found, "pages").flatMap((page) => {
    const [revision] = recordsIn(page, "revisions");
    const main = isRecord(revision?.slots) && isRecord(revision.slots.main) ? revision.slots.main : revision;
    return readPage(page.title, main?.content);
  });
}

/** What stands above the first heading of each page, as plain text. */
export async function wikiExtracts(visit: WikiVisit, titles: readonly string[]): Promise<WikiPage[]> {
  const found = await query(visit, {
    prop: "extracts",
    exintro: "1",
    explaintext: "1",
    exlimit: "max",
    titles: titles.join("|"),
  });
  return recordsIn(found, "pages").flatMap((page) => readPage(page.title, page.extract));
}

function readPage(title: unknown, text: unknown): WikiPage[] {
  const name = sourceText(title);
  return name && typeof text === "string" && text ? [{ title: name, text }] : [];
}

/** Older wikis keep pages as members of an object, newer ones in a list. */
function recordsIn(parent: unknown, member: string): Record<string, unknown>[] {
  const list = isRecord(parent) ? parent[member] : undefined;
  return typeof list === "object" && list !== null ? Object.values(list).filter(isRecord) : [];
}
