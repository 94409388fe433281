/** Replaces one spelling of a name by another in every chapter. Each chapter keeps its old text as a version. */
import { type ChapterFile, changeChapterText, listChapters } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { rereadProjectFiles } from "../../../src/platform/book/project-docs.ts";
import { updateTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { RECAP_FILE, VOLUME_SUMMARIES_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { withProject } from "../../ai/command-kit.ts";
import { renameInInjectionLog } from "../../ai/context/injection-log.ts";
import type { KnowledgeRecord } from "../../project/knowledge/ledger.ts";
import { readKnowledgeLedger, updateKnowledgeLedger } from "../../project/knowledge/ledger-file.ts";
import { stripChapterIdMarker } from "../../project/outline/chapter-id.ts";
import { escapeRegExp } from "../../text/escape-regexp.ts";
import { failureClause } from "../../text/failure-text.ts";
import { canonNameForms } from "./known-names.ts";
import { type ChapterNameDrift, chapterNumbers, findNameDrift, recordNameDriftToReview } from "./name-drift.ts";

/**
 * Both the button's label and the answer that is compared with it, so the two uses have to share
 * one string.
 */
const REPLACE = "全部替换";

/** Takes no lock: the command holds it. */
export async function fixNameDriftAll(
  ctx: ProjectContext,
  { replaceFrom = "", replaceTo = "" }: { replaceFrom?: string | undefined; replaceTo?: string | undefined } = {},
): Promise<void> {
  // The counts are dropped here: the caller learns of success only through the notifications.
  await withProject(ctx, (project) => fixNameDriftEverywhere(ctx, project, replaceFrom, replaceTo));
}

/** Gives nothing when nothing was replaced. */
async function fixNameDriftEverywhere(
  ctx: ProjectContext,
  project: Project,
  replaceFrom: string,
  replaceTo: string,
): Promise<{ chapters: number; occurrences: number } | undefined> {
  const { notify, interaction } = ctx.adapter;
  // An argument left out arrives as "", so it meets the same refusal as one made of spaces.
  const [from, to] = [replaceFrom.trim(), replaceTo.trim()];
  if (!from || !to || from === to) {
    notify.warn("替换写法为空或与目标相同，未做任何修改。");
    return undefined;
  }
  // Counting and replacing go through one pattern, so the number in the question follows the same
  // rule as the change itself.
  const spelling = spellingOf(project, from, to);
  const affected = (await listChapters(project, { strict: true })).filter(({ content }) => spelling.count(content) > 0);
  // The notes are tried even when no chapter has the spelling. That is what lets a second run make
  // up for notes that failed in the first, as the warning further down promises.
  if (affected.length === 0) {
    // An earlier run may have ended after the last chapter.
    if (await replaceInNotes(project, from, spelling.replace)) {
      notifyProjectChanged();
      notify.info(`正文里已经没有「${from}」；各章提要里的也替换为「${to}」了。`);
      return undefined;
    }
    notify.info(`正文里没有找到「${from}」，未做替换（可点「定位」核对引文是否还在）。`);
    return undefined;
  }
  const total = affected.reduce((sum, { content }) => sum + spelling.count(content), 0);
  const question = `将在第 ${chapterNumbers(affected)} 章把「${from}」全部替换为「${to}」（共 ${total} 处）。只改章节正文和各章提要，不改文件名、大纲与设定；替换后检查中心的旧条目会自动消失。继续？`;
  const options = { level: "warn", modal: true } as const;
  // Any answer but the label ends here, before anything is written.
  if ((await interaction.confirm(question, [REPLACE, "取消"], options)) !== REPLACE) return undefined;

  const names = canonNameForms(project);
  const replaced: { chapter: ChapterFile; drift: ChapterNameDrift | undefined }[] = [];
  let occurrences = 0;
  const replaceIn = async (chapter: ChapterFile) => {
    // Filled by the callback and read after it: the drift below has to be measured on the replaced
    // text, not on the one listed before the question was asked.
    let text = "";
    const isChanged = await changeChapterText(
      project,
      chapter,
      (raw) => {
        const body = stripChapterIdMarker(raw);
        // Counted again on the text at hand, since a chapter may have changed while the question
        // was open. The closing message gives this number, not the total from the question.
        occurrences += spelling.count(body);
        text = spelling.replace(body);
        return text === body ? undefined : text;
      },
      "proofread",
    );
    if (isChanged) replaced.push({ chapter, drift: findNameDrift(names, chapter, text) });
  };
  try {
    await interaction.withProgress({ title: `正在替换「${from}」…`, cancellable: true }, async (progress, signal) => {
      for (const [at, chapter] of affected.entries()) {
        // Looked at between chapters, so one that has been begun is still finished.
        if (signal.aborted) return;
        progress.report(`第 ${at + 1}/${affected.length} 章 · 第${chapter.index}章 ${chapter.title}`);
        await replaceIn(chapter);
      }
    });
  } finally {
    // Also after a chapter that could not be written: those before it stay replaced.
    await recordNameDriftToReview(project, replaced).catch(() => {});
    // After a cancelled run both spellings are in use.
    if (replaced.length === affected.length) {
      // The chapters are written by now, so a failure in the notes becomes a warning and doesn't
      // make the whole command fail.
      await replaceInNotes(project, from, spelling.replace).catch((error: unknown) => {
        const reason = failureClause(error);
        notify.warn(`各章提要里的「${from}」没能一起替换（${reason}）：再替换一次「${from}」就会补上。`);
      });
    }
    // Runs after success, cancelling and errors alike, as some chapters may have changed in each
    // case. An error then goes on to the caller, and the messages below are skipped.
    notifyProjectChanged();
  }
  // Reached when the run was cancelled before its first chapter, or when no chapter had the
  // spelling any more.
  if (replaced.length === 0) {
    notify.info("没有改动任何章节。");
    return undefined;
  }
  const chapters = chapterNumbers(replaced.map(({ chapter }) => chapter));
  notify.info(`已把第 ${chapters} 章里的「${from}」替换为「${to}」（共 ${occurrences} 处）。`);
  return { chapters: replaced.length, occurrences };
}

/**
 * What the program has noted of the chapters goes into later requests, and the author has no other way to change it: the
 * next chapter would bring the old spelling back. Headings keep the titles that the outline has. Tells whether a recap had it.
 */
async function replaceInNotes(project: Project, from: string, replace: (text: string) => string): Promise<boolean> {
  const { fs, root } = project;
  const recaps = [RECAP_FILE, VOLUME_SUMMARIES_FILE];
  let isFound = false;
  for (const name of recaps) {
    await updateTextFile(fs, joinPath(root, name), (text) => {
      // Each line that doesn't begin with # is replaced by itself. With 陆远州 becoming 陆远舟, "## 陆远州"
      // stays and "陆远州到了" changes.
      const next = text.includes(from) ? text.replace(/^(?!#).+$/gm, replace) : text;
      // Once true it stays true, whichever of the two files had the spelling. One that stands only
      // in headings doesn't count.
      isFound ||= next !== text;
      return next;
    });
  }
  await rereadProjectFiles(project, new Set(recaps));
  await renameInInjectionLog(fs, root, replace);
  // A coarse test that saves writing the ledger for nothing. It also hits longer names that
  // contain the spelling, but replace leaves those as they are. What is found here doesn't alter
  // the result.
  if (!JSON.stringify(await readKnowledgeLedger(fs, root)).includes(from)) return isFound;
  // Builds the record anew from these three fields: an optional one added to KnowledgeRecord later
  // would be lost unless it is named here as well.
  const replaceRecord = ({ person, fact, keywords }: KnowledgeRecord): KnowledgeRecord => ({
    person: replace(person),
    fact: replace(fact),
    keywords: keywords.map(replace),
  });
  // Works on the ledger handed to the callback, not on the copy read for the test above. Version
  // and chapter keys are kept.
  await updateKnowledgeLedger(fs, root, ({ v, chapters }) => ({
    v,
    chapters: Object.fromEntries(
      Object.entries(chapters).map(([chapter, { known, unknown }]) => [
        chapter,
        { known: known.map(replaceRecord), unknown: unknown.map(replaceRecord) },
      ]),
    ),
  }));
  return isFound;
}

/** 沈青 is a slip for 沈清, but not where it begins the name of 沈青秋. */
function spellingOf(
  project: Project,
  from: string,
  to: string,
): { count(text: string): number; replace(text: string): string } {
  const entities = project.entities.flatMap(({ title, aliases }) => [title, ...aliases]);
  // The new spelling is among them for the case that it contains the old one: when 沈青 becomes 沈青秋,
  // a 沈青秋 already in the text must not turn into 沈青秋秋.
  const names = [...canonNameForms(project), ...entities, to].filter((name) => name !== from && name.includes(from));
  const longestFirst = names.sort((a, b) => b.length - a.length);
  // A regular expression takes the first alternative that fits, so the bare spelling has to come
  // last. In 沈青说沈青秋 the matches are 沈青 and 沈青秋, and only the first equals the old spelling. Both
  // match and replace start a g pattern from the beginning; test or exec would carry a position
  // over between texts.
  const pattern = new RegExp([...longestFirst, from].map(escapeRegExp).join("|"), "g");
  return {
    count: (text) => (text.match(pattern) ?? []).filter((found) => found === from).length,
    // A function rather than a string, so that a $ in the new spelling has no special meaning.
    replace: (text) => text.replace(pattern, (found) => (found === from ? to : found)),
  };
}
