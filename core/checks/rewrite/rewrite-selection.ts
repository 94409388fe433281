/** Rewrites a passage that the author has marked. Nothing else of the file changes. */
import { changeChapterText, chapterInfoFromPath } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { bookPath, readProjectFile, updateTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { DOC_FILES, isDocKind, PRESETS_FILE } from "../../../src/platform/project-layout.ts";
import { showAsSaved } from "../../ai/candidates/changed-panel.ts";
import { runCandidates } from "../../ai/candidates/run-candidates.ts";
import { withProject } from "../../ai/command-kit.ts";
import type { CandidatePanelFactory } from "../../ai/host-registry.ts";
import { reportAdoptedTruncated } from "../../ai/task-reports.ts";
import { confirmPassage } from "../../chapters/degeneration-gate.ts";
import { parseCustomPresets } from "../../craft/rewrite/custom-presets.ts";
import { BUILTIN_REWRITE_FLAVORS, mergeRewriteFlavors, rewriteMaxTokens } from "../../craft/rewrite/rewrite-flavors.ts";
import { stripChapterIdMarker } from "../../project/outline/chapter-id.ts";
import { recordWritingDelta } from "../../project/stats/writing-stats-file.ts";
import { rewrittenProse } from "../../text/generated-prose.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { withLayoutOf } from "../../text/paragraph-indent.ts";
import { SENTENCE_END_MARKS, splitSentences } from "../../text/sentences.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { countWords, truncateWithEllipsis } from "../../text/word-count.ts";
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
  const excerpt = truncateWithEllipsis(collapseBlanks(stripChapterIdMarker(text)), EXCERPT_LENGTH);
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
  const chapter = chapterInfoFromPath(project, bookPath(project, file), fileText);
  const isChapter = chapter !== undefined;
  const withoutId = (text: string) => (isChapter ? stripChapterIdMarker(text) : text);
  const selectedText = withoutId(selection.text);
  const surrounding = surroundingOf(withoutId(fileText.slice(0, start)), fileText.slice(end));
  const { before, after } = surrounding;
  const neighbours = [fileText.slice(0, start), fileText.slice(end)] as const;
  // Their first one shows its indent, wherever he has begun to mark.
  const lines = withoutId(fileText.slice(fileText.lastIndexOf("\n", start - 1) + 1, end));
  const asSaved = (reply: string) => {
    const prose = rewrittenProse(reply, selectedText);
    const rewritten = isChapter ? withLayoutOf(withoutId(fileText), prose, lines).trim() : prose;
    return rewrittenPassage(rewritten, selectedText, ...neighbours);
  };
  let written: string | undefined;
  const chosen = await runCandidates(ctx, showAsSaved(openCandidates, asSaved), {
    ...promptForPassage(ctx, project, { text: [before, selectedText, after].join("\n") }, (persona, settingCards) =>
      buildRewritePrompt({ ...persona, selectedText, mode, instruction, surrounding, settingCards }),
    ),
    label,
    category: "选区改写",
    original: selectedText,
    guard: { ...surrounding, names: project.entities.flatMap(({ title, aliases }) => [title, ...aliases]) },
    maxTokens: rewriteMaxTokens(mode, estimateTokens(selection.text)),
    save: async ({ text }) => {
      // Of a part the author has to see that it is one.
      if (chapter && !(await confirmPassage(ctx, chapter.index, text, selectedText))) {
        notify.info("已放弃本次改写，正文保持不变；改写稿仍在存档中，下次打开项目可取回或删除。");
        return false;
      }
      const isWritten = await replacePassage(project, selection, text);
      if (isWritten) written = text;
      else notify.warn("选中区域在你确认期间被改动过。为避免误改，本次改写没有写入。");
      return isWritten;
    },
  });
  if (!chosen || written === undefined) return;
  notifyProjectChanged();
  await recordWritingDelta(project, countWords(written) - countWords(selectedText), "ai");
  notify.info(`${label}完成。`);
  reportAdoptedTruncated(ctx, chosen.truncated);
}

