/** What the author and the assistant said to each other about one book, and what may be done with it again. */
import type { AssistantAttachment, AssistantSource } from "../../shell/router/found-places.ts";

/** What brought a reply about, so that it can be tried again. */
export type AssistantInvocation =
  | { kind: "ask"; question: string }
  /** The topic may be empty. */
  | { kind: "branches"; topic: string }
  /** The chapter goes by its id, wherever it stands by now. Older records have only the number. */
  | { kind: "review"; index: number; id?: string; label: string };

export interface AssistantMessage {
  role: "user" | "assistant";
  /** For a question, what was asked; for anything else, what the author wanted done. */
  text: string;
  /** When its turn began, in epoch milliseconds: tells it from those in another window. Older messages have none. */
  at?: number;
  sources?: AssistantSource[];
  costNote?: string;
  /** The author stopped it. */
  aborted?: boolean;
  /** It ended at the output limit. */
  truncated?: boolean;
  error?: string;
  question?: string;
  /** Absent for the answer to a question. */
  kind?: "branches" | "review";
  invocation?: AssistantInvocation;
  /** Words of the question that stand nowhere in the chapters. */
  termMisses?: string[];
  materialSaved?: boolean;

  // Only while the program runs
  streaming?: boolean;
  /** What the question was about, for whoever asks it again. */
  attachment?: AssistantAttachment | undefined;
  /** The answer that stands until this one is complete. */
  replaces?: AssistantMessage | undefined;
}

export interface HistoryTurn {
  role: AssistantMessage["role"];
  text: string;
}

/** Stands for a reply that was stopped before it began. */
export const STOPPED_TEXT = "（已停止）";
/** Asks for the rest of an answer. */
export const ASSISTANT_CONTINUE_QUESTION = "接着说";

export function branchesTitle(topic: string): string {
  return topic ? `推演剧情：${topic}` : "推演剧情";
}

export function reviewTitle(label: string): string {
  return `评审 ${label}`;
}

/** Whether the message says anything: what failed or never began does not. */
export function saysSomething({ text, error, streaming }: AssistantMessage): boolean {
  return !error && !streaming && text.trim() !== "" && text.trim() !== STOPPED_TEXT;
}

/** What the model may be told of it. A question without an answer would only be answered now. */
export function assistantHistory(messages: readonly AssistantMessage[]): HistoryTurn[] {
  return messages.flatMap((message, at) => {
    const partner = message.role === "user" ? messages[at + 1] : message;
    const isAnswered = partner?.role === "assistant" && saysSomething(partner);
    return isAnswered && saysSomething(message) ? [{ role: message.role, text: message.text }] : [];
  });
}

/** What a question rests on that says nothing of it itself. */
interface QuestionBehind {
  /** "" when the book need not be searched. */
  about: string;
  attachment?: AssistantAttachment | undefined;
  /** The chapter that was reviewed. */
  reviewed?: { index: number; id?: string };
}

/** "接着说" names nothing: it is about whatever the last reply was about. */
export function questionBehind(question: string, earlier: readonly AssistantMessage[]): QuestionBehind | undefined {
  if (question !== ASSISTANT_CONTINUE_QUESTION) return undefined;
  const replies = earlier.filter((message) => message.role === "assistant" && saysSomething(message));
  for (const reply of replies.reverse()) {
    const wanted = planAssistantRetry(reply);
    if (wanted?.kind === "review") {
      const { index, id } = wanted;
      return { about: "", reviewed: { index, ...(id && { id }) } };
    }
    if (wanted?.kind === "branches") return { about: wanted.topic };
    if (wanted && wanted.question !== ASSISTANT_CONTINUE_QUESTION) {
      return { about: wanted.question, attachment: reply.attachment };
    }
  }
  return undefined;
}

export function planAssistantRetry({ invocation, kind, question }: AssistantMessage): AssistantInvocation | undefined {
  if (invocation) return invocation;
  return kind || !question ? undefined : { kind: "ask", question };
}

interface RegeneratePlan {
  question: string;
  /** The messages before the question. */
  earlier: readonly AssistantMessage[];
}

/** Only the newest answer can be given anew: later turns were built on the others. */
export function planAssistantRegenerate(
  messages: readonly AssistantMessage[],
  answer: AssistantMessage,
): RegeneratePlan | undefined {
  const at = messages.indexOf(answer);
  if (at < 1 || at !== messages.length - 1 || answer.role !== "assistant" || answer.kind) return undefined;
  if (messages[at - 1]?.role !== "user") return undefined;
  const question = answer.invocation?.kind === "ask" ? answer.invocation.question : (answer.question ?? "");
  return question.trim() ? { question, earlier: messages.slice(0, at - 1) } : undefined;
}
