/** What can be borrowed from a benchmark book, kept as a template that an outline can begin from. */

import type { Project } from "../../../src/platform/book/project.ts";
import { writeTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { TEARDOWN_REPORT_FILE, TEMPLATES_DIR } from "../../../src/platform/project-layout.ts";
import { childPath, joinPath } from "../../../src/platform/store-paths.ts";
import { borrowableStructures, renderOpeningTemplate } from "../../project/review/teardown-report.ts";
import { sanitizeBenchmarkName } from "../../project/review/teardown-text.ts";
import { benchmarkFilePath } from "./benchmark-files.ts";
import { compareWithFile } from "./compare-with-file.ts";

/**
 * Asks twice, whether to keep a template and under what name, and leaves without a message if
 * either is declined. The text is rendered from the saved report, with no further request to a
 * model.
 */
export async function offerOpeningTemplate(
  ctx: ProjectContext,
  project: Project,
  bookTitle: string,
  reportText: string,
): Promise<void> {
  const { notify, interaction } = ctx.adapter;
  const structures = borrowableStructures(reportText);
  // Without structures to borrow there is nothing to ask about.
  if (structures.length === 0) return;
  const answer = await interaction.confirm("把报告中的「可借鉴结构」沉淀为开局模板？", ["沉淀为模板", "跳过"]);
  // The answer is the text of the button, so this string must equal the one offered above.
  if (answer !== "沉淀为模板") return;
  const typed = await interaction.input("模板文件名（materials/templates/ 下）", `${bookTitle}-开局模板`);
  if (!typed?.trim()) return;

  // The typed name becomes a file name and also stands in the template, so both use the sanitized
  // form.
  const templateName = sanitizeBenchmarkName(typed);
  const reportPath = benchmarkFilePath(bookTitle, TEARDOWN_REPORT_FILE);
  const text = renderOpeningTemplate({ templateName, bookTitle, reportPath, structures });
  const file = `${templateName}.md`;
  const path = childPath(joinPath(project.root, TEMPLATES_DIR), file);
  const present = await readTextForUpdate(project.fs, path);
  // The comparison opens when the present file has other text. A missing, empty or identical one
  // is written straight away.
  if (present && present !== text) {
    // No other version can be generated, since the same report gives the same template.
    const request = { label: "开局模板", modified: text, canRegenerate: false } as const;
    if ((await compareWithFile(ctx, path, request)) !== "accept") {
      notify.info("已放弃沉淀，模板保持不变。");
      return;
    }
  }
  await writeTextFile(project.fs, path, text);
  notifyProjectChanged();
  notify.info(`已沉淀开局模板：${joinPath(TEMPLATES_DIR, file)}`);
}
