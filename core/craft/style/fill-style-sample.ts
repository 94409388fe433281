/** 「用范例」: gives an author without a style document a passage to start from. */

import { docPath, updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { STYLE_SAMPLE_PLACEHOLDER } from "../../../src/platform/project-layout.ts";
import { withProject } from "../../ai/command-kit.ts";
import { splitLines } from "../../text/lines.ts";
import { countWords } from "../../text/word-count.ts";
import { CHAPTER_PROFILES } from "../rules/chapter-profiles.ts";
import { styleSampleFor } from "./style-samples.ts";

const REPLACE = "替换为范例";

export async function fillStyleSample(ctx: ProjectContext): Promise<void> {
  await withProject(ctx, async (project) => {
    const { lens, text } = styleSampleFor(project.premise.genre);
    const { label } = CHAPTER_PROFILES[lens];
    // Documents have no history: what stands in the file now counts, and a file that can't be read is not an empty one.
    const seen = await readTextForUpdate(project.fs, docPath(project, "style"));
    const written = countOwnWords(seen);
    if (written > 0) {
      const question = `「文风样例」已有约 ${written} 字内容，会被「${label}」范例整段替换。`;
      const answer = await ctx.adapter.interaction.confirm(question, [REPLACE, "取消"], { level: "warn", modal: true });
      if (answer !== REPLACE) return;
    }
    await updateProjectDoc(project, "style", (now) => (now === seen ? text : now));
    if (project.rawDocs.style !== text) {
      ctx.adapter.notify.warn("「文风样例」刚才又改过，没有替换成范例；确实要替换请再点一次。");
      return;
    }
    ctx.adapter.notify.info(
      `已填入「${label}」范例（约 ${countWords(text)} 字）。这是按本书题材给的起点，不是定稿：请按自己的语言习惯改，写得越像你自己，模型越像你。`,
    );
    notifyProjectChanged();
  });
}

/** All but headings and the placeholder. A quote counts: authors paste their earlier prose as one. */
function countOwnWords(text: string): number {
  const own = splitLines(text).filter(
    (line) => !/^\s*#{1,6}(?:\s|$)/.test(line) && line.trim() !== STYLE_SAMPLE_PLACEHOLDER,
  );
  return countWords(own.join("\n"));
}
