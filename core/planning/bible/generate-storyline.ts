/** Writes the story line, on which the whole outline stands: the first time as a choice between three directions. */
import type { Project } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { showAsSaved } from "../../ai/candidates/changed-panel.ts";
import { runCandidates } from "../../ai/candidates/run-candidates.ts";
import { normalizeInspiration, requireCharacters, requireFilledPremise, withProject } from "../../ai/command-kit.ts";
import { reviewDocument, runExtractionFlow } from "../../ai/generation/document-generation.ts";
import type { CandidatePanelFactory } from "../../ai/host-registry.ts";
import { promptRoom } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { rejectToRawFile } from "../../ai/task-reports.ts";
import { promptWithinRoom } from "../../checks/passage-canon.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { buildSynopsisPrompt } from "../../craft/prompts/story-bible.ts";
import { usableDevPack } from "../../market/development-pack.ts";
import { hasSynopsisMainline, isStorylineForm, parseSynopsis } from "../../project/bible/storyline.ts";
import { generatedSections } from "../../text/generated-document.ts";
import { deadAfter, deadSection } from "../outline/written-digest.ts";
import { loadPlotReference } from "../plot-engine/plot-reference.ts";
import type { BibleArgs } from "./generate-characters.ts";
import { buildSynopsisDirectionVariants, SYNOPSIS_CANDIDATES_MAX_TOKENS } from "./storyline-directions.ts";
import { readWrittenStory } from "./written-story.ts";

/** Without a panel to choose in, one version is written. */
export async function generateSynopsis(
  ctx: ProjectContext,
  { inspiration }: BibleArgs = {},
  openCandidates?: CandidatePanelFactory,
): Promise<void> {
  await withProject(ctx, async (project) => {
    if (!(await requireFilledPremise(ctx, project, "生成故事主线"))) return;
    if (!(await requireCharacters(ctx, project, "生成故事主线"))) return;
    const settings = getSettings(ctx);
    const { plotDiversityEngine } = settings;
    const plotIntel = plotDiversityEngine ? await loadPlotReference(ctx, project, "主线") : "";
    const pack = await usableDevPack(ctx, project);
    const current = await readTextForUpdate(project.fs, docPath(project, "synopsis"));
    const room = promptRoom(settings, "planning", settings.maxOutputTokens);
    const story = { text: `${project.rawDocs.premise}\n${current}` };
    const before = deadSection(deadAfter(project, 0));
    const writtenStory = [before, (await readWrittenStory(project))()].filter(Boolean).join("\n\n");
    const prompt = promptWithinRoom(settings, project, room, story, (bible, settingCards) =>
      buildSynopsisPrompt({
        ...bible,
        title: project.meta.title,
        settingCards,
        devPackStructure: pack?.structure,
        plotIntel,
        writtenStory,
        inspiration: normalizeInspiration(inspiration),
      }),
    );
    if (openCandidates && plotDiversityEngine && !hasSynopsisMainline(parseSynopsis(current))) {
      await chooseDirection(ctx, project, openCandidates, prompt, current);
      return;
    }
    await runExtractionFlow(ctx, project, {
      kind: "synopsis",
      label: "生成故事主线",
      rawName: "synopsis",
      current,
      buildPrompt: () => prompt,
      normalize: generatedSections,
      successMessage: "故事主线已更新。",
    });
  });
}

async function chooseDirection(
  ctx: ProjectContext,
  project: Project,
  openCandidates: CandidatePanelFactory,
  prompt: Prompt,
  current: string,
): Promise<void> {
  const { notify } = ctx.adapter;
  const asSaved = (reply: string) => generatedSections(reply, current);
  const adopted = await runCandidates(ctx, showAsSaved(openCandidates, asSaved), {
    ...prompt,
    label: "生成故事主线 · 3 个方向",
    // Against the hints of an untouched form every line of a story line would be a change.
    original: isStorylineForm(current) ? "" : current,
    variants: buildSynopsisDirectionVariants(prompt, project.premise.genre),
    tier: "planning",
    baseTemperature: getSettings(ctx).temperaturePlanning,
    maxTokens: SYNOPSIS_CANDIDATES_MAX_TOKENS,
    save: async ({ text, truncated }) => {
      const storyline = asSaved(text);
      const keepAside = async (messageFor: (path: string) => string) => {
        await rejectToRawFile(ctx, project, "synopsis", text, messageFor);
        return "aside" as const;
      };
      if (!hasSynopsisMainline(parseSynopsis(storyline))) {
        return keepAside((path) => `采用的候选稿缺少「主线梗概」，已原样保存到 ${path}；故事主线保持不变。`);
      }
      const review = {
        kind: "synopsis",
        label: "故事主线",
        original: current,
        isSeen: true,
        canRegenerate: false,
      } as const;
      const answer = await reviewDocument(ctx, project, review, () => storyline);
      if (answer !== "accept")
        return keepAside((path) => `已放弃写入，故事主线保持不变；采用的候选稿已原样保存到 ${path}。`);
      notifyProjectChanged();
      notify.info("故事主线已更新（已采用三个候选方向之一）。");
      if (truncated) notify.warn("采用的候选稿达到过单次输出上限，末尾可能不完整，请检查后手动补全。");
      return true;
    },
  });
  if (!adopted) notify.info("已取消，故事主线保持不变。");
}
