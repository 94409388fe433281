/**
 * The conversation about one book, alive for as long as the program runs: what was said, what is being answered, what the
 * author is typing. The page draws it and may come and go.
 */
import { failureText } from "../../../core/text/failure-text.ts";
import { bookMemory } from "../../platform/book/book-memory.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import type { AssistantAttachment } from "../../shell/router/found-places.ts";
import {
  type AssistantInvocation,
  type AssistantMessage,
  assistantHistory,
  branchesTitle,
  planAssistantRegenerate,
  questionBehind,
  reviewTitle,
  STOPPED_TEXT,
} from "./conversation.ts";
import {
  conversationText,
  parseConversation,
  readAssistantConversation,
  updateAssistantConversation,
} from "./conversation-file.ts";
import { answerBookQuestion, runAssistantBranches, runAssistantReview } from "./requests.ts";
import type { AssistantReply, RequestOptions } from "./run-request.ts";
import { loadChapterAttachment } from "./sources/chapter-sources.ts";

/** What shows the conversation. */
interface AssistantView {
  /** Messages came, went or ended, or a turn began. */
  changed(options?: { toEnd: boolean }): void;
  /** More of the answer under way has come. */
  streamed(message: AssistantMessage): void;
  /** A new answer failed, and the old one stands. */
  failed(text: string): void;
}

type Reply = AssistantReply & { termMisses?: string[] };

const conversations = bookMemory<BookConversation>();

export class BookConversation {
  readonly messages: AssistantMessage[] = [];
  /** What the author has typed and not sent. */
  input = "";
  attachment: AssistantAttachment | undefined;
  view: AssistantView | undefined;

  readonly #ctx: ProjectContext;
  readonly #root: string;
  #running: AbortController | undefined;
  #loading: Promise<void> | undefined;
  /**
   * The file's text before and after this window's last write, which may have failed. Where it holds another, the author has
   * talked in a second window, too.
   */
  #known: readonly string[] | undefined;
  /** What was asked and answered in this window. */
  readonly #own = new WeakSet<AssistantMessage>();

  static of(ctx: ProjectContext, root: string): BookConversation {
    const known = conversations.get(root) ?? new BookConversation(ctx, root);
    conversations.set(root, known);
    return known;
  }

  constructor(ctx: ProjectContext, root: string) {
    this.#ctx = ctx;
    this.#root = root;
  }

  get isBusy(): boolean {
    return this.#running !== undefined;
  }

