import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { DiffChoice, DiffConfirmRequest } from "../../../src/platform/interaction.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { keepPaidText } from "../../ai/generation/accepted-text.ts";

/** Shows the author what a text would replace. What he saved while he compared, he sees in a further comparison. */
export async function compareWithFile(
  ctx: ProjectContext,
  path: string,
  request: Omit<DiffConfirmRequest, "baseline">,
): Promise<DiffChoice> {
  const { fs, interaction } = ctx.adapter;
  // Until the comparison shows, the text is nowhere else.
  const read = () =>
    keepPaidText(
      ctx,
      request.label,
      () => request.modified,
      () => readTextForUpdate(fs, path),
    );
  for (;;) {
    const baseline = await read();
    const choice = await interaction.diffConfirm({ ...request, baseline });
    if (choice !== "accept" || (await read()) === baseline) return choice;
  }
}
