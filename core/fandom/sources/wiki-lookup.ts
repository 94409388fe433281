/** Looks the source work up in the encyclopedias: its own page, and the pages of its people. */

import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { inGroups } from "../../../src/platform/side-by-side.ts";
import { MOEGIRL_API } from "../../ai/settings/lookup-sources.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { splitNameParts } from "../../project/bible/person-names.ts";
import { cutToLength } from "../../text/word-count.ts";
import {
  type LookupOptions,
  NOTHING_FOUND,
  type SourceCharacter,
  type SourceFinding,
  sourceName,
  withPeople,
} from "./source-finding.ts";
import { readFandomSourceRecord, writeFandomSourceRecord } from "./source-record.ts";
import { noteFailure, REQUEST_TIMEOUT_MS, SourceRefusal, type SourceVisit, timeoutWithin } from "./source-visit.ts";
import {
  searchWiki,
  type WikiPage,
  type WikiVisit,
  wikiCategories,
  wikiCategoryMembers,
  wikiExtracts,
  wikiSources,
} from "./wiki-api.ts";
import { isPersonTitle, moegirlTitlesFromLinks, pickWorkCategories, pickWorkPage } from "./wiki-choice.ts";
import { WIKI_SITES, wikiAddresses } from "./wiki-sites.ts";
import { introFromPage, wikitextToPlain } from "./wikitext.ts";

const BUDGET_MS = 25_000;
const SITE_BUDGET_MS = 15_000;
const MIN_CHARACTERS = 8;
const MEMBERS_READ = 60;
const PAGES_AT_ONCE = 20;
const MATERIAL_MAX = 16_000;
const WORK_TEXT_MAX = 7200;

interface WikiLookupOptions extends LookupOptions {
  /** Tells works of one name apart. */
  genre: string;
}

/** Never fails: without an answer, the next source is asked. */
export async function lookupWikiSources(ctx: ProjectContext, options: WikiLookupOptions): Promise<SourceFinding> {
  const { signal } = options;
  const sourceWork = options.sourceWork.trim();
  if (!sourceWork) return NOTHING_FOUND;
  const deadline = Date.now() + BUDGET_MS;
  const record = await readFandomSourceRecord(ctx);
  const visit: SourceVisit = { ctx, signal, failed: { ...record.failed } };
  for (const site of WIKI_SITES) {
    for (const { api, label } of wikiAddresses(site, getSettings(ctx), record, visit.failed)) {
      if (signal.aborted || Date.now() >= deadline) break;
      const siteDeadline = Math.min(deadline, Date.now() + SITE_BUDGET_MS);
      const timeoutMs = () => timeoutWithin(siteDeadline, "权威源站点预算用尽");
      try {
        const found = await lookupWikiSite({ ...visit, api, timeoutMs }, label, { ...options, sourceWork });
        if (!found) continue;
        await writeFandomSourceRecord(ctx, { wiki: { [site.id]: api } });
        return found;
      } catch (error) {
        if (!(error instanceof SourceRefusal)) await noteFailure(visit, api);
      }
    }
  }
  return { ...NOTHING_FOUND, aborted: signal.aborted };
}

/** Undefined when the site doesn't know the work, or too few of its people. */
async function lookupWikiSite(
  visit: WikiVisit,
  label: string,
  { sourceWork, genre, onProgress }: WikiLookupOptions,
): Promise<SourceFinding | undefined> {
  const workPage =
    pickWorkPage(sourceWork, genre, await searchWiki(visit, sourceWork)) ??
    pickWorkPage(sourceWork, genre, await searchWiki(visit, `${sourceWork} 小说`).catch(() => []));
  if (!workPage) return undefined;
  onProgress(`权威源：${label} · 作品条目「${workPage}」`);

  const people = new Map<string, string>();
  for (const category of pickWorkCategories(sourceWork, await wikiCategories(visit, workPage))) {
    const members = (await wikiCategoryMembers(visit, category))
      .filter((title) => title !== workPage && isPersonTitle(title))
      .slice(0, MEMBERS_READ);
    if (members.length < MIN_CHARACTERS) continue;
    onProgress(`权威源：分类「${category}」有 ${members.length} 个条目，正在核对归属`);
    // Whole pages are large: of each batch only the introductions stay.
    for (const titles of inGroups(members, PAGES_AT_ONCE)) {
      addPeople(people, await wikiSources(visit, titles), sourceWork);
    }
    if (people.size < MIN_CHARACTERS) continue;
    const [work] = await wikiSources(visit, [workPage]).catch(() => []);
    if (visit.signal.aborted) return undefined;
    const characters = listPeople(people);
    return {
      material: renderWikiMaterial(label, workPage, wikitextToPlain(work?.text ?? ""), characters),
      characters,
      aborted: false,
      origin: `${label} · ${characters.length} 位角色条目`,
    };
  }
  return undefined;
}

/** The first page of a name counts. */
function addPeople(people: Map<string, string>, pages: readonly WikiPage[], sourceWork: string): void {
  for (const { title, text } of pages) {
    const name = sourceName(splitNameParts(title).base);
    const intro = introFromPage(text, sourceWork);
    if (name && intro && !people.has(name)) people.set(name, intro);
  }
}

function listPeople(people: ReadonlyMap<string, string>): SourceCharacter[] {
  return [...people].map(([name, intro]) => ({ name, intro }));
}

function renderWikiMaterial(label: string, workPage: string, workText: string, people: readonly SourceCharacter[]) {
  const lines = [`### 权威源：${label} · ${workPage}`];
  if (workText) lines.push("（作品条目正文）", cutToLength(workText, WORK_TEXT_MAX));
  lines.push(
    "",
    `（原作角色条目：摘自「${workPage}」条目所属分类的成员页，每行都含「出自本作」的原句，共 ${people.length} 条）`,
  );
  return withPeople(lines, people, MATERIAL_MAX);
}

/** The introductions of those pages to which a web search has linked: they may be read where searching isn't allowed. */
export async function fetchMoegirlIntros(
  ctx: ProjectContext,
  { sourceWork, material }: { sourceWork: string; material: string },
): Promise<Pick<SourceFinding, "material" | "characters">> {
  const titles = moegirlTitlesFromLinks(material);
  if (titles.length === 0) return NOTHING_FOUND;
  const record = await readFandomSourceRecord(ctx);
  // There is no card to cancel it by: it is a request or two.
  const visit: SourceVisit = { ctx, signal: new AbortController().signal, failed: { ...record.failed } };
  const [moegirl] = WIKI_SITES;
  for (const { api } of wikiAddresses(moegirl, getSettings(ctx), record, visit.failed)) {
    try {
      const pages = await wikiExtracts({ ...visit, api, timeoutMs: () => REQUEST_TIMEOUT_MS }, titles);
      if (api !== MOEGIRL_API) await writeFandomSourceRecord(ctx, { wiki: { [moegirl.id]: api } });
      const people = new Map<string, string>();
      addPeople(people, pages, sourceWork);
      if (people.size === 0) return NOTHING_FOUND;
      const characters = listPeople(people);
      const heading = `### 萌娘百科条目首段（按检索结果里的条目链接补取；每行都含「出自本作」的原句，共 ${people.size} 条）`;
      return { material: withPeople([heading], characters, MATERIAL_MAX), characters };
    } catch (error) {
      if (!(error instanceof SourceRefusal)) await noteFailure(visit, api);
    }
  }
  return NOTHING_FOUND;
}
