/** Looks the source work up in the Bangumi database: what it is about, and who is in it. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { getApiKey } from "../../ai/api-keys.ts";
import { abortableSleep } from "../../ai/llm-retry.ts";
import { webSearchKind } from "../../ai/provider-options.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { callSearchTool } from "../../ai/web-search/search-tool.ts";
import { isRecord } from "../../text/json-record.ts";
import { type BangumiVisit, bangumiBases, bangumiGet, bangumiMirror } from "./bangumi-api.ts";
import {
  type BangumiSubject,
  bangumiCharacterIntro,
  type CharacterDetail,
  chineseName,
  isReadableName,
  pickBangumiSubjects,
  readCharacterDetail,
  readSubject,
  readSubjectCharacters,
  renderBangumiMaterial,
  type SubjectCharacter,
} from "./bangumi-material.ts";
import { type LookupOptions, NOTHING_FOUND, type SourceFinding, sourceText } from "./source-finding.ts";
import { readFandomSourceRecord, recordedSubject, writeFandomSourceRecord } from "./source-record.ts";
import { timeoutWithin } from "./source-visit.ts";

const BUDGET_MS = 35_000;
const SUBJECTS_TRIED = 3;
/** Fewer are no list of a work's people. */
const MIN_CHARACTERS = 8;
const DETAILED_CHARACTERS = 20;
const PAUSE_MS = 120;

const SITES = ["bgm.tv", "bangumi.tv", "chii.in"] as const;
const SUBJECT_LINK_RE = /(?:bgm\.tv|bangumi\.tv|chii\.in)\/subject\/(\d{1,9})/g;
const LINKED_SUBJECTS_TRIED = 5;

/** Never fails: without an answer, the next source is asked. */
export async function lookupBangumi(ctx: ProjectContext, options: LookupOptions): Promise<SourceFinding> {
  const { signal } = options;
  const sourceWork = options.sourceWork.trim();
  if (!sourceWork) return NOTHING_FOUND;
  try {
    const found = signal.aborted ? NOTHING_FOUND : await lookUp(ctx, { ...options, sourceWork });
    return { ...found, aborted: signal.aborted };
  } catch {
    return { ...NOTHING_FOUND, aborted: signal.aborted };
  }
}

async function lookUp(
  ctx: ProjectContext,
  { sourceWork, signal, onProgress }: LookupOptions,
): Promise<Readonly<SourceFinding>> {
  const deadline = Date.now() + BUDGET_MS;
  const record = await readFandomSourceRecord(ctx);
  const visit: BangumiVisit = { ctx, signal, failed: { ...record.failed }, mirror: bangumiMirror(ctx) };
  visit.current = bangumiBases(visit).find((base) => base === record.bangumi);

  const recorded = recordedSubject(record, sourceWork);
  const subjects = await findBangumiSubjects(visit, sourceWork, recorded);
  const found = await loadSubjectCharacters(visit, subjects, deadline);
  if (!found) return NOTHING_FOUND;
  const { subject, characters, summary } = found;
  // The author may have typed the one that is recorded.
  if (recorded === undefined) await writeFandomSourceRecord(ctx, { subjects: { [sourceWork]: subject.id } });
  const title = subject.nameCn || subject.name || sourceWork;
  const place = visit.mirror && visit.current === visit.mirror ? "Bangumi 镜像" : "Bangumi";
  onProgress(`Bangumi：条目「${title}」收录 ${characters.length} 位角色`);

  const details = await loadDetails(visit, characters, deadline);
  const people = characters.map((character) => {
    const detail = details.get(character.id);
    return { name: chineseName(character, detail), intro: bangumiCharacterIntro(detail, character.relation) };
  });
  return {
    material: renderBangumiMaterial(title, summary, people),
    characters: people.filter(({ name }) => isReadableName(name)),
    aborted: false,
    origin: `${place} · ${title}（${people.length} 位角色）`,
  };
}

/** The recorded one alone where it answers, else what a search brings, the likeliest first. */
async function findBangumiSubjects(
  visit: BangumiVisit,
  sourceWork: string,
  recorded?: number,
): Promise<BangumiSubject[]> {
  if (recorded !== undefined) {
    const subject = await loadSubject(visit, recorded);
    if (subject) return [subject];
  }
  let hits: BangumiSubject[];
  try {
    const path = `/search/subject/${encodeURIComponent(sourceWork)}?type=1&responseGroup=small&max_results=10`;
    const answer = await bangumiGet(visit, path, { recordFailures: false });
    hits = (isRecord(answer) && Array.isArray(answer.list) ? answer.list : []).flatMap((hit) => readSubject(hit) ?? []);
  } catch (error) {
    if (visit.signal.aborted) throw error;
    hits = [];
    for (const id of (await findSubjectIdsBySearch(visit, sourceWork)).slice(0, LINKED_SUBJECTS_TRIED)) {
      const subject = await loadSubject(visit, id);
      if (subject) hits.push(subject);
    }
  }
  return pickBangumiSubjects(sourceWork, hits);
}

