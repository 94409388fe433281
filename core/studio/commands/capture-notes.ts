/** Notes that the author jots down beside his work: an idea for a chapter to come, or a mood of the day. */
import { bookPath, updateTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { HOTSPOTS_FILE } from "../../../src/platform/project-layout.ts";
import { withProject } from "../../ai/command-kit.ts";
import {
  appendHotspot,
  HOTSPOT_CAPTURE_STEPS,
  HOTSPOT_FIELD_MAX,
  splitTimewords,
} from "../../project/notes/hotspots.ts";
import { appendInboxItem } from "../../project/notes/inbox-file.ts";
import { failureText } from "../../text/failure-text.ts";
import { cutToLength } from "../../text/word-count.ts";

export function captureIdea(ctx: ProjectContext): Promise<void> {
  return withProject(ctx, async (project) => {
    const { interaction, notify } = ctx.adapter;
    const prompt = "灵感速记：记入 inbox.md（500 字内，单行）；成章时可选注入本次生成";
    const idea = await interaction.input(prompt, "", "比如：让反派在卷末救主角一次，埋倒戈线");
    if (idea === undefined) return;
    if (!idea.trim()) return notify.warn("内容不能为空。");
    try {
      await appendInboxItem(project, idea);
      notify.info("已记入 inbox.md。");
    } catch (error) {
      notify.error(`灵感没有记下来：${failureText(error, "请再试一次。")}`);
    }
  });
}

/** Asks for the parts of a new entry one by one; cancelling any of them drops the entry. */
export function captureHotspot(ctx: ProjectContext): Promise<void> {
  return withProject(ctx, async (project) => {
    const { interaction, notify } = ctx.adapter;
    const answers = { name: "", emotion: "", scenes: "", shelfLife: "", timewords: "" };
    for (const { field, prompt, placeholder, optional } of HOTSPOT_CAPTURE_STEPS) {
      const answer = await interaction.input(prompt, "", placeholder);
      if (answer === undefined) return;
      answers[field] = cutToLength(answer.trim(), HOTSPOT_FIELD_MAX);
      if (!answers[field] && !optional) return notify.warn("内容不能为空（取消即放弃整条记录）。");
    }
    const hotspot = { ...answers, timewords: splitTimewords(answers.timewords) };
    try {
      await updateTextFile(project.fs, bookPath(project, HOTSPOTS_FILE), (text) => appendHotspot(text, hotspot));
      notifyProjectChanged();
      notify.info(`已记入 materials/hotspots.md：${hotspot.name}。字段齐全的条目会注入大纲与头脑风暴提示词。`);
    } catch (error) {
      notify.error(`热点素材没有记下来：${failureText(error, "请再试一次。")}`);
    }
  });
}
