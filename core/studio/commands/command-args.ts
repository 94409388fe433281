/** What came with a command, made safe for the feature that it starts. */
import { INSTRUCTION_MAX } from "../../ai/author-text.ts";
import { normalizeInspiration } from "../../ai/command-kit.ts";
import { isChapterId } from "../../project/outline/chapter-id.ts";
import { cutToLength } from "../../text/word-count.ts";
import { isPosition, isPositiveInteger } from "../message-checks.ts";
import type { Fields } from "../studio-desk.ts";
import type { CommandId } from "../studio-protocol.ts";
import type { CommandArgs } from "./command-table.ts";

/** Without `args` the command can't run; `warning` says what the author left out. */
type CheckedArgs = { args: CommandArgs } | { args?: undefined; warning?: string };

const trimmed = (value: unknown) => (typeof value === "string" ? value.trim() : "");
const text = (value: unknown) => (typeof value === "string" ? value : "");
const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];

export function instructionOf(value: unknown): string {
  return cutToLength(trimmed(value), INSTRUCTION_MAX);
}

/** The chapter's id where it has one: its number may have gone to another chapter since the page was drawn. */
export function chapterOf({ chapterId, chapterIndex }: Fields): Pick<CommandArgs, "chapterId" | "chapterIndex"> {
  if (isChapterId(chapterId)) return { chapterId };
  const index = typeof chapterIndex === "number" && Number.isFinite(chapterIndex) ? Math.floor(chapterIndex) : 0;
  return index > 0 ? { chapterIndex: index } : {};
}

function numbers(message: Fields, ...names: (keyof CommandArgs)[]): CommandArgs {
  return Object.fromEntries(
    names.flatMap((name) => (typeof message[name] === "number" ? [[name, message[name]]] : [])),
  );
}

/** The filled texts among the fields, trimmed. */
function filled(message: Fields, ...names: (keyof CommandArgs)[]): CommandArgs {
  return Object.fromEntries(names.flatMap((name) => (trimmed(message[name]) ? [[name, trimmed(message[name])]] : [])));
}

export function commandArgs(command: CommandId, message: Fields): CheckedArgs {
  const own = ownArgs(command, message);
  const inspiration = normalizeInspiration(text(message.inspiration));
  return own.args && inspiration ? { args: { ...own.args, inspiration } } : own;
}

function ownArgs(command: CommandId, message: Fields): CheckedArgs {
  const { volumeIndex, volumeTitle, from, rangeCount } = message;
  const title = typeof volumeTitle === "string" && { volumeTitle };
  switch (command) {
    case "novel.writeChapter":
      // The page has offered the ideas of the inbox itself.
      return { args: { ...chapterOf(message), skipInboxPrompt: true } };
    case "novel.reviewChapter": {
      const reviewMode = (["pacing", "full"] as const).find((mode) => mode === message.reviewMode);
      return { args: { ...chapterOf(message), ...(reviewMode && { reviewMode }) } };
    }
    case "novel.generatePremise":
      // All that he has in the form. Cut short, its last section would come back to him as half a one, with the draft.
      return { args: filled(message, "instruction") };
    case "novel.clearReviewChapter":
    case "novel.rewriteChapterSynopsis":
    case "novel.regenChapterBeats":
      return { args: chapterOf(message) };
    case "novel.extendOutlineRange":
      return {
        args: {
          ...(isPosition(volumeIndex) && { volumeIndex }),
          ...title,
          ...(isPositiveInteger(from) && { from }),
          ...(isPositiveInteger(rangeCount) && { rangeCount }),
        },
      };
    case "novel.extractLedger":
      return { args: { ledgerTargets: texts(message.ledgerTargets) } };
    case "novel.rankScanBook":
      return { args: { materialNames: texts(message.materialNames).filter((name) => name.trim() !== "") } };
    case "novel.outlineSyncSnapshotView":
    case "novel.outlineSyncSnapshotRestore":
      return { args: filled(message, "snapshotAt") };
    case "novel.copyReport":
      return { args: filled(message, "reportKind") };
    case "novel.fixNameDriftAll":
      return { args: filled(message, "replaceFrom", "replaceTo") };
    case "novel.generateVolumeSummary":
      return { args: isPositiveInteger(volumeIndex) ? { volumeIndex } : {} };
    case "novel.brainstorm":
    case "novel.reviseVolumeDiversity":
      return { args: isPosition(volumeIndex) ? { volumeIndex, ...title } : {} };
    case "novel.rewriteSelection":
      return {
        args: {
          ...numbers(message, "chapterIndex", "selectionStart", "selectionEnd"),
          selectionText: text(message.selectionText),
        },
      };
    case "novel.rewriteIssueAt":
      return {
        args: {
          ...numbers(message, "chapterIndex", "issueLine", "issueCharacter", "issueLength"),
          issueQuote: text(message.issueQuote),
          instruction: instructionOf(message.instruction),
        },
      };
    case "novel.regenerateOutlineVolume":
      if (!isPosition(volumeIndex)) return {};
      // An empty inspiration is one, too: it clears what the volume's note holds.
      return { args: { volumeIndex, volumeTitle: text(volumeTitle), inspiration: "" } };
    case "novel.reviseOutlineVolume":
    case "novel.recordReaderFeedback": {
      if (!isPosition(volumeIndex)) return {};
      const instruction = instructionOf(message.instruction);
      if (instruction) return { args: { volumeIndex, volumeTitle: text(volumeTitle), instruction } };
      return { warning: command === "novel.reviseOutlineVolume" ? "请先填写修改要求。" : "请先填写读者反馈。" };
    }
    default:
      return { args: {} };
  }
}
