/** The research brief among the book's materials, where the author can read it, mend it, and write his own. */
import type { BookFolder } from "../../src/platform/book/project.ts";
import { archiveReport } from "../../src/platform/book/report-archive.ts";
import { updateTextFile } from "../../src/platform/book/text-files.ts";
import { MATERIALS_DIR, RESEARCH_BRIEF_FILE } from "../../src/platform/project-layout.ts";
import { joinPath } from "../../src/platform/store-paths.ts";
import { normalizeNewlines } from "../text/lines.ts";
import {
  isResearchBriefUsable,
  parseResearchBrief,
  type ResearchBrief,
  renderResearchBrief,
  researchBriefTemplate,
} from "./research-brief.ts";

export interface ResearchBriefStatus {
  exists: boolean;
  /** It is there, but holds too few facts. */
  templateOnly: boolean;
  usable?: ResearchBrief & { path: string };
}

function fandomResearchBriefPath(book: BookFolder): string {
  return joinPath(book.root, MATERIALS_DIR, RESEARCH_BRIEF_FILE);
}

export async function fandomResearchBriefStatus(project: BookFolder): Promise<ResearchBriefStatus> {
  const path = fandomResearchBriefPath(project);
  let text: string;
  try {
    text = await project.fs.readFile(path);
  } catch {
    return { exists: false, templateOnly: false };
  }
  const brief = parseResearchBrief(text);
  if (!brief || !isResearchBriefUsable(brief.brief)) return { exists: true, templateOnly: true };
  return { exists: true, templateOnly: false, usable: { ...brief, path } };
}

/** Makes the file for an author who looks things up himself. What he has there stays. */
export async function ensureFandomResearchBrief(project: BookFolder, source: string): Promise<string> {
  const path = fandomResearchBriefPath(project);
  await updateTextFile(project.fs, path, (text) => (text.trim() ? text : researchBriefTemplate(source)));
  return path;
}

/** Saves what research found. What stands there may hold lines of the author's: it is archived first, or else stays. */
export async function saveFandomResearchBrief(
  project: BookFolder,
  brief: Omit<ResearchBrief, "savedAt">,
): Promise<{ path: string; archived: boolean }> {
  const path = fandomResearchBriefPath(project);
  const text = renderResearchBrief({ ...brief, savedAt: new Date().toISOString() });
  let archived: string | undefined;
  for (;;) {
    let previous = "";
    const written = await updateTextFile(project.fs, path, (now) => {
      previous = now;
      return now === archived || isReplaceable(now) ? text : now;
    });
    if (written === text) return { path, archived: archived !== undefined };
    if (!(await archiveReport(project, RESEARCH_BRIEF_FILE.replace(/\.md$/, ""), previous))) {
      throw new Error("原来的底稿没能归档，所以没有覆盖它");
    }
    archived = previous;
  }
}

/** There is nothing in it, or the empty form. He may have added to anything else, also to what a search has left. */
function isReplaceable(text: string): boolean {
  const brief = parseResearchBrief(text);
  return !brief || normalizeNewlines(text).trim() === researchBriefTemplate(brief.source).trim();
}
