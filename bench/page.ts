/** The page in which rows are measured; `run.ts` drives it from outside. */
import { measure } from "./measure.ts";
import type { Measure, Row } from "./row.ts";

/** A page loads only the rows that it measures: with all of the program in it, every visit would begin slowly. */
const FILES = import.meta.glob<Record<string, readonly Row[]>>("./rows/*.ts");

export type RowFacts = Omit<Row, "prepare">;
export type ListedRow = RowFacts & { file: string };

export interface MeasureRequest {
  file: string;
  id: string;
  chapters: number;
  /** Findings and comparisons, some of which take longer than the work itself. */
  withNotes: boolean;
}

export interface BenchPage {
  listRows(): Promise<ListedRow[]>;
  measure(request: MeasureRequest): Promise<Measure>;
}

async function rowsOf(file: string): Promise<Row[]> {
  return Object.values((await FILES[file]?.()) ?? {}).flat();
}

const page: BenchPage = {
  async listRows() {
    const lists = Object.keys(FILES).map(async (file) =>
      (await rowsOf(file)).map(({ prepare: _, ...facts }) => ({ ...facts, file })),
    );
    return (await Promise.all(lists)).flat();
  },
  async measure({ file, id, chapters, withNotes }) {
    const row = (await rowsOf(file)).find((candidate) => candidate.id === id);
    if (!row) throw new Error(`There is no row ${id}.`);
    const { findings, rivals, ...work } = await row.prepare(chapters);
    return measure(withNotes ? { ...work, findings, rivals } : work);
  },
};

Object.assign(globalThis, { bench: page });
