/** What panels remember across page lives. The studio keeps one state per book, every other panel one for all books. */
import { DOC_KIND_VIEW } from "../../core/studio/studio-protocol.ts";
import type { PageStorage } from "../platform/platform-adapter.ts";
import type { DocKind } from "../platform/project-layout.ts";
import type { PanelId } from "./panel-ids.ts";

export function panelStateKey(id: PanelId, root: string | undefined): string {
  return id === "studio" ? `novel.panelState:studio:${root ?? ""}` : `novel.panelState:${id}`;
}

/** The saved state, or undefined when there is none that can be read. */
export function readPanelState(storage: PageStorage, id: PanelId, root: string | undefined): unknown {
  try {
    return JSON.parse(storage.getItem(panelStateKey(id, root)) ?? "null") ?? undefined;
  } catch {
    return undefined;
  }
}

/**
 * A state that finds no room is not kept, and the one before it goes: its older text would pass for the author's latest,
 * and win over the drafts that the book has of it.
 */
export function writePanelState(storage: PageStorage, id: PanelId, root: string | undefined, state: unknown): void {
  const key = panelStateKey(id, root);
  const text = JSON.stringify(state) ?? "null";
  try {
    // Pages save their state on every step, mostly unchanged, and a studio's state can hold a whole outline.
    if (storage.getItem(key) !== text) storage.setItem(key, text);
  } catch {
    removePanelState(storage, id, root);
  }
}

export function removePanelState(storage: PageStorage, id: PanelId, root: string | undefined): void {
  try {
    storage.removeItem(panelStateKey(id, root));
  } catch {}
}

/** Lets a studio page that is still to be built open on the view that holds the document, and names that view. */
export function focusStudioView(storage: PageStorage, root: string | undefined, kind: DocKind): string {
  const view = DOC_KIND_VIEW[kind];
  changeStudioState(storage, root, { view });
  return view;
}

/** The same, with the document in edit mode. */
export function requestStudioAutoEdit(storage: PageStorage, root: string | undefined, kind: DocKind): void {
  changeStudioState(storage, root, { view: DOC_KIND_VIEW[kind], autoEdit: kind });
}

function changeStudioState(storage: PageStorage, root: string | undefined, change: object): void {
  const state = readPanelState(storage, "studio", root);
  writePanelState(storage, "studio", root, { ...(typeof state === "object" ? state : {}), ...change });
}
