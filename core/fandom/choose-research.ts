/** What the next archive is written by: a brief that is there, new research, or what the model remembers. */
import type { Project } from "../../src/platform/book/project.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { RESEARCH_BRIEF_FILE } from "../../src/platform/project-layout.ts";
import { webSearchKind } from "../ai/provider-options.ts";
import { providerPreset } from "../ai/provider-presets.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import { isPremiseFilled } from "../project/bible/premise.ts";
import { type ResearchBrief, trimResearchBrief } from "./research-brief.ts";
import { ensureFandomResearchBrief, fandomResearchBriefStatus } from "./research-brief-file.ts";
import type { SourceResearch } from "./research-stage.ts";

const DAY_MS = 86_400_000;
const SEARCH_AGAIN = "重新联网检索";

/** Undefined when the author would rather not go on now. */
export async function chooseResearch(
  ctx: ProjectContext,
  project: Project,
  sourceWork: string,
): Promise<SourceResearch | undefined> {
  const { notify } = ctx.adapter;
  const settings = getSettings(ctx);
  const canSearch = webSearchKind(settings) !== undefined;
  const { usable, templateOnly } = await fandomResearchBriefStatus(project);
  if (usable?.source && usable.source !== sourceWork) {
    notify.warn(
      `素材箱里的「原作检索底稿」是为《${usable.source}》准备的，与当前原著《${sourceWork}》不符，本次忽略（可删除或改写该文件）。`,
    );
  } else if (usable) {
    if (!canSearch || (await confirmReuse(ctx, usable, sourceWork))) return reuseBrief(ctx, usable, canSearch);
    return emptyResearch();
  }
  if (!sourceWork || canSearch) return emptyResearch();
  const goesOn = settings.fandomWebSearch
    ? await confirmWithoutSearch(ctx, project, sourceWork, templateOnly)
    : await confirmFromMemory(ctx, project, sourceWork);
  return goesOn ? emptyResearch() : undefined;
}

function emptyResearch(): SourceResearch {
  return { brief: "", isPartial: false, material: "", characters: [] };
}

async function confirmReuse(
  ctx: ProjectContext,
  { source, origin, savedAt }: ResearchBrief,
  sourceWork: string,
): Promise<boolean> {
  const days = Math.floor((Date.now() - Date.parse(savedAt)) / DAY_MS);
  const age = Number.isNaN(days) ? "" : `，${Math.max(0, days)} 天前`;
  const from = origin === "search" ? "上次联网检索" : "手动填写";
  const message = `素材箱里已有一份《${source || sourceWork}》的原作检索底稿（${from}${age}）。本次要复用还是重新联网检索？`;
  const answer = await ctx.adapter.interaction.confirm(message, ["复用检索底稿", SEARCH_AGAIN], { level: "info" });
  return answer !== SEARCH_AGAIN;
}

function reuseBrief(ctx: ProjectContext, { brief }: ResearchBrief, canSearch: boolean): SourceResearch {
  const { notify } = ctx.adapter;
  notify.info(
    canSearch
      ? "本次复用素材箱里的检索底稿，不再联网检索。"
      : "本次使用素材箱里的「原作检索底稿」，不再联网检索（想重查请删除该文件或换支持检索的供应商）。",
  );
  const { markdown, trimmed } = trimResearchBrief(brief);
  if (trimmed) {
    notify.warn("素材箱里的检索底稿超出注入预算，已按优先级裁剪；底稿越完整，档案里凭记忆补的条目越少。");
  }
  return { ...emptyResearch(), brief: markdown, isPartial: trimmed };
}

/** The author wants research, and his provider offers none. */
async function confirmWithoutSearch(
  ctx: ProjectContext,
  project: Project,
  sourceWork: string,
  templateOnly: boolean,
): Promise<boolean> {
  const { interaction, notify } = ctx.adapter;
  const { label } = providerPreset(getSettings(ctx).provider);
  const reason = `当前供应商（${label}）不支持联网检索（智谱/百炼/DeepSeek 可用）`;
  const message = templateOnly
    ? "素材箱里的「原作检索底稿」还没有填够内容（至少 3 条以「- 」开头的事实行）。要先去填写，还是本次按普通生成（凭模型记忆）？"
    : `${reason}。可以先去素材箱填写「原作检索底稿」再生成，或本次按普通生成（凭模型记忆）。`;
  const fill = "去素材箱填写检索底稿";
  const answer = await interaction.confirm(message, [fill, "按普通生成"], { level: "warn", modal: true });
  if (answer === fill) {
    await createBrief(ctx, project, sourceWork);
    return false;
  }
  if (!templateOnly) notify.warn(`${reason}，本次按普通生成。`);
  return true;
}

async function confirmFromMemory(ctx: ProjectContext, project: Project, sourceWork: string): Promise<boolean> {
  const { interaction, notify } = ctx.adapter;
  const message = `「联网检索」未开启：本次会完全凭模型记忆起草《${sourceWork}》的人物与设定，容易出现虚构人物、身份张冠李戴与译名错误（原作档案是同人书所有生成内容的锚，写歪会一路带下去）。`;
  const choices = ["仍凭记忆生成", "先去填检索底稿", "取消"] as const;
  const answer = await interaction.confirm(message, choices, { level: "warn", modal: true });
  if (answer === "仍凭记忆生成") notify.warn("本次按模型记忆生成：确认前请逐个核对人物是否真属于这部原作。");
  else if (answer === "先去填检索底稿") await createBrief(ctx, project, sourceWork);
  else notify.info("已取消，原作档案未更新。");
  return answer === "仍凭记忆生成";
}

async function createBrief(ctx: ProjectContext, project: Project, sourceWork: string): Promise<void> {
  await ensureFandomResearchBrief(project, sourceWork);
  // The archive's own button wants a premise. Who has none comes from the one that drafts it.
  const next = isPremiseFilled(project.premise) ? "再重新生成原作档案" : "再点一次「AI 帮写」";
  ctx.adapter.notify.info(
    `已在素材箱创建「原作检索底稿」（${RESEARCH_BRIEF_FILE}）：把查到的原作资料粘贴进去保存，${next}即可复用。`,
  );
}
