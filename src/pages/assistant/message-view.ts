/** One message of the conversation, with its notes, its sources and what can be done with it. */
import { button, element } from "../../shell/elements.ts";
import type { AssistantSource } from "../../shell/router/found-places.ts";
import {
  ASSISTANT_CONTINUE_QUESTION,
  type AssistantInvocation,
  type AssistantMessage,
  planAssistantRetry,
  saysSomething,
} from "./conversation.ts";
import { messageNotes } from "./message-notes.ts";
import { normalizeAnswerText, parseBranchReply, parseReviewReply, splitAnswerTokens } from "./replies.ts";
import { branchCards, reviewSections } from "./reply-cards.ts";
import { sourceList } from "./source-list.ts";

/**
 * Numbered 01 to 04 when drawn; the number gets a fixed "0" in front, which suits fewer than ten.
 */
const ASSISTANT_SUGGESTIONS = [
  "主角现在在哪？",
  "主线目前推进到哪了？",
  "有哪些伏笔还没回收？",
  "当前最大的冲突是什么？",
];
/**
 * What the page lends to a drawn message. Drawing reads the two flags once, so a change in either
 * shows only after drawing again.
 */
export interface MessageActions {
  /**
   * Disables the buttons that would start another request; copying, saving and opening a source
   * stay possible.
   */
  isBusy: boolean;
  /**
   * Decides whether the button for a new answer appears, in keeping with planAssistantRegenerate,
   * which accepts only the newest.
   */
  isLast: boolean;
  ask(question: string): void;
  retry(invocation: AssistantInvocation): void;
  regenerate(message: AssistantMessage): void;
  openSource(source: AssistantSource): void;
  configureKey(): void;
  copy(text: string): void;
  save(message: AssistantMessage): void;
}

/** Whether the author opened or closed the sources of an answer: drawing it anew changes nothing about that. */
const sourcesOpen = new WeakMap<AssistantMessage, boolean>();

export function renderEmptyConversation(ask: (question: string) => void): HTMLElement {
  const empty = element("div", "assistant-empty");
  const suggestions = element("div", "assistant-suggestions");
  for (const [at, question] of ASSISTANT_SUGGESTIONS.entries()) {
    const suggestion = button("", "assistant-suggestion", () => ask(question));
    suggestion.setAttribute("aria-label", `建议提问：${question}`);
    const number = element("span", "assistant-suggestion__no", `0${at + 1}`);
    // The button's label already holds the question, so the number is left to the eye.
    number.setAttribute("aria-hidden", "true");
    suggestion.append(number, element("span", "assistant-suggestion__text", question));
    suggestions.append(suggestion);
  }
  empty.append(
    element("h3", "assistant-empty__title", "先问一个书里的事实"),
    element("p", "assistant-empty__text", "它会先搜正文与设定再作答；依据列在回答下面，点一条就跳到原文。"),
    suggestions,
  );
  return empty;
}

/**
 * A question gets its bubble and nothing more. A reply is followed by its notes, then its sources,
 * then the row of buttons; parts with nothing in them are not added.
 */
export function renderMessage(message: AssistantMessage, actions: MessageActions): HTMLElement {
  const { role, sources = [] } = message;
  const view = element("div", `assistant-msg assistant-msg--${role}`);
  const bubble = messageBubble(message, actions);
  if (bubble) view.append(bubble);
  if (role === "user") return view;
  view.append(...notes(message, actions));
  if (sources.length > 0) {
    // The choice is kept under the message object itself, so it survives a new drawing only while
    // the same object is passed in. Until the author toggles, the list gets undefined and decides
    // for itself.
    const onToggle = (isOpen: boolean) => void sourcesOpen.set(message, isOpen);
    view.append(sourceList(sources, { isOpen: sourcesOpen.get(message), onToggle, onOpen: actions.openSource }));
  }
  const row = actionRow(message, actions);
  if (row.childElementCount > 0) view.append(row);
  return view;
}

/** What the bubble of an answer under way says. */
export function streamingText({ text, replaces }: AssistantMessage): string {
  // Its own text comes first, then the old answer it is to replace, then a waiting line. An answer
  // given anew thus keeps the old words visible until new ones arrive.
  return text || replaces?.text || "正在查书并作答…";
}

