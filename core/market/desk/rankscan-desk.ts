/** One opening of the desk, from the workspace that it finds to the questions before it closes. */

import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { BatchController } from "../../ai/batch/batch-controller.ts";
import { formatLlmError } from "../../ai/llm-errors.ts";
import { webSearchKind } from "../../ai/provider-options.ts";
import { providerPreset } from "../../ai/provider-presets.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { failureText } from "../../text/failure-text.ts";
import { devPackPath } from "../development-pack.ts";
import { parseSnapshotScope } from "../hot-list/scan-scope.ts";
import type { SnapshotHistory } from "../hot-list/snapshot-files.ts";
import { poolBrokenReport, setReportAside } from "../web-teardown/run-web-teardown.ts";
import { extractTeardownInsight } from "../web-teardown/teardown-insight.ts";
import { runDeskTask } from "./desk-tasks.ts";
import { showEngines } from "./engine-steps.ts";
import { restoreEngineWork, restorePack, restorePayoff, restorePremiseWork } from "./kept-work.ts";
import { loadPayoffInfo } from "./outputs/payoff.ts";
import { startBookFromTopic } from "./outputs/start-book.ts";
import { loadTrialResult } from "./outputs/trial-verdict.ts";
import {
  type RankscanPanelOpener,
  type RankscanPanelOptions,
  type RankscanTask,
  STITCH_CALL_BUDGET,
} from "./rankscan-protocol.ts";
import type { RankscanWork } from "./rankscan-work.ts";
import { deskBook } from "./references.ts";
import { seedReportsFromMaterials } from "./seed-reports.ts";
import { buildRankscanSession, type RankscanSession } from "./session.ts";
import { type ReadSession, SessionWriter } from "./session-file.ts";

/**
 * What the host lends to the desk. Both are optional: without `onBookStarted` a new book is still
 * made, only not opened, and nothing is said about that.
 */
export interface DeskOptions {
  /** Writes the trial chapter of an open book. */
  batch?: BatchController;
  /** Opens the book that the topic desk has made. */
  onBookStarted?(root: string): Promise<unknown>;
}

/**
 * What was found before the desk opened. The constructor spreads it over the writer, the work and
 * the panel, and doesn't keep the object itself.
 */
export interface Workspace {
  /** Folder of the book; none for the topic desk. */
  root: string | undefined;
  /**
   * Read beforehand, so that the constructor needn't wait. `loaded` may be absent, and then the
   * desk starts empty; `damaged` goes to the writer.
   */
  session: ReadSession;
  /** The book has a development pack among its materials. */
  hasPack: boolean;
  history: SnapshotHistory;
}

const CLOSE_ANYWAY = "仍要关闭";

/**
 * Binds one work object, its panel and its session file together. The panel's tasks come in
 * through `#runTask`, the steps keep their results through `work.saveSession`, and closing has to
 * pass `requestClose` wherever the author could still lose something.
 */
export class RankscanDesk {
  readonly work: RankscanWork;
  readonly #options: DeskOptions;
  readonly #writer: SessionWriter;
  /** What the author was told of the workspace that he found. */
  #greeting = "";
  /**
   * The close that is under way, shared by every request that comes before it is decided.
   */
  #closing: Promise<boolean> | undefined;
  #startingBook = false;

