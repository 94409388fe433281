/** The page on which the author asks his own book, and has its plot and chapters talked over. */
import "./assistant-page.css";
import { promptForApiKey } from "../../../core/ai/api-key-dialog.ts";
import { apiKeyStatus } from "../../../core/ai/api-keys.ts";
import { failureText } from "../../../core/text/failure-text.ts";
import { saveForModel } from "../../../core/text/unsaved-places.ts";
import { VIEW_CHANGE_EVENT } from "../../shell/dialogs/sheet-frame.ts";
import { button, element } from "../../shell/elements.ts";
import type { RenderPage } from "../../shell/router/view-table.ts";
import { pageHead } from "../page-head.ts";
import { askPlotTopic, pickChapter } from "./chapter-picker.ts";
import { createComposer } from "./composer.ts";
import type { AssistantMessage } from "./conversation.ts";
import { assistantSessionMeta } from "./conversation-file.ts";
import { type MessageActions, renderEmptyConversation, renderMessage, streamingText } from "./message-view.ts";
import { type ChapterChoice, listAssistantChapters } from "./requests.ts";
import {
  ASSISTANT_MATERIALS,
  type AssistantMaterial,
  assistantConversationMarkdown,
  saveAssistantMaterial,
} from "./saved-results.ts";
import { loadChapterAttachment } from "./sources/chapter-sources.ts";
import { BookConversation, followViewChanges } from "./turns.ts";

/** So near its end the log follows what comes. */
const AT_END_PX = 80;
const FAR_FROM_END_PX = 160;
const FAILED = "问答失败，请重试。";

