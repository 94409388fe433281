import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { DiffChoice, DiffConfirmRequest } from "../../../src/platform/interaction.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";

/** Shows the author what a text would replace. What he saved while he compared, he sees in a further comparison. */
export async function compareWithFile(
  { adapter: { fs, interaction } }: ProjectContext,
  path: string,
  request: Omit<DiffConfirmRequest, "baseline">,
): Promise<DiffChoice> {
  for (;;) {
    const baseline = await readTextForUpdate(fs, path);
    const choice = await interaction.diffConfirm({ ...request, baseline });
    if (choice !== "accept" || (await readTextForUpdate(fs, path)) === baseline) return choice;
  }
}
