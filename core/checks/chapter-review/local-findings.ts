/** What local rules have found in a chapter: a model need not find it again, and may see the sense behind it. */
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { checkTimeline } from "../../project/ledgers/timeline-check.ts";
import type { ChapterText } from "../../project/review/issue-occurrence.ts";
import { consistencyContext, consistencyIssues, scanChapterConsistency } from "../names/consistency.ts";
import { knownNameIssues } from "../names/known-names.ts";
import { lintOptionsFromConfig } from "../prose/lint-options.ts";
import { filterLintIssues, runStyleLint } from "../prose/style-lint.ts";

const LOCAL_ISSUE_LINES_MAX = 20;

/** For any number of chapters, of which each is looked through by itself: the whole book would take seconds. */
export function localFindings(ctx: ProjectContext, project: Project): (chapter: ChapterText) => string {
  const { entities, timeline, meta } = project;
  const names = consistencyContext(entities);
  const dismissed = [...meta.ignoredIssues, ...knownNameIssues(project)];
  const options = lintOptionsFromConfig(ctx);
  const timelineFindings = checkTimeline(timeline, { entities });
  return (chapter) => {
    const prose = filterLintIssues(runStyleLint(chapter, options), meta.ignoredIssues)
      // Too little dialogue is a matter of taste that a model would make too much of.
      .filter(({ rule, message }) => !(rule === "dialogueRatio" && message.includes("低于下限")))
      .map(({ message }) => `- [行文] ${message}`);
    const consistency = consistencyIssues(names, [scanChapterConsistency(names, chapter)], dismissed);
    const settings = consistency.map(({ kind, title, entity, message }) =>
      kind === "drift"
        ? `- [设定] 「${title}」与实体「${entity}」写法相近，疑似写法漂移或错别字`
        : `- [设定] ${message}`,
    );
    const days = timelineFindings
      .filter((finding) => finding.chapter === chapter.index)
      .map(({ message }) => `- [时间线] ${message}`);
    return [...prose, ...settings, ...days].slice(0, LOCAL_ISSUE_LINES_MAX).join("\n");
  };
}
