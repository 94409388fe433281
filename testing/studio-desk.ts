/** The studio's host side with a page that only listens. */
import { BatchController, type BatchRun } from "../core/ai/batch/batch-controller.ts";
import { createCommandService } from "../core/studio/commands/command-service.ts";
import type { CommandHost } from "../core/studio/commands/command-table.ts";
import { StudioController } from "../core/studio/studio-controller.ts";
import type { StudioMessage, StudioState } from "../core/studio/studio-protocol.ts";
import { createTestContext, type TestContext, type TestContextOptions } from "./test-context.ts";

export interface TestStudio extends TestContext {
  controller: StudioController;
  batch: BatchController;
  /** What the page was sent, oldest first. */
  posted: StudioMessage[];
  /** Sends one message and returns what it brought. */
  ask(message: object): Promise<StudioMessage[]>;
  /** What the page knows by now. */
  state(): Partial<StudioState>;
  /** The book that the page was built for. */
  page: { root: string | undefined; visible: boolean };
  /** Where the shell was told to go. */
  visited: unknown[];
}

/**
 * Unless a test hands in its own `run`, starting a batch fails with an error that says so, instead
 * of passing unnoticed.
 */
export async function openTestStudio(
  options: TestContextOptions = {},
  run: BatchRun = () => Promise.reject(new Error("Nobody expected a batch.")),
): Promise<TestStudio> {
  const device = await createTestContext(options);
  const { context } = device;
  const batch = new BatchController(context, run);
  // The controller reads this object through functions, so a test can change `root` or `visible`
  // midway and the next look sees it.
  const page = { root: context.projectRoot, visible: true };
  const posted: StudioMessage[] = [];
  const visited: unknown[] = [];
  // Makes a shell function that only notes its name and arguments. Undefined arguments are
  // dropped, so a call without its optional ones is recorded as just `["settings"]`.
  const visit =
    (name: string) =>
    (...args: unknown[]) =>
      void visited.push([name, ...args.filter((arg) => arg !== undefined)]);
  // The command service and the controller are built on the same host, so both see one context and
  // one batch.
  const host: CommandHost = {
    ctx: context,
    batch,
    isBatchRunning: () => batch.isRunning(),
    openCandidates: () => {
      throw new Error("Nobody expected the candidates panel.");
    },
    openBrainstorm: () => {
      throw new Error("Nobody expected the brainstorm panel.");
    },
    // This one is asynchronous, so it rejects where the two above throw at once.
    loadRankscan: () => Promise.reject(new Error("Nobody expected the ranking-scan panel.")),
  };
  const controller = new StudioController({
    ...host,
    commands: createCommandService(host),
    pageRoot: () => page.root,
    isVisible: () => page.visible,
    // A copy is kept, so later changes to the controller's own objects cannot alter what was
    // already sent. It also throws on anything that cannot be cloned, such as a function.
    post: (message) => void posted.push(structuredClone(message)),
    shell: {
      openSettings: visit("settings"),
      openExport: visit("export"),
      openProofread: visit("proofread"),
      openSearch: visit("search"),
      openAssistant: visit("assistant"),
      openHistory: visit("history"),
      navigateHome: visit("home"),
      openDoc: visit("doc"),
    },
  });
  return {
    ...device,
    controller,
    batch,
    posted,
    page,
    visited,
    // Returns what was posted between the call and the end of its handling. Messages that come
    // later are only in `posted`, and two calls at the same time would see each other's.
    async ask(message) {
      const before = posted.length;
      await controller.handleMessage(message);
      return posted.slice(before);
    },
    // Lays all state messages over each other, oldest first: a later value replaces an earlier one
    // whole, and without any the result is empty.
    state: () =>
      Object.assign({}, ...posted.map((message) => (message.type === "state" ? message.data : {}))) as StudioState,
  };
}
