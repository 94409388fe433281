/** The shape of the book's emotional curve: without one the author is offered a choice before his outline is planned. */
import type { Project } from "../../../src/platform/book/project.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { runCheapTask } from "../../ai/generation/cheap-task.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { sellingPointHeading } from "../../craft/genre/genre-terms.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { isPremiseFieldFilled, type Premise, setPremiseSection } from "../../project/bible/premise.ts";
import { findStoryShape, STORY_SHAPES, type StoryShape } from "../../project/outline/story-vocabulary.ts";
import { splitLines } from "../../text/lines.ts";

const MAX_TOKENS = 256;
const RECOMMENDED = "（推荐）";
/**
 * Has no entry in `labels`, which is how choosing it comes to write nothing.
 */
const UNDECIDED = "暂不确定（本书不注入故事形状）";

export function buildStoryShapePrompt({
  title,
  premise,
  synopsis,
}: {
  title: string;
  premise: Premise;
  synopsis: string;
}): Prompt {
  // Fields that the author hasn't filled in are left out of the request, label and all. The
  // heading of the selling point depends on the genre.
  const fields = [
    ["一句话简介", premise.summary],
    ["题材", premise.genre],
    ["核心冲突", premise.conflict],
    [sellingPointHeading(premise.genre), premise.hook],
    ["主题", premise.theme],
    ["基调", premise.tone],
  ] as const;
  // The one-line format asked for here is the one that `parseStoryShapeReply` looks for first, so
  // the label must stay the same in both. The wording says nine shapes, so it must change along
  // with `STORY_SHAPES`.
  return {
    system: [
      "你是资深网文策划编辑，判断一本书的故事形状，也就是全书情绪曲线的走势。",
      "",
      "九种经典故事形状（名称——情绪曲线）：",
      ...STORY_SHAPES.map(({ name, curve }) => `- ${name}——${curve}`),
      "",
      "输出契约：只输出一行 `故事形状：<名称>`，名称必须从上面九种中原样选一个；不要解释、不要输出其他任何内容。",
    ].join("\n"),
    user: [
      "请判断下面这部小说最贴合哪种故事形状。",
      "",
      `书名：${title}`,
      ...fields.flatMap(([label, value]) => (isPremiseFieldFilled(value) ? [`${label}：${value.trim()}`] : [])),
      "",
      "## 故事主线",
      synopsis.trim(),
    ].join("\n"),
  };
}

/** The shape on the labelled line, else the one that the reply names first. */
export function parseStoryShapeReply(reply: string): StoryShape | undefined {
  // Bold marks may stand between the label and its colon, or around the name.
  const plain = reply.replaceAll("*", "");
  for (const line of splitLines(plain)) {
    const label = line.search(/故事形状\s*[：:]/);
    if (label < 0) continue;
    const name = line.slice(line.search(/[：:]/) + 1).replace(/[。.「」《》]/g, "");
    const shape = findStoryShape(name);
    if (shape) return shape;
    // Only the first labelled line counts. If its name is unknown, the search goes on over the
    // whole reply.
    break;
  }
  // Sorted by place in the reply: of a shape named at position 10 and one at position 4, the
  // second is taken. With no name at all the result is `undefined`.
  const named = STORY_SHAPES.filter(({ name }) => plain.includes(name));
  return named.sort((a, b) => plain.indexOf(a.name) - plain.indexOf(b.name))[0];
}

/** Writes the author's choice into the premise, where every later request finds it. */
export async function chooseStoryShape(ctx: ProjectContext, project: Project): Promise<void> {
  const { interaction, notify } = ctx.adapter;
  const recommended = await recommendStoryShape(ctx, project);
  // Without a recommendation the author isn't asked, and the premise stays as it is.
  if (!recommended) return;
  // Compared by identity, so the parser must return entries of `STORY_SHAPES` themselves; a copy
  // would be offered twice.
  const shapes = [recommended, ...STORY_SHAPES.filter((shape) => shape !== recommended)];
  const labels = shapes.map((shape) => `${shape.name}${shape === recommended ? RECOMMENDED : ""}——${shape.curve}`);
  const choice = await interaction.pick(
    [...labels, UNDECIDED],
    "本书的故事形状：生成大纲与章节时会按它的情绪曲线排布节奏",
  );
  // Labels and shapes share their order, so the index carries over. A dismissed list and the
  // undecided entry both give -1, and so no shape.
  const shape = shapes[labels.indexOf(choice ?? "")];
  if (!shape) return;
  await updateProjectDoc(project, "premise", (text) => setPremiseSection(text, "storyShape", shape.name));
  notifyProjectChanged();
  notify.info(`故事形状「${shape.name}」已写入创作要求，后续生成将按它的情绪曲线排布节奏；可在创作要求中随时修改。`);
}

async function recommendStoryShape(ctx: ProjectContext, project: Project): Promise<StoryShape | undefined> {
  const { premise, synopsis, meta } = project;
  try {
    const reply = await ctx.adapter.interaction.withProgress({ title: "AI 正在推荐本书的故事形状…" }, () =>
      runCheapTask(ctx, buildStoryShapePrompt({ title: meta.title, premise, synopsis }), MAX_TOKENS, {
        category: "灵感工具",
      }),
    );
    return reply && parseStoryShapeReply(reply.text);
  } catch (error) {
    // A failed recommendation must not stop the planning that follows, so it becomes a warning and
    // no shape.
    ctx.adapter.notify.warn(`故事形状推荐失败，按不注入继续：${formatLlmError(error)}`);
    return undefined;
  }
}
