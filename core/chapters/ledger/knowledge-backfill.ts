/**
 * Notes who knows what in chapters that were written before anybody kept count, and what happens in those that have no recap.
 * Reads them, and changes none.
 */
import type { Project } from "../../../src/platform/book/project.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { requireApiKey } from "../../ai/api-key-dialog.ts";
import { withProject } from "../../ai/command-kit.ts";
import { runCheapTask } from "../../ai/generation/cheap-task.ts";
import { isCutOff } from "../../ai/generation/reply-text.ts";
import { formatLlmError, LlmError } from "../../ai/llm-errors.ts";
import { listKnowledgeChapters, parseKnowledgeNote } from "../../project/knowledge/ledger.ts";
import { readKnowledgeLedger, writeKnowledgeChapter } from "../../project/knowledge/ledger-file.ts";
import { chaptersInStep } from "../../project/restructure/follow-outline-text.ts";
import { rememberLastNoted } from "../latest-state.ts";
import { saveRecapReply } from "./chapter-ledger.ts";
import { knowledgeBefore } from "./knowledge-boundary.ts";
import { buildKnowledgeScanPrompt } from "./ledger-prompts.ts";
import { type LedgerSections, parseLedgerSections } from "./ledger-reply.ts";

const KNOWLEDGE_BACKFILL_CATEGORY = "知情边界补登记";
const KNOWLEDGE_BACKFILL_MAX_TOKENS = 512;
const WITH_RECAP_MAX_TOKENS = 1024;
const START = "开始补登记";
/** A reply that names changes, whatever form it has: 已知：无 names none. */
const CHANGE_RE = /[｜|]|(?:已知|知道|未知)\**\s?[：:】][*：: ]{0,4}(?!无|没有|暂无)[^\s*]/;

interface KnowledgeBackfill {
  total: number;
  registered: number;
  failed: number;
  /** Left when the run was cancelled. */
  skipped: number;
  aborted: boolean;
  alreadyRegistered: number;
}

export async function backfillKnowledgeCommand(ctx: ProjectContext): Promise<void> {
  await withProject(ctx, (project) => backfillKnowledge(ctx, project));
  notifyProjectChanged();
}

/** Nothing when it did not start. */
export async function backfillKnowledge(ctx: ProjectContext, project: Project): Promise<KnowledgeBackfill | undefined> {
  const { notify, interaction } = ctx.adapter;
  const { fs, root } = project;
  const files = await chaptersInStep(ctx, project);
  if (!files) return undefined;
  const written = files.filter(({ content }) => content.trim());
  if (written.length === 0) {
    notify.info("这本书还没有已成章的正文，没有要补登记的对象。");
    return undefined;
  }
  const known = new Set(listKnowledgeChapters(await readKnowledgeLedger(fs, root)).map(({ chapter }) => chapter));
  const missing = written.filter(({ index }) => !known.has(index));
  const [first, last] = [missing[0], missing.at(-1)];
  if (!first || !last) {
    notify.info(`知情边界已登记 ${known.size} 章，没有要补的章节。新增的章会在成章时自动登记。`);
    return undefined;
  }
  if (!(await requireApiKey(ctx))) {
    notify.info("补登记没有开始：还没有配置 API Key，配置后再点一次即可。");
    return undefined;
  }
  const total = missing.length;
  const question = `将用 ${total} 次记账调用补登记知情边界：第${first.index}章~第${last.index}章里还没登记的 ${total} 章（每章一次调用）。补登记只读正文、不改任何章节；失败或取消的章下次还能再补。没有前情提要的章，会一并补上。`;
  const choices = [START, "取消"] as const;
  if ((await interaction.confirm(question, choices, { modal: true })) !== START) return undefined;

  await rememberLastNoted(project, new Set(written.map(({ index }) => index)));
  const result = { total, registered: 0, failed: 0, skipped: 0, aborted: false, alreadyRegistered: known.size };
  const title = `正在补登记：知情边界（${total} 章）`;
  // Cancelling waits for the reply under way: it is paid for.
  await interaction.withProgress({ title, cancellable: true }, async (progress, cancelled) => {
    for (const [position, chapter] of missing.entries()) {
      if (cancelled.aborted) break;
      const { index, title, content } = chapter;
      progress.report(`第 ${position + 1}/${total} 章 · 第${index}章 ${title}`);
      try {
        const knowledge = await knowledgeBefore(project, index, content);
        const wantsRecap = !project.recap.some((told) => told.index === index && told.summary.trim());
        const prompt = buildKnowledgeScanPrompt({ index, title, text: content }, knowledge, { wantsRecap });
        const maxTokens = wantsRecap ? WITH_RECAP_MAX_TOKENS : KNOWLEDGE_BACKFILL_MAX_TOKENS;
        const options = { category: KNOWLEDGE_BACKFILL_CATEGORY };
        const reply = await runCheapTask(ctx, prompt, maxTokens, options);
        // The key is gone: no further chapter would fare better.
        if (!reply) break;
        const { recap = "", knowledge: note = "" } = wantsRecap ? readSections(reply) : { knowledge: reply.text };
        if (recap) await saveRecapReply({ ctx, project, chapter }, recap);
        if (!note.trim()) throw new Error("模型没有返回内容。");
        const { known, unknown } = parseKnowledgeNote(note);
        // Registered as a chapter without changes, it would never be asked about again.
        // With 重要性 it is the recap, in a form in which the two can't be told apart.
        const isUnread = known.length + unknown.length === 0 && (CHANGE_RE.test(note) || /重要性[：:]/.test(note));
        if (isUnread) throw new Error("模型的回复认不出来。");
        await writeKnowledgeChapter(fs, root, index, note);
        result.registered++;
      } catch (error) {
        if (error instanceof LlmError && error.kind === "auth") {
          // Two thousand further requests would be refused for the same reason.
          notify.error(`补登记停在第${index}章：${formatLlmError(error)}`);
          break;
        }
        result.failed++;
      }
    }
  });
  result.skipped = total - result.registered - result.failed;
  result.aborted = result.skipped > 0;

  const parts = [`成功 ${result.registered} 章`];
  if (result.failed > 0) parts.push(`失败 ${result.failed} 章`);
  if (result.skipped > 0) parts.push(`取消时还剩 ${result.skipped} 章没跑`);
  const state = result.aborted ? "已取消" : "完成";
  notify.info(`知情边界补登记${state}：${parts.join("，")}。检查中心的「知情边界」卡与下一章生成会立刻用上。`);
  return result;
}

/** Without any marker all of it is about who knows what, which is the section that was never left out. */
function readSections(reply: { text: string; finishReason?: string }): LedgerSections {
  const sections = parseLedgerSections(reply.text);
  if (!sections.last) return { knowledge: reply.text };
  // Half a recap would pass for a whole one.
  if (isCutOff(reply) && sections.last === "recap") delete sections.recap;
  return sections;
}
