/** Has a model look whether fan fiction has dealt with every key event of its source work, one way or the other. */
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { refusesBatch } from "../../ai/batch/batch-refusal.ts";
import { hostCommands, openStudioDoc, withCommandLock, withProject } from "../../ai/command-kit.ts";
import { warnIfPromptOverBudget } from "../../ai/context/budget-warnings.ts";
import { generateChecked } from "../../ai/generation/checked-reply.ts";
import { promptRoom } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { writtenOutlineChapters } from "../../chapters/written-chapters.ts";
import { buildDeviationCheckPrompt } from "../../craft/prompts/deviation-check.ts";
import { parseFandomArchive } from "../../project/bible/fandom-archive.ts";
import { fandomEventEntries } from "../../project/bible/fandom-entries.ts";
import { hasSynopsisMainline, parseSynopsis } from "../../project/bible/storyline.ts";
import { withPlainFields } from "../../project/review/report-reply.ts";
import { generatedDocument } from "../../text/generated-document.ts";
import { promptWithinRoom } from "../passage-canon.ts";
import { gatherDeviationMaterials } from "./deviation-materials.ts";
import { parseDeviationReport, renderDeviationReport, validateDeviationReport } from "./deviation-report.ts";
import { offerReport } from "./report-review.ts";

const NAME = "主线偏差体检";
const REPORT_MAX_TOKENS = 8192;

export async function checkDeviation(ctx: ProjectContext, isBatchRunning: () => boolean): Promise<void> {
  if (refusesBatch(ctx, isBatchRunning, `做${NAME}`)) return;
  await withProject(ctx, async (project) => {
    if (fandomEventEntries(parseFandomArchive(project.fandom).events).length === 0) {
      await offerEventLedger(ctx);
      return;
    }
    const synopsis = parseSynopsis(project.synopsis);
    if (!hasSynopsisMainline(synopsis) || !synopsis.turningPoints) {
      ctx.adapter.notify.warn("故事主线的「关键转折与伏笔」为空，本次仅按事件台账比对。");
    }
    const report = { kind: "canonDeviation", name: NAME, label: NAME, result: "体检" } as const;
    await withCommandLock(ctx, () => offerReport(ctx, project, report, () => writeReport(ctx, project)));
  });
}

/** Without the list of events there is nothing to hold the book against. */
async function offerEventLedger(ctx: ProjectContext): Promise<void> {
  const message =
    "原作档案还没有「原作关键事件」台账，主线偏差体检没有对账基准。请先补全事件台账（联网检索校对，需智谱/百炼/DeepSeek 供应商）。";
  const choices = ["立即补全事件台账", "打开原作档案"] as const;
  const answer = await ctx.adapter.interaction.confirm(message, choices, { level: "warn", modal: true });
  if (answer === "立即补全事件台账") await hostCommands()?.auditFandomEvents();
  if (answer === "打开原作档案") openStudioDoc("fandom");
}

/** Undefined when no report came about; the author knows why. */
async function writeReport(ctx: ProjectContext, project: Project): Promise<string | undefined> {
  const { notify } = ctx.adapter;
  const written = await writtenOutlineChapters(project);
  if (written.length === 0) {
    notify.warn(`还没有任何已写正文的章节，无法做${NAME}。`);
    return undefined;
  }
  const { warnings, ...materials } = gatherDeviationMaterials(project, written);
  for (const warning of warnings) notify.warn(warning);
  const settings = getSettings(ctx);
  const room = promptRoom(settings, "cheap", REPORT_MAX_TOKENS);
  const passage = { summary: materials.eventsText, text: materials.chapterSummariesText };
  const prompt = promptWithinRoom(settings, project, room, passage, (persona, settingCards) =>
    buildDeviationCheckPrompt({ persona, settingCards, ...materials }),
  );
  warnIfPromptOverBudget(ctx, NAME, prompt.system, prompt.user);
  const request = {
    ...prompt,
    label: NAME,
    category: NAME,
    temperature: settings.temperaturePolish,
    tier: "cheap",
    maxTokens: REPORT_MAX_TOKENS,
    autoContinue: true,
  } as const;
  return generateChecked(ctx, project, request, {
    read(reply) {
      const report = parseDeviationReport(withPlainFields(generatedDocument(reply)));
      const [problem] = validateDeviationReport(report);
      return problem === undefined ? { content: renderDeviationReport(report) } : { problem };
    },
    rawName: "deviation",
    refusal: (reason) => `体检报告${reason}，未写入报告`,
  });
}