/** As it fits between its neighbours. The blanks at both ends part the passage from them. */
function rewrittenPassage(rewritten: string, selected: string, before: string, after: string): string {
  const passage = selected.trim();
  const own = withoutNeighbours(rewritten, passage, before, after);
  const start = selected.length - selected.trimStart().length;
  return (
    selected.slice(0, start) +
    withoutDoubledMarks(own, passage, before, after) +
    selected.slice(selected.trimEnd().length)
  );
}

/**
 * Who marks half a sentence gets the whole one back, and the other half would stand there twice; so would the paragraph
 * before, which the model was shown. What the passage itself ends or begins with may well be repeated: 咚。咚。咚。
 */
function withoutNeighbours(rewritten: string, passage: string, before: string, after: string): string {
  const openings = openingsOf(before, passage, rewritten.length).filter((stretch) => rewritten.startsWith(stretch));
  const isOpened = !openings.some((stretch) => passage.startsWith(stretch));
  const own = isOpened ? rewritten.slice(openings[0]?.length ?? 0).trimStart() : rewritten;
  const next = after.trimStart().slice(0, own.length);
  const repeated: string[] = [];
  for (let length = next.length; length > 0; length--) {
    const stretch = next.slice(0, length);
    if (own.endsWith(stretch) && SENTENCE_END_RE.test(stretch)) repeated.push(stretch);
  }
  const [longest = ""] = repeated;
  const isOwn = repeated.some((stretch) => passage.endsWith(stretch));
  return (isOwn ? own : own.slice(0, own.length - longest.length).trimEnd()) || rewritten;
}

const OPENING_RE = /[“‘「『《（"]/;
const CLOSING_RE = /[”’」』》）"]/;
const MARK_RE = /[，。！？；：、]/;
const MARKS_AT_END_RE = /[，。！？；：、]{1,9}$/;

/** Half a sentence comes back with a full stop, and speech in “”, where the text has marks of its own beside the passage. */
function withoutDoubledMarks(rewritten: string, passage: string, before: string, after: string): string {
  const [opening, closing] = [before.slice(-1), after.charAt(0)];
  let own = rewritten;
  if (OPENING_RE.test(opening) && own.startsWith(opening) && !passage.startsWith(opening)) own = own.slice(1);
  if (CLOSING_RE.test(closing) && own.endsWith(closing) && !passage.endsWith(closing)) own = own.slice(0, -1);
  if (MARK_RE.test(closing) && !MARKS_AT_END_RE.test(passage)) own = own.replace(MARKS_AT_END_RE, "");
  return own || rewritten;
}

const SENTENCE_END_RE = new RegExp(`[${SENTENCE_END_MARKS}]`);

/** What leads up to the passage, longest first: from each line before it on, and 他说， of “走吧。”他说， */
function openingsOf(before: string, passage: string, longest: number): string[] {
  const near = before.slice(-longest);
  const lines = [...near.matchAll(/\n/g)].map(({ index }) => index);
  const sentence = splitSentences(near + passage).find(({ end }) => end > near.length);
  const starts = [0, ...lines, sentence?.start ?? near.length];
  return starts.map((start) => near.slice(start).trim()).filter(Boolean);
}

/** False when the file no longer holds the old passage. */
async function replacePassage(project: Project, selection: RewriteSelection, rewritten: string): Promise<boolean> {
  const { file, start, end } = selection;
  const path = bookPath(project, file);
  let isHeld = false;
  const replace = (text: string) => {
    isHeld = holds(text, selection);
    return isHeld ? text.slice(0, start) + rewritten + text.slice(end) : text;
  };
  const chapter = chapterInfoFromPath(project, path, await readProjectFile(project, file));
  const kind = Object.keys(DOC_FILES).find((candidate) => isDocKind(candidate) && DOC_FILES[candidate] === file);
  if (chapter) await changeChapterText(project, { ...chapter, path, content: "" }, replace, "ai");
  else if (isDocKind(kind)) await updateProjectDoc(project, kind, replace);
  else await updateTextFile(project.fs, path, replace);
  return isHeld;
}
