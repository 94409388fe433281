/** Materials with trigger words work like craft tips: what the author noted comes up in the chapters that it is about. */
import { getDisabledMaterials, listAllMaterials, type MaterialItem } from "../../../src/platform/book/materials.ts";
import type { BookFolder } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { HOTSPOTS_FILE } from "../../../src/platform/project-layout.ts";
import type { ExtraTips } from "./tip-injection.ts";
import { type CraftTip, MATERIAL_TIP_PREFIX, tipBody } from "./tip-source.ts";

/** The book's own, then the shared ones, but for those that the book replaces by its own. */
export async function loadMaterialTips(ctx: ProjectContext, book: BookFolder): Promise<ExtraTips> {
  const materials = await listAllMaterials(book);
  return {
    tips: materials.filter((material) => !material.overriddenByProject && !isHotspots(material)).flatMap(materialTip),
    disabledIds: getDisabledMaterials(ctx).map((name) => MATERIAL_TIP_PREFIX + name),
  };
}

/** The book's hotspots reach prompts by a way of their own. */
function isHotspots({ name, scope }: MaterialItem): boolean {
  return scope !== "global" && HOTSPOTS_FILE.endsWith(`/${name}`);
}

function materialTip({ name, text, triggers }: MaterialItem): CraftTip[] {
  if (triggers.length === 0) return [];
  const body = tipBody(text, /^(?:触发词|分类)[：:]/);
  if (body === "") return [];
  return [
    { id: MATERIAL_TIP_PREFIX + name, title: name.replace(/\.md$/, ""), tag: "素材", triggers, genres: [], body },
  ];
}
