/** Whether the book has a research brief that the next archive can be written by. */
import type { BookFolder } from "../../src/platform/book/project.ts";
import { MATERIALS_DIR, RESEARCH_BRIEF_FILE } from "../../src/platform/project-layout.ts";
import { joinPath } from "../../src/platform/store-paths.ts";
import { isResearchBriefUsable, parseResearchBrief, type ResearchBrief } from "./research-brief.ts";

export interface ResearchBriefStatus {
  exists: boolean;
  /** It is there, but holds too few facts. */
  templateOnly: boolean;
  usable?: ResearchBrief & { path: string };
}

export function fandomResearchBriefPath(book: BookFolder): string {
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
