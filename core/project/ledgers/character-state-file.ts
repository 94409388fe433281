/** Changes to "state.md", in which the author writes, too. */
import type { Project } from "../../../src/platform/book/project.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { archiveReport } from "../../../src/platform/book/report-archive.ts";
import {
  type CharacterState,
  parseCharacterState,
  rewriteLosesStateText,
  serializeCharacterState,
} from "./character-state.ts";

/** Changes the people of the file as it is now. Lines that the file's form has no place for are archived first. */
export async function updateCharacterStates(
  project: Project,
  change: (states: CharacterState[]) => CharacterState[],
): Promise<void> {
  let archived: string | undefined;
  for (;;) {
    let unarchived: string | undefined;
    await updateProjectDoc(project, "state", (text) => {
      const before = parseCharacterState(text);
      const after = serializeCharacterState(change(before));
      if (after === serializeCharacterState(before)) return text;
      if (text === archived || !rewriteLosesStateText(text)) return after;
      unarchived = text;
      return text;
    });
    if (unarchived === undefined) return;
    if (!(await archiveReport(project, "state", unarchived))) {
      throw new Error("你在人物状态里另写的内容没能留档，所以没有改动这份文档。");
    }
    archived = unarchived;
  }
}
