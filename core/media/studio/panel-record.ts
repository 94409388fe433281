/** What the workbench's page holds: the book as the host describes it, the texts that are open, and what is shown. */
import type { DocKind, StudioDrafts, StudioState } from "../../studio/studio-protocol.ts";
import type { ChapterSession, EditKind, EditSession, MaterialSession } from "./editing/edit-session.ts";
import type { ViewId } from "./views.ts";

interface ShelfFilter {
  query: string;
  onlyUnwritten: boolean;
  /** Places of folded volumes, from "0". */
  collapsed: Set<string>;
}

/** A save that met another text in the file. */
interface SaveConflict {
  kind: EditKind;
  session: EditSession;
  serverText: string;
}

export interface PanelRecord {
  /** Nothing before the first state. */
  state: StudioState | undefined;
  view: ViewId;
  /** The document was opened from the list of settings, and back leads there. */
  docsReturn: boolean;
  docs: Map<DocKind, EditSession>;
  /** The document that was opened last for editing. */
  editedDoc: DocKind | undefined;
  /** By `chapterKey`, the one opened last at the end. */
  chapters: Map<string, ChapterSession>;
  chapter: ChapterSession | undefined;
  /** The chapter shown last; 0 for none. */
  chapterIndex: number;
  /** By `materialKey`. */
  materials: Map<string, MaterialSession>;
  material: MaterialSession | undefined;
  materialQuery: string;
  /** What is typed for the next entry of the inbox. */
  idea: string;
  shelf: ShelfFilter;
  charactersTab: "doc" | "graph";
  conflict: SaveConflict | undefined;
  /** Texts that he has given up, by request, until they are among their chapters' versions. */
  dropped: Map<string, StudioDrafts["chapters"][number]>;
  /** The premise is being edited as text instead of in its form. */
  premiseAsText: boolean;
  /** Where to go once the premise is saved. */
  leaveTarget: ViewId | undefined;
  /** Done by the first state that comes: a chapter to open again, a document to open for editing. */
  restoreChapter: number | undefined;
  /** Where he was in that chapter's text. */
  restorePlace: number | undefined;
  autoEdit: DocKind | undefined;
}

export function newPanelRecord(): PanelRecord {
  return {
    state: undefined,
    view: "overview",
    docsReturn: false,
    docs: new Map(),
    editedDoc: undefined,
    chapters: new Map(),
    chapter: undefined,
    chapterIndex: 0,
    materials: new Map(),
    material: undefined,
    materialQuery: "",
    idea: "",
    shelf: { query: "", onlyUnwritten: false, collapsed: new Set() },
    charactersTab: "doc",
    conflict: undefined,
    dropped: new Map(),
    premiseAsText: false,
    leaveTarget: undefined,
    restoreChapter: undefined,
    restorePlace: undefined,
    autoEdit: undefined,
  };
}