  /** What was stored comes before what has been said since. A read that failed is tried again with the next wish for it. */
  load(): Promise<void> {
    if (this.#loading) return this.#loading;
    const loading = readAssistantConversation(this.#ctx.adapter.fs, this.#root).then(
      (stored) => {
        // The author may have cleared the conversation before all of it was read.
        if (this.#loading !== loading) return;
        this.messages.unshift(...stored);
        this.#known = [conversationText(stored)];
        if (stored.length > 0) this.view?.changed({ toEnd: true });
      },
      (error: unknown) => {
        if (this.#loading === loading) this.#loading = undefined;
        throw error;
      },
    );
    this.#loading = loading;
    return loading;
  }

  /** Never fails: the next turn saves again. */
  async save(): Promise<void> {
    try {
      await this.load();
      // The book may be gone, and must not come back as a folder with nothing but this.
      if (conversations.get(this.#root) !== this) return;
      const write = () => this.#write();
      // There may be no next turn, and the answer was paid for.
      await write().catch(write);
    } catch (error) {
      console.warn("[assistant] 对话没能保存", error);
    }
  }

  #write(): Promise<void> {
    return updateAssistantConversation(this.#ctx.adapter.fs, this.#root, (text) => {
      if (this.#known && !this.#known.includes(text)) this.#takeIn(text);
      const next = conversationText(this.messages);
      this.#known = [text, next];
      return next;
    });
  }

  /** The other window may have kept an answer of this one as it was when it had only begun. */
  #takeIn(text: string): void {
    const stored = parseConversation(text);
    if (!stored) return;
    const own = this.messages.filter((message) => this.#own.has(message));
    const all = new Map(
      [...stored, ...own].map((message, place) => [`${message.role} ${message.at ?? place}`, message]),
    );
    this.messages.splice(0, this.messages.length, ...all.values());
    this.view?.changed();
  }

  stop(): void {
    this.#running?.abort();
  }

  /** For a page that finds an answer under way from an earlier visit: what still comes of it is dropped. */
  abandon(): void {
    if (!this.#running) return;
    this.stop();
    this.#running = undefined;
    for (const message of this.messages.filter(({ streaming }) => streaming)) this.#end(message, { aborted: true });
  }

  clear(): void {
    this.stop();
    this.#running = undefined;
    this.messages.length = 0;
    this.#known = undefined;
    this.#loading = Promise.resolve();
    this.view?.changed();
    void this.save();
  }

  async ask(question: string): Promise<void> {
    const asked = question.trim();
    if (this.isBusy || !asked) return;
    const attachment = this.attachment;
    this.attachment = undefined;
    const invocation = { kind: "ask", question: asked } as const;
    const answer = this.#begin(asked, { question: asked, invocation, attachment });
    const isAnswered = await this.#run(answer, (options) => this.#answer(answer, asked, options));
    // It was meant for a question that nobody has answered.
    if (!isAnswered && attachment && !this.attachment) {
      this.attachment = attachment;
      this.view?.changed();
    }
  }

  async branches(topic: string): Promise<void> {
    if (this.isBusy) return;
    const title = branchesTitle(topic);
    this.attachment = undefined;
    const reply = this.#begin(title, { question: title, kind: "branches", invocation: { kind: "branches", topic } });
    await this.#run(reply, (options) => runAssistantBranches(this.#ctx, this.#root, topic, options));
  }

  async review({ index, id, label }: { index: number; id?: string; label: string }): Promise<void> {
    if (this.isBusy) return;
    const title = reviewTitle(label);
    this.attachment = undefined;
    const chapter = { index, ...(id && { id }) };
    const invocation = { kind: "review", ...chapter, label } as const;
    const reply = this.#begin(title, { question: title, kind: "review", invocation });
    await this.#run(reply, (options) => runAssistantReview(this.#ctx, this.#root, chapter, options));
  }

  retry(invocation: AssistantInvocation): Promise<void> {
    switch (invocation.kind) {
      case "ask":
        return this.ask(invocation.question);
      case "branches":
        return this.branches(invocation.topic);
      default:
        return this.review(invocation);
    }
  }

  /** The old answer stands until the new one is complete, and for good when that was stopped: leaving the page does it, too. */
  async regenerate(answer: AssistantMessage): Promise<void> {
    const plan = this.isBusy ? undefined : planAssistantRegenerate(this.messages, answer);
    if (!plan) return;
    const { invocation, attachment } = answer;
    const renewed: AssistantMessage = {
      role: "assistant",
      text: "",
      at: answer.at ?? Date.now(),
      streaming: true,
      question: plan.question,
      invocation: invocation ?? { kind: "ask", question: plan.question },
      attachment,
      replaces: answer,
    };
    this.messages[this.messages.length - 1] = renewed;
    this.#own.add(renewed);
    await this.#run(renewed, (options) => this.#answer(renewed, plan.question, options));
  }

  #begin(title: string, facts: Partial<AssistantMessage>): AssistantMessage {
    const at = Date.now();
    const asked: AssistantMessage = { role: "user", text: title, at };
    const reply: AssistantMessage = { role: "assistant", text: "", at, streaming: true, ...facts };
    this.messages.push(asked, reply);
    this.#own.add(asked).add(reply);
    return reply;
  }

  async #answer(answer: AssistantMessage, question: string, options: RequestOptions): Promise<Reply> {
    const earlier = this.messages.slice(0, this.messages.indexOf(answer) - 1);
    const behind = questionBehind(question, earlier);
    const reviewed = behind?.reviewed;
    return answerBookQuestion(this.#ctx, this.#root, question, {
      ...options,
      history: assistantHistory(earlier),
      attachment:
        answer.attachment ??
        behind?.attachment ??
        (reviewed && (await loadChapterAttachment(this.#ctx, this.#root, reviewed))),
      about: behind?.about ?? question,
    });
  }

  /** Whether an answer came. One whose message has left the list, or was ended meanwhile, changes nothing any more. */
  async #run(message: AssistantMessage, request: (options: RequestOptions) => Promise<Reply>): Promise<boolean> {
    const controller = new AbortController();
    this.#running = controller;
    const isCurrent = () => message.streaming === true && this.messages.includes(message);
    this.view?.changed({ toEnd: true });
    void this.save();
    try {
      // A conversation that can't be read now is no reason to leave a question unanswered.
      await this.load().catch(() => {});
      const {
        text,
        sources,
        costNote,
        aborted,
        truncated,
        termMisses = [],
      } = await request({
        signal: controller.signal,
        onDelta: (piece) => {
          if (!isCurrent()) return;
          message.text += piece;
          this.view?.streamed(message);
        },
      });
      if (!isCurrent()) return true;
      this.#end(message, { text: text || message.text, sources, costNote, aborted, truncated, termMisses });
      return true;
    } catch (error) {
      if (!isCurrent()) return true;
      this.#fail(message, failureText(error, "问答失败，请重试。"));
      return false;
    } finally {
      if (this.#running === controller) this.#running = undefined;
      this.view?.changed();
      await this.save();
    }
  }

  #end(message: AssistantMessage, result: Partial<AssistantMessage>): void {
    const { replaces } = message;
    Object.assign(message, result, { streaming: false, replaces: undefined });
    if (replaces && (message.aborted || !message.text.trim())) this.#putBack(message, replaces);
    else if (!message.text.trim()) message.text = STOPPED_TEXT;
  }

  #fail(message: AssistantMessage, text: string): void {
    const { replaces } = message;
    message.streaming = false;
    if (replaces) {
      this.#putBack(message, replaces);
      this.view?.failed(text);
    } else message.error = text;
  }

  #putBack(renewed: AssistantMessage, answer: AssistantMessage): void {
    this.messages[this.messages.indexOf(renewed)] = answer;
  }
}

let isListening = false;

/** Leaving the page stops the answer; the program going out of sight keeps what there is of it. */
export function followViewChanges(viewChangeEvent: string): void {
  if (isListening) return;
  isListening = true;
  const each = (act: (conversation: BookConversation) => void) => {
    for (const conversation of conversations.values()) if (conversation.isBusy) act(conversation);
  };
  const stopAll = () => each((conversation) => conversation.stop());
  window.addEventListener(viewChangeEvent, stopAll);
  window.addEventListener("pagehide", stopAll);
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "hidden") each((conversation) => void conversation.save());
  });
}
