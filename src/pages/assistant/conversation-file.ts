/**
 * The conversation as it outlives the program: one file in the book's machine folder, its oldest messages dropped when it
 * grows too long. It travels in backups, also a stranger's, so nothing in it is taken on trust.
 */

import type { PlaceTarget } from "../../../core/studio/studio-protocol.ts";
import { isRecord, parseJsonRecord } from "../../../core/text/json-record.ts";
import { keepDamagedText, updateTextFile } from "../../platform/book/text-files.ts";
import { type FileStore, readTextForUpdate } from "../../platform/file-store.ts";
import { isDocKind, META_DIR } from "../../platform/project-layout.ts";
import { joinPath } from "../../platform/store-paths.ts";
import type { AssistantSource } from "../../shell/router/found-places.ts";
import { type AssistantInvocation, type AssistantMessage, STOPPED_TEXT } from "./conversation.ts";

/**
 * Used twice: for the path of the live file and as the name handed to keepDamagedText when its
 * content is put aside.
 */
const FILE_NAME = "assistant-session";
/**
 * Raising this makes parseConversation refuse every file written before, so those would be put
 * aside as damaged and not converted.
 */
const VERSION = 1;
/** In characters of the file. */
const ASSISTANT_CONVERSATION_MAX = 256 * 1024;
/**
 * A stored list with more words than this is ignored as a whole, not cut; the message itself
 * stays.
 */
const TERM_MISSES_MAX = 8;

/**
 * The count comes from the caller; the limit is 262144 characters, shown as 256 KB.
 */
export function assistantSessionMeta(count: number): string {
  return `本次会话 ${count} 条 · 上限 ${Math.round(ASSISTANT_CONVERSATION_MAX / 1024)} KB`;
}

function conversationPath(root: string): string {
  return joinPath(root, META_DIR, `${FILE_NAME}.json`);
}

/**
 * Fails when the device can't read the file: taken for an empty one, it would be written over. A text that is no
 * conversation is put aside, so that the next one can't replace it.
 */
export async function readAssistantConversation(fs: FileStore, root: string): Promise<AssistantMessage[]> {
  const path = conversationPath(root);
  // A failure here must reach the caller. Turned into an empty list, it would let the next save
  // replace messages that are still on the device.
  const text = await readTextForUpdate(fs, path);
  // A blank text counts as a conversation not yet begun, so nothing is put aside for it.
  if (!text.trim()) return [];
  const messages = parseConversation(text);
  if (messages) return messages;
  // The copy comes before the delete: if keeping it throws, the delete never runs and the original
  // stays where it was.
  await keepDamagedText(fs, root, FILE_NAME, text);
  await fs.delete(path);
  return [];
}

/** `change` gets the file's text as it is at that moment, and answers the new one. */
export async function updateAssistantConversation(
  fs: FileStore,
  root: string,
  change: (text: string) => string,
): Promise<void> {
  await updateTextFile(fs, conversationPath(root), change);
}

/** Undefined for a text that is no conversation. */
export function parseConversation(text: string): AssistantMessage[] | undefined {
  // A text that parses to no record becomes an empty one here, and so fails the version check
  // below.
  const { v, messages } = parseJsonRecord(text) ?? {};
  if (v !== VERSION || !Array.isArray(messages)) return undefined;
  // An entry that is refused turns into an empty array, which flatMap drops; the order of the
  // others is unchanged.
  return messages.flatMap((value) => parseAssistantMessage(value) ?? []);
}

/**
 * Writes each message once, adds up the lengths, then takes the oldest off the sum until the rest
 * fits. The limit is a parameter so that a small one can be tried.
 */
export function conversationText(messages: readonly AssistantMessage[], limit = ASSISTANT_CONVERSATION_MAX): string {
  const records = messages.map((message) => JSON.stringify(messageRecord(message)));
  // The empty frame is 21 characters. Three records of 10 give 20 + 3 × 11 = 53, which is the
  // frame, the records and two commas.
  const frame = JSON.stringify({ v: VERSION, messages: [] }).length;
  // Every message but one has a comma.
  let length = records.reduce((sum, record) => sum + record.length + 1, frame - 1);
  let dropped = 0;
  // The newest message is not spared: if it alone is longer than the limit, the list comes out
  // empty.
  while (dropped < records.length && length > limit) {
    length -= (records[dropped]?.length ?? 0) + 1;
    dropped += 1;
  }
  // Joined by hand from the strings that were measured, so the text has the length that was
  // counted. It must keep the same shape as the frame above.
  return `{"v":${VERSION},"messages":[${records.slice(dropped).join(",")}]}`;
}

/** What is still being written counts as stopped: should the program end now, that is what it was. */
function messageRecord(message: AssistantMessage): AssistantMessage {
  // An answer being given anew is stored as the one it replaces, so ending the program midway
  // loses nothing. The call repeats in case that one replaces another in turn.
  if (message.replaces) return messageRecord(message.replaces);
  const { role, text, at, sources, costNote, truncated, error, question, kind, invocation, termMisses } = message;
  // A question keeps only these fields; whatever else the message object carries is not written.
  if (role === "user") return { role, text, ...(at && { at }) };
  const aborted = message.aborted || message.streaming;
  // Fields are listed one by one, so streaming, attachment and replaces never reach the file.
  // Empty ones are left out, which keeps records short and matches what parseAssistantMessage
  // gives back.
  return {
    role,
    text: message.streaming && !text.trim() ? STOPPED_TEXT : text,
    ...(at && { at }),
    ...(sources?.length && { sources }),
    ...(costNote?.trim() && { costNote }),
    ...(aborted && { aborted }),
    ...(truncated && { truncated }),
    ...(error?.trim() && { error }),
    ...(question?.trim() && { question }),
    ...(kind && { kind }),
    ...(invocation && { invocation }),
    ...(termMisses?.length && { termMisses }),
    ...(message.materialSaved && { materialSaved: true }),
  };
}

