/** One loaded book: what every command works on. Chapter texts are not part of it; the chapter store reads them. */
import type { EntityEntry } from "../../../core/project/bible/entities.ts";
import type { Premise } from "../../../core/project/bible/premise.ts";
import type { CharacterState } from "../../../core/project/ledgers/character-state.ts";
import type { ExpectationLedger } from "../../../core/project/ledgers/expectations.ts";
import type { ForeshadowEntry } from "../../../core/project/ledgers/foreshadow-ledger.ts";
import type { RecapEntry } from "../../../core/project/ledgers/recap.ts";
import type { TimelineEvent } from "../../../core/project/ledgers/timeline.ts";
import type { VolumeSummary } from "../../../core/project/ledgers/volume-summaries.ts";
import type { Outline } from "../../../core/project/outline/outline-model.ts";
import type { ReviewChapter } from "../../../core/project/review/review-document.ts";
import type { FileStore } from "../file-store.ts";
import type { DocKind } from "../project-layout.ts";
import type { ProjectMeta } from "./project-meta.ts";

/** Where a book lives. Whoever only reads or writes its files asks for no more than this. */
export interface BookFolder {
  readonly fs: FileStore;
  /** Store path of the book's folder. */
  readonly root: string;
}

/** What is read from the book's documents; it follows their texts. */
export interface ProjectDocs {
  readonly outline: Outline;
  readonly premise: Premise;
  readonly synopsis: string;
  readonly characters: string;
  readonly world: string;
  readonly fandom: string;
  readonly foreshadow: ForeshadowEntry[];
  readonly entities: EntityEntry[];
  readonly timeline: TimelineEvent[];
  readonly state: CharacterState[];
  readonly review: ReviewChapter[];
  readonly expectations: ExpectationLedger;
  /** The style sample without its placeholder; "" when there is none. */
  readonly style: string;
}

/**
 * The open book's record is one object for all its users, and whoever writes a document updates it in place afterwards.
 * So keep the record, not its members.
 */
export interface Project extends BookFolder, ProjectDocs {
  meta: ProjectMeta;
  /** novel.json is there but is no record: the first save keeps its text aside. */
  metaCorrupt?: boolean;
  recap: RecapEntry[];
  volumeSummaries: VolumeSummary[];
  /** Every document as it stands in its file; "" for a missing one. */
  rawDocs: Record<DocKind, string>;
}
