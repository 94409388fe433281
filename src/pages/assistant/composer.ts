/** Where the author types his question, with the passage that it is about. */
import { collapseBlanks } from "../../../core/text/one-line.ts";
import { button, element } from "../../shell/elements.ts";
import type { AssistantAttachment } from "../../shell/router/found-places.ts";
import type { BookConversation } from "./turns.ts";

const QUESTION_MAX = 500;
const MIN_HEIGHT = 44;
const MAX_HEIGHT = 120;

interface Composer {
  parts: HTMLElement[];
  /** Brings everything in line with the conversation. */
  update(): void;
  focus(): void;
}

export function createComposer(conversation: BookConversation): Composer {
  const attached = element("div", "assistant-attach");
  const attachedLabel = element("span", "assistant-attach__label");
  const remove = button("移除", "assistant-attach__remove", () => {
    conversation.attachment = undefined;
    update();
    field.focus();
  });
  remove.setAttribute("aria-label", "移除附件章节");
  attached.append(attachedLabel, remove);

  const field = element("textarea", "assistant-input");
  field.rows = 1;
  field.maxLength = QUESTION_MAX;
  field.value = conversation.input;
  field.setAttribute("aria-label", "向创作助手提问");
  field.setAttribute("aria-describedby", "assistant-hint");
  const hint = element("p", "assistant-hint", "只查这本书的正文、设定与素材；资料没写到会直说，回答不会直接改稿。");
  hint.id = "assistant-hint";
  const send = button("", "assistant-send", () => (conversation.isBusy ? conversation.stop() : ask()));
  const row = element("div", "assistant-composer");
  row.append(field, send);

  function ask(): void {
    if (conversation.isBusy || !field.value.trim()) return;
    const question = field.value;
    field.value = "";
    conversation.input = "";
    void conversation.ask(question);
  }

  field.addEventListener("input", () => {
    conversation.input = field.value;
    update();
  });
  field.addEventListener("keydown", (event) => {
    if (event.key !== "Enter" || !(event.ctrlKey || event.metaKey) || event.isComposing) return;
    event.preventDefault();
    ask();
  });

  function update(): void {
    const { attachment, isBusy } = conversation;
    attached.hidden = !attachment;
    attachedLabel.textContent = attachment ? assistantAttachText(attachment) : "";
    attachedLabel.title = attachment?.excerpt?.trim() ?? "";
    field.placeholder = attachment ? "就这一章问点什么…" : "问一个书里的事实…";
    send.textContent = isBusy ? "停止" : "发送";
    send.classList.toggle("assistant-send--stop", isBusy);
    send.disabled = !isBusy && !field.value.trim();
    field.style.height = `${MIN_HEIGHT}px`;
    if (field.value.trim()) field.style.height = `${Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, field.scrollHeight))}px`;
  }

  return { parts: [attached, row, hint], update, focus: () => field.focus() };
}

function assistantAttachText({ label, excerpt = "" }: AssistantAttachment): string {
  const words = collapseBlanks(excerpt);
  return `讨论 ${label}${words && `：${words}`}`;
}