function messageBubble(message: AssistantMessage, actions: MessageActions): HTMLElement | undefined {
  const { role, text, streaming, kind } = message;
  // A reply that failed before any text came has no bubble, only its error row.
  if (!text && !streaming) return undefined;
  const bubble = element("div", "assistant-msg__bubble");
  if (streaming) {
    bubble.classList.add("assistant-msg__bubble--streaming");
    // Unfinished text is shown plain; cards and citations are made only once it has ended.
    bubble.textContent = streamingText(message);
  } else if (role === "user") bubble.textContent = text;
  else {
    // A reply that can't be parsed into cards gives undefined and is drawn like an ordinary
    // answer, so its words are not lost.
    const branches = kind === "branches" ? parseBranchReply(text) : undefined;
    const review = kind === "review" ? parseReviewReply(text) : undefined;
    if (branches) bubble.append(branchCards(branches));
    else if (review) bubble.append(reviewSections(review));
    else bubble.append(...answerText(message, actions));
  }
  return bubble;
}

function answerText(
  { text, sources = [] }: AssistantMessage,
  { openSource }: MessageActions,
): (string | HTMLElement)[] {
  return splitAnswerTokens(normalizeAnswerText(text)).map((token) => {
    if (token.kind === "strong") return element("strong", "assistant-answer__strong", token.text);
    // Looked up by the source's own number, not its place in the list. A citation with no such
    // source stays plain text.
    const source = sources.find(({ index }) => index === token.index);
    if (!source) return token.text;
    const cite = button(token.text, "assistant-cite", () => openSource(source));
    cite.setAttribute("aria-label", `${token.text}：跳到原文`);
    return cite;
  });
}

function inlineButton(label: string, act: () => void, disabled = false): HTMLButtonElement {
  const made = button(label, "assistant-inline-btn", act);
  made.disabled = disabled;
  return made;
}

function notes(message: AssistantMessage, actions: MessageActions): HTMLElement[] {
  const { error, truncated, aborted, kind } = message;
  // An error takes the place of the other notes, as messageNotes is meant for answers that did not
  // fail.
  if (error) return [errorRow(message, error, actions)];
  const lines = messageNotes(message).map((note) => element("p", "assistant-msg__meta", note));
  if (truncated && !aborted && !kind) {
    const goOn = () => actions.ask(ASSISTANT_CONTINUE_QUESTION);
    // The first line is the one about the length limit: messageNotes puts it before the others
    // when an answer was truncated and not aborted. A change of order there would move this button
    // to the wrong note.
    lines[0]?.append(inlineButton(ASSISTANT_CONTINUE_QUESTION, goOn, actions.isBusy));
  }
  return lines;
}

function errorRow(
  message: AssistantMessage,
  error: string,
  { isBusy, retry, configureKey }: MessageActions,
): HTMLElement {
  const row = element("div", "assistant-msg__error");
  row.append(element("span", "", error));
  const invocation = planAssistantRetry(message);
  // Offered only when it is known what to repeat; a titled reply without an invocation gets the
  // error alone.
  if (invocation) row.append(inlineButton("重试", () => retry(invocation), isBusy));
  // Recognised by the wording of the error, so a change to that message has to be made here too.
  if (error.includes("未配置") && error.includes("API Key")) row.append(inlineButton("现在配置", configureKey));
  return row;
}

function actionRow(message: AssistantMessage, actions: MessageActions): HTMLElement {
  const { text, error, costNote, kind, streaming, materialSaved } = message;
  const row = element("div", "assistant-msg__meta-row");
  if (costNote) row.append(element("span", "assistant-msg__meta", costNote));
  // Copying and saving need real content: a failed, unfinished or merely stopped reply offers
  // neither. Once saved, the button gives way to a plain remark.
  if (saysSomething(message)) {
    const save = () => actions.save(message);
    row.append(
      inlineButton("复制", () => actions.copy(text)),
      materialSaved
        ? element("span", "assistant-msg__meta", "已存入素材箱")
        : inlineButton(kind ? "存入素材箱" : "存素材", save),
    );
  }
  // Only for answers to questions, not for plots or reviews. A stopped answer qualifies too, even
  // when it has no text to copy.
  if (!kind && !error && !streaming && actions.isLast) {
    row.append(inlineButton("重新生成", () => actions.regenerate(message), actions.isBusy));
  }
  return row;
}
