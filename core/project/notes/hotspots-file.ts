/** A book's collected moods of the day: what prompts take of them, and recording a new one. */

import type { BookFolder } from "../../../src/platform/book/project.ts";
import { readProjectFile, updateTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { HOTSPOTS_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { failureText } from "../../text/failure-text.ts";
import { cutToLength } from "../../text/word-count.ts";
import {
  appendHotspot,
  HOTSPOT_CAPTURE_STEPS,
  HOTSPOT_FIELD_MAX,
  hotspotPromptLines,
  parseHotspots,
  splitTimewords,
} from "./hotspots.ts";

/** "" when the book has no complete entry. */
export async function hotspotInjectionText(book: BookFolder): Promise<string> {
  return hotspotPromptLines(parseHotspots(await readProjectFile(book, HOTSPOTS_FILE)));
}

/** Asks for the parts of a new entry one by one; cancelling any of them drops the entry. */
export async function captureHotspot(ctx: ProjectContext, book: BookFolder): Promise<void> {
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
    await updateTextFile(book.fs, joinPath(book.root, HOTSPOTS_FILE), (text) => appendHotspot(text, hotspot));
    notifyProjectChanged();
    notify.info(`已记入 materials/hotspots.md：${hotspot.name}。字段齐全的条目会注入大纲与头脑风暴提示词。`);
  } catch (error) {
    notify.error(`热点素材没有记下来：${failureText(error, "请再试一次。")}`);
  }
}
