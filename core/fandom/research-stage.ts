/**
 * Finds out about the source work before anything is drafted: in the Bangumi database, in the encyclopedias, and on the
 * web, until one of them gives a brief with enough facts. All later requests share that brief.
 */
import type { Project } from "../../src/platform/book/project.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import type { OneShotResult } from "../ai/generation/generation-types.ts";
import { cancelledError, formatLlmError, LlmError } from "../ai/llm-errors.ts";
import { modelWebSearchKind, webSearchKind } from "../ai/provider-options.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import { buildFandomResearchPrompt } from "../craft/prompts/fandom-research.ts";
import { sameCharacterName } from "../project/bible/person-names.ts";
import { failureClause } from "../text/failure-text.ts";
import { briefGroundingCheck } from "./brief-grounding.ts";
import { askArchivist, unlessCancelled } from "./fandom-request.ts";
import { isResearchBriefUsable, researchBriefDoubtLines, trimResearchBrief } from "./research-brief.ts";
import { saveFandomResearchBrief } from "./research-brief-file.ts";
import { lookupBangumi } from "./sources/bangumi-lookup.ts";
import type { SourceCharacter } from "./sources/source-finding.ts";
import { searchSourceWork } from "./sources/source-queries.ts";
import { fetchMoegirlIntros, lookupWikiSources } from "./sources/wiki-lookup.ts";

/** What is known of the source work. It outlives "重新生成": what was looked up and paid for once is not asked again. */
export interface SourceResearch {
  /** The facts that every request gets; "" without research. */
  brief: string;
  /** Something of the brief was left out. */
  isPartial: boolean;
  /** What the brief was made from. */
  material: string;
  /** People whom a database or an encyclopedia lists. */
  characters: SourceCharacter[];
}

interface ResearchRequest {
  sourceWork: string;
  deviation: string;
}

const MAX_TOKENS = 8192;
const NOT_SEARCHED = "当前模型没有联网检索";

const DATABASES = [
  {
    title: "正在生成：原作档案 · Bangumi 权威资料",
    lookup: lookupBangumi,
    failure: "Bangumi 资料没能整理成有效底稿，本次改用通用检索。",
  },
  {
    title: "正在生成：原作档案 · 权威资料（萌娘百科/维基）",
    lookup: lookupWikiSources,
    failure: "权威资料没能整理成有效底稿，本次改用搜索检索。",
  },
] as const;

/**
 * Fills in `research`. True when there is no brief and the model is to search the web for each request instead. Fails when
 * the author cancels, and when his key is refused: nothing that follows could succeed.
 */
export async function researchSourceWork(
  ctx: ProjectContext,
  project: Project,
  research: SourceResearch,
  request: ResearchRequest,
): Promise<boolean> {
  const { interaction, notify } = ctx.adapter;
  if (research.brief || !webSearchKind(getSettings(ctx))) return false;
  const { sourceWork } = request;
  for (const { title, lookup, failure } of DATABASES) {
    const found = await interaction.withProgress({ title, cancellable: true }, (progress, signal) =>
      lookup(ctx, {
        sourceWork,
        genre: project.premise.genre,
        signal,
        onProgress: (text) => progress.report(text),
      }),
    );
    if (found.aborted) throw cancelledError();
    if (!found.material) continue;
    research.material = found.material;
    research.characters = found.characters;
    const reply = await draftBrief(ctx, project, request, { material: found.material });
    if (reply.ok && isResearchBriefUsable(reply.text)) {
      await acceptResearchBrief(ctx, project, research, {
        ...reply,
        sourceWork,
        head: "权威资料已就绪",
        from: found.origin,
      });
      return false;
    }
    notify.warn(failure);
  }
  return modelWebSearchKind(getSettings(ctx))
    ? searchByProvider(ctx, project, research, request)
    : searchByProgram(ctx, project, research, request);
}

/** A refused key ends it all; every other failure has a way around. */
async function draftBrief(
  ctx: ProjectContext,
  project: Project,
  request: ResearchRequest,
  { material, hostSearchCalls }: { material?: string; hostSearchCalls?: number },
): Promise<OneShotResult> {
  const prompt = buildFandomResearchPrompt({
    title: project.meta.title,
    premise: project.premise,
    ...request,
    material,
  });
  const reply = unlessCancelled(
    await askArchivist(ctx, prompt, {
      label: "生成原作档案 · 检索底稿",
      category: "原作档案(检索底稿)",
      maxTokens: MAX_TOKENS,
      webSearch: material === undefined,
      ...(hostSearchCalls !== undefined && { hostSearchCalls }),
    }),
  );
  if (reply.error?.kind === "auth") throw reply.error;
  return reply;
}

