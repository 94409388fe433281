/** What the market can teach the plan of a new book: the author's teardown notes, and his pattern library. */
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { paradigmReferenceSection } from "../../market/paradigm/paradigm-files.ts";
import { failureClause } from "../../text/failure-text.ts";
import { readTeardownNotes } from "./market-notes-file.ts";
import { buildMarketReference } from "./market-reference.ts";

const PARADIGM_ENTRIES = 6;
const PARADIGM_LENGTH = 400;

/** Tells the author what was taken into the request, and why nothing was; `task` names what goes on without it. */
export async function loadPlotReference(ctx: ProjectContext, project: Project, task: "大纲" | "主线"): Promise<string> {
  const { notify } = ctx.adapter;
  const { genre } = project.premise;
  try {
    const market = buildMarketReference(await readTeardownNotes(project), genre);
    const paradigm = await paradigmReferenceSection(project.fs, {
      genre,
      limit: PARADIGM_ENTRIES,
      maxChars: PARADIGM_LENGTH,
    });
    const text = [market.text, paradigm].filter(Boolean).join("\n\n");
    if (market.reportCount > 0) {
      notify.info(`已参考最近 ${market.reportCount} 份拆书报告的市场结构信号（删除素材箱里的拆书报告即可关闭）。`);
    } else if (text) {
      const entries = paradigm.split("\n").filter((line) => line.startsWith("- ")).length;
      notify.info(`已参考范式库（${entries} 条跨书沉淀）。`);
    }
    return text;
  } catch (error) {
    notify.warn(`市场情节参考读取失败，本次不注入：${failureClause(error)}（${task}生成照常）`);
    return "";
  }
}
