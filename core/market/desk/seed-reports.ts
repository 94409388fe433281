/** Teardown reports that stand among the materials come into the pool again, without another search. */

import { listAllMaterials, listGlobalMaterials, type MaterialItem } from "../../../src/platform/book/materials.ts";
import { savedReportTitle, TEARDOWN_REPORT_NAME_RE } from "../web-teardown/saved-report.ts";
import { extractTeardownInsight } from "../web-teardown/teardown-insight.ts";
import type { RankscanWork } from "./rankscan-work.ts";

/** All materials that the workspace can see. */
export function workspaceMaterials({ ctx, root }: Pick<RankscanWork, "ctx" | "root">): Promise<MaterialItem[]> {
  const { fs } = ctx.adapter;
  return root === undefined ? listGlobalMaterials(fs) : listAllMaterials({ fs, root });
}

/** The title of the book that a stored report is about; nothing for any other material, and for a mere preview. */
export function reportedTitle({ name, text, benchmark, benchmarkDoc }: MaterialItem): string | undefined {
  if (!text.trim() || benchmarkDoc) return undefined;
  if (benchmark) return benchmark;
  return TEARDOWN_REPORT_NAME_RE.test(name) ? savedReportTitle(name, text) : undefined;
}

/** Takes the named materials into the pool; answers how many came. */
export async function seedReportsFromMaterials(work: RankscanWork, names: readonly string[]): Promise<number> {
  const materials = await workspaceMaterials(work);
  let count = 0;
  for (const name of names) {
    const material = materials.find((item) => item.name === name);
    const title = material && reportedTitle(material);
    if (!title || work.pool.some((report) => report.title === title)) continue;
    const { text } = material;
    work.reportSeq++;
    work.pool.push({
      id: `seed-${work.reportSeq}`,
      title,
      text,
      entry: { title },
      insight: extractTeardownInsight(text, title),
      saved: true,
      truncated: false,
      incomplete: false,
    });
    count++;
  }
  if (count === 0) return 0;
  work.panel.setReports(work.pool);
  work.saveSession();
  return count;
}
