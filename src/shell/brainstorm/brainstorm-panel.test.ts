import { beforeEach, describe, expect, test } from "vitest";
import { releaseTaskLock, tryAcquireTaskLock } from "../../../core/ai/task-lock.ts";
import { pendingInspirationHint } from "../../../core/chapters/pending-inspiration.ts";
import { commandBrainstorm } from "../../../core/planning/brainstorm/brainstorm-command.ts";
import type {
  BrainstormMessage,
  BrainstormPanelOpener,
  BrainstormRequest,
} from "../../../core/planning/brainstorm/brainstorm-protocol.ts";
import { setBrainstormSeed } from "../../../core/planning/brainstorm/brainstorm-seed.ts";
import { openBookAtWork, type WorkOptions } from "../../../testing/book-at-work.ts";
import { ROOT } from "../../../testing/written-book.ts";
import { PanelBus, type PanelChannel } from "../../panels/panel-bus.ts";
import { createBrainstormPanelFactory } from "./brainstorm-panel.ts";

let posted: BrainstormMessage[];
let page: PanelChannel["api"];
let open: BrainstormPanelOpener;
/** Lets the streamed text through. */
let tick: () => void;

beforeEach(() => {
  posted = [];
  const bus = new PanelBus({
    deliver: (_, message) => void posted.push(message as BrainstormMessage),
    onOpenView: (_, channel) => {
      page = channel.api;
    },
    deltaSchedule: (callback) => {
      tick = callback;
      return () => {};
    },
  });
  open = createBrainstormPanelFactory(bus);
});

const say = (request: BrainstormRequest) => page.postMessage(request);
const take = () => posted.splice(0);

describe("the panel", () => {
  const options = { label: "头脑风暴", allowVolumeAdopt: false, withProsCons: false };

  test("passes on only what fits the moment", () => {
    const done: unknown[] = [];
    const handler = (name: string) => (index?: number) => void done.push(index === undefined ? name : [name, index]);
    const panel = open(options, {
      onAdoptVolume: handler("adopt"),
      onInject: handler("inject"),
      onCopy: handler("copy"),
      onReroll: handler("reroll"),
      onClose: handler("close"),
    });
    panel.setStreaming();
    say({ type: "reroll" });
    say({ type: "copy", index: 0 });
    panel.setItems([{ text: "甲" }], false);
    for (const index of [0.5, -1, 1, "0" as never]) say({ type: "copy", index });
    say({ type: "adoptVolume", index: 0 });
    say({ type: "inject", index: 0 });
    say({ type: "reroll" });
    open(options, { onAdoptVolume: () => {}, onInject: () => {}, onCopy: () => {}, onReroll: () => {} });
    take();
    panel.setItems([{ text: "太晚" }], false);
    expect(done).toEqual([["inject", 0], "reroll", "close"]);
    expect(take()).toEqual([]);
  });

  test("gives a page that starts late everything so far", () => {
    const panel = open(options, { onAdoptVolume: () => {}, onInject: () => {}, onCopy: () => {}, onReroll: () => {} });
    panel.setStreaming();
    panel.appendDelta("1. 雨");
    tick();
    panel.appendDelta("夜");
    take();
    say({ type: "ready" });
    expect(take()).toEqual([
      { type: "delta", text: "夜" },
      { type: "init", ...options, allowInject: true },
      { type: "status", status: "streaming", truncated: false, snapshot: "1. 雨夜" },
    ]);
    panel.setItems([{ text: "雨夜" }], true);
    panel.fail("没有网络");
    take();
    say({ type: "ready" });
    expect(take().slice(1)).toEqual([
      { type: "status", status: "error", truncated: true, message: "没有网络" },
      { type: "items", items: [{ text: "雨夜" }] },
    ]);
  });
});