async function loadSubject(visit: BangumiVisit, id: number): Promise<BangumiSubject | undefined> {
  try {
    const answer = await bangumiGet(visit, `/v0/subjects/${id}`);
    return readSubject(isRecord(answer) && { ...answer, id });
  } catch (error) {
    if (visit.signal.aborted) throw error;
    return undefined;
  }
}

/** Numbers of the work's pages, from the links that the provider's search service finds. */
async function findSubjectIdsBySearch({ ctx, signal }: BangumiVisit, sourceWork: string): Promise<number[]> {
  const apiKey = await getApiKey(ctx);
  const settings = getSettings(ctx);
  if (!apiKey || webSearchKind(settings) !== "deepseek-search-api") return [];
  const [site, secondSite] = SITES;
  const queries = [
    `site:${site}/subject ${sourceWork}`,
    `site:${secondSite}/subject ${sourceWork}`,
    `${sourceWork} Bangumi 番组计划 角色`,
    `${sourceWork} ${site} subject`,
  ];
  for (const query of queries) {
    const hits = await callSearchTool({
      apiKey,
      query,
      oriQuestion: `找到《${sourceWork}》在 Bangumi 的条目页（${site}/subject/<id>）`,
      baseUrl: settings.baseUrl,
      signal,
      fetchImpl: (url, init) => ctx.adapter.http.fetch(url, init),
    }).catch(() => []);
    const ids = subjectIdsFromText(hits.flatMap(({ url, title, summary = "" }) => [url, title, summary]).join("\n"));
    if (ids.length > 0 || signal.aborted) return ids;
  }
  return [];
}

/** Links may stand encoded within others. */
function subjectIdsFromText(text: string): number[] {
  let decoded = "";
  try {
    decoded = decodeURIComponent(text);
  } catch {
    // A stray "%" somewhere: the links that are written out remain.
  }
  const ids = [...`${text}\n${decoded}`.matchAll(SUBJECT_LINK_RE)].map(([, id]) => Number(id));
  return [...new Set(ids)].filter((id) => id > 0);
}

async function loadSubjectCharacters(
  visit: BangumiVisit,
  subjects: readonly BangumiSubject[],
  deadline: number,
): Promise<{ subject: BangumiSubject; characters: SubjectCharacter[]; summary: string } | undefined> {
  for (const subject of subjects.slice(0, SUBJECTS_TRIED)) {
    const get = (path: string) => bangumiGet(visit, path, { timeoutMs: timeoutWithin(deadline, "Bangumi 总预算用尽") });
    try {
      const characters = readSubjectCharacters(await get(`/v0/subjects/${subject.id}/characters`));
      if (characters.length < MIN_CHARACTERS) continue;
      const about = await get(`/v0/subjects/${subject.id}`).catch(() => undefined);
      return { subject, characters, summary: isRecord(about) ? sourceText(about.summary) : "" };
    } catch (error) {
      if (visit.signal.aborted) throw error;
    }
  }
  return undefined;
}

/** By the character's number; the protagonists come first. Where the time runs out, the others do without. */
async function loadDetails(
  visit: BangumiVisit,
  characters: readonly SubjectCharacter[],
  deadline: number,
): Promise<Map<number, CharacterDetail>> {
  const details = new Map<number, CharacterDetail>();
  const isLead = ({ relation }: SubjectCharacter) => relation.includes("主角");
  const byWeight = [...characters.filter(isLead), ...characters.filter((character) => !isLead(character))];
  for (const { id } of byWeight.slice(0, DETAILED_CHARACTERS)) {
    if (Date.now() >= deadline) break;
    try {
      const timeoutMs = timeoutWithin(deadline, "Bangumi 总预算用尽");
      const detail = readCharacterDetail(await bangumiGet(visit, `/v0/characters/${id}`, { timeoutMs }));
      if (detail) details.set(id, detail);
    } catch {
      // He does without.
    }
    // Fails when the author cancels.
    await abortableSleep(PAUSE_MS, visit.signal);
  }
  return details;
}
