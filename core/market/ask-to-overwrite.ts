import type { ProjectContext } from "../../src/platform/platform-adapter.ts";

/** Before a file among the materials is replaced: the shared ones unless `place` names others. */
export async function askToOverwrite(
  { adapter }: ProjectContext,
  fileName: string,
  place: "全局素材区" | "素材箱" = "全局素材区",
): Promise<boolean> {
  const question = `${place}已有「${fileName}」，覆盖重写？`;
  return (await adapter.interaction.confirm(question, ["覆盖重写", "取消"])) === "覆盖重写";
}
