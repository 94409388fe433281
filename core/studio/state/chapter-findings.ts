/**
 * What the device finds in the chapters by itself. To look through a long book for the first time takes a phone half a
 * minute, and the author came to write: he is shown his book at once, and the findings when they are there.
 */
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { APPEARANCE_WARN_AFTER } from "../../checks/names/appearances.ts";
import { knowledgeCheckReport } from "../../project/knowledge/knowledge-report.ts";
import { readKnowledgeLedger } from "../../project/knowledge/ledger-file.ts";
import type { ChapterText } from "../../project/review/issue-occurrence.ts";
import { FINDINGS_MAX, type StudioState, type TermState } from "../state-protocol.ts";
import { type CheckSections, checkSections } from "./check-sections.ts";
import { noFindings } from "./findings.ts";

type ChapterFindings = CheckSections & Pick<StudioState, "knowledge" | "chaptersRead" | "chaptersChecked">;

/** Most books are through by then. */
const PATIENCE_MS = 300;

const checkedBooks = new WeakSet<Project>();

/** `onChecked` is for who doesn't want to wait: it is called when there is more to be had. */
export async function chapterFindings(
  ctx: ProjectContext,
  project: Project,
  chapters: readonly ChapterText[],
  current: number,
  onChecked?: () => void,
): Promise<ChapterFindings> {
  const all = findAll(ctx, project, chapters, current);
  if (!onChecked || checkedBooks.has(project)) return all;
  const patience = new Promise<undefined>((resolve) => setTimeout(resolve, PATIENCE_MS));
  const inTime = await Promise.race([all, patience]);
  if (inTime) return inTime;
  all.then(onChecked, (error) => console.warn("[studio] chapters not checked", error));
  return { ...noChapterFindings(), chaptersChecked: false };
}

async function findAll(
  ctx: ProjectContext,
  project: Project,
  chapters: readonly ChapterText[],
  current: number,
): Promise<ChapterFindings> {
  const [sections, knowledge] = await Promise.all([
    checkSections(ctx, project, chapters, current),
    readKnowledgeLedger(project.fs, project.root).then((ledger) => knowledgeCheckReport(project, chapters, ledger)),
  ]);
  checkedBooks.add(project);
  const { issues } = knowledge;
  return {
    ...sections,
    knowledge: { ...knowledge, issues: issues.slice(0, FINDINGS_MAX), total: issues.length },
    chaptersRead: true,
    chaptersChecked: true,
  };
}

const noTerms = (): TermState => ({
  ...noFindings("error", "warn"),
  counts: { mustFix: 0, warn: 0, whitelist: 0, globalTerms: 0 },
});

export const noChapterFindings = (): ChapterFindings => ({
  chaptersRead: true,
  chaptersChecked: true,
  consistency: { ...noFindings("warning", "info"), entityCount: 0 },
  lint: noFindings("warning", "info"),
  pacing: { ...noFindings("warning", "info"), hasBeats: false },
  profanity: noTerms(),
  cliche: noTerms(),
  degeneration: noFindings("blocking", "advisory"),
  phrase: { ...noFindings("blocking", "advisory"), whitelistCount: 0 },
  appearances: { characters: [], warnings: [], warnAfter: APPEARANCE_WARN_AFTER, currentIndex: 0 },
  contentSig: 0,
  knowledge: { issues: [], ignored: [], registeredChapters: 0, knownCount: 0, unknownCount: 0, total: 0 },
});
