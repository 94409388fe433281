/** Keeps readers' feedback among the book's materials, where the author may edit it. */
import type { BookFolder, Project } from "../../../src/platform/book/project.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextOrEmpty } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { MATERIALS_DIR } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { withProject } from "../../ai/command-kit.ts";
import { localDayKey } from "../../text/dates.ts";
import { recordRetention } from "./experiment-log-file.ts";
import { appendLogLine } from "./log-lines.ts";
import {
  formatFeedbackLine,
  parseReaderFeedback,
  READER_FEEDBACK_HEADER,
  type ReaderFeedbackState,
  readerFeedbackSummary,
  readFeedbackFields,
} from "./reader-feedback.ts";

const READER_FEEDBACK_FILE = "读者反馈.md";

function readerFeedbackPath({ root }: BookFolder): string {
  return joinPath(root, MATERIALS_DIR, READER_FEEDBACK_FILE);
}

export async function loadReaderFeedback(project: BookFolder): Promise<ReaderFeedbackState> {
  return parseReaderFeedback(await readTextOrEmpty(project.fs, readerFeedbackPath(project)));
}

interface FeedbackArgs {
  /** What the author typed. */
  instruction?: string | undefined;
  /** From 0. */
  volumeIndex?: number | undefined;
  volumeTitle?: string | undefined;
}

/** Takes no lock: the command holds it. */
export async function recordReaderFeedback(ctx: ProjectContext, args: FeedbackArgs = {}): Promise<void> {
  await withProject(ctx, (project) => recordFeedback(ctx, project, args));
}

async function recordFeedback(
  ctx: ProjectContext,
  project: Project,
  { instruction = "", volumeIndex = -1, volumeTitle = "" }: FeedbackArgs,
): Promise<void> {
  const { notify } = ctx.adapter;
  if (!instruction.trim()) {
    notify.warn("读者反馈为空，已取消。");
    return;
  }
  const fields = readFeedbackFields(instruction);
  if (fields.likes.length + fields.dislikes.length === 0 && !fields.note) {
    notify.warn("反馈里没有好评/差评/备注，至少写一项再保存。");
    return;
  }
  const line = formatFeedbackLine({
    ...fields,
    date: localDayKey(Date.now()),
    volumeNo: Math.max(0, volumeIndex + 1),
    volumeTitle,
  });
  const text = await appendLogLine(project, readerFeedbackPath(project), READER_FEEDBACK_HEADER, line);
  notifyProjectChanged();
  if (fields.retention) await recordRetention(ctx, project, fields.retention);
  notify.info(readerFeedbackSummary(parseReaderFeedback(text)));
}
