/** Whether a document says anything about its book, or only what it says in every new one. */
import { countFilledSections, hasRealContent } from "../../../core/project/bible/new-book-documents.ts";
import { DEFAULT_PLANNED_TOTAL, isPremiseFilled } from "../../../core/project/bible/premise.ts";
import { hasSynopsisMainline, parseSynopsis } from "../../../core/project/bible/storyline.ts";
import { isPlaceholderOutline } from "../../../core/project/outline/outline-model.ts";
import { splitLines } from "../../../core/text/lines.ts";
import type { DocKind } from "../project-layout.ts";
import type { Project } from "./project.ts";

export function isDocFilled(project: Project, kind: DocKind): boolean {
  switch (kind) {
    case "premise":
      return isPremiseFilled(project.premise);
    case "synopsis":
      return hasSynopsisMainline(parseSynopsis(project.synopsis));
    case "outline":
      return !isPlaceholderOutline(project.outline);
    case "style":
      return project.style !== "";
    default:
      return hasRealContent(project.rawDocs[kind]);
  }
}

/** Whether the author has written anything there: a story line without its main part may tell the ending already. */
export function isDocBegun(project: Project, kind: DocKind): boolean {
  if (isDocFilled(project, kind)) return true;
  // Every new book plans so many chapters.
  const lines = splitLines(project.rawDocs[kind]).filter((line) => line.trim() !== `${DEFAULT_PLANNED_TOTAL}`);
  return countFilledSections(lines.join("\n")) > 0;
}
