/** Writes the reports of the checks. The one that a report replaces stays readable in the book's archive. */

import type { Project } from "../../../src/platform/book/project.ts";
import { docPath, writeProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { archiveReport } from "../../../src/platform/book/report-archive.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import { DOC_FILES, type DocKind } from "../../../src/platform/project-layout.ts";

/** Archives what the file holds now: the author may have changed it since the report was compared with it. */
export async function saveReport(project: Project, kind: DocKind, text: string): Promise<void> {
  const previous = await readTextForUpdate(project.fs, docPath(project, kind));
  await archiveReport(project, DOC_FILES[kind].replace(/\.md$/, ""), previous);
  await writeProjectDoc(project, kind, text);
}
