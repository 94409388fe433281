/**
 * The host's side of the studio page: answers its messages, writes what the author changes there, starts his commands,
 * and shows the page how the book stands.
 */
import { closedElsewhere } from "../../src/platform/book/open-here.ts";
import type { Project } from "../../src/platform/book/project.ts";
import { loadProjectCached, studioDraftsKey } from "../../src/platform/book/project-loader.ts";
import { type Disposable, debounce, onProjectChanged } from "../../src/platform/change-notification.ts";
import { isPageHidden, onPageShown } from "../../src/platform/page-hidden.ts";
import { onValueElsewhere } from "../../src/platform/page-storage-stores.ts";
import type { DocKind } from "../../src/platform/project-layout.ts";
import { type ApiKeyStatus, apiKeyStatus } from "../ai/api-keys.ts";
import type { ChapterDraft } from "../ai/host-registry.ts";
import { formatLlmError } from "../ai/llm-errors.ts";
import { localDayKey } from "../text/dates.ts";
import { isRecord } from "../text/json-record.ts";
import { ANSWERS, type Answer } from "./message-table.ts";
import { buildStudioState } from "./state/build-state.ts";
import { emptyStudioState } from "./state/empty-state.ts";
import { StatePush } from "./state-push.ts";
import type { BookDesk, Fields, StudioDesk, StudioHost } from "./studio-desk.ts";
import type { StudioMessage, StudioState } from "./studio-protocol.ts";
import { keepDocDraft, waitingDocDraft } from "./writing/doc-drafts.ts";
import { addChapterDraft, noteOthersDrafts, readDrafts, readOthersDrafts, storeDrafts } from "./writing/drafts.ts";

const REFRESH_DELAY_MS = 200;
/** Also shown for a key that can't be read: the author can enter it again. */
const NO_KEY: ApiKeyStatus = { configured: false, source: "none", masked: "" };

export class StudioController {
  readonly #host: StudioHost;
  readonly #push: StatePush;
  readonly #subscriptions: Disposable[];
  #isDisposed = false;
  /** The book whose page has been given a state. */
  #greeted: { root: string | undefined } | undefined;
  /** That of the last state: its "today". */
  #day: string | undefined;
  /** Another window has drafts of the open book that this one's page may not know. */
  #hasOthersDrafts = false;
  /** Books that are open in another window, too, until they are closed there. */
  readonly #shared = new Set<string>();

  constructor(host: StudioHost) {
    this.#host = host;
    this.#push = new StatePush({
      // A refresh may still be due when the controller goes.
      book: () => (this.#isPageCurrent() && !this.#isDisposed ? { root: host.ctx.projectRoot } : undefined),
      build: () => this.#buildState(),
      post: (message) => host.post(message),
    });
    const refresh = debounce(() => void this.refreshIfVisible(), REFRESH_DELAY_MS);
    // Over night nothing changes but the date.
    const followDay = () => {
      if (this.#day !== undefined && this.#day !== localDayKey(Date.now())) void this.refreshIfVisible();
    };
    const noteDrafts = (key: string) => {
      const { projectRoot } = host.ctx;
      if (projectRoot === undefined || key !== studioDraftsKey(projectRoot)) return;
      this.#hasOthersDrafts = true;
      noteOthersDrafts(host.ctx, key);
      void this.#takeOverDrafts();
    };
    this.#subscriptions = [
      onProjectChanged(refresh),
      host.batch.onProgress(refresh),
      onPageShown(followDay),
      onPageShown(() => void this.#takeOverDrafts()),
      onValueElsewhere(noteDrafts),
    ];
  }