export const renderAssistantPage: RenderPage<"assistant"> = (slot, root, options) => {
  const { ctx, interaction, toasts, initialAttachment, onOpenSource } = options;
  followViewChanges(VIEW_CHANGE_EVENT);
  const conversation = BookConversation.of(ctx, root);
  conversation.abandon();
  if (initialAttachment) conversation.attachment = initialAttachment;
  const { messages } = conversation;

  // The head
  const meta = element("p", "assistant-meta");
  const clear = button("清空对话", "assistant-clear", () => void clearConversation());
  const exportAll = button("导出", "assistant-clear", () => void exportConversation());
  exportAll.setAttribute("aria-label", "把这次会话导出到素材箱");
  const hero = element("div", "assistant-hero");
  const heroButtons = element("div", "assistant-hero__buttons");
  heroButtons.append(clear, exportAll);
  hero.append(
    pageHead("本书资料 · 带出处", "创作助手", "问人物、查伏笔、看主线。每条答案都带出处。"),
    heroButtons,
    meta,
  );
  const keyNote = element("div", "assistant-note assistant-note--key");
  keyNote.hidden = true;
  keyNote.append(
    element("span", "", "还没有配置 API Key：问答、推演与评审都需要它，配置后再问。"),
    button("现在配置", "assistant-inline-btn", () => void configureKey()),
  );
  const actions = element("div", "assistant-actions");
  const chips = [
    button("讨论章节", "assistant-chip", () => void attachChapter()),
    button("推演剧情", "assistant-chip", () => void startBranches()),
    button("评审本章", "assistant-chip", () => void startReview()),
  ];
  actions.append(...chips);

  // The conversation
  const log = element("div", "assistant-scroll");
  log.tabIndex = -1;
  log.setAttribute("role", "log");
  log.setAttribute("aria-label", "与创作助手的对话");
  log.setAttribute("aria-relevant", "additions text");
  const jump = button("↓", "assistant-jump", () => scrollToEnd());
  jump.setAttribute("aria-label", "回到最新回答");
  const composer = createComposer(conversation);
  const page = element("main", "assistant-view");
  const stage = element("div", "assistant-stage");
  stage.append(log, jump);
  page.append(hero, keyNote, actions, stage, ...composer.parts);
  slot.replaceChildren(page);
  log.addEventListener("scroll", showJump, { passive: true });

  conversation.view = { changed: draw, streamed: showStreamed, failed: (text) => toasts.error(text) };
  draw({ toEnd: true });
  void showKeyNote();
  // What can't be read now is read before the next question.
  conversation.load().catch((error: unknown) => console.warn("[assistant] 对话没能读出", error));

  function distanceToEnd(): number {
    return log.scrollHeight - log.scrollTop - log.clientHeight;
  }

  function scrollToEnd(): void {
    log.scrollTop = log.scrollHeight;
  }

  function showJump(): void {
    jump.hidden = distanceToEnd() < FAR_FROM_END_PX;
  }

  function draw({ toEnd = false } = {}): void {
    if (!page.isConnected) return;
    const { isBusy } = conversation;
    const isAtEnd = toEnd || distanceToEnd() < AT_END_PX;
    const { scrollTop } = log;
    const hadFocus = log.contains(document.activeElement);
    const isAnswering = isBusy && !messages.at(-1)?.kind;
    log.setAttribute("aria-live", isAnswering ? "off" : "polite");
    log.setAttribute("aria-busy", String(isBusy));
    log.replaceChildren(
      ...(messages.length > 0
        ? messages.map((message, at) => renderMessage(message, messageActions(at === messages.length - 1)))
        : [renderEmptyConversation((question) => void conversation.ask(question))]),
    );
    if (hadFocus) log.focus({ preventScroll: true });
    for (const made of [clear, exportAll]) made.hidden = messages.length === 0;
    meta.textContent = assistantSessionMeta(messages.length);
    for (const chip of chips) chip.disabled = isBusy;
    page.classList.toggle("assistant-view--talking", messages.length > 0);
    composer.update();
    // Everything around the log has its size now.
    if (isAtEnd) scrollToEnd();
    else log.scrollTop = scrollTop;
    showJump();
  }

  function showStreamed(message: AssistantMessage): void {
    const bubble = log.querySelector(".assistant-msg__bubble--streaming");
    if (!bubble) return;
    const isAtEnd = distanceToEnd() < AT_END_PX;
    bubble.textContent = streamingText(message);
    if (isAtEnd) scrollToEnd();
  }

  function messageActions(isLast: boolean): MessageActions {
    return {
      isBusy: conversation.isBusy,
      isLast,
      ask: (question) => void conversation.ask(question),
      retry: (invocation) => void conversation.retry(invocation),
      regenerate: (message) => void conversation.regenerate(message),
      openSource: onOpenSource,
      configureKey: () => void configureKey(),
      copy: (text) => void copy(text),
      save: (message) => void saveMessage(message),
    };
  }

  async function copy(text: string): Promise<void> {
    try {
      await interaction.copyText(text);
      toasts.info("已复制。");
    } catch (error) {
      toasts.warn(`复制失败：${failureText(error, "浏览器没有允许，请长按文字复制。")}`);
    }
  }

  /** Whether the text now stands among the materials. */
  async function saveAs(kind: AssistantMaterial, text: string, done: string, failed: string): Promise<boolean> {
    try {
      const path = await saveAssistantMaterial(ctx, root, kind, text);
      toasts.info(path ? `${done}：${path}。` : "已取消保存，原报告未改动。");
      return path !== undefined;
    } catch (error) {
      toasts.warn(`${failed}：${failureText(error, "文件没能写入，请重试。")}`);
      return false;
    }
  }

  async function saveMessage(message: AssistantMessage): Promise<void> {
    const kind = message.kind ?? "answer";
    const name = kind === "answer" ? "问答" : ASSISTANT_MATERIALS[kind];
    if (!(await saveAs(kind, message.text, `${name}已存入素材箱`, "保存失败"))) return;
    message.materialSaved = true;
    draw();
    void conversation.save();
  }

  async function exportConversation(): Promise<void> {
    if (messages.length === 0) return;
    await saveAs("session", assistantConversationMarkdown(messages), "会话已导出", "导出失败");
  }

  async function clearConversation(): Promise<void> {
    const question = "清空与创作助手的这次对话？只清空本机这次会话，不影响书稿与 API Key。";
    if ((await interaction.confirm(question, ["清空"])) === "清空") conversation.clear();
  }

  async function showKeyNote(): Promise<void> {
    const status = await apiKeyStatus(ctx).catch(() => undefined);
    keyNote.hidden = status?.configured ?? true;
  }

  async function configureKey(): Promise<void> {
    if (await promptForApiKey(ctx)) keyNote.hidden = true;
  }

  async function chooseChapter(): Promise<ChapterChoice | undefined> {
    let chapters: ChapterChoice[];
    try {
      chapters = await listAssistantChapters(ctx, root);
    } catch (error) {
      console.warn("[assistant] 章节没能列出", error);
      toasts.warn("章节列表读取失败，请重试。");
      return undefined;
    }
    if (!page.isConnected) return undefined;
    if (chapters.length === 0) {
      toasts.info("这本书还没有章节，先写一章再来。");
      return undefined;
    }
    const chosen = await pickChapter(chapters);
    if (!chosen?.isUnsaved) return chosen;
    toasts.warn(saveForModel(chosen.index));
    return undefined;
  }

  async function attachChapter(): Promise<void> {
    const chapter = await chooseChapter();
    if (!chapter) return;
    try {
      const attachment = await loadChapterAttachment(ctx, root, chapter);
      if (!attachment) {
        toasts.warn("这一章的正文读不出来，请重试。");
        return;
      }
      conversation.attachment = attachment;
      // The bar takes room from the log, which keeps its end in sight.
      draw();
      composer.focus();
    } catch (error) {
      toasts.error(failureText(error, FAILED));
    }
  }

  async function startBranches(): Promise<void> {
    const topic = await askPlotTopic();
    if (topic !== undefined) await conversation.branches(topic);
  }

  async function startReview(): Promise<void> {
    const chapter = await chooseChapter();
    if (chapter) await conversation.review(chapter);
  }
};
