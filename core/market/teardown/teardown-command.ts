/**
 * Takes a published book apart whose text the author has: a quick look at the opening says whether the rest is worth its
 * cost, then the chosen chapters make a full report. The book's text goes into these requests and nowhere else.
 */

import { listBenchmarkBooks } from "../../../src/platform/book/benchmark-books.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { loadProjectCached } from "../../../src/platform/book/project-loader.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { isNativeBuild } from "../../../src/platform/native-build.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { SAMPLE_PICKS_FILE, TEARDOWN_PREVIEW_FILE } from "../../../src/platform/project-layout.ts";
import { refusesBatch } from "../../ai/batch/batch-refusal.ts";
import { keepPaidText } from "../../ai/generation/accepted-text.ts";
import { releaseTaskLock, tryAcquireTaskLock } from "../../ai/task-lock.ts";
import type { TeardownPreview } from "../../project/review/teardown-preview.ts";
import { ensureTitleHeading } from "../../project/review/teardown-text.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { countWords } from "../../text/word-count.ts";
import { type BenchmarkBook, buildSamplePicks, pickedChapterNames, reuseSavedPicks } from "./benchmark-chapters.ts";
import {
  type BenchmarkState,
  benchmarkStatusLabel,
  listChapterPaths,
  readBenchmarkChapters,
  readBenchmarkState,
  writeBenchmarkFile,
} from "./benchmark-files.ts";
import { runFullTeardown } from "./full-report.ts";
import { generateQuickPreview, previewTitle } from "./quick-preview.ts";
import { pickSampleChapters, serializeSamplePicks } from "./sample-plan.ts";

/** "resume" goes on from the quick preview that is there; "append" stands for chapters that can't be added yet. */
type TeardownMode = "full" | "resume" | "append";

/**
 * 书名 stands for the folder that the author names after the book. The path is only shown in
 * notices.
 */
const BENCHMARK_FOLDER = "materials/benchmarks/书名/chapters/";
/** A browser's store opens in no file manager: there the way leads through a backup. */
const benchmarkImportNotice = () =>
  isNativeBuild()
    ? `把正文按章存成 .md，放进项目的 ${BENCHMARK_FOLDER}，回来就能拆。`
    : `先导出项目备份，把正文按章存成 .md 加进 ${BENCHMARK_FOLDER}，再从书架（项目列表）导入。`;
/**
 * The entry is recognised by its full text, so the list and the check after it must use this same
 * constant.
 */
const IMPORT_ENTRY = "导入新对标书…（看正文该放在哪里）";

/**
 * Asks for the book, the mode and the consent to the plan, in this order, and ends at the first
 * one that isn't given. The lock is taken only after the last answer, so an open question doesn't
 * keep other tasks waiting, and no request is made before it.
 */
export async function commandTeardownBook(ctx: ProjectContext, isBatchRunning: () => boolean): Promise<void> {
  if (refusesBatch(ctx, isBatchRunning, "拆书")) return;
  const { notify } = ctx.adapter;
  const project = await loadProjectCached(ctx);
  if (!project) {
    notify.warn("请先打开小说项目，再拆书。");
    return;
  }
  const name = await pickBook(ctx, project);
  if (name === undefined) return;
  const chapters = await readBenchmarkChapters(project, name);
  // A book's folder is offered even when it holds no chapters, with a count of 0, so this has to
  // be caught here.
  if (chapters.length === 0) {
    notify.warn(`《${name}》目录下没有章节，请先导入或增补。`);
    return;
  }
  const state = await readBenchmarkState(project, name);
  const mode = await pickMode(ctx, state, `《${name}》（${chapters.length} 章）`);
  if (mode === undefined) return;
  // When reuseSavedPicks yields nothing, the chapters are picked anew: a book of 3 is taken whole,
  // one of 40 comes down to 15. The result is fixed here, so that the plan which the author
  // confirms is the one carried out.
  const book = { name, chapters, picks: reuseSavedPicks(state.plan, chapters) ?? pickSampleChapters(chapters) };
  if (!(await confirmPlan(ctx, book, mode))) return;
  await withTeardownLock(ctx, "拆书", async () => {
    // Copies and costs would go to another book that was opened meanwhile.
    if (ctx.projectRoot === project.root) await runTeardown(ctx, project, book, mode, state);
  });
}

