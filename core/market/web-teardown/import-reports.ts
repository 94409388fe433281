/** Brings stored reports back into the pool: the author picks them, and no search is paid for. */

import { formatLlmError } from "../../ai/llm-errors.ts";
import { formatThousands } from "../../text/number-format.ts";
import type { RankscanWork } from "../desk/rankscan-work.ts";
import { reportedTitle, seedReportsFromMaterials, workspaceMaterials } from "../desk/seed-reports.ts";

const IMPORT_CANDIDATE_LIMIT = 30;
const IMPORT_LIMIT = 6;

interface Candidate {
  name: string;
  label: string;
}

export async function importReportsFromMaterials(work: RankscanWork): Promise<void> {
  const { panel } = work;
  try {
    const candidates = await listCandidates(work);
    if (candidates.length === 0) {
      panel.setStitchNotice(
        work.pool.length > 0
          ? "素材箱里的拆书报告都已经在本轮报告池里了；要读新的一本，先拆它并存进素材箱。"
          : "素材箱里还没有拆书报告：拆完一本后点「存入素材箱」，之后随时能在这里带回来。",
      );
      return;
    }
    const chosen = await choose(work, candidates);
    if (chosen.length === 0) {
      panel.setStitchNotice("已取消导入，报告池没有变动。");
      return;
    }
    const count = await seedReportsFromMaterials(
      work,
      chosen.slice(0, IMPORT_LIMIT).map(({ name }) => name),
    );
    const outcome =
      count > 0
        ? `已从素材箱补进 ${count} 份拆书报告：选主/辅参考后生成故事引擎。`
        : "这几份报告没读到正文（可能已被清空或删除），换个文件再试。";
    const isOver = chosen.length > IMPORT_LIMIT;
    panel.setStitchNotice(
      isOver ? `一次最多带 ${IMPORT_LIMIT} 份：先按前 ${IMPORT_LIMIT} 份生成引擎，其余下轮再带。${outcome}` : outcome,
    );
  } catch (error) {
    panel.setStitchError(`导入素材箱报告失败：${formatLlmError(error)}`);
  }
}

/** Newest first, each title once. */
async function listCandidates(work: RankscanWork): Promise<Candidate[]> {
  const taken = new Set(work.pool.map(({ title }) => title));
  const candidates: Candidate[] = [];
  for (const material of (await workspaceMaterials(work)).sort((a, b) => b.mtime - a.mtime)) {
    const title = reportedTitle(material);
    if (!title || taken.has(title)) continue;
    taken.add(title);
    const words = material.words > 0 ? ` · ${formatThousands(material.words)} 字` : "";
    candidates.push({ name: material.name, label: title + words });
  }
  return candidates.slice(0, IMPORT_CANDIDATE_LIMIT);
}

async function choose({ ctx }: RankscanWork, candidates: readonly Candidate[]): Promise<readonly Candidate[]> {
  if (candidates.length === 1) return candidates;
  const question = `素材箱里有 ${candidates.length} 份拆书报告：勾选要带进选题开发的（最多 ${IMPORT_LIMIT} 份，不花检索调用）`;
  const labels = candidates.map(({ label }) => label);
  const ticked = (await ctx.adapter.interaction.pickMany(labels, question)) ?? [];
  return candidates.filter(({ label }) => ticked.includes(label));
}
