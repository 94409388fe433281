/** Writes the reports of the checks. The one that a report replaces stays readable in the book's archive. */

import type { Project } from "../../../src/platform/book/project.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { archiveReport } from "../../../src/platform/book/report-archive.ts";
import { DOC_FILES, type DocKind } from "../../../src/platform/project-layout.ts";

/** Archives what the file holds at that moment: the author notes in his reports what he has done about them. */
export async function saveReport(project: Project, kind: DocKind, text: string): Promise<void> {
  let archived: string | undefined;
  for (;;) {
    let previous = "";
    await updateProjectDoc(project, kind, (now) => {
      previous = now;
      return now === archived || !now.trim() ? text : now;
    });
    if (previous === archived || !previous.trim()) return;
    await archiveReport(project, DOC_FILES[kind].replace(/\.md$/, ""), previous);
    archived = previous;
  }
}