  dispose(): void {
    this.#isDisposed = true;
    for (const subscription of this.#subscriptions) subscription.dispose();
  }

  /** Begins to read the open book, for a page that is still being built. What fails will fail again when the page asks. */
  prepareBook(): void {
    this.#currentProject().catch(() => {});
  }

  /** A hidden page gets its state when it is shown again. */
  async refreshIfVisible(): Promise<void> {
    if (!this.#host.isVisible()) return;
    void this.#takeOverDrafts();
    await this.#push.sendChanges();
  }

  /** What he typed in another window is gone from his eyes once that is closed: he goes on with it here. */
  async #takeOverDrafts(): Promise<void> {
    const { ctx, isVisible, post } = this.#host;
    const root = ctx.projectRoot;
    if (!this.#hasOthersDrafts || root === undefined || this.#shared.has(root)) return;
    this.#shared.add(root);
    const isClosed = await closedElsewhere(root).catch(() => false);
    this.#shared.delete(root);
    // One that hasn't been greeted gets them all then. A window in the background may see the other one only load anew.
    if (!isClosed || this.#isDisposed || this.#greeted?.root !== root || ctx.projectRoot !== root) return;
    if (!isVisible() || isPageHidden()) return;
    this.#hasOthersDrafts = false;
    const others = readOthersDrafts(ctx, studioDraftsKey(root));
    if (others) post({ type: "drafts", data: others.typed, writtenOver: others.writtenOver });
  }

  /** Hands the page a draft for the author to look through, now or when the book's page is there. */
  async sendDocDraft(kind: DocKind, text: string, root = this.#host.ctx.projectRoot): Promise<void> {
    if (root === undefined) return;
    await keepDocDraft({ fs: this.#host.ctx.adapter.fs, root }, kind, text);
    if (this.#greeted?.root === root && this.#host.pageRoot() === root) {
      this.#host.post({ type: "docDraft", kind, text });
    }
  }

  /** Opens the chapter's editor with the text. False when the author has unsaved text there already, or it isn't kept. */
  async sendChapterDraft(draft: ChapterDraft): Promise<boolean> {
    const { ctx, post } = this.#host;
    const root = ctx.projectRoot;
    if (root === undefined || !this.#isPageCurrent()) return false;
    if (!(await addChapterDraft(ctx, studioDraftsKey(root), draft))) return false;
    post({ type: "drafts", data: { docs: {}, chapters: [draft], materials: [] }, isNew: true });
    post({ type: "revealLocation", id: draft.id, index: draft.index, line: 0, character: 0, length: 0 });
    return true;
  }

  /**
   * One message of the page; whatever is malformed is ignored. No failure leaves this method. `root` is the book that the
   * page was about when it spoke.
   */
  async handleMessage(message: unknown, root = this.#host.pageRoot()): Promise<void> {
    if (!isRecord(message)) return;
    const { type } = message;
    if (type === "syncDrafts") {
      await storeDrafts(this.#host.ctx, studioDraftsKey(root ?? ""), message.drafts);
      return;
    }
    // A page that is about to make way speaks of its own book, not of the one that is open by now.
    if (root !== this.#host.ctx.projectRoot || !this.#isPageCurrent()) return;
    const desk = this.#deskFor(root);
    if (type === "ready") await this.#guardOperation(desk, message, {}, () => this.#greet(desk, root));
    if (typeof type !== "string" || !Object.hasOwn(ANSWERS, type)) return;
    const answer = ANSWERS[type as keyof typeof ANSWERS];
    await this.#guardOperation(desk, message, answer, () => this.#answer(desk, answer, message));
  }

  /** A failure is told, and a request that asks for an end gets one, whatever became of it. */
  async #guardOperation(
    desk: StudioDesk,
    message: Fields,
    { failed, label = "操作失败" }: Pick<Answer, "failed" | "label">,
    work: () => Promise<void>,
  ): Promise<void> {
    try {
      await work();
    } catch (error) {
      if (failed) failed(desk, message, error);
      else desk.reportOperationError(label, error);
    }
    const { reqId } = message;
    if (typeof reqId !== "string" || !reqId) return;
    desk.post({ type: "operationDone", reqId, ...(desk.isRefused() && { isRefused: true }) });
  }

  #isPageCurrent(): boolean {
    return this.#host.pageRoot() === this.#host.ctx.projectRoot;
  }

  async #greet(desk: StudioDesk, root: string | undefined): Promise<void> {
    desk.post({ type: "drafts", data: readDrafts(this.#host.ctx, studioDraftsKey(root ?? "")) ?? null });
    await this.#push.sendAll();
    if (!this.#isPageCurrent() || this.#host.ctx.projectRoot !== root) return;
    this.#greeted = { root };
    if (root === undefined) return;
    const text = await waitingDocDraft({ fs: this.#host.ctx.adapter.fs, root }, "premise");
    if (text !== undefined) desk.post({ type: "docDraft", kind: "premise", text });
  }

  async #answer(desk: StudioDesk, answer: Answer, message: Fields): Promise<void> {
    if ("always" in answer) {
      await answer.always(desk, message, this.#host);
      return;
    }
    const project = await this.#currentProject();
    if (project) await answer.withBook({ ...desk, project } satisfies BookDesk, message);
    else answer.withoutBook?.(desk, message);
  }

  #currentProject(): Promise<Project | undefined> {
    return loadProjectCached(this.#host.ctx);
  }

  #deskFor(root: string | undefined): StudioDesk {
    const host = this.#host;
    const { ctx } = host;
    const post = (message: StudioMessage) => {
      if (this.#isPageCurrent() && ctx.projectRoot === root) host.post(message);
    };
    let isRefused = false;
    const notice: StudioDesk["notice"] = (level, message) => post({ type: "notice", level, message });
    return {
      ctx,
      post,
      notice,
      refuse: () => {
        isRefused = true;
      },
      isRefused: () => isRefused,
      pushState: () => this.refreshIfVisible(),
      commands: host.commands,
      openDoc: (kind) => host.shell.openDoc(kind),
      reportOperationError: (label, error) => {
        const text = `${label}：${formatLlmError(error)}`;
        notice("error", text);
        ctx.adapter.notify.error(text);
      },
    };
  }

  async #buildState(): Promise<StudioState> {
    const { ctx, batch } = this.#host;
    const [project, apiKey] = await Promise.all([this.#currentProject(), apiKeyStatus(ctx).catch(() => NO_KEY)]);
    if (!project) return emptyStudioState(ctx, batch, apiKey);
    const state = await buildStudioState(ctx, project, batch, apiKey, () => void this.refreshIfVisible());
    this.#day = state.writing.calendar.today;
    return state;
  }
}
