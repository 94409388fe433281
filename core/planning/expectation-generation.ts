/** Generates the ledger of reader expectations from the story line, and shows the studio how it stands. */

import { writtenChapterIndexes } from "../../src/platform/book/chapter-store.ts";
import type { Project } from "../../src/platform/book/project.ts";
import { docPath } from "../../src/platform/book/project-docs.ts";
import { readTextForUpdate } from "../../src/platform/file-store.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { requireSynopsis, withProject } from "../ai/command-kit.ts";
import { CANON_MAX_TOKENS, runExtractionFlow } from "../ai/generation/document-generation.ts";
import { buildExpectationSeedPrompt } from "../craft/prompts/ledger-seeds.ts";
import {
  checkExpectations,
  EXPECTATION_COLUMNS,
  EXPECTATION_LEDGER_NAME,
  type ExpectationCard,
  formatExpectationCheckSection,
  hasExpectationEntries,
  TITLE_COLUMN,
  volumeHookBriefs,
} from "../project/ledgers/expectations.ts";
import { formatRecapLines, toldWithinRequest } from "../project/ledgers/recap.ts";
import { isPlaceholderOutline, outlineChapters } from "../project/outline/outline-model.ts";
import { followOutlineText } from "../project/restructure/follow-outline-text.ts";
import { tidyReply, withoutBold } from "../text/generated-document.ts";
import { splitLines } from "../text/lines.ts";
import { withoutTables } from "../text/reply-tables.ts";

/** Null without entries. Whoever knows the last written chapter passes it, which saves a listing of all chapters. */
export async function buildExpectationCard(project: Project, currentChapter?: number): Promise<ExpectationCard | null> {
  const ledger = project.expectations;
  if (!ledger.present || ledger.entries.length === 0) return null;
  const chapter = currentChapter ?? Math.max(0, ...(await writtenChapterIndexes(project)));
  const check = checkExpectations(ledger, chapter);
  const { present, ...figures } = check;
  return { ...figures, currentChapter: chapter, summary: formatExpectationCheckSection(check) };
}

/** True when a new ledger was written. */
export async function generateExpectations(ctx: ProjectContext): Promise<boolean> {
  const written = await withProject(ctx, async (project) => {
    if (!(await requireSynopsis(ctx, project, "生成期待线"))) return false;
    if (!(await followOutlineText(ctx, project))) return false;
    const current = await readTextForUpdate(project.fs, docPath(project, "expectations"));
    return runExtractionFlow(ctx, project, {
      kind: "expectations",
      label: "生成期待线",
      rawName: "expectations",
      current,
      ...(hasExpectationEntries(current) && {
        confirmOverwrite:
          "期待线台账已有条目，继续会重新从主线与卷末钩子生成整份台账（可在 diff 中拒绝，拒绝则原文件不变）。",
      }),
      buildPrompt: () =>
        buildExpectationSeedPrompt(
          project.synopsis,
          volumeHookBriefs(project),
          plannedChapters(project),
          formatRecapLines(toldWithinRequest(project)),
        ),
      normalize: expectationLedgerOf,
      maxTokens: CANON_MAX_TOKENS,
      gate: {
        validate: () => [],
        isEmpty: (text) => !hasExpectationEntries(text),
        emptyReason: "没有解析出任何期待线条目",
        message: (reason, path) => `生成的期待线台账不合规（${reason}），原始输出已存为 ${path}，台账未更新。`,
      },
      successMessage: "期待线台账已生成，可在检查中心看体检结果。",
    });
  });
  return written === true;
}

/** A new book's outline holds one placeholder chapter, which says nothing about the book's length. */
function plannedChapters({ outline, premise }: Project): number {
  return isPlaceholderOutline(outline) ? premise.chapterCount : outlineChapters(outline).length;
}

/** The ledger alone, under its title and in its columns: whoever reads it goes by their places. */
export function expectationLedgerOf(reply: string): string {
  const lines = splitLines(withoutBold(tidyReply(reply)));
  const start = lines.findIndex((line) => /^[#|]/.test(line));
  const end = lines.findLastIndex((line) => line.startsWith("|"));
  const text = lines.slice(Math.max(0, start), end < 0 ? undefined : end + 1).join("\n");
  const table = text.replace(/\s/g, "").includes(`|${EXPECTATION_COLUMNS.join("|")}|`) ? text : inOurColumns(text);
  return table.includes(EXPECTATION_LEDGER_NAME) ? `${table}\n` : `# ${EXPECTATION_LEDGER_NAME}\n\n${table}\n`;
}

function inOurColumns(text: string): string {
  const row = (cells: readonly string[]) => `| ${cells.join(" | ")} |`;
  const entries: string[] = [];
  const around = withoutTables(text, (cells) => {
    const textOf = (column: string) => cells.find(({ label }) => label === column)?.value ?? "";
    if (textOf(TITLE_COLUMN)) entries.push(row(EXPECTATION_COLUMNS.map(textOf)));
    return [];
  });
  if (entries.length === 0) return text;
  return [around.trim(), "", row(EXPECTATION_COLUMNS), row(EXPECTATION_COLUMNS.map(() => "---")), ...entries]
    .join("\n")
    .trim();
}