describe("a brainstorm", () => {
  const IDEAS = "1. 走水路\n  利：快\n  弊：冷\n2. 走城门\n  利：近\n  弊：有人认得他";
  const openBook = async (options: WorkOptions) => {
    const book = await openBookAtWork({ settings: { temperatureCreative: 0.9 }, ...options });
    return { ...book, run: (start = {}) => commandBrainstorm(book.context, open, start) };
  };
  const status = () => take().flatMap((message) => (message.type === "status" ? [message] : []));

  test("gives a volume's ideas with both sides, freer with each batch, and keeps them when another task runs", async () => {
    const book = await openBook({ replies: [IDEAS, IDEAS], answers: ["情节走向"] });
    await book.run({ volumeIndex: 0 });
    expect(take().at(-1)).toMatchObject({ type: "items", items: [{ text: "走水路", pros: "快", cons: "冷" }, {}] });

    expect(tryAcquireTaskLock()).toBe(true);
    say({ type: "reroll" });
    releaseTaskLock();
    expect(take()).toEqual([
      { type: "status", status: "error", message: "另一个任务正在进行中，请等它结束后再「换一批」。" },
    ]);
    say({ type: "copy", index: 1 });
    expect(book.author.copied).toEqual(["走城门"]);

    say({ type: "reroll" });
    await expect.poll(() => status().at(-1)?.status).toBe("done");
    expect(book.requests.map(({ body }) => body.temperature)).toEqual([0.9, 1]);
  });

  test("shows no provider the key of another", async () => {
    const book = await openBook({ replies: [IDEAS, IDEAS], answers: ["情节走向"] });
    await book.run({ volumeIndex: 0 });
    const { baseUrl } = book.provider;
    book.secrets.set("novel.apiKey.kimi", "sk-another");
    await book.context.adapter.config.update({ provider: "kimi", baseUrl });
    take();
    say({ type: "reroll" });
    await expect.poll(() => status().at(-1)?.status).toBe("done");
    expect(book.requests.map(({ headers }) => headers.authorization)).toEqual([
      "Bearer sk-1234567890",
      "Bearer sk-another",
    ]);
  });

  test("leaves the author's volume note where an idea joins it, and lets him try again after a failure", async () => {
    const book = await openBook({ replies: [IDEAS], answers: ["情节走向"] });
    await book.run({ volumeIndex: 0 });
    const outline = book.read("outline.md") ?? "";
    await book.store.writeFile(
      `${ROOT}/outline.md`,
      outline.replace("## 第一卷 起\n", "## 第一卷 起\n\n卷灵感：多写雨\n"),
    );
    expect(tryAcquireTaskLock()).toBe(true);
    take();
    say({ type: "adoptVolume", index: 0 });
    await expect.poll(status).toEqual([{ type: "status", status: "done", truncated: false }]);
    releaseTaskLock();

    const later = "暂不，稍后到大纲卷卡片手动重生成";
    book.author.expect(later, later);
    for (const index of [0, 1]) {
      say({ type: "adoptVolume", index });
      await expect.poll(() => take().at(-1)).toEqual({ type: "mark", index, kind: "adopted" });
      await expect.poll(() => book.author.unused).toBe(1 - index);
    }
    expect(book.read("outline.md")).toMatch(/多写雨\n走水路\n走城门\n/);
  });

  test("uses up the seed that was left for it, once something has come of it", async () => {
    setBrainstormSeed(ROOT, "灯灭了三次");
    const whole = "全书（创作要求 + 故事主线 + 全书卷章）";
    const book = await openBook({
      replies: ["", IDEAS, IDEAS],
      answers: ["反转", whole, "反转", whole, "反转", whole],
    });
    for (let run = 0; run < 3; run++) await book.run();
    const seeded = book.requests.map(({ body }) => body.messages[1].content.includes("灯灭了三次"));
    expect(seeded).toEqual([true, true, false]);
  });

  test("hangs an idea on the next chapter", async () => {
    const chapter = "本章…（本章梗概 + 已写正文）";
    const answers = ["夜战［presets.md］", chapter, "第2章 追兵（第一卷 起）"];
    const files = { "presets.md": "## 夜战\n\n三招之内分胜负\n" };
    const book = await openBook({ files, replies: [IDEAS], answers });
    await book.run();
    const request: string = book.requests[0]?.body.messages[1].content;
    expect(request).toContain("三招之内分胜负");
    expect(request).toContain("### 本章已写正文（末尾部分）\n正文二");
    expect(request).not.toContain("利：");
    say({ type: "inject", index: 0 });
    expect(pendingInspirationHint(ROOT)).toBe("走水路\n  利：快\n  弊：冷");
  });

  test("finds names without a model", async () => {
    const local = "本地词库（零 token · 无 API Key 可用 · 附重名检测）";
    const answers = ["起名（可选本地词库：零 token · 重名检测）", local, "玄幻 / 仙侠（按创作要求题材预选）", "人名"];
    const book = await openBook({ answers });
    book.secrets.clear();
    await book.run();
    const messages = take();
    expect(messages.map(({ type }) => type)).toEqual(["status", "items"]);
    const [, items] = messages;
    expect(items?.type === "items" && items.items).toHaveLength(8);
    expect(book.requests).toEqual([]);
  });
});
