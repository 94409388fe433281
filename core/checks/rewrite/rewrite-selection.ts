/** Rewrites a passage that the author has marked. Nothing else of the file changes. */
import { changeChapterText, chapterInfoFromPath } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { bookPath, readProjectFile, updateTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { DOC_FILES, isDocKind, PRESETS_FILE } from "../../../src/platform/project-layout.ts";
import { runCandidates } from "../../ai/candidates/run-candidates.ts";
import { withProject } from "../../ai/command-kit.ts";
import type { CandidatePanelFactory } from "../../ai/host-registry.ts";
import { reportAdoptedTruncated } from "../../ai/task-reports.ts";
import { parseCustomPresets } from "../../craft/rewrite/custom-presets.ts";
import { BUILTIN_REWRITE_FLAVORS, mergeRewriteFlavors, rewriteMaxTokens } from "../../craft/rewrite/rewrite-flavors.ts";
import { stripChapterIdMarker } from "../../project/outline/chapter-id.ts";
import { recordWritingDelta } from "../../project/stats/writing-stats-file.ts";
import { rewrittenProse } from "../../text/generated-document.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { countWords, cutToLength } from "../../text/word-count.ts";
import { promptForPassage } from "../passage-canon.ts";
import { pickRewriteAction, type RewriteAction } from "./rewrite-menu.ts";
import { buildRewritePrompt, surroundingOf } from "./rewrite-prompt.ts";

const EXCERPT_LENGTH = 40;

/** By offsets in the file's text, the line with a chapter's id included. */
export interface RewriteSelection {
  /** Book-relative path. */
  file: string;
  text: string;
  start: number;
  end: number;
}

/** Takes no lock: the author may go on writing, so the passage is looked at again before it is replaced. */
export async function runRewriteSelection(
  ctx: ProjectContext,
  openCandidates: CandidatePanelFactory,
  selection: RewriteSelection | undefined,
  action?: RewriteAction,
  { compactMenu = false }: { compactMenu?: boolean } = {},
): Promise<void> {
  if (!selection?.text.trim()) {
    ctx.adapter.notify.warn("请先选中要改写的文字。");
    return;
  }
  await withProject(ctx, async (project) => {
    const text = await readProjectFile(project, selection.file);
    if (!holds(text, selection)) {
      ctx.adapter.notify.warn("选区定位已失效（文件在你选择后被改动过），请重新选择。");
      return;
    }
    const chosen = action ?? (await pickAction(ctx, project, selection, compactMenu));
    if (chosen) await rewrite(ctx, openCandidates, project, selection, text, chosen);
  });
}

function holds(text: string, { start, end, text: selected }: RewriteSelection): boolean {
  return text.slice(start, end) === selected;
}

async function pickAction(
  ctx: ProjectContext,
  project: Project,
  { text }: RewriteSelection,
  compactMenu: boolean,
): Promise<RewriteAction | undefined> {
  const presets = parseCustomPresets(await readProjectFile(project, PRESETS_FILE));
  const flavors = mergeRewriteFlavors(BUILTIN_REWRITE_FLAVORS, presets);
  const excerpt = cutToLength(collapseBlanks(stripChapterIdMarker(text)), EXCERPT_LENGTH);
  return pickRewriteAction(ctx, flavors, project, compactMenu, excerpt);
}

async function rewrite(
  ctx: ProjectContext,
  openCandidates: CandidatePanelFactory,
  project: Project,
  selection: RewriteSelection,
  fileText: string,
  { mode, instruction, label }: RewriteAction,
): Promise<void> {
  const { notify } = ctx.adapter;
  const { start, end, file } = selection;
  const isChapter = chapterInfoFromPath(project, bookPath(project, file), fileText) !== undefined;
  const withoutId = (text: string) => (isChapter ? stripChapterIdMarker(text) : text);
  const selectedText = withoutId(selection.text);
  const surrounding = surroundingOf(withoutId(fileText.slice(0, start)), fileText.slice(end));
  const { before, after } = surrounding;
  let isReplaced = false;
  const chosen = await runCandidates(ctx, openCandidates, {
    ...promptForPassage(ctx, project, { text: [before, selectedText, after].join("\n") }, (persona, settingCards) =>
      buildRewritePrompt({ ...persona, selectedText, mode, instruction, surrounding, settingCards }),
    ),
    label,
    category: "选区改写",
    original: selection.text,
    guard: { ...surrounding, names: project.entities.flatMap(({ title, aliases }) => [title, ...aliases]) },
    maxTokens: rewriteMaxTokens(mode, estimateTokens(selection.text)),
    save: async ({ text }) => {
      isReplaced = await replacePassage(
        project,
        selection,
        inPlaceOf(selectedText, rewrittenProse(text, selectedText)),
      );
      if (!isReplaced) notify.warn("选中区域在你确认期间被改动过。为避免误改，本次改写没有写入。");
      return isReplaced;
    },
  });
  if (!chosen || !isReplaced) return;
  notifyProjectChanged();
  await recordWritingDelta(
    project,
    countWords(rewrittenProse(chosen.text, selectedText)) - countWords(selectedText),
    "ai",
  );
  notify.info(`${label}完成。`);
  reportAdoptedTruncated(ctx, chosen.truncated);
}

/** The blanks at both ends part the passage from its neighbours. */
function inPlaceOf(passage: string, rewritten: string): string {
  const start = passage.length - passage.trimStart().length;
  return passage.slice(0, start) + rewritten + passage.slice(passage.trimEnd().length);
}

/** False when the file no longer holds the passage: then nothing is written. */
async function replacePassage(project: Project, selection: RewriteSelection, passage: string): Promise<boolean> {
  const { file, start, end } = selection;
  const path = bookPath(project, file);
  let isHeld = false;
  const replace = (text: string) => {
    isHeld = holds(text, selection);
    return isHeld ? text.slice(0, start) + passage + text.slice(end) : text;
  };
  const chapter = chapterInfoFromPath(project, path, await readProjectFile(project, file));
  const kind = Object.keys(DOC_FILES).find((candidate) => isDocKind(candidate) && DOC_FILES[candidate] === file);
  if (chapter) await changeChapterText(project, { ...chapter, path, content: "" }, replace, "ai");
  else if (isDocKind(kind)) await updateProjectDoc(project, kind, replace);
  else await updateTextFile(project.fs, path, replace);
  return isHeld;
}