/** The name of a benchmark book; nothing when the author backs out or asks for an import. */
async function pickBook(ctx: ProjectContext, project: Project): Promise<string | undefined> {
  const names = await listBenchmarkBooks(project);
  const labels = await Promise.all(
    names.map(async (name) => {
      // The books are read side by side, but Promise.all keeps their order, so a label stands at
      // the same place as its name. The way back from the answer to the name depends on that.
      const [paths, state] = await Promise.all([listChapterPaths(project, name), readBenchmarkState(project, name)]);
      return `${name}（${paths.length} 章 · ${benchmarkStatusLabel(state)}）`;
    }),
  );
  const answer = await ctx.adapter.interaction.pick(
    [...labels, IMPORT_ENTRY],
    "选择要拆的对标书（正文只进拆书任务，永不注入任何生成链路）",
  );
  if (answer === IMPORT_ENTRY) ctx.adapter.notify.info(benchmarkImportNotice());
  // A dismissed question and the import entry are both absent from the labels; indexOf then gives
  // -1, and the result is undefined.
  return names[labels.indexOf(answer ?? "")];
}

async function pickMode(
  ctx: ProjectContext,
  state: BenchmarkState,
  title: string,
): Promise<Exclude<TeardownMode, "append"> | undefined> {
  const options = teardownModeOptions(state);
  const answer = await ctx.adapter.interaction.pick(
    options.map(({ label }) => label),
    title,
  );
  // The mode is found by its label, so the labels of one menu must differ. A dismissed question
  // matches none and gives undefined, the same as the import notice does below.
  const mode = options.find(({ label }) => label === answer)?.mode;
  if (mode !== "append") return mode;
  ctx.adapter.notify.info(benchmarkImportNotice());
  return undefined;
}

/**
 * Whether a preview is there decides which modes are offered; a report that is there changes only
 * the wording. With a preview there are three entries, without one two. Text made up of blanks
 * counts as absent.
 */
function teardownModeOptions({
  report,
  previewMarkdown,
}: Pick<BenchmarkState, "report" | "previewMarkdown">): { label: string; mode: TeardownMode }[] {
  const [hasReport, hasPreview] = [report.trim() !== "", previewMarkdown.trim() !== ""];
  const options: { label: string; mode: TeardownMode }[] = [];
  if (hasPreview) {
    options.push(
      {
        label: hasReport
          ? "重新拆解（沿用快速预览，报告整份重写，旧报告作为 diff 基线）"
          : "继续拆完（沿用已有快速预览，不再重读前三章）",
        mode: "resume",
      },
      {
        label: hasReport ? "重新拆解并重做快速预览（先重读黄金三章）" : "重新生成快速预览（先重读黄金三章）",
        mode: "full",
      },
    );
  } else {
    options.push({
      label: hasReport ? "重新拆解（报告整份重写，旧报告作为 diff 基线）" : "开始拆书（先拆黄金三章出快速预览）",
      mode: "full",
    });
  }
  return [...options, { label: "增补章节…（追加导入新章，章号接续）", mode: "append" }];
}

async function confirmPlan(
  ctx: ProjectContext,
  { name, chapters, picks }: BenchmarkBook,
  mode: TeardownMode,
): Promise<boolean> {
  // A pick whose chapter isn't there counts as empty text and adds nothing to the sizes.
  const bodies = picks.map(({ index }) => chapters[index]?.body ?? "");
  // Words and tokens are added up over the picked chapters alone. The prompt and the list of
  // titles go along too but aren't part of the figure.
  const sum = (count: (text: string) => number) => bodies.reduce((total, body) => total + count(body), 0);
  const share = `${picks.length}/${chapters.length} 章`;
  const size = `约 ${sum(countWords)} 字 ≈${sum(estimateTokens)} token`;
  const start =
    mode === "resume"
      ? `开始拆书：沿用快速预览，实拆 ${share}（${size}）`
      : `开始拆书：先拆黄金三章出快速预览，再决定是否拆完（计划 ${share}，${size}）`;
  const title = `《${name}》自动选章方案：${pickedChapterNames(picks)}；另附全书章节标题列表`;
  // Only the start label is a yes; going back and dismissing the question both give false.
  return (await ctx.adapter.interaction.pick([start, "返回"], title)) === start;
}

