import type { RestructurePlan } from "./restructure-plan.ts";

/** What a committed change of structure tells its caller; the studio passes it on as it is. */
export interface StructureSummary {
  moved: { id: string; oldIndex: number; newIndex: number }[];
  droppedIds: string[];
  inserted: { id: string; index: number }[];
  /** How far the settings have been read back from the text, before and after. */
  cursor: { from: number; to: number };
  warnings: string[];
}

export function summarizeRestructure(plan: RestructurePlan): StructureSummary {
  const { positionMap, droppedIds, inserted, cursor, warnings } = plan;
  return {
    moved: positionMap.filter(({ oldIndex, newIndex }) => oldIndex !== newIndex),
    droppedIds,
    inserted,
    cursor,
    warnings,
  };
}
