/** Which sections of the navigation hold edits that are in no file yet. */
import { CHECKS_DOCS, DOC_HUB } from "../doc-table.ts";
import { anyDirty, panel } from "../panel.ts";
import type { ViewId } from "../views.ts";

const anyOf = (sessions: Iterable<{ dirty: boolean }>) => [...sessions].some(({ dirty }) => dirty);

export function viewDirty(section: ViewId): boolean {
  switch (section) {
    case "overview":
      return anyDirty(["premise", "style"]);
    case "checks":
      return anyDirty(CHECKS_DOCS);
    case "outline":
      return anyDirty(["outline"]);
    case "shelf":
      return anyOf(panel.chapters.values());
    case "materials":
      return anyOf(panel.materials.values());
    case "docs":
      return anyDirty(DOC_HUB);
    default:
      return false;
  }
}
