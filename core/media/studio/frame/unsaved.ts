/** Where there are edits that are in no file yet. */
import { html } from "../../../text/markup.ts";
import { CHECKS_DOCS, DOC_HUB } from "../doc-table.ts";
import { anyDirty, panel } from "../panel.ts";
import type { ViewId } from "../views.ts";

/**
 * The dot alone says nothing to a screen reader, so it is given the role of an image with a name.
 */
export const UNSAVED_MARK = html`<span class="nav-dirty" role="img" aria-label="有未保存修改" title="有未保存修改">●</span>`;

/**
 * False for no sessions. The spread is needed because a map's values() is an iterator, not an
 * array.
 */
const anyOf = (sessions: Iterable<{ dirty: boolean }>) => [...sessions].some(({ dirty }) => dirty);

/** Of a section of the navigation. */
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
    // Other views, single hub documents among them, carry no mark here.
    default:
      return false;
  }
}