/** The model searches while it writes the brief. */
async function searchByProvider(
  ctx: ProjectContext,
  project: Project,
  research: SourceResearch,
  request: ResearchRequest,
): Promise<boolean> {
  const { notify } = ctx.adapter;
  const reply = await draftBrief(ctx, project, request, {});
  if (reply.ok && !reply.webSearchUsed) {
    // What it wrote is what it remembers, and it wouldn't search for the other requests either.
    notify.warn(`检索底稿生成失败（${NOT_SEARCHED}），本次按普通生成（凭模型记忆）。`);
    return false;
  }
  if (reply.ok && isResearchBriefUsable(reply.text)) {
    const { sourceWork } = request;
    await acceptResearchBrief(ctx, project, research, {
      ...reply,
      sourceWork,
      head: "联网检索完成",
      from: "本次只查一次",
    });
    return false;
  }
  const reason = reply.ok
    ? "检索底稿没有有效条目（检索可能无结果）"
    : `检索底稿生成失败（${formatLlmError(reply.error)}）`;
  notify.warn(`${reason}，本次退回逐阶段检索（检索次数会多两次）。`);
  return true;
}

/** The program searches, and the model makes the brief of what it found. */
async function searchByProgram(
  ctx: ProjectContext,
  project: Project,
  research: SourceResearch,
  request: ResearchRequest,
): Promise<false> {
  const { interaction, notify } = ctx.adapter;
  const { sourceWork } = request;
  const fail = (reason: string): false => {
    notify.warn(`${reason}，本次按普通生成（凭模型记忆）。`);
    return false;
  };
  const found = await interaction.withProgress(
    { title: "正在生成：原作档案 · 联网检索（DeepSeek 搜索）", cancellable: true },
    (progress, signal) => searchSourceWork(ctx, { sourceWork, signal, onProgress: (text) => progress.report(text) }),
  );
  if (found.aborted) throw cancelledError();
  if (found.error instanceof LlmError && found.error.kind === "auth") throw found.error;
  if (!found.material) return fail(`联网检索没有返回可用资料（${searchFailure(found.error)}）`);

  const intros = await fetchMoegirlIntros(ctx, { sourceWork, material: found.material });
  if (intros.characters.length > 0) {
    const added = intros.characters.filter(
      ({ name }) => !research.characters.some((other) => sameCharacterName(other.name, name)),
    );
    research.characters = [...research.characters, ...added];
    notify.info(
      `已从检索结果里的萌娘百科条目补取 ${intros.characters.length} 位角色的首段（匿名 API 只放行条目正文）。`,
    );
  }
  research.material = [found.material, intros.material].filter(Boolean).join("\n\n");
  const { material } = research;
  const reply = await draftBrief(ctx, project, request, { material, hostSearchCalls: found.calls });
  if (!reply.ok) return fail(`检索底稿生成失败（${formatLlmError(reply.error)}）`);
  if (!isResearchBriefUsable(reply.text)) return fail("检索底稿没有有效条目（检索可能无结果）");
  const from = `DeepSeek 搜索 ${found.calls} 组关键词`;
  await acceptResearchBrief(ctx, project, research, { ...reply, sourceWork, head: "联网检索完成", from });
  return false;
}

export function searchFailure(error: unknown): string {
  return error ? formatLlmError(error) : "搜索无结果";
}

interface DraftedBrief {
  text: string;
  truncated: boolean;
  sourceWork: string;
  head: string;
  /** Where its facts come from. */
  from: string;
}

/** Takes the brief for everything that follows, keeps it for the next time, and tells the author what it is worth. */
async function acceptResearchBrief(
  ctx: ProjectContext,
  project: Project,
  research: SourceResearch,
  { text: written, truncated, sourceWork, head, from }: DraftedBrief,
): Promise<void> {
  const { notify } = ctx.adapter;
  // A polite line above the sections would stand in the author's materials, and in every request.
  const text = written.replace(/^[^-#\s][^\n]*\n+(?=## )/, "");
  if (truncated) {
    notify.warn(
      "检索底稿撞到输出上限被截断，末尾小节可能缺失（后续名单与设定会沿用这份不完整的底稿）；建议重新生成原作档案。",
    );
  }
  const { markdown, trimmed } = trimResearchBrief(text);
  if (trimmed) {
    notify.warn("检索底稿超出注入预算，已按「事件 → 设定 → 势力」优先级裁剪（原著信息与检索存疑全部保留）。");
  }
  research.brief = markdown;
  research.isPartial = truncated || trimmed;

  let saved = "";
  try {
    const { archived } = await saveFandomResearchBrief(project, { source: sourceWork, origin: "search", brief: text });
    saved = `；底稿已存入素材箱「原作检索底稿」，下次生成可直接复用${archived ? "；原来的底稿已归档到 .novel/report-archive/" : ""}`;
  } catch (error) {
    notify.warn(`检索底稿未能保存到素材箱（${failureClause(error)}），本次仍按内存中的底稿生成。`);
  }
  const { checked, grounded, lowCoverage } = briefGroundingCheck(text, research.material);
  if (lowCoverage) {
    notify.warn(
      `底稿自检：${checked} 条里只有 ${grounded} 条能在资料原文里找到依据——这份底稿可能掺了模型记忆，校对轮会按原文对账，确认前请重点核对。`,
    );
  }
  const doubts = researchBriefDoubtLines(markdown).length;
  const doubted = doubts > 0 ? `；底稿标记 ${doubts} 处检索存疑，确认前请重点核对` : "";
  notify.info(`${head}（${from}，人物/设定/校对三轮共用这份底稿）${doubted}${saved}。`);
}
