/**
 * Drafts the creative brief from an idea in a line. The draft goes into the studio's editor, where the author looks it
 * through: nothing is written to "premise.md" here.
 */

import { dropPendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import { listGenreTemplates } from "../../../src/platform/book/genre-templates.ts";
import { listAllMaterials } from "../../../src/platform/book/materials.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { generateOnlyOneShot, normalizeInspiration, sendDocDraft, withProject } from "../../ai/command-kit.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { rejectToRawFile, reportGenerateOnlyFailure, reportNothingToChange } from "../../ai/task-reports.ts";
import { appendSceneCraftTips } from "../../craft/tips/tip-injection.ts";
import { savedReportTitle, TEARDOWN_REPORT_NAME_RE } from "../../market/web-teardown/saved-report.ts";
import { parseFandomArchive, setFandomSourceName, sourceWorkTitle } from "../../project/bible/fandom-archive.ts";
import type { GenreTemplate } from "../../project/bible/genre-template.ts";
import { fandomTemplate } from "../../project/bible/new-book-documents.ts";
import {
  isPremiseFilled,
  PREMISE_SECTION_KEYS,
  type Premise,
  parsePremise,
  setPremiseSection,
} from "../../project/bible/premise.ts";
import { bringsNoChange } from "../../text/reply-frame.ts";
import { readWrittenStory } from "../bible/written-story.ts";
import { holdsPremiseSections, sanitizePremiseDraft } from "./premise-draft.ts";
import { buildPremisePrompt, PREMISE_INSIGHTS_MAX, type PremisePromptInput } from "./premise-prompt.ts";

const LABEL = "AI 帮写 · 创作要求";
/** The reply's copy, until the editor or a file of its own has it. */
const SLOT = `${LABEL}（未写完）`;
const PREMISE_MAX_TOKENS = 4096;
const TEARDOWN_CATEGORY = "拆书灵感";
const ANY_GENRE = "不限定题材（自由发挥）";

/** Drafts the archive of the source work that the book names; true when there is one afterwards. */
type DraftFandomArchive = (
  ctx: ProjectContext,
  project: Project,
  options: { inspiration?: string },
) => Promise<boolean>;

/** `instruction` holds the sections that stand in the editor, saved or not. */
export async function generatePremise(
  ctx: ProjectContext,
  { inspiration, instruction }: { inspiration?: string | undefined; instruction?: string | undefined } = {},
  draftArchive?: DraftFandomArchive,
): Promise<void> {
  await withProject(ctx, async (project) => {
    const { interaction, notify } = ctx.adapter;
    const own = instruction ? parsePremise(instruction) : project.premise;
    const writtenStory = (await readWrittenStory(project))();
    const source = writtenStory ? "照已写的正文提炼" : "结合书名自由发挥";
    const typed = await interaction.input(
      `AI 帮写 · 创作要求：一句话灵感（可留空，留空则由 AI ${source}）`,
      inspiration ?? "",
      "比如：外卖员捡到能看到他人寿命的手机",
    );
    if (typed === undefined) return;
    const idea = normalizeInspiration(typed);
    const templates = await listGenreTemplates(ctx);
    const genre = await chooseGenre(ctx, own, templates);
    const reportInsights = await chooseInsights(ctx, project);
    const kind = await interaction.confirm(
      "这部作品是同人作品吗？同人作品会先建立原作档案（原著名称 + AI 起草原作人物名单与设定），再生成创作要求。",
      ["同人作品", "原创作品"],
      { modal: true },
    );
    if (!kind) return;
    if (kind === "同人作品" && !(await prepareFandom(ctx, project, idea, draftArchive))) return;

    const { fandom, meta } = project;
    const input = {
      title: meta.title,
      genre,
      // The title of a source work may be left of an attempt at fan fiction.
      fandom: kind === "同人作品" ? fandom : "",
      reportInsights,
      writtenStory,
      written: withoutTemplateTexts(own, templates),
      ...(idea && { inspiration: idea }),
    };
    const { system, user } = buildPremisePrompt(input);
    const reply = await generateOnlyOneShot(ctx, {
      system: appendSceneCraftTips(ctx, system, "premise", genre),
      user,
      label: LABEL,
      pendingSlot: SLOT,
      tier: "planning",
      temperature: getSettings(ctx).temperaturePlanning,
      maxTokens: PREMISE_MAX_TOKENS,
      autoContinue: true,
    });
    if (!reply.ok) {
      if (reply.error.kind === "aborted") await dropPendingArchive(ctx, SLOT);
      reportGenerateOnlyFailure(ctx, reply);
      return;
    }
    const { directives } = own;
    const written = sanitizePremiseDraft(reply.text, own);
    if (!holdsPremiseSections(written)) {
      await setAside(ctx, project, reply.text);
      return;
    }
    // The model never writes this section, and the author's choices must not go with the old text.
    const draft = directives.trim() ? setPremiseSection(written, "directives", directives) : written;
    if (!isPremiseFilled(parsePremise(draft))) {
      notify.warn("生成结果未完全匹配创作要求模板，已填入编辑器，请检查修订后再保存。");
    }
    sendDocDraft("premise", draft);
    await dropPendingArchive(ctx, SLOT);
    notify.info("AI 草稿已送到创作要求编辑器：逐字段核对、采用，再点「保存」写入 premise.md。");
  });
}

/** A reply without any section is no draft: the form would show nothing of it. */
async function setAside(ctx: ProjectContext, project: Project, reply: string): Promise<void> {
  if (bringsNoChange(reply)) {
    reportNothingToChange(ctx, LABEL);
    await dropPendingArchive(ctx, SLOT);
    return;
  }
  const message = (path: string) =>
    `生成的创作要求不可用（没有读出任何小节），原始输出已存为 ${path}，创作要求未更新。`;
  await rejectToRawFile(ctx, project, "premise", reply, message, SLOT);
}

/** The book's own genre, else that of a template; "" where the model is free. */
async function chooseGenre(
  ctx: ProjectContext,
  premise: Premise,
  templates: readonly GenreTemplate[],
): Promise<string> {
  const own = premise.genre.trim();
  if (own) return own;
  if (templates.length === 0) return "";
  const labels = templates.map(({ name, blurb }) => (blurb ? `${name}（${blurb}）` : name));
  const title = "这部书写什么题材？生成会按该题材的口径起草创作要求（可稍后改）";
  const answer = await ctx.adapter.interaction.pick([ANY_GENRE, ...labels], title);
  return templates[labels.indexOf(answer ?? "")]?.name ?? "";
}

/** What a new book got from its genre's template tells another story than the author's idea. */
function withoutTemplateTexts(premise: Premise, templates: readonly GenreTemplate[]): Premise {
  const given = new Set(templates.flatMap((template) => Object.values(template.premise).map((text) => text.trim())));
  const own = [...PREMISE_SECTION_KEYS.values()].map((field) => {
    const text = premise[field].trim();
    return [field, given.has(text) ? "" : text] as const;
  });
  return { ...premise, ...Object.fromEntries(own) };
}

/** What the author's teardown reports can lend the brief. Without his materials it does without. */
async function chooseInsights(
  ctx: ProjectContext,
  project: Project,
): Promise<NonNullable<PremisePromptInput["reportInsights"]>> {
  const materials = await listAllMaterials(project).catch(() => []);
  const reports = materials.filter(
    ({ name, category, text }) =>
      text.trim() !== "" && (TEARDOWN_REPORT_NAME_RE.test(name) || category === TEARDOWN_CATEGORY),
  );
  if (reports.length === 0) return [];
  const picked = await ctx.adapter.interaction.pickMany(
    reports.map(({ name }) => name),
    "可选：从素材箱的拆书报告选材（快速模式，最多 3 份；直接确定 = 不用）",
  );
  return reports
    .filter(({ name }) => picked?.includes(name))
    .slice(0, PREMISE_INSIGHTS_MAX)
    .map(({ name, text }) => ({ title: savedReportTitle(name, text) || name.replace(/\.md$/, ""), text }));
}

/** False when the author would rather not go on. */
async function prepareFandom(
  ctx: ProjectContext,
  project: Project,
  inspiration: string | undefined,
  draftArchive: DraftFandomArchive = async () => false,
): Promise<boolean> {
  const { interaction, notify } = ctx.adapter;
  const archive = parseFandomArchive(project.fandom);
  const { source: known, ...sections } = archive;
  if (Object.values(sections).some(Boolean)) {
    notify.info("已检测到原作档案，直接用作生成上下文。");
    return true;
  }
  // A title alone is what an archive that broke off has left.
  const title = sourceWorkTitle(archive);
  const source = (await interaction.input("原著名称（AI 据此起草原作档案）", title, "比如：龙族"))?.trim();
  if (!source) {
    notify.info("已取消。可稍后在工作台「原作档案」页手动填写原著名。");
    return false;
  }
  if (source !== title) {
    await updateProjectDoc(project, "fandom", (text) =>
      setFandomSourceName(text.trim() ? text : fandomTemplate(), source, known),
    );
    notifyProjectChanged();
  }
  if (await draftArchive(ctx, project, { ...(inspiration && { inspiration }) })) return true;
  const goOn = "继续生成创作要求";
  const answer = await interaction.confirm(
    "原作档案未生成。仍要继续生成创作要求吗？（同人作品建议先有原作档案，否则创作要求失去原作锚定）",
    [goOn, "取消"],
    { level: "warn", modal: true },
  );
  return answer === goOn;
}
