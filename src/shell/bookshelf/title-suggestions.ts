/** Asks a model for titles that fit the book as it stands, as many times as the author likes. */
import { requireApiKey } from "../../../core/ai/api-key-dialog.ts";
import { runCheapTask } from "../../../core/ai/generation/cheap-task.ts";
import { formatLlmError, LlmError } from "../../../core/ai/llm-errors.ts";
import { getSettings } from "../../../core/ai/settings/settings-model.ts";
import { releaseTaskLock, tryAcquireTaskLock } from "../../../core/ai/task-lock.ts";
import type { Prompt } from "../../../core/craft/prompt.ts";
import { bookOutlineTitles, buildBrainstormContext } from "../../../core/planning/brainstorm/brainstorm-context.ts";
import { batchTemperature } from "../../../core/planning/brainstorm/brainstorm-modes.ts";
import { parseBrainstormItems } from "../../../core/planning/brainstorm/brainstorm-reply.ts";
import type { Project } from "../../platform/book/project.ts";
import { ProjectContext } from "../../platform/platform-adapter.ts";
import { askManualTitle, cleanTitle, TITLE_MAX_CHARS } from "./book-title.ts";

const TITLE_SUGGESTION_COUNT = 6;
const TITLE_MAX_TOKENS = 1024;
const RECENT_RECAPS = 3;

const TITLE_SYSTEM_PROMPT = "你是番茄小说这类网文平台的资深编辑，最清楚什么样的书名能让读者在书库里一眼停下、点进来。";

const REROLL = "🔄 换一批";
const MANUAL = "✍️ 自己输入";

/** The title that the author settles on, or nothing. */
export async function pickSuggestedTitle(ctx: ProjectContext, project: Project): Promise<string | undefined> {
  const { interaction, notify } = ctx.adapter;
  for (let batch = 0; ; batch++) {
    let titles: string[] | undefined;
    try {
      titles = await suggestTitles(ctx, project, batch);
    } catch (error) {
      if (!(error instanceof LlmError && error.kind === "aborted")) notify.error(formatLlmError(error));
      return undefined;
    }
    if (!titles) return undefined;
    if (!titles.length) notify.warn("没解析出候选书名，可「换一批」重试或自己输入。");
    const answer = await interaction.pick([...titles, REROLL, MANUAL], "AI 候选书名：选一个，或换一批 / 自己输入");
    if (answer === MANUAL) return askManualTitle(ctx, project.meta.title);
    if (answer !== REROLL) return answer;
  }
}

/** Nothing without a key, or while another task runs. */
async function suggestTitles(ctx: ProjectContext, project: Project, batch: number): Promise<string[] | undefined> {
  const { interaction, notify } = ctx.adapter;
  // Asked for here, before the lock is taken and the progress card stands over the question.
  if (!(await requireApiKey(ctx))) return undefined;
  if (!tryAcquireTaskLock()) {
    notify.warn("另一个任务正在进行中，请等它结束后再起名。");
    return undefined;
  }
  try {
    return await interaction.withProgress({ title: "AI 正在根据创作情况起名…", cancellable: true }, (_, signal) =>
      requestTitles(ctx, project, batch, signal),
    );
  } finally {
    releaseTaskLock();
  }
}

async function requestTitles(
  { adapter }: ProjectContext,
  project: Project,
  batch: number,
  signal: AbortSignal,
): Promise<string[] | undefined> {
  // The cost belongs to the book that gets the title, which need not be the open one.
  const book = new ProjectContext(adapter);
  book.projectRoot = project.root;
  const reply = await runCheapTask(book, buildTitlePrompt(project), TITLE_MAX_TOKENS, {
    tier: "planning",
    temperature: batchTemperature(getSettings(book), batch),
    category: "起名",
    signal,
  });
  return reply && parseTitleSuggestions(reply.text, project.meta.title);
}

function recentRecapLines(recap: Project["recap"]): string[] {
  return [...recap]
    .sort((a, b) => a.index - b.index)
    .slice(-RECENT_RECAPS)
    .map(({ index, summary }) => `第${index}章：${summary}`);
}

function buildTitlePrompt({ meta, premise, synopsis, outline, recap }: Project): Prompt {
  const context = buildBrainstormContext({
    scope: "book",
    bookTitle: meta.title,
    premise,
    synopsis,
    bookOutline: bookOutlineTitles(outline),
  });
  const recent = recentRecapLines(recap);
  const user = [
    `请根据这部作品当前的创作情况，起 ${TITLE_SUGGESTION_COUNT} 个「番茄风」书名（现书名《${meta.title}》）。`,
    "",
    "## 番茄风书名要点（灵活运用，不要每条都套同一个套路）",
    "- 核心卖点直接写进书名：金手指、身份反差、情感钩子或开局悬念，读者一看就知道爽在哪里。",
    "- 自带冲突或悬念，让人想点开第一章。",
    "- 口语、有画面，不用抽象的文艺词；4 到 15 个字最好。",
    "- 几个候选风格要拉开，且都不能与现书名相同。",
    "",
    "## 作品现状（仅供起名参考，不要在输出中复述本小节）",
    context.trim() || "（尚无设定，按泛网文方向起名）",
    ...(recent.length ? ["", "### 最近章节提要（书名要压得住当前剧情）", ...recent] : []),
    "",
    "## 输出格式",
    `- 严格输出编号列表（1. 2. 3. ……共 ${TITLE_SUGGESTION_COUNT} 条），每条一个编号一个书名，编号之间不要空行。`,
    "- 书名不要带书名号，不要解释，不要输出编号清单之外的任何内容。",
  ];
  return { system: TITLE_SYSTEM_PROMPT, user: user.join("\n") };
}

/** What a model says about a title behind its closing mark. A title that names another book goes on with a word. */
const COMMENTED_TITLE_RE = /^(《.+》)(?=\s*[^\p{L}\p{N}\s《》])[^《》]*/u;

export function parseTitleSuggestions(reply: string, current: string): string[] {
  const titles = parseBrainstormItems(reply).map(({ text }) =>
    cleanTitle(text.replace(/^书名\s?[：:]\s*/, "").replace(COMMENTED_TITLE_RE, "$1")),
  );
  return [...new Set(titles)].filter((title) => title && title.length <= TITLE_MAX_CHARS && title !== current);
}
