/** The messages that start a task: commands, a chapter to be continued, and a text to be revised as the author says. */
import { loadProjectCached } from "../../../src/platform/book/project-loader.ts";
import { forThisBuild } from "../../../src/platform/native-build.ts";
import { findOutlineChapter, findOwnFile, sanitizeChapterRef } from "../../chapters/chapter-reference.ts";
import { isChapterId } from "../../project/outline/chapter-id.ts";
import { sendChapter } from "../reading.ts";
import type { BookDesk, Fields, StudioDesk, StudioHost } from "../studio-desk.ts";
import { COMMAND_ALLOW_LIST, type CommandId, type RevisableDocKind } from "../studio-protocol.ts";
import { chapterOf, commandArgs, instructionOf } from "./command-args.ts";
import type { CommandKey, ShellCommandId } from "./command-table.ts";
import { COMMAND_TITLES } from "./command-titles.ts";

/**
 * The kind in a message is untyped, so it is looked up here before it counts as a document kind.
 * Chapters are missing because revise handles them on a path of their own.
 */
const REVISABLE_DOC_KINDS: readonly RevisableDocKind[] = ["world", "characters", "synopsis", "outline", "fandom"];

export async function receiveCommand(desk: StudioDesk, message: Fields, host: StudioHost): Promise<void> {
  // Taking the id from the list, not from the message, gives the rest of the method a typed value
  // that is known to be listed.
  const command = COMMAND_ALLOW_LIST.find((id) => id === message.command);
  if (!command) {
    return desk.notice("error", `宿主不认识命令 ${message.command}。若刚更新过代码，请刷新页面再试。`);
  }
  // Shell commands leave here, before the arguments are read, and no state is pushed after them.
  if (isShellCommand(command)) return SHELL_COMMANDS[command](host, message);
  const { args, ...refusal } = commandArgs(command, message);
  // Without arguments the command doesn't run. The author hears why if the refusal carries a
  // warning; otherwise it ends silently.
  if (!args) {
    if ("warning" in refusal && refusal.warning) desk.ctx.adapter.notify.warn(refusal.warning);
    return;
  }
  try {
    // The table's keys have no prefix, so the first six characters go: "novel.syncCanon" would
    // become "syncCanon". The refuse callback travels with the arguments, and isRefused is asked
    // once the command has returned.
    await desk.commands(command.slice("novel.".length) as CommandKey, { ...args, refused: desk.refuse });
  } catch (error) {
    // A failed command is reported under its title and returns, so the push below is skipped.
    return desk.reportOperationError(`「${COMMAND_TITLES[command]}」执行失败`, error);
  }
  // Before the page learns that the command is done: with the old state on the screen the author would start it again.
  if (!desk.isRefused()) await desk.pushState();
}

function isShellCommand(command: CommandId): command is ShellCommandId {
  // The table is its own guard: a new entry in it is routed to the shell without a second list to
  // keep in step.
  return command in SHELL_COMMANDS;
}

const SHELL_COMMANDS: Readonly<Record<ShellCommandId, (host: StudioHost, message: Fields) => void>> = {
  "novel.initProject": ({ ctx }) => ctx.adapter.notify.info(forThisBuild("手机版请在书架页新建项目。")),
  "novel.openSettings": ({ shell }) => shell.openSettings(),
  "novel.navigateHome": ({ shell }) => shell.navigateHome(),
  "novel.openExport": ({ shell }) => shell.openExport(),
  "novel.openProofread": ({ shell }) => shell.openProofread(),
  "novel.openSearch": ({ shell }, { searchQuery }) => {
    const query = typeof searchQuery === "string" ? searchQuery.trim() : "";
    // A query of spaces is trimmed to nothing and passed as undefined, the same as no query.
    shell.openSearch(query || undefined);
  },
  "novel.openAssistant": ({ shell }, { quote: selected, chapterIndex, chapterId, chapterTitle }) => {
    const quote = typeof selected === "string" ? selected.trim() : "";
    // A quotation needs both its text and a chapter number. If either is missing the assistant
    // opens without one, while id and title are optional extras.
    if (!quote || typeof chapterIndex !== "number") return shell.openAssistant();
    shell.openAssistant({
      quote,
      chapterIndex,
      ...(isChapterId(chapterId) && { chapterId }),
      ...(typeof chapterTitle === "string" && { chapterTitle }),
    });
  },
  "novel.openHistory": ({ shell }, { chapterId, chapterIndex }) =>
    shell.openHistory(sanitizeChapterRef(chapterId, chapterIndex)),
};

/**
 * The page calls the fields id and index here, so they are renamed before chapterOf reads them.
 */
export async function continueChapter(desk: BookDesk, { id, index }: Fields): Promise<void> {
  const args = chapterOf({ chapterId: id, chapterIndex: index });
  const chapter = findOutlineChapter(desk.project, {
    ...(args.chapterId && { id: args.chapterId }),
    ...(args.chapterIndex && { index: args.chapterIndex }),
  });
  const file = chapter && (await findOwnFile(desk.project, chapter, { fresh: true }));
  // One notice covers an unknown chapter, a missing file and a file of mere white space. It comes
  // before the command, so nothing is started for them.
  if (!file?.content.trim()) return desk.ctx.adapter.notify.info("这一章还没有正文，请先生成本章。");
  await desk.commands("continueChapter", args);
  await desk.pushState();
}

export async function revise(desk: StudioDesk, message: Fields, host: StudioHost): Promise<void> {
  const { ctx } = desk;
  const instruction = instructionOf(message.instruction);
  if (!instruction) return ctx.adapter.notify.warn("请先填写修改要求。");
  if (message.kind === "chapter") {
    const { chapterId, chapterIndex } = chapterOf({ chapterId: message.id, chapterIndex: message.index });
    // Either an id or a number other than 0 is enough to name the chapter; with neither, the
    // message is dropped silently.
    if (!chapterId && !chapterIndex) return;
    const { reviseChapter } = await import("../../checks/revision/revise-chapter.ts");
    const { openCandidates, isBatchRunning } = host;
    // Index 0 stands for "no number given"; in that case the id passed further on names the
    // chapter.
    const index = chapterIndex ?? 0;
    await reviseChapter(ctx, openCandidates, isBatchRunning, index, instruction, chapterId, desk.refuse);
    // The desk's project dates from before the revision, so the book is loaded again and sent with
    // a copy of the desk. After a refusal there is nothing new to send.
    const project = desk.isRefused() ? undefined : await loadProjectCached(ctx);
    if (project) await sendChapter({ ...desk, project }, message);
    return;
  }
  const kind = REVISABLE_DOC_KINDS.find((revisable) => revisable === message.kind);
  if (!kind) return;
  const { reviseProjectDoc } = await import("../../checks/revision/revise-document.ts");
  // The undefined merely fills the place of an optional argument in front of the refuse callback.
  await reviseProjectDoc(ctx, host.openCandidates, kind, instruction, undefined, desk.refuse);
  if (!desk.isRefused()) await desk.pushState();
}