  /**
   * The order matters. `createPanel` runs before `work` is assigned, so the handlers and the
   * option getters look `work` up only when they are called, and none of them may be called while
   * the panel is being made. Restoring comes after the assignment, because it reads the pool and
   * the versions from `work`.
   */
  constructor(
    ctx: ProjectContext,
    createPanel: RankscanPanelOpener,
    { root, session, hasPack, history }: Workspace,
    options: DeskOptions,
    onClosed: () => void,
  ) {
    this.#options = options;
    // A failed write reaches the author as a warning and not as an exception, so a step that saves
    // needn't handle it.
    this.#writer = new SessionWriter(ctx.adapter.fs, root, session.damaged, (error) => {
      const reason = failureText(error, "");
      ctx.adapter.notify.warn(`这一步的结果还没存下来：先别关页面，能写入后会自动补存。${reason}`);
    });
    const panel = createPanel(this.#panelOptions(ctx, root), {
      onTask: (task) => this.#runTask(task),
      onRequestClose: async () => void (await this.requestClose()),
      onClose: () => {
        this.#writer.close();
        this.work.running?.abort();
        onClosed();
      },
    });
    const stored = session.loaded?.session;
    // Without a stored session each field falls back to its empty value. The insights are read
    // from the report texts again. `acceptedRedTeam` isn't set here, so a review with blockers
    // that was accepted earlier isn't taken as accepted on the strength of this object.
    this.work = {
      ctx,
      root,
      panel,
      pool: (stored?.reports ?? []).map((report) => ({
        ...report,
        insight: extractTeardownInsight(report.text, report.title),
      })),
      reportSeq: stored?.reportSeq ?? 0,
      scanScope: {},
      lastRequest: stored?.lastRequest,
      enginesRawText: stored?.enginesRawText ?? "",
      versions: stored?.premiseVersions ?? [],
      premiseVersionSeq: stored?.premiseVersionSeq ?? 0,
      payoffReport: "",
      saveSession: () => this.#save(),
    };
    panel.setSnapshotHistory(history.digests, history.trend);
    // The count starts at 0 of 14 here, whatever an earlier opening had spent.
    panel.setStitchBudget(0, STITCH_CALL_BUDGET);
    if (stored) this.#restore(stored, hasPack);
    this.lookAtBook();
  }

  /** Settings may change while the panel is open. */
  #panelOptions(ctx: ProjectContext, root: string | undefined): RankscanPanelOptions {
    const isTopic = root === undefined;
    // Inside a getter of the object below, `this` would be that object; the arrow function keeps
    // hold of the desk.
    const lastRequest = () => this.work.lastRequest;
    return {
      label: isTopic ? "选题台 · 先选材再开书" : "扫榜拆书",
      mode: isTopic ? "topic" : "book",
      workspace: root ?? "",
      get providerName() {
        return providerPreset(getSettings(ctx).provider).label;
      },
      // Three answers: undefined without web search, true when the host searches, false when the
      // model does. Turning undefined into false would claim a search that isn't there.
      get deepseekSearch() {
        const kind = webSearchKind(getSettings(ctx));
        return kind && kind === "deepseek-search-api";
      },
      get lastRequest() {
        return lastRequest();
      },
    };
  }

  /** The author writes on while the desk stands open. */
  lookAtBook(): void {
    // Neither is waited for, so the desk can be used before they have arrived.
    void loadPayoffInfo(this.work);
    void loadTrialResult(this.work);
  }

  // What an earlier opening has left

  #restore(stored: RankscanSession, hasPack: boolean): void {
    // Follows the order of the work itself: list, reports, engines, premise, pack. `restored`
    // gathers the names for the greeting, so a part that adds nothing to it comes back without a
    // word.
    const { panel, pool, versions } = this.work;
    const { hotList, arriving, devPackInspiration, engines, selectedEngineIndex, developed } = stored;
    const { premiseText, premiseWarnings } = stored;
    const restored: string[] = [];
    if (hotList) {
      const { entries, raw, overview, truncated, scope, isArchived } = hotList;
      this.work.scanScope = parseSnapshotScope(scope);
      panel.setEntries(entries, raw, { truncated, overview });
      if (isArchived) panel.markSnapshotSaved();
      restored.push(`${entries.length} 本热门书`);
    }
    if (devPackInspiration) panel.setStitchInspiration(devPackInspiration.count, devPackInspiration.text);
    if (pool.length > 0) {
      panel.setReports(pool);
      restored.push(`${pool.length} 份拆书报告`);
    }
    if (engines.length > 0) {
      showEngines(this.work, engines, []);
      restored.push(`${engines.length} 个故事引擎`);
      // Compares the engine's own `index`, not its place in the array. If no engine carries the
      // stored number, none is selected here.
      if (engines.some(({ index }) => index === selectedEngineIndex)) {
        panel.setSelectedEngine(selectedEngineIndex);
      }
      restoreEngineWork(this.work, developed);
    }
    if (premiseText.trim()) {
      panel.setPremisePreview(premiseText, premiseWarnings);
      restorePremiseWork(this.work, developed);
      restored.push("创作要求预览");
    }
    restorePack(this.work, developed);
    if (panel.stitch.bible || panel.stitch.worldStructure) {
      restored.push("选题开发包");
      // Both must hold. If the file has gone from the materials since, the pack counts as not
      // stored, and closing the desk will mention it.
      if (stored.isPackStored && hasPack) panel.markDevPackSaved(devPackPath(this.work.root ?? ""));
    }
    restorePayoff(this.work, developed);
    if (versions.length > 0) panel.setPremiseVersions(versions);
    // A report that was broken off either enters the pool, and is named in the greeting, or is put
    // aside below. Only one of the two happens.
    const begun = arriving && poolBrokenReport(this.work, arriving.entry, arriving.text);
    if (arriving && !begun) void this.#setAside(arriving);
    if (restored.length === 0 && !begun) return;
    const kept = `已恢复上次的工作区：${restored.join("、")}（存在本机 .novel 里，关面板不丢；重扫会清空并覆盖）。`;
    const broken = `上次《${begun?.title}》拆到一半页面就关了：已写出的部分留在参考报告里，可以重拆一次。`;
    // Kept beyond this notice, so that `addSeeds` can put it in front of its own.
    this.#greeting = `${restored.length > 0 ? kept : ""}${begun ? broken : ""}`;
    panel.setStitchNotice(this.#greeting);
  }

  /**
   * Saves only once the text has been put aside, since a save builds the file anew from `work`,
   * and this method doesn't add the text there.
   */
  async #setAside({ entry, text }: NonNullable<RankscanSession["arriving"]>): Promise<void> {
    const kept = await setReportAside(this.work, entry.title, text);
    this.#save();
    this.work.ctx.adapter.notify.info(`上次《${entry.title}》拆到一半页面就关了：${kept}`);
  }

  /** Brings stored reports into the pool, as the author asked when he opened the desk. */
  async addSeeds(names: readonly string[]): Promise<void> {
    if (names.length === 0) return;
    const { ctx, panel } = this.work;
    try {
      const count = await seedReportsFromMaterials(this.work, names);
      if (count === 0) return;
      const notice = `已从素材箱带入 ${count} 份拆书报告：选主/辅参考后生成故事引擎。`;
      panel.setStitchNotice(this.#greeting + notice);
      // Used up: a second call would otherwise greet the author again.
      this.#greeting = "";
    } catch (error) {
      ctx.adapter.notify.warn(`读取素材箱报告失败：${failureText(error, "请稍后重试。")}`);
    }
  }

  // The author's requests

  async #runTask(task: RankscanTask): Promise<void> {
    // Errors end here, so the panel's promise resolves even when a task fails. The log gets the
    // error itself, the author a readable message.
    try {
      await runDeskTask({ work: this.work, batch: this.#options.batch, startBook: () => this.#startBook() }, task);
    } catch (error) {
      console.error(`[rankscan] ${task.type}`, error);
      this.work.ctx.adapter.notify.error(formatLlmError(error));
    }
  }

  async #startBook(): Promise<void> {
    // A second press while the first is at work would make a second book. The flag falls in
    // `finally`, so a failed start can be tried again.
    if (this.#startingBook) return;
    this.#startingBook = true;
    try {
      const book = await startBookFromTopic(this.work);
      if (!book) return;
      // Its workspace has gone along with it.
      await this.#writer.remove();
      const { notify } = this.work.ctx.adapter;
      const pack = book.hasPack ? "，开发包已写进素材箱（materials/选题开发.md）" : "";
      notify.info(`已开书《${book.title}》：创作要求已写进新书${pack}；扫榜与拆书报告仍在素材箱（全局）。`);
      // First the book, then the panel: closing it leads back to where the author came from.
      const isOpen = await this.#options.onBookStarted?.(book.root).catch(() => false);
      // Compares with false on purpose: undefined means that nobody was there to open the book,
      // while a refusal and a rejected promise both arrive as false.
      if (isOpen === false) notify.warn(`《${book.title}》已建好，但没能自动打开：回书架点它即可。`);
      // Goes past `requestClose`: the work now belongs to the book, and there is nothing to ask.
      this.work.panel.dispose();
    } finally {
      this.#startingBook = false;
    }
  }

  // Keeping and closing

  /** Another window goes on with this workspace, and has read what stands in its file. */
  leaveToOtherWindow(): void {
    // Disposes without a question, as the work goes on elsewhere.
    const { ctx, root, panel } = this.work;
    panel.dispose();
    ctx.adapter.notify.info(`${root === undefined ? "选题台" : "这本书的扫榜拆书"}已转到另一个窗口，这边关上了。`);
  }

  #save(): void {
    // Hands over a function, so the session is built from `work` as it stands when the writer
    // calls it.
    this.#writer.save(() => buildRankscanSession(this.work));
  }

  /** Asks before anything is lost; says whether the desk has closed. */
  requestClose(): Promise<boolean> {
    // Two presses share one question and one answer. Clearing the field afterwards lets an author
    // who chose to stay ask again later.
    this.#closing ??= this.#askAndClose().finally(() => {
      this.#closing = undefined;
    });
    return this.#closing;
  }

  /** Said to an author who has gone on to another book, and asks for its desk. */
  async #whoseDesk(): Promise<string> {
    const { ctx, root } = this.work;
    if (root === undefined || ctx.projectRoot === root) return "";
    const book = await deskBook(this.work).catch(() => undefined);
    return book ? `《${book.meta.title}》的扫榜拆书还开着。` : "";
  }

  /** A write that failed is tried again: the device may have been busy only then. */
  async #isKept(): Promise<boolean> {
    // Two attempts at most, and the second result is final.
    if (await this.#writer.settled()) return true;
    this.#save();
    return this.#writer.settled();
  }

  /**
   * Two kinds of keeping are told apart: `isKept` concerns the workspace file, `saved` and
   * `devPackSaved` the materials. With two unstored reports, no running step and a written file,
   * there is no question, only a notice at the end. If the file couldn't be written, the same two
   * reports are named in the question.
   */
  async #askAndClose(): Promise<boolean> {
    const { ctx, root, panel, pool, running } = this.work;
    const isKept = await this.#isKept();
    const unsaved = pool.filter(({ saved }) => !saved).length;
    const { candidates, premiseText, bible, worldStructure, devPackSaved } = panel.stitch;
    const hasPack = Boolean(bible || worldStructure) && !devPackSaved;
    const unwritten = [
      unsaved > 0 && `${unsaved} 份拆书报告`,
      candidates.length > 0 && "故事引擎",
      premiseText !== "" && "创作要求",
      hasPack && "选题开发包",
    ].filter(Boolean);
    // A step that has already been cancelled is no reason to ask.
    const reasons = [
      running && !running.signal.aborted && "检索或生成还在进行，关闭会中断",
      !isKept && unwritten.length > 0 && `${unwritten.join("、")}没能写进工作区`,
    ].filter(Boolean);
    if (reasons.length > 0) {
      const question = `${await this.#whoseDesk()}关闭扫榜拆书会丢弃：${reasons.join("；")}。仍要关闭吗？`;
      const options = { level: "warn", modal: true } as const;
      const answer = await ctx.adapter.interaction.confirm(question, [CLOSE_ANYWAY, "取消"], options);
      if (answer !== CLOSE_ANYWAY) return false;
      // Read afresh from `work`, because the step may have ended while the question stood open.
      this.work.running?.abort();
      await this.#writer.settled();
    }
    // At the topic desk the pack waits for its book.
    const unstored = [unsaved > 0 && ` ${unsaved} 份拆书报告`, root !== undefined && hasPack && "选题开发包"].filter(
      Boolean,
    );
    // Only when the workspace was written, since the notice promises that the work is still there.
    if (isKept && unstored.length > 0) {
      const workspace = root === undefined ? "选题工作区" : "这本书的工作区";
      ctx.adapter.notify.info(
        `未存入素材箱的${unstored.join("和")}已留在${workspace}：重开可接着用，素材箱才是长期存档。`,
      );
    }
    panel.dispose();
    return true;
  }
}