/**
 * Doesn't wait for a busy lock but warns and leaves the task undone. That return stands before the
 * try, so the finally can't release a lock that another task holds. An error from the task goes on
 * to the caller after the release.
 */
async function withTeardownLock(ctx: ProjectContext, label: string, task: () => Promise<void>): Promise<void> {
  if (!tryAcquireTaskLock()) {
    ctx.adapter.notify.warn(`另一个任务正在进行中，请等它结束后再执行「${label}」。`);
    return;
  }
  try {
    await task();
  } finally {
    releaseTaskLock();
  }
}

async function runTeardown(
  ctx: ProjectContext,
  project: Project,
  book: BenchmarkBook,
  mode: TeardownMode,
  state: BenchmarkState,
): Promise<void> {
  // The menu offers "resume" for any preview text that isn't blank, while this needs one that
  // could be read into its parts. Without it a new preview is made, at the cost of a request.
  // Undefined from there ends the run before the full report.
  const previewMarkdown =
    mode === "resume" && state.preview
      ? await reusePreview(ctx, project, book, state.previewMarkdown, state.preview)
      : await offerPreview(ctx, project, book);
  if (previewMarkdown !== undefined) await runFullTeardown(ctx, project, book, previewMarkdown);
}

async function reusePreview(
  ctx: ProjectContext,
  project: Project,
  { name }: BenchmarkBook,
  saved: string,
  { verdict }: TeardownPreview,
): Promise<string> {
  const markdown = ensureTitleHeading(saved, previewTitle(name));
  // The file is touched only when the text differs from the trimmed saved one, as when a title
  // heading had to be added.
  if (markdown !== saved.trim()) await writeBenchmarkFile(project, name, TEARDOWN_PREVIEW_FILE, markdown);
  ctx.adapter.notify.info(`沿用快速预览：${verdict || "已有结论"}。`);
  return markdown;
}

/** Nothing when there is no preview, or when the author leaves it at that. */
async function offerPreview(ctx: ProjectContext, project: Project, book: BenchmarkBook): Promise<string | undefined> {
  const { name, chapters, picks } = book;
  const { notify, interaction } = ctx.adapter;
  const result = await generateQuickPreview(ctx, project, book);
  // Without a usable preview nothing is saved and no question follows.
  if (!result) return undefined;
  const { markdown } = result;
  const write = () => writeBenchmarkFile(project, name, TEARDOWN_PREVIEW_FILE, markdown);
  // The write is handed over as a function so that keepPaidText can look after the text when it
  // fails. It throws in that case, so the plan isn't saved and the author isn't asked to go on.
  const path = await keepPaidText(ctx, "拆书快速预览", () => markdown, write);
  // The preview leaves no pick out, so the set names them all.
  const all = new Set(picks.map(({ index }) => index));
  const plan = buildSamplePicks(name, chapters, picks, all, "preview");
  // Saved before the question: if the author stops here, a later run finds the plan and can go on
  // with the same chapters.
  await writeBenchmarkFile(project, name, SAMPLE_PICKS_FILE, serializeSamplePicks(plan));
  notifyProjectChanged();
  notify.info(`快速预览已保存：${path}（只拆了黄金三章，正式报告还没开始）。`);
  const goOn = "继续拆完（再拆其余选中章，出完整报告）";
  const stop = "到此为止（保留快速预览，不写正式报告）";
  const answer = await interaction.pick([goOn, stop], `《${name}》快速预览：${describePreview(result.preview)}`);
  // Dismissing the question counts as stopping, since anything but the first label falls through
  // to the notice.
  if (answer === goOn) return markdown;
  notify.info(`到此为止：快速预览已保存在 ${path}，正式报告未改动（下次可「继续拆完」）。`);
  return undefined;
}

function describePreview({ verdict, dimensions }: TeardownPreview): string {
  const scores = dimensions.map(({ name, score }) => `${name} ${score}`).join("、");
  // Scores bring their own scale, as in 开篇钩子 4/5. Without dimensions the joined text is "", and so
  // the brackets are left out too.
  return (verdict || "没有给结论") + (scores && `（${scores}）`);
}