const isText = (value: unknown): value is string => typeof value === "string";
/**
 * For fields where a blank string means the same as none.
 */
const isWritten = (value: unknown): value is string => isText(value) && value.trim() !== "";
/**
 * Only a missing field passes as absent; null is refused, and with it the whole message.
 */
const isOptionalText = (value: unknown) => value === undefined || isText(value);
const isOptionalFlag = (value: unknown) => value === undefined || typeof value === "boolean";

/** One that is no message is left out; the others stay. */
export function parseAssistantMessage(value: unknown): AssistantMessage | undefined {
  if (!isRecord(value)) return undefined;
  // The default covers a missing list only. A null stays null and fails the array check below.
  const { role, text, sources = [], costNote, aborted, truncated, error, question, kind, termMisses } = value;
  const { at, materialSaved } = value;
  if ((role !== "user" && role !== "assistant") || !isText(text) || !Array.isArray(sources)) return undefined;
  // A wrong type in these plain fields, or in the flags below, rejects the message. A bad time,
  // kind, invocation or list of missed words costs only that field.
  if (![costNote, error, question].every(isOptionalText)) return undefined;
  if (![aborted, truncated, materialSaved].every(isOptionalFlag)) return undefined;
  const places = sources.map(parseSource);
  // One bad source rejects the message, since the text may cite it by its number.
  if (places.includes(undefined)) return undefined;
  const invocation = parseAssistantInvocation(value.invocation);
  const hasMisses = Array.isArray(termMisses) && termMisses.length <= TERM_MISSES_MAX && termMisses.every(isWritten);
  return {
    role,
    text,
    ...(isCount(at) && { at: Number(at) }),
    ...(places.length > 0 && { sources: places as AssistantSource[] }),
    ...(isWritten(costNote) && { costNote }),
    ...(aborted === true && { aborted }),
    ...(truncated === true && { truncated }),
    ...(isWritten(error) && { error }),
    ...(isWritten(question) && { question }),
    ...((kind === "branches" || kind === "review") && { kind }),
    ...(invocation && { invocation }),
    ...(hasMisses && termMisses.length > 0 && { termMisses }),
    ...(materialSaved === true && { materialSaved }),
  };
}

/**
 * Undefined drops the invocation but not the message; planAssistantRetry then falls back on the
 * message's kind and question.
 */
function parseAssistantInvocation(value: unknown): AssistantInvocation | undefined {
  if (!isRecord(value)) return undefined;
  const { kind, question, topic, index, id, label } = value;
  if (kind === "ask" && isWritten(question)) return { kind, question };
  if (kind === "branches" && isText(topic)) return { kind, topic };
  // Chapter numbers start at 1 here, so 0 is refused although isCount lets it through. The id may
  // be missing, the label may not.
  if (kind === "review" && isCount(index) && index > 0 && isWritten(label)) {
    return { kind, index, ...(isWritten(id) && { id }), label };
  }
  return undefined;
}

/**
 * Accepts 0 and whole numbers up to the largest safe integer; "4", 1.5, -1 and NaN are refused.
 */
function isCount(value: unknown): value is number {
  return Number.isSafeInteger(value) && Number(value) >= 0;
}

/**
 * Index, label, kind, snippet and target are required. The rest gets a default: an unknown group
 * becomes "canon", a bad position 0, a missing text "".
 */
function parseSource(value: unknown): AssistantSource | undefined {
  if (!isRecord(value)) return undefined;
  const { index, label, kind, group, snippet, line, character, length, lineText, needle } = value;
  const target = parseTarget(value.target);
  if (!isCount(index) || !isText(label) || !isText(kind) || !isText(snippet) || !target) return undefined;
  const count = (number: unknown) => (isCount(number) ? number : 0);
  const words = (text: unknown) => (isText(text) ? text : "");
  return {
    index,
    label,
    kind,
    group: group === "chapter" || group === "material" || group === "report" ? group : "canon",
    target,
    line: count(line),
    character: count(character),
    length: count(length),
    lineText: words(lineText),
    snippet,
    needle: words(needle),
  };
}

/**
 * Builds a new object from known fields only, so extra properties of the stored one go no further.
 */
function parseTarget(value: unknown): PlaceTarget | undefined {
  if (!isRecord(value)) return undefined;
  const { kind, index, id, docKind, name, scope, benchmark, benchmarkDoc } = value;
  switch (kind) {
    case "chapter":
      // A chapter without a usable id keeps its number and gets an empty id, so the source is not
      // lost.
      return isCount(index) ? { kind, index, id: isText(id) ? id : "" } : undefined;
    case "doc":
      return isDocKind(docKind) ? { kind, docKind } : undefined;
    case "material":
      // Without a name there is nothing to open. Of the optional fields, a bad one is left out and
      // the target still holds.
      if (!isWritten(name)) return undefined;
      return {
        kind,
        name,
        ...(scope === "global" && { scope }),
        ...(isWritten(benchmark) && { benchmark }),
        ...(isWritten(benchmarkDoc) && { benchmarkDoc }),
      };
    case "inbox":
      return { kind };
    default:
      return undefined;
  }
}
