/** A book made from a genre template has the template's opening as its first volume's inspiration. */
import { listGenreTemplates } from "../../../src/platform/book/genre-templates.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { tellsTemplateStory, templateOpeningInspiration } from "../../project/bible/genre-template.ts";

/** Those that the book no longer has a use for: its premise tells another story, and the author never touched them. */
export async function strayTemplateOpenings(
  ctx: ProjectContext,
  { outline, premise }: Project,
): Promise<ReadonlySet<string>> {
  if (!outline.volumes.some(({ note }) => note?.inspiration)) return new Set();
  const strays = (await listGenreTemplates(ctx)).filter((template) => !tellsTemplateStory(template, premise));
  return new Set(strays.map(templateOpeningInspiration));
}
