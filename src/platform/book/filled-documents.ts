/** Whether a document says anything about its book, or only what it says in every new one. */
import { hasRealContent } from "../../../core/project/bible/new-book-documents.ts";
import { isPremiseFilled } from "../../../core/project/bible/premise.ts";
import { hasSynopsisMainline, parseSynopsis } from "../../../core/project/bible/storyline.ts";
import { isPlaceholderOutline } from "../../../core/project/outline/outline-model.ts";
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
