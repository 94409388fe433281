/** Offers what the author has learnt from other books' openings to whoever plans an outline. */

import { listMaterialTemplates } from "../../../src/platform/book/materials.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { readProjectFile } from "../../../src/platform/book/text-files.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { TEMPLATES_DIR } from "../../../src/platform/project-layout.ts";
import { borrowableStructures } from "../../project/review/teardown-report.ts";

/** The text goes into the request of every volume, and the other book may be ten times as long. */
const PLACES_NOTE = "下面括号里的章号是原书的：按它在原书的位置，折算到本书对应的地方；不在本次要写的范围里，就不用。";

/** A text for the request, or nothing when there is no template to learn from or the author wants none. */
export async function pickOpeningTemplates(ctx: ProjectContext, project: Project): Promise<string | undefined> {
  const templates = new Map<string, { name: string; structures: string[] }>();
  for (const file of await listMaterialTemplates(project)) {
    const structures = borrowableStructures(await readProjectFile(project, `${TEMPLATES_DIR}/${file}`));
    const name = file.replace(/\.md$/i, "");
    if (structures.length > 0) templates.set(`${name}（${structures.length} 条可借鉴结构）`, { name, structures });
  }
  if (templates.size === 0) return undefined;
  const title = `materials/templates/ 有 ${templates.size} 份开局模板；勾选要参考的模板，跳过也可`;
  const picked = (await ctx.adapter.interaction.pickMany([...templates.keys()], title)) ?? [];
  const blocks = picked.flatMap((label) => {
    const template = templates.get(label);
    if (!template) return [];
    const lines = template.structures.map((structure) => `- ${structure}`);
    return [[`参考开局模板《${template.name}》的可借鉴结构：`, ...lines].join("\n")];
  });
  if (blocks.length === 0) return undefined;
  const text = blocks.join("\n");
  return /（第\s?[0-9]/.test(text) ? `${PLACES_NOTE}\n${text}` : text;
}
