/** Descriptions of a cover that the author can paste into a drawing tool. */
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { requireApiKey } from "../ai/api-key-dialog.ts";
import { withProject } from "../ai/command-kit.ts";
import { characterDocument } from "../ai/context/setting-cards.ts";
import { runCheapTask } from "../ai/generation/cheap-task.ts";
import { formatLlmError } from "../ai/llm-errors.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import { releaseTaskLock, tryAcquireTaskLock } from "../ai/task-lock.ts";
import type { Prompt } from "../craft/prompt.ts";
import { withoutMark } from "../text/list-marks.ts";
import { collapseBlanks } from "../text/one-line.ts";
import { trimEndOf } from "../text/trim-end.ts";
import { cutToLength } from "../text/word-count.ts";
import { bookOutlineTitles, buildBrainstormContext } from "./brainstorm/brainstorm-context.ts";
import { batchTemperature } from "./brainstorm/brainstorm-modes.ts";
import { parseBrainstormItems } from "./brainstorm/brainstorm-reply.ts";

const COVER_PROMPT_COUNT = 4;
const COVER_MAX_TOKENS = 2048;
const COVER_CHARACTERS_MAX_CHARS = 1500;
/** Anything shorter is a heading or a number, no picture. */
const MIN_PROMPT_LENGTH = 10;

const REROLL = "🔄 换一批";

const COVER_PROMPT_SYSTEM =
  "你是番茄小说这类网文平台的资深封面设计，最清楚什么样的封面能让读者在书库里停下来点进去，也知道即梦、豆包这些国产绘图工具听得懂怎样的画面描述。";

interface CoverInput {
  bookTitle: string;
  /** What the book is, in short. */
  context: string;
  characters: string;
}

export async function commandGenerateCoverPrompt(ctx: ProjectContext): Promise<void> {
  await withProject(ctx, async ({ meta, premise, synopsis, outline, characters }) => {
    const { interaction, notify } = ctx.adapter;
    const book = { bookTitle: meta.title, premise, synopsis, bookOutline: bookOutlineTitles(outline) };
    const input: CoverInput = {
      bookTitle: meta.title,
      context: buildBrainstormContext({ scope: "book", ...book }),
      characters: truncateCharacters(characters),
    };
    for (let batch = 0; ; batch++) {
      let prompts: string[] | undefined;
      try {
        prompts = await generateCoverPromptBatch(ctx, input, batch);
      } catch (error) {
        notify.error(formatLlmError(error));
        return;
      }
      if (!prompts) return;
      if (prompts.length === 0) notify.warn("没解析出候选提示词，可「换一批」重试。");
      const answer = await interaction.pick([...prompts, REROLL], "封面提示词：选一条复制到剪贴板，或换一批");
      if (answer === undefined) return;
      if (answer === REROLL) continue;
      await interaction.copyText(answer);
      notify.info("封面提示词已复制到剪贴板，粘贴到即梦/豆包等绘图工具即可出图（竖版 3:4，书名后期排版加）。");
      return;
    }
  });
}

/** Nothing without a key, or while another task runs. */
async function generateCoverPromptBatch(
  ctx: ProjectContext,
  input: CoverInput,
  batch: number,
): Promise<string[] | undefined> {
  // Asked for here, before the lock is taken and the progress card stands over the question.
  if (!(await requireApiKey(ctx))) return undefined;
  if (!tryAcquireTaskLock()) {
    ctx.adapter.notify.warn("另一个任务正在进行中，请等它结束后再生成封面提示词。");
    return undefined;
  }
  try {
    const progress = { title: "AI 正在根据作品设定写封面提示词…" };
    const reply = await ctx.adapter.interaction.withProgress(progress, () =>
      runCheapTask(ctx, buildCoverPromptPrompt(input), COVER_MAX_TOKENS, {
        tier: "planning",
        temperature: batchTemperature(getSettings(ctx), batch),
        category: "封面提示词",
      }),
    );
    return reply && parseCoverPromptCandidates(reply.text);
  } finally {
    releaseTaskLock();
  }
}

export function buildCoverPromptPrompt({ bookTitle, context, characters }: CoverInput): Prompt {
  const count = COVER_PROMPT_COUNT;
  const lines = [
    `请为小说《${bookTitle}》写 ${count} 条封面绘图提示词，用户会原样粘贴到即梦、豆包等中文 AI 绘图工具出图。`,
    "",
    "## 番茄小说封面要点（每条提示词都要落实）",
    "- 竖版 3:4 构图，每条提示词开头先写「竖版构图，3:4」。",
    "- 主角（或主角二人）占住画面，带一个让人记得住的表情或动作，一眼看出题材和看点。",
    "- 色调、氛围跟着题材的情绪走：甜宠暖，悬疑冷，热血浓烈；背景简单、有层次，别跟人物抢。",
    "- 上方或中间留一块干净的地方放书名。书名后期再加，画面里不许出现文字、字母、水印。",
    "- 直接描述画面，别写「请画一张封面」这种话；末尾加上画质词。",
    `- ${count} 条的画风要拉开，比如国漫、厚涂、日系动漫、工笔古风、写实电影感，别同一种画风换个说法。`,
    "",
    "## 作品现状（仅供把握题材气质，不要在输出中复述本小节）",
    context.trim() || "（尚无设定，按泛网文方向出提示词）",
  ];
  if (characters.trim()) {
    lines.push("", "### 人物设定（封面人物形象以此为依据：性别、年龄、外貌、气质、标志性服化道）", characters.trim());
  }
  lines.push(
    "",
    "## 输出格式",
    `- 严格输出编号列表（1. 2. 3. ……共 ${count} 条），每条一个编号一段提示词，编号之间不要空行。`,
    "- 每条提示词写成一段连贯中文，不要分点、不要解释、不要输出编号清单之外的任何内容。",
  );
  return { system: COVER_PROMPT_SYSTEM, user: lines.join("\n") };
}

/** Of a large cast the cards begin: who looks how stands there, and the hero's is the first. */
export function truncateCharacters(text: string): string {
  const whole = text.trim();
  if (whole.length <= COVER_CHARACTERS_MAX_CHARS) return whole;
  const cards = characterDocument(whole).cards.map(({ section }) => section);
  const characters = cards.join("").trim() || whole;
  if (characters.length <= COVER_CHARACTERS_MAX_CHARS) return characters;
  const note = `……（人物众多，仅附前 ${COVER_CHARACTERS_MAX_CHARS} 字，封面以主要角色为准）`;
  return `${cutToLength(characters, COVER_CHARACTERS_MAX_CHARS)}\n${note}`;
}

export function parseCoverPromptCandidates(reply: string): string[] {
  const prompts = parseBrainstormItems(reply).map(({ text }) => cleanCoverPrompt(text));
  return [...new Set(prompts)].filter((prompt) => prompt.length >= MIN_PROMPT_LENGTH);
}

/** 国漫： in front of the description. 黑衣少年立于城楼的竖版构图 has its picture there. */
const STYLE_NAME_RE = /^[^，。；,;]{0,20}[^\p{L}，。；,;](?=竖版构图)/u;

function cleanCoverPrompt(text: string): string {
  const unnumbered = withoutMark(text.replace(STYLE_NAME_RE, ""));
  return collapseBlanks(trimEndOf(unnumbered.replace(/^[「『"“”'‘’]+/, "").trimEnd(), "」』\"“”'‘’"));
}
