/** Has the summary of one chapter written anew. What the chapter plants and pays off was decided for the whole book: it stays. */

import { findChapter } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { INSTRUCTION_MAX } from "../../ai/author-text.ts";
import { requireRealOutline, requireSynopsis, withProject } from "../../ai/command-kit.ts";
import { saveAcceptedText } from "../../ai/generation/accepted-text.ts";
import { runCheapTask } from "../../ai/generation/cheap-task.ts";
import { offerVersions } from "../../ai/generation/offer-versions.ts";
import { LlmError } from "../../ai/llm-errors.ts";
import { getSettings, type Settings } from "../../ai/settings/settings-model.ts";
import { type ChapterArgs, chapterLabel, pickOutlineChapter } from "../../chapters/pick-chapter.ts";
import {
  type ChapterPlan,
  decidedForeshadowText,
  gatherChapterPlan,
  volumePlanLines,
} from "../../chapters/prompts/chapter-plan.ts";
import { retiredSection } from "../../chapters/prompts/retired-characters.ts";
import { promptWithinBudget } from "../../checks/passage-canon.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { CHAPTER_SYNOPSIS_REWRITE_ROLE } from "../../craft/prompts/chapter-plan-roles.ts";
import { buildSystem } from "../../craft/prompts/system-prompt.ts";
import { section } from "../../craft/prompts/user-sections.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import { replaceChapterSummary, splitChapterFidelity } from "../../project/outline/chapter-header.ts";
import { findChapterBlock } from "../../project/outline/outline-blocks.ts";
import { chapterPlanText, chapterPlanWords } from "../../project/outline/outline-excerpt.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { withoutSummaryLabel } from "../../project/outline/outline-reply.ts";
import { foreshadowMarkerLines, splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { followOutlineText } from "../../project/restructure/follow-outline-text.ts";
import {
  type PreparedOutline,
  prepareSaveOutline,
  readOutlineBlocks,
} from "../../project/restructure/outline-commit.ts";
import { failureText } from "../../text/failure-text.ts";
import { generatedText } from "../../text/generated-prose.ts";
import { cutToLength } from "../../text/word-count.ts";
import { recordSynopsisRewrite } from "../plot-engine/experiment-log-file.ts";

/**
 * The prompt asks for 60 to 120 characters, so this leaves ample room; a reply that is cut off all
 * the same is asked for again through `retryOnTruncate`.
 */
const SUMMARY_MAX_TOKENS = 512;
/**
 * A longer text is cut, and a line after it tells the model that the rest is not attached. At
 * exactly 20,000 there is no such line.
 */
const CHAPTER_TEXT_MAX_LENGTH = 20_000;

interface SummaryPromptInput extends ChapterPlan {
  persona: PersonaDocs;
  /** What `persona` lacks of the settings and the chapter names. */
  settingCards?: string | undefined;
  /** What the chapter says, once it is written. */
  text: string;
  /** The author's wish, or "". */
  instruction: string;
}

/** Takes no lock: the command holds it. */
export async function rewriteChapterSynopsis(ctx: ProjectContext, args: ChapterArgs = {}): Promise<void> {
  await withProject(ctx, async (project) => {
    // Each check can end the command, and all of them come before the author is asked for a
    // chapter or a wish and before a request is paid for. `followOutlineText` has to be done
    // before `rewriteSummary` picks from the project's outline.
    if (!(await requireSynopsis(ctx, project, "重写本章梗概"))) return;
    if (!(await requireRealOutline(ctx, project))) return;
    if (!(await followOutlineText(ctx, project))) return;
    await rewriteSummary(ctx, project, args);
  });
}

async function rewriteSummary(ctx: ProjectContext, project: Project, args: ChapterArgs): Promise<void> {
  const { notify, interaction } = ctx.adapter;
  // With volume headings alone there is no chapter block that a summary could be written into, so
  // the command stops before it asks anything.
  if ((await readOutlineBlocks(project)).degraded) {
    notify.warn("大纲缺少三级章节结构（只有卷级 ## 标题），请先让 AI 重新生成大纲后再重写本章梗概。");
    return;
  }
  const chapter = await pickOutlineChapter(ctx, project, args, (chapters) => ({
    title: "选择要重写梗概的章",
    choices: chapters.map((choice) => ({ chapter: choice, label: chapterLabel(choice) })),
  }));
  if (!chapter) return;
  const { index, title } = chapter;
  // Empty for a chapter that isn't written yet. That decides the hint in the input box, and in the
  // prompt whether a missing summary is to be made up from the volume's direction and the
  // neighbouring chapters.
  const text = (await findChapter(project, chapter))?.content.trim() ?? "";
  const wish = await interaction.input(
    `重写第${index}章《${title}》的梗概`,
    "",
    `填写重写要求；留空则由 AI ${text ? "照本章正文概括" : "依据卷走向与相邻章自由重写"}`,
  );
  // Only `undefined` means that the author backed out. An empty wish is a valid answer and leaves
  // the rewrite to the model, so a plain falsy test here would break it.
  if (wish === undefined) return;
  const instruction = cutToLength(wish.trim(), INSTRUCTION_MAX);
  // Built once, outside the callback, so that every further version comes from the same request.
  // The outline it describes may be out of date by the time a reply arrives; `prepareSummary`
  // reads it afresh for that reason.
  const prompt = summaryPrompt(getSettings(ctx), project, chapter, { text, instruction });

  const label = `第${index}章 梗概重写`;
  try {
    // The first callback makes a version, or gives `undefined` after the author has been told why
    // there is none. The second shows it and returns the verdict: "regenerate" runs the first
    // again, "reject" ends the round with the outline untouched.
    await offerVersions(
      async () => {
        const prose = await generateSummary(ctx, chapter, prompt);
        return prose === undefined ? undefined : prepareSummary(ctx, project, chapter, prose);
      },
      async (plan) => {
        const request = { label, baseline: plan.baselineRaw, modified: plan.finalRaw, holdArchiveOnAccept: true };
        const choice = await interaction.diffConfirm(request);
        if (choice !== "accept") return choice;
        // Nothing is written when the author declines what the change would do beside it.
        const commit = async () => (await plan.commit()) !== undefined;
        // The whole new outline is handed over along with the commit, so that the author can still
        // copy it when the write fails. An unsaved text counts as rejected: no change is
        // announced, no experiment recorded and no success reported.
        if (!(await saveAcceptedText(ctx, label, plan.finalRaw, commit))) return "reject";
        notifyProjectChanged();
        await recordSynopsisRewrite(ctx, project, index);
        notify.info(`第${index}章梗概已重写。`);
        return choice;
      },
    );
  } catch (error) {
    // Failures of the model are dealt with in `generateSummary`. What arrives here comes from
    // reading, preparing or saving the outline, hence the other wording.
    notify.warn(`梗概写入大纲失败：${failureText(error, "未知错误")}`);
  }
}

async function generateSummary(
  ctx: ProjectContext,
  { index }: OutlineChapter,
  prompt: Prompt,
): Promise<string | undefined> {
  const { notify, interaction } = ctx.adapter;
  try {
    const reply = await interaction.withProgress(
      { title: `正在重写第${index}章的梗概…`, cancellable: true },
      (_, signal) =>
        runCheapTask(ctx, prompt, SUMMARY_MAX_TOKENS, {
          tier: "planning",
          retryOnTruncate: true,
          category: "梗概重写",
          signal,
        }),
    );
    if (!reply) return undefined;
    // Takes the bare prose out of the reply: "好的，新的梗概：", then "**第3章梗概**：他翻墙时丢了玉佩。" and "- 节拍：丢玉佩"
    // come down to "他翻墙时丢了玉佩。". A reply of beat lines alone leaves nothing, and is reported
    // instead of blanking the summary.
    const prose = withoutSummaryLabel(splitChapterSummary(generatedText(reply.text)).prose.trim());
    if (!prose) notify.warn(`第${index}章梗概重写没有得到有效内容，大纲未改动。`);
    return prose || undefined;
  } catch (error) {
    // Cancelling is the author's own doing, so it is told as information and not as a failure.
    if (error instanceof LlmError && error.kind === "aborted") notify.info("已取消生成。");
    else notify.warn(`第${index}章梗概重写失败：${failureText(error, "未知错误")}`);
    return undefined;
  }
}

/** The outline as it stands now, with the new summary above the foreshadowing lines that the chapter has now. */
async function prepareSummary(
  ctx: ProjectContext,
  project: Project,
  chapter: OutlineChapter,
  prose: string,
): Promise<PreparedOutline | undefined> {
  // Read again because the author may have edited the outline while the model was writing. Blocks
  // from before the request would undo those edits on saving.
  const blocks = await readOutlineBlocks(project);
  const block = findChapterBlock(blocks, chapter);
  if (!block) {
    ctx.adapter.notify.warn(
      `第${chapter.index}章在大纲里定位失败（可能已被删除或合并），梗概未写入；请刷新工作台后重试。`,
    );
    return undefined;
  }
  // Taken from the old body before the next line overwrites it. The header lines are split off
  // first, since `replaceChapterSummary` looks after them; of the rest only foreshadowing lines
  // are kept, and old beats go with the old summary.
  const kept = foreshadowMarkerLines(splitChapterFidelity(block.body).body.join("\n"));
  block.body = replaceChapterSummary(block.body, [prose, ...kept].join("\n"), { upgradeTo: "detail" });
  // Only prepares the change: nothing is written until the author accepts the diff and `commit` is
  // called.
  return prepareSaveOutline(ctx, project, blocks);
}

function summaryPrompt(
  settings: Settings,
  project: Project,
  chapter: OutlineChapter,
  request: Pick<SummaryPromptInput, "text" | "instruction">,
): Prompt {
  const { text, instruction } = request;
  const plan = gatherChapterPlan(project, chapter);
  // What the chapter is about goes into one part, the recap and the written text into the other.
  // The plan and the request stay fixed; only the persona and the setting cards are left for
  // `promptWithinBudget` to hand to the callback.
  const passage = {
    summary: [chapter.title, chapterPlanWords(chapter), instruction].join("\n"),
    text: [plan.recapText, text].join("\n"),
  };
  return promptWithinBudget(settings, project, passage, (persona, settingCards) =>
    buildChapterSynopsisRewritePrompt({ ...plan, persona, settingCards, ...request }),
  );
}

export function buildChapterSynopsisRewritePrompt(input: SummaryPromptInput): Prompt {
  const { chapter, recapText, settingCards, text, instruction } = input;
  const { index, title } = chapter;
  // The closing line forbids foreshadowing and beat lines because `prepareSummary` puts the
  // chapter's own foreshadowing back below the prose. The model still sees those decisions in a
  // section of their own, so that the new summary fits them.
  const lines = [
    ...volumePlanLines(input),
    ...section("相关设定", settingCards),
    ...retiredSection(input.retiredText),
    ...section("前情提要（已写章节的关键事件与伏笔，新梗概必须接得住）", recapText),
    ...section(
      `当前梗概（第${index}章 ${title}，待重写）`,
      chapterPlanText(chapter) || (text ? "（暂无梗概）" : "（暂无梗概，请依据卷走向与相邻章安排补写）"),
    ),
    ...section(
      "本章正文（已经写成：梗概只概括这里写到的事；作者另有要求的，照要求）",
      cutToLength(text, CHAPTER_TEXT_MAX_LENGTH) +
        (text.length > CHAPTER_TEXT_MAX_LENGTH ? "\n（后文过长，没有附上）" : ""),
    ),
    ...section("本章伏笔安排（卷纲级决策，新梗概必须原样落实，不得新增或取消）", decidedForeshadowText(input)),
    ...section("作者重写要求（最高优先级，其余上下文服务于它）", instruction),
    "",
    `请输出第${index}章《${title}》的新梗概：一段 60~120 字的纯情节总述，不要章节标题、不要伏笔行、不要节拍行、不要解释、不要代码围栏。`,
  ];
  // `style` has to come after the spread, or the persona's own style would take its place again.
  return {
    system: buildSystem(CHAPTER_SYNOPSIS_REWRITE_ROLE, { ...input.persona, style: "" }),
    user: lines.join("\n"),
  };
}
