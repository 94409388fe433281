/** What the author should know of an answer before he relies on it. */
import type { AssistantSource } from "../../shell/router/found-places.ts";
import type { AssistantMessage } from "./conversation.ts";
import { answerHasCitation } from "./replies.ts";

const MISSES_SHOWN = 3;
/** The words in which the assistant is told to say that it found nothing: that is no guess. */
const NOTHING_WRITTEN = "本书资料里没有写到";

/** Of an answer that did not fail. */
export function messageNotes(message: AssistantMessage): string[] {
  const { text, aborted, truncated, costNote, kind, streaming, sources = [], termMisses = [] } = message;
  const notes: string[] = [];
  // Without a cost nothing was sent, and nothing came.
  if (aborted) notes.push(costNote ? "已停止（已生成的内容保留在上面；本轮按估算入账）" : "已停止");
  else if (truncated) {
    notes.push(kind ? "回答到长度上限了；可以追问「接着说」继续。" : "回答到长度上限了；可以接着说。");
  }
  if (termMisses.length > 0) notes.push(assistantMissNote(termMisses, sources));
  const isWholeAnswer = !kind && !streaming && !aborted && !truncated && text.trim() !== "";
  const isGuess = sources.length > 0 && !answerHasCitation(text) && !text.includes(NOTHING_WRITTEN);
  if (isWholeAnswer && isGuess) notes.push("这条回答没有引用本书资料，可能是推测");
  return notes;
}

function assistantMissNote(misses: readonly string[], sources: readonly AssistantSource[]): string {
  const words = misses.slice(0, MISSES_SHOWN).map((word) => `「${word}」`);
  const areOnlySettings = sources.length > 0 && sources.every(({ group }) => group === "canon");
  return `正文没有搜到${words.join("")}${areOnlySettings ? "，以下只有设定资料" : ""}`;
}
