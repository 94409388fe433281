/** Writes the world document from the premise. */
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { normalizeInspiration, requireFilledPremise, withProject } from "../../ai/command-kit.ts";
import { runExtractionFlow } from "../../ai/generation/document-generation.ts";
import { buildWorldPrompt } from "../../craft/prompts/story-bible.ts";
import { usableDevPack } from "../../market/development-pack.ts";
import { hasRealContent } from "../../project/bible/new-book-documents.ts";
import { generatedSections } from "../../text/generated-document.ts";
import { sectionTitles } from "../../text/markdown-sections.ts";
import type { BibleArgs } from "./generate-characters.ts";
import { readWrittenStory } from "./written-story.ts";

export async function generateWorld(ctx: ProjectContext, { inspiration }: BibleArgs = {}): Promise<void> {
  await withProject(ctx, async (project) => {
    if (!(await requireFilledPremise(ctx, project, "生成世界观设定"))) return;
    const { premise, fandom, meta } = project;
    const current = await readTextForUpdate(project.fs, docPath(project, "world"));
    const pack = await usableDevPack(ctx, project);
    const writtenStory = (await readWrittenStory(project))();
    await runExtractionFlow(ctx, project, {
      kind: "world",
      label: "生成世界观设定",
      rawName: "world",
      current,
      buildPrompt: () =>
        buildWorldPrompt({
          title: meta.title,
          premise,
          fandom,
          devPackWorld: pack?.world,
          writtenStory,
          inspiration: normalizeInspiration(inspiration),
          sections: sectionTitles(current),
        }),
      normalize: generatedSections,
      gate: {
        validate: () => [],
        isEmpty: (text) => !hasRealContent(text),
        emptyReason: "没有任何设定",
        message: (reason, path) => `生成的世界观设定不可用（${reason}），原始输出已存为 ${path}，世界观设定未更新。`,
      },
      successMessage: "世界观设定已更新。",
    });
  });
}
