/** Puts one of the reports on the book into the clipboard, for another tool or another reader. */
import { readProjectDoc } from "../../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { DOC_FILES, type DocKind } from "../../../src/platform/project-layout.ts";
import { withProject } from "../../ai/command-kit.ts";

const COPYABLE_REPORTS = new Map<string, { kind: DocKind; name: string }>([
  ["contractReview", { kind: "contractReview", name: "签约评估报告" }],
  ["outlineReview", { kind: "outlineReview", name: "大纲评审报告" }],
  ["synopsisReview", { kind: "synopsisReview", name: "主线评审报告" }],
  ["canonDeviation", { kind: "canonDeviation", name: "主线偏差报告" }],
]);

export async function copyBookReport(
  ctx: ProjectContext,
  { reportKind = "" }: { reportKind?: string | undefined } = {},
): Promise<void> {
  const { notify, interaction } = ctx.adapter;
  await withProject(ctx, async (project) => {
    const report = COPYABLE_REPORTS.get(reportKind);
    if (!report) {
      notify.warn("未指定要复制的报告。");
      return;
    }
    const label = `${report.name}（${DOC_FILES[report.kind]}）`;
    const text = await readProjectDoc(project, report.kind);
    if (!text.trim()) {
      notify.warn(`还没有${label}，请先跑一次对应体检。`);
      return;
    }
    await interaction.copyText(text);
    notify.info(`已复制${label}全文（${text.length} 字）到剪贴板。`);
  });
}
