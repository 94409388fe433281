/** The page in which rows are measured; `run.ts` drives it from outside. */
import { measure } from "./measure.ts";
import type { Measure, Row } from "./row.ts";
import { BIBLE_ROWS } from "./rows/bible.ts";
import { CHAPTER_ROWS } from "./rows/chapters.ts";
import { CHECK_ROWS } from "./rows/checks.ts";
import { DESK_ROWS } from "./rows/desk.ts";
import { EXPORT_ROWS } from "./rows/export.ts";
import { FANDOM_ROWS } from "./rows/fandom.ts";
import { LIBRARY_ROWS } from "./rows/library.ts";
import { MARKET_ROWS } from "./rows/market.ts";
import { MOVE_ROWS } from "./rows/moves.ts";
import { PLANNING_ROWS } from "./rows/planning.ts";
import { PROOFREAD_ROWS } from "./rows/proofread.ts";
import { REVIEW_ROWS } from "./rows/reviews.ts";
import { SCREEN_ROWS } from "./rows/screen.ts";
import { SEARCH_ROWS } from "./rows/search.ts";
import { STUDIO_ROWS } from "./rows/studio.ts";
import { TEXT_ROWS } from "./rows/texts.ts";
import { TOPIC_ROWS } from "./rows/topic.ts";
import { WORKBENCH_ROWS } from "./rows/workbench.ts";

const rows: readonly Row[] = [
  ...LIBRARY_ROWS,
  ...MOVE_ROWS,
  ...CHAPTER_ROWS,
  ...CHECK_ROWS,
  ...REVIEW_ROWS,
  ...BIBLE_ROWS,
  ...FANDOM_ROWS,
  ...PLANNING_ROWS,
  ...MARKET_ROWS,
  ...TOPIC_ROWS,
  ...DESK_ROWS,
  ...TEXT_ROWS,
  ...SCREEN_ROWS,
  ...SEARCH_ROWS,
  ...EXPORT_ROWS,
  ...PROOFREAD_ROWS,
  ...STUDIO_ROWS,
  ...WORKBENCH_ROWS,
];

export type RowFacts = Omit<Row, "prepare">;

export interface MeasureRequest {
  id: string;
  chapters: number;
  /** Findings and comparisons, some of which take longer than the work itself. */
  withNotes: boolean;
}

export interface BenchPage {
  rows: RowFacts[];
  measure(request: MeasureRequest): Promise<Measure>;
}

const page: BenchPage = {
  rows: rows.map(({ prepare: _, ...facts }) => facts),
  async measure({ id, chapters, withNotes }) {
    const row = rows.find((candidate) => candidate.id === id);
    if (!row) throw new Error(`There is no row ${id}.`);
    const { findings, rivals, ...work } = await row.prepare(chapters);
    return measure(withNotes ? { ...work, findings, rivals } : work);
  },
};

Object.assign(globalThis, { bench: page });
