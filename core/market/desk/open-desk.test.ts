/*
 * Drives the topic and book desks from command to stored file: requests go in as the page would
 * send them, a scripted provider plays the model, and the posted messages are folded into the
 * state that a page would show. Each test builds its own host with createHost, mostly through
 * openTopicDesk, presses steps in the order an author would, then checks the folded screen, the
 * requests the provider logged and the files in the store. The provider is shared by the whole
 * suite, so createHost resets its replies and its log. Passing a store's snapshot or an edited
 * session file to a new host stands for a page that died and came back.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { PanelBus, type PanelMessageHandler, type PanelOpener } from "../../../src/panels/panel-bus.ts";
import { createRankscanPanelFactory } from "../../../src/shell/rankscan/rankscan-panel.ts";
import { PREMISE_REPLY, rankingReply } from "../../../testing/ranking-replies.ts";
import {
  BIBLE_REPLY,
  ENGINES_REPLY,
  OPENING_REPLY,
  PACK_REDTEAM_REPLY,
  PREMISE_REDTEAM_REPLY,
  WORLD_REPLY,
} from "../../../testing/reply-samples/topic-replies.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../../testing/scripted-provider.ts";
import { createTestContext, type TestContextOptions } from "../../../testing/test-context.ts";
import { registerDocDraftSender } from "../../ai/host-registry.ts";
import { withTaskLock } from "../../ai/task-lock.ts";
import { PREMISE_ROLE } from "../../craft/prompts/bible-roles.ts";
import { OPENING_PLAN_ROLE } from "../topic/prompts/opening-prompts.ts";
import { CHARACTER_BIBLE_ROLE, DEV_PACK_REVISION_ROLE, WORLD_STRUCTURE_ROLE } from "../topic/prompts/pack-prompts.ts";
import { PREMISE_REVISION_ROLE } from "../topic/prompts/premise-prompts.ts";
import { commandRankScanBook, type RankScanOptions } from "./open-desk.ts";
import { isStitchMessage, type RankscanMessage, type RankscanRequest } from "./rankscan-protocol.ts";
import { EMPTY_RESEARCH, researchAfter } from "./research-protocol.ts";
import { EMPTY_STITCH, stitchAfter } from "./stitch-protocol.ts";

/**
 * Started once for all tests. Its reply script and request log are shared state, so tests have to
 * run one after another, and a step left running would eat replies meant for the next test.
 */
let provider: ScriptedProvider;
beforeAll(async () => {
  provider = await startScriptedProvider();
});
afterAll(() => provider.dispose());

const report = (title: string) =>
  `# 拆书灵感：《${title}》\n\n## 题材定位与差异化\n- 赛道与标签：古言\n\n## 可借鉴灵感清单\n- 让${title}里的旁人先看出他动心`;
/**
 * Keys are full store paths, while SEEDS gives the same files without their folder, as the desk
 * command takes them.
 */
const REPORTS = {
  "global-materials/拆书·《长夜》.md": report("长夜"),
  "global-materials/拆书·《旧物》.md": report("旧物"),
};
const SEEDS = ["拆书·《长夜》.md", "拆书·《旧物》.md"];
const BOOK = { "雨夜/novel.json": '{"title":"雨夜"}' };
const TOPIC_SESSION = ".novel/topic-session.json";
/**
 * Seed ids follow the order of SEEDS: seed-1 is 《长夜》 and seed-2 is 《旧物》. Tests that look for the
 * primary book in a prompt rely on this order.
 */
const R = { reports: ["seed-1", "seed-2"], primary: "seed-1" };

/** The whole host behind the panel, and what its page would show. */
async function createHost(options: TestContextOptions = {}) {
  // Back to the replies that answer by the kind of request; a list scripted by an earlier test
  // must not leak into this host.
  provider.answer(rankingReply);
  // Emptied in place, so counts such as fourteen requests start from zero at each host. It also
  // means that creating a second host inside a test wipes the log of the first.
  provider.requests.length = 0;
  // The order of the spreads matters. Options replace whole entries, so a test that passes files
  // loses REPORTS unless it spreads them in again; settings are merged last, so a test can add one
  // without losing the provider's base URL.
  const test = await createTestContext({
    files: REPORTS,
    secrets: { "novel.apiKey.deepseek": "sk-1234567890" },
    fetch: (url, init) => fetch(url, init),
    ...options,
    settings: { baseUrl: provider.baseUrl, ...options.settings },
  });
  // Folded by the same stitchAfter and researchAfter that the protocols export, so a message that
  // is missing or out of order shows up here as wrong state.
  let screen = { research: EMPTY_RESEARCH, stitch: EMPTY_STITCH };
  const bus = new PanelBus({
    deliver: (_, posted) => {
      const message = posted as RankscanMessage;
      // An init starts the page from nothing. Whatever the host does not send again after it is
      // missing from the screen, which is how the tests notice state that was not restored.
      if (message.type === "init") screen = { research: EMPTY_RESEARCH, stitch: EMPTY_STITCH };
      else if (isStitchMessage(message)) screen.stitch = stitchAfter(screen.stitch, message);
      else screen.research = researchAfter(screen.research, message);
    },
  });
  // Does nothing until a desk has been opened, and is replaced whenever a panel opens, so press
  // talks to the newest one.
  let receive: PanelMessageHandler = () => {};
  // Passes everything on to the bus and differs only in openPanel, which also keeps the message
  // handler. That handler is the way in for press, as there is no real page to send requests.
  const opener: PanelOpener = {
    notify: undefined,
    deltaScheduler: bus.deltaScheduler,
    visible: () => true,
    post: (id, message) => bus.post(id, message),
    openPanel(id, onMessage) {
      receive = onMessage;
      return bus.openPanel(id, onMessage);
    },
  };
  const openPanel = createRankscanPanelFactory({ bus: opener, openParadigm: () => {} });
  return {
    ...test,
    // A getter, because screen is replaced or changed with every message: host.stitch is the state
    // of this moment. Tests that need an earlier state take its fields into constants before the
    // next press.
    get stitch() {
      return screen.stitch;
    },
    get research() {
      return screen.research;
    },
    isOpen: () => bus.isOpen("rankscan"),
    open: (desk: RankScanOptions = {}) => commandRankScanBook(test.context, openPanel, desk),
    /** Lasts until the work has ended. */
    press: async (request: RankscanRequest) => void (await receive(request)),
  };
}

async function openTopicDesk(options: TestContextOptions = {}) {
  const host = await createHost(options);
  await host.open({ mode: "topic", seedMaterialNames: SEEDS });
  return host;
}

/**
 * Takes the whole host and returns the texts of its notices in order, so tests can compare wording
 * without the other fields.
 */
const notices = ({ notices: said }: { notices: { text: string }[] }) => said.map(({ text }) => text);

test("without web search the desk opens only where there is something to work with", async () => {
  const asked: string[] = [];
  // No files, so there are no reports to work with, and search is not switched on. The author
  // answers 取消, which is why the settings callback is not run.
  const host = await createHost({ files: {}, answers: ["取消"] });
  await host.open({ mode: "topic", onOpenSettings: () => asked.push("settings") });
  expect(host.author.questions[0]?.text).toBe("选题台需要联网检索：请到设置打开「联网检索」（当前供应商 DeepSeek）。");
  expect([host.isOpen(), asked]).toEqual([false, []]);

  // The same settings with the two default reports: what is in the material box is enough for the
  // desk to open.
  const stocked = await createHost();
  await stocked.open({ mode: "topic" });
  expect(stocked.isOpen()).toBe(true);
});

test("a closed desk opens again as it was left", async () => {
  const host = await openTopicDesk();
  await host.press({ type: "stitch-generate", ...R, constraints: "不要系统" });
  await host.press({ type: "stitch-select", index: 1 });
  await host.press({ type: "stitch-premise" });
  await host.press({ type: "stitch-bible" });
  // Taken before closing, because the init that follows the reopening clears the screen.
  const { candidates, premiseText, bible, greenlightRubric } = host.stitch;
  expect(premiseText).toContain("林青");
  await host.press({ type: "close" });
  expect(host.isOpen()).toBe(false);

  // Opened without seed names, so the reports and engines can only come from the stored session.
  // The ready request then has the page filled from it.
  await host.open({ mode: "topic" });
  await host.press({ type: "ready" });
  expect(host.stitch).toMatchObject({ candidates, selected: 1, premiseText, bible, greenlightRubric });
  expect(host.stitch.notice).toBe(
    "已恢复上次的工作区：2 份拆书报告、3 个故事引擎、创作要求预览、选题开发包（存在本机 .novel 里，关面板不丢；重扫会清空并覆盖）。",
  );
  // The red team judges by the books that the engines were made from.
  await host.press({ type: "stitch-review" });
  // This step sends two requests, the red team and then the revision, so the first of the last two
  // is the red team's.
  const [attack] = provider.requests.slice(-2);
  expect(attack?.body.messages[1].content).toContain("《长夜》：");
});

test("a page that dies right after any step leaves all of it to the next one", async () => {
  // One answer for each step that asks: the premise after the pack's red team found a blocker, the
  // adoption of pv1, and the revert to the structure. The last line of the test checks that all
  // three were used.
  const answers = ["继续生成创作要求", "采用这一版", "回退到结构"];
  const host = await openTopicDesk({ answers });
  // The order builds up state that is hard to restore: a hand-edited engine, a premise made under
  // engine 2 and then left for engine 1, a verdict by the author, a pack with accepted blockers,
  // reader feedback, and an old version taken up again.
  const steps: RankscanRequest[] = [
    { type: "stitch-generate", ...R, constraints: "不要系统" },
    { type: "stitch-engine-review" },
    { type: "stitch-engine-edit", index: 2, title: "长灯" },
    { type: "stitch-select", index: 2 },
    { type: "stitch-premise" },
    { type: "stitch-select", index: 1 },
    { type: "stitch-greenlight-judge", key: "promise", verdict: "fail" },
    { type: "stitch-greenlight" },
    { type: "stitch-bible" },
    { type: "stitch-world" },
    { type: "stitch-dev-review" },
    { type: "stitch-premise" },
    { type: "stitch-dev-revise" },
    { type: "stitch-review" },
    { type: "stitch-opening" },
    { type: "stitch-revert", target: "premise" },
    { type: "stitch-clear-feedback" },
    { type: "stitch-premise-adopt", id: "pv1" },
    { type: "stitch-bible" },
    { type: "stitch-revert", target: "structure" },
  ];
  for (const step of steps) {
    await host.press(step);
    // The write is on its way.
    await new Promise((resolve) => setTimeout(resolve));
    // The first host is not closed, so nothing written only at closing can help. The second one
    // knows just the files as they stand after this step.
    const next = await createHost({ files: host.store.snapshot() });
    await next.open({ mode: "topic" });
    await next.press({ type: "ready" });
    // What is said of a step belongs to the page.
    const { notice, stage, warnings } = next.stitch;
    // Notice, stage and warnings are taken from the new page, which leaves the comparison exact
    // for all the rest. The step's type is the failure message, since the loop would not otherwise
    // tell which step lost something.
    expect(next.stitch, step.type).toEqual({ ...host.stitch, notice, stage, warnings });
  }
  expect(host.author.unused).toBe(0);
});

test("a task keeps what it has before it asks the model on, and what it had when that failed", async () => {
  const host = await openTopicDesk({ answers: ["继续生成创作要求"] });
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  // Read from the file and not from the screen: the point is what would survive if the page died
  // now.
  const kept = () => JSON.parse(host.store.text(TOPIC_SESSION) ?? "").developed;
  /** What is kept while the task waits for a reply that doesn't come. */
  const keptMeanwhile = async (task: RankscanRequest, ...replies: string[]) => {
    provider.requests.length = 0;
    // The scripted replies are followed by one whose headers take a minute, which holds the task
    // at exactly that request. With one reply given, the task is waiting in its second request.
    provider.answer([...replies, { text: "", headersAfterMs: 60_000 }]);
    const running = host.press(task);
    await expect.poll(() => provider.requests.length).toBe(replies.length + 1);
    // Has to be read before the cancel, since ending the task may write again. The cancel then
    // spares the test the minute's wait.
    const meanwhile = kept();
    await host.press({ type: "cancel" });
    await running;
    return meanwhile;
  };
  const stage = { type: "stitch-run-stage", stage: 2, mode: "quality", ...R } as const;
  // The first reply of the stage is on disk while the second is still awaited.
  expect(await keptMeanwhile(stage, BIBLE_REPLY)).toMatchObject({ texts: { bible: BIBLE_REPLY } });
  // The replies show that the stage goes on from what it has: the bible is kept, so the first
  // request now is for the world, and the 402 meets the one after it. Were the bible asked for
  // again, WORLD_REPLY would land in its place.
  provider.answer([WORLD_REPLY, { status: 402 }]);
  await host.press(stage);
  expect(kept().texts).toMatchObject({ bible: BIBLE_REPLY, world: WORLD_REPLY });

  provider.answer([PACK_REDTEAM_REPLY]);
  await host.press({ type: "stitch-dev-review" });
  // Without scripted replies the task stops at its very first request, so the author's consent to
  // the blockers must be written before the model is asked for the premise.
  expect(await keptMeanwhile({ type: "stitch-premise" })).toMatchObject({ acceptsBlockers: true });
});

test("what the author rules out is told to every step that builds on his engine", async () => {
  const host = await openTopicDesk();
  await host.press({ type: "stitch-generate", ...R, constraints: "女主不嫁人" });
  await host.press({ type: "stitch-select", index: 1 });
  // Drops the request that made the engines; only the steps built on the chosen engine are looked
  // at.
  provider.requests.length = 0;
  await host.press({ type: "stitch-bible" });
  await host.press({ type: "stitch-world" });
  await host.press({ type: "stitch-dev-review" });
  await host.press({ type: "stitch-dev-revise" });
  await host.press({ type: "stitch-premise" });
  await host.press({ type: "stitch-review" });
  await host.press({ type: "stitch-opening" });
  // Message 1 holds the task and message 0 the role. The section is matched with its heading and
  // line breaks, so the words turning up elsewhere in a prompt do not count.
  const told = provider.requests.filter(({ body }) =>
    body.messages[1].content.includes("\n\n## 作者补充约束\n女主不嫁人\n"),
  );
  // The list is exact in both directions. A building step that loses the constraint fails it, and
  // so does a judging call, such as a red team, that suddenly carries it. Roles are compared by
  // their first line.
  expect(told.map(({ body }) => body.messages[0].content.split("\n")[0])).toEqual(
    [
      CHARACTER_BIBLE_ROLE,
      WORLD_STRUCTURE_ROLE,
      DEV_PACK_REVISION_ROLE,
      PREMISE_ROLE,
      PREMISE_REVISION_ROLE,
      OPENING_PLAN_ROLE,
    ].map((role) => role.split("\n")[0]),
  );
});

test("a page that comes back while a step runs shows everything, and then the result", async () => {
  const host = await openTopicDesk();
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  await host.press({ type: "stitch-premise" });
  // The delay leaves time to reload and to press another engine before the reply arrives.
  provider.answer([{ text: WORLD_REPLY, headersAfterMs: 50 }]);
  const step = host.press({ type: "stitch-world" });
  await expect.poll(() => host.stitch.busy).toBe(true);
  // The reload falls in the middle of the step: the page is cleared and must get back the engines,
  // the premise and the fact that the world is being made.
  await host.press({ type: "ready" });
  expect(host.stitch).toMatchObject({ busy: true, stage: "world", selected: 1 });
  expect([host.stitch.candidates.length, host.stitch.premiseText !== ""]).toEqual([3, true]);
  // What the step brings would land under another engine.
  await host.press({ type: "stitch-select", index: 2 });
  await step;
  expect(host.stitch).toMatchObject({ busy: false, selected: 1, worldStructure: { parsed: true } });
});

test("the fourteen calls of a round are counted before they are made", async () => {
  const host = await openTopicDesk();
  // Each generation costs one call, even with the same input. Thirteen leave exactly one of the
  // fourteen.
  for (let call = 0; call < 13; call++) await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  expect(host.research.budget).toEqual({ used: 13, cap: 14 });
  // This stage needs more than one call. The bible takes the fourteenth, the world is refused
  // before it is sent, and so the bible stays, the world is undefined and stageRun is still 0.
  await host.press({ type: "stitch-run-stage", stage: 2, mode: "quality", ...R });
  expect(host.research.budget.used).toBe(14);
  expect(host.stitch).toMatchObject({ stageRun: 0, bible: { parsed: true }, worldStructure: undefined });
  expect(host.stitch.error).toBe("本轮选题开发已达 14 次策划调用上限；请先定稿或重扫后再开新一轮。");
  // The refused call must not have reached the provider; the counter alone would not prove that.
  expect(provider.requests).toHaveLength(14);
});

test("the standard way takes three calls", async () => {
  const host = await openTopicDesk();
  const run = { type: "stitch-run-stage", mode: "standard", ...R } as const;
  await host.press({ ...run, stage: 1 });
  await host.press({ type: "stitch-select", index: 2 });
  await host.press({ ...run, stage: 3 });
  // One request for the engines and one for the premise; choosing an engine costs none.
  expect(provider.requests).toHaveLength(2);
  expect(host.stitch.notice).toBe(
    "阶段 3 · 写成能开书的创作要求：创作要求已生成。标准模式不跑红队/修订；定稿后点「就开这本书」。",
  );
});

test("a revision that can't be read leaves the premise as it was, and the stage is not called done", async () => {
  const host = await openTopicDesk();
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  await host.press({ type: "stitch-premise" });
  const { premiseText } = host.stitch;
  // The second pass presses the same stage on what the failed one left behind, and must again end
  // with the old premise and the same notice.
  for (const _ of ["the first run", "the same again"]) {
    // The red team's reply can be read, the revision's is a sentence without the expected
    // sections. It is handed over as raw text and not parsed into a premise.
    provider.answer([PREMISE_REDTEAM_REPLY, "一句话简介已经改好了。"]);
    await host.press({ type: "stitch-run-stage", stage: 3, mode: "quality", ...R });
    expect(host.stitch).toMatchObject({
      premiseText,
      notice: "红队已完成；修订失败，可保留 v1 手改或重试。",
      rawText: "一句话简介已经改好了。",
    });
  }
});

test("half a new version takes the place of nothing that is whole", async () => {
  const host = await openTopicDesk();
  const half = "## 一句话简介\n\n林青在尸格上";
  // A reply cut off at the length limit, with a 402 for the request that follows, so the missing
  // rest can't be fetched.
  const breakOff = () => provider.answer([{ text: half, finishReason: "length" }, { status: 402 }]);
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  // Where nothing was there, it is better than nothing.
  breakOff();
  await host.press({ type: "stitch-premise" });
  expect(host.stitch).toMatchObject({ premiseText: expect.stringContaining("林青在尸格上"), error: "" });

  // Scripted replies are used up by now. The general ones return so that each step can produce a
  // whole version to defend.
  provider.answer(rankingReply);
  for (const type of ["stitch-premise", "stitch-bible", "stitch-world", "stitch-review"] as const) {
    await host.press({ type });
  }
  const { candidates, bible, worldStructure, premiseText, redteam, revision, premiseVersions } = host.stitch;
  expect(revision).toBeDefined();
  // Everything that is developed, not only the part that the broken step would replace: a cut-off
  // bible must not clear the world or the premise either.
  const whole = { candidates, bible, worldStructure, premiseText, redteam, revision, premiseVersions };
  const error = "这次没有写完：原来的一版原样保留，可重试或换更稳的模型。";
  for (const type of ["stitch-premise", "stitch-bible", "stitch-world", "stitch-reroll"] as const) {
    breakOff();
    // R is there for the reroll, which names its reports; the other steps are pressed with it too.
    await host.press({ type, ...R });
    expect(host.stitch).toMatchObject({ ...whole, error, rawText: half, isPart: true });
  }
  // The page may die before he has read them.
  const copies = Object.entries(host.store.snapshot()).filter(([path]) => path.includes("pending-"));
  // One copy for each step, under its own name, so one broken step does not overwrite the half of
  // another. The order is that of the paths, whereas the loop began with the premise.
  expect(copies).toEqual(
    ["世界与结构", "人物圣经", "创作要求", "故事引擎"].map((step) => [
      `.novel/pending-选题开发 · ${step}.raw.md`,
      half,
    ]),
  );
  // A stream that ends without a finish reason counts as broken off, just like one that hit the
  // length limit.
  provider.answer([{ text: "林青在堂上", finishReason: null }]);
  await host.press({ type: "stitch-premise" });
  expect(host.stitch).toMatchObject({ ...whole, rawText: "林青在堂上", isPart: true });
  // After a look at another engine the premise of this one stands among the versions only.
  await host.press({ type: "stitch-select", index: 2 });
  await host.press({ type: "stitch-select", index: 1 });
  breakOff();
  // The kept versions count as something whole, even while none of them is the current premise.
  await host.press({ type: "stitch-premise" });
  expect(host.stitch).toMatchObject({ premiseVersions, error });
});

test.each([
  ["stitch-engine-review", [], "engineReview"],
  ["stitch-greenlight", [], "greenlight"],
  ["stitch-dev-review", ["stitch-bible", "stitch-world"], "devReview"],
  ["stitch-review", ["stitch-premise"], "redteam"],
  ["stitch-opening", ["stitch-premise"], "openingPlan"],
] as const)("half an opinion takes the place of no whole one: %s", async (type, before, result) => {
  const host = await openTopicDesk();
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  // The steps that the opinion needs as its subject: the pack's red team gets a bible and a world,
  // the premise's red team and the opening get a premise.
  for (const step of before) await host.press({ type: step });
  await host.press({ type });
  const whole = host.stitch[result];
  // Without this check the comparison below could pass with undefined on both sides.
  expect(whole).toBeDefined();
  const half = "## 结论\n\n回炉：主角";
  provider.answer([{ text: half, finishReason: "length" }, { status: 402 }]);
  await host.press({ type });
  const error = "这次没有写完：原来的一版原样保留，可重试或换更稳的模型。";
  expect(host.stitch).toMatchObject({ [result]: whole, error, rawText: half, isPart: true });
});

test("a revision that mends the premise leaves none of the old warnings", async () => {
  const host = await openTopicDesk();
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  // The added section names one of the source books, which is what raises the warning.
  provider.answer([`${PREMISE_REPLY}\n\n## 基调\n\n像《长夜》`]);
  await host.press({ type: "stitch-premise" });
  expect(host.stitch.premiseWarnings.join()).toContain("《长夜》");
  provider.answer(rankingReply);
  await host.press({ type: "stitch-review" });
  expect(host.stitch.revision).toBeDefined();
  // The warnings must be those of the revised text. If they were only added to, the title would
  // still be complained about after it had gone.
  expect(host.stitch.premiseWarnings.join()).not.toContain("《长夜》");
});

test("a premise on a pack with blockers is the author's decision, which holds until the next red team", async () => {
  // Two answers for three presses: the first stops the premise, the second lets it through, and
  // the third must find the consent still in force and ask nothing.
  const host = await openTopicDesk({ answers: ["先改开发包", "继续生成创作要求"] });
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  await host.press({ type: "stitch-run-stage", stage: 2, mode: "quality", ...R });
  await host.press({ type: "stitch-premise" });
  expect(host.author.questions[0]?.text).toBe(
    "开发包红队有 1 条 blocker：第 4 到 9 章赵无极不在场。继续生成创作要求，还是先改开发包？",
  );
  expect(host.stitch.premiseText).toBe("");
  await host.press({ type: "stitch-premise" });
  await host.press({ type: "stitch-premise" });
  expect([host.stitch.premiseText !== "", host.author.unused]).toEqual([true, 0]);
});

test("a failed reroll costs neither the engines nor the books that they are judged by", async () => {
  const host = await openTopicDesk();
  await host.press({ type: "stitch-generate", ...R });
  const { candidates } = host.stitch;
  provider.answer([{ status: 402, body: "" }]);
  // The failed attempt names other books than the engines came from. If it stored its selection
  // before it succeeded, 《旧物》 would become the primary book.
  await host.press({ type: "stitch-reroll", reports: ["seed-2"], primary: "seed-2" });
  expect(host.stitch).toMatchObject({ candidates, busy: false });
  expect(host.stitch.error).not.toBe("");
  provider.answer([ENGINES_REPLY]);
  // An empty selection falls back on the books of the last generation that succeeded, seed-1 being
  // the primary one, hence 《长夜》 in the prompt.
  await host.press({ type: "stitch-reroll", reports: [], primary: "" });
  expect(provider.requests.at(-1)?.body.messages[1].content).toContain("主参考《长夜》");
});

test("steps back keep what still holds, and the next revision answers what readers said", async () => {
  const host = await openTopicDesk({ answers: ["回退到结构"] });
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  await host.press({ type: "stitch-greenlight-judge", key: "promise", verdict: "fail" });
  await host.press({ type: "stitch-bible" });
  await host.press({ type: "stitch-world" });
  await host.press({ type: "stitch-premise" });
  await host.press({ type: "stitch-review" });
  // The opening takes two calls, the plan and then the simulated reader, whose answer here is no
  // with a reason and a point where he would give up.
  provider.answer([OPENING_REPLY, "## 会不会追\nno：第三章还没出事\n\n## 什么会让你弃书\n一直在翻医书"]);
  await host.press({ type: "stitch-opening" });
  await host.press({ type: "stitch-revert", target: "premise" });
  // Going back to the premise drops the opening plan but turns the reader's verdict into feedback:
  // the reason after no and the passage about giving up are joined into one sentence.
  const feedback = "读者模拟判断「不会追」：第三章还没出事；可能弃书：一直在翻医书";
  expect(host.stitch).toMatchObject({ premiseFeedback: feedback, openingPlan: undefined });
  provider.answer(rankingReply);
  await host.press({ type: "stitch-review" });
  // The last request is the revision. Once it has answered the feedback, the feedback is cleared,
  // so a later revision is not told the same again.
  expect(provider.requests.at(-1)?.body.messages[1].content).toContain(feedback);
  expect(host.stitch.premiseFeedback).toBe("");

  await host.press({ type: "stitch-revert", target: "structure" });
  // Going back to the structure keeps the engine and the bible, and drops the world and the
  // premise built on it.
  expect(host.stitch).toMatchObject({
    selected: 1,
    bible: { parsed: true },
    worldStructure: undefined,
    premiseText: "",
  });
  // Verdicts given by the author himself belong to the engine, which is still selected, so they
  // outlast both steps back.
  const judged = host.stitch.greenlightRubric?.items.filter(({ authorJudged }) => authorJudged);
  expect(judged).toMatchObject([{ key: "promise", verdict: "fail" }]);
});

test("the premise of another engine can be taken up again", async () => {
  const host = await openTopicDesk({ answers: ["采用这一版"] });
  await host.press({ type: "stitch-generate", ...R });
  for (const index of [1, 2]) {
    // The hero's name is replaced by the engine's number, so the text itself tells where a version
    // came from: pv1 belongs to engine 1 and pv2 to engine 2.
    provider.answer([PREMISE_REPLY.replace("医女林青", `${index} 号主角`)]);
    await host.press({ type: "stitch-select", index });
    await host.press({ type: "stitch-premise" });
  }
  await host.press({ type: "stitch-ab", kind: "premise", a: "pv2", b: "pv1" });
  expect(host.stitch.abResult).toMatchObject({ b: "pv1", comparison: { diff: 1 } });
  await host.press({ type: "stitch-premise-adopt", id: "pv1" });
  // Adopting pv1 while engine 2 is selected has to switch the engine as well, or premise and
  // engine would not match.
  expect([host.stitch.selected, host.stitch.premiseText.includes("1 号主角")]).toEqual([1, true]);
});

test("a new book takes premise, pack and workspace along", async () => {
  // The folder 长灯 is already taken, so the new book with that title goes to 长灯-2.
  const host = await openTopicDesk({ files: { ...REPORTS, "长灯/novel.json": "{}" }, answers: ["长灯"] });
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  const run = { type: "stitch-run-stage", mode: "quality", ...R } as const;
  await host.press({ ...run, stage: 1 });
  await host.press({ ...run, stage: 2 });
  await host.press({ type: "stitch-dev-revise" });
  await host.press({ ...run, stage: 3 });
  await host.press({ ...run, stage: 4 });
  await host.press({ type: "stitch-greenlight-judge", key: "promise", verdict: "fail" });
  // What is said of a step is left out; the rest is what the new book's desk must show again.
  const { notice: _, stage: __, warnings: ___, ...made } = host.stitch;
  const { premiseText } = made;
  // While another task holds the lock the book is not started, and the author is not even asked
  // for a title.
  await withTaskLock("成章", () => host.press({ type: "stitch-start-book" }));
  expect(host.author.questions).toEqual([]);
  await host.press({ type: "stitch-start-book" });
  expect(host.author.questions[0]).toMatchObject({ kind: "input", value: "夜行方" });
  expect(host.isOpen()).toBe(false);
  expect(host.store.text("长灯-2/premise.md")).toBe(premiseText);
  expect(host.store.text("长灯-2/materials/选题开发.md")).toContain("林青");
  // The workspace moves along with the book, so the topic desk starts empty the next time.
  expect(host.store.text(TOPIC_SESSION)).toBeUndefined();
  expect(notices(host)).toContain(
    "已开书《长灯》：创作要求已写进新书，开发包已写进素材箱（materials/选题开发.md）；扫榜与拆书报告仍在素材箱（全局）。",
  );

  // Opening without a mode now means the desk of the new book, which reads the workspace that was
  // moved there.
  host.context.projectRoot = "长灯-2";
  await host.open();
  await host.press({ type: "ready" });
  // All of it was paid for.
  const isPackThere = { devPackSaved: true, devPackSavedPath: "长灯-2/materials/选题开发.md" };
  expect(host.stitch).toMatchObject({ ...made, ...isPackThere });
  expect(host.research.reports).toHaveLength(2);
  const asked = provider.requests.length;
  // Stages that are done are recognised after the move: pressing all four again sends no request.
  for (const stage of [1, 2, 3, 4]) await host.press({ ...run, stage });
  expect(provider.requests).toHaveLength(asked);
});

test("a book that can't be written leaves the workspace alone", async () => {
  const host = await openTopicDesk({ answers: ["长灯"] });
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  await host.press({ type: "stitch-premise" });
  // Fails partway through the new book, at the outline. Matching on the start of the operation's
  // name catches other kinds of write besides writeFile.
  host.store.beforeCall = ({ operation, path }) => {
    if (operation.startsWith("write") && path.includes("长灯/outline")) throw new Error("存储空间不足。");
  };
  await host.press({ type: "stitch-start-book" });
  expect(host.stitch.error).toBe("开书失败：存储空间不足。");
  expect(host.isOpen()).toBe(true);
  // What was already written of the book is taken away again, so a retry finds the title free.
  expect(Object.keys(host.store.snapshot()).filter((path) => path.startsWith("长灯"))).toEqual([]);
  // The session is given up only after the book stands, so the failed attempt costs nothing.
  expect(host.store.text(TOPIC_SESSION)).toContain("夜行方");
});

test("whoever asks for the desk of another workspace is asked what becomes of this one", async () => {
  const host = await createHost({ files: { ...REPORTS, ...BOOK }, projectRoot: "雨夜", answers: ["取消", "仍要关闭"] });
  await host.open({ seedMaterialNames: SEEDS });
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  await host.press({ type: "stitch-bible" });
  // The same desk is only shown again.
  await host.open();
  expect(host.stitch.bible?.parsed).toBe(true);

  provider.answer([{ text: WORLD_REPLY, headersAfterMs: 10_000 }]);
  const step = host.press({ type: "stitch-world" });
  // Engines, bible and now the world: the third request is out, so the desk is busy when the other
  // one is asked for.
  await expect.poll(() => provider.requests.length).toBe(3);
  await host.open({ mode: "topic" });
  expect(host.author.questions[0]?.text).toBe("关闭扫榜拆书会丢弃：检索或生成还在进行，关闭会中断。仍要关闭吗？");
  // The author chose 取消. The reload shows that the old desk is still there and its step still
  // running.
  await host.press({ type: "ready" });
  expect(host.stitch.busy).toBe(true);

  // This time the answer is 仍要关闭, which breaks off the request. That is why the step ends long
  // before its ten seconds are over.
  await host.open({ mode: "topic" });
  await step;
  await host.press({ type: "ready" });
  // The topic desk has its own session and shows nothing of the book's engines.
  expect(host.stitch.candidates).toEqual([]);
  expect(notices(host)).toContain("未存入素材箱的选题开发包已留在这本书的工作区：重开可接着用，素材箱才是长期存档。");
  await host.open();
  await host.press({ type: "ready" });
  // Back at the book, the bible comes from the book's own workspace. The topic desk had nothing
  // running, so no further answer was needed.
  expect(host.stitch.bible?.parsed).toBe(true);
});

test("work for one book never reaches another that was opened meanwhile", async () => {
  const premise = "# 创作要求\n\n## 写作口径\n\n平台：番茄\n";
  const files = { ...REPORTS, ...BOOK, "雨夜/premise.md": premise, "远山/novel.json": '{"title":"远山"}' };
  const host = await createHost({ files, projectRoot: "雨夜" });
  await host.open({ seedMaterialNames: SEEDS });
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "stitch-select", index: 1 });
  await host.press({ type: "stitch-premise" });
  const drafts: string[] = [];
  // Catches the draft in place of an editor, so its text can be read here.
  registerDocDraftSender((_, text) => drafts.push(text));
  await host.press({ type: "stitch-write" });
  // How the book is written is the author's own word.
  expect(drafts[0]).toContain("## 写作口径\n\n平台：番茄");

  // Another book is opened while the panel still belongs to the first. The write is checked
  // against the current project when pressed, so no second draft is sent.
  host.context.projectRoot = "远山";
  await host.press({ type: "stitch-write" });
  expect(drafts).toHaveLength(1);
  expect(host.stitch.error).toBe("这个面板属于《雨夜》，请先打开那本书。");

  provider.answer([{ text: WORLD_REPLY, headersAfterMs: 100 }]);
  const step = host.press({ type: "stitch-world" });
  await expect.poll(() => host.stitch.busy).toBe(true);
  host.author.expect("取消");
  await host.open();
  // Names the book whose desk is open, since the author is looking at another one. Only the start
  // is matched.
  expect(host.author.questions[0]?.text).toMatch(/^《雨夜》的扫榜拆书还开着。关闭扫榜拆书会丢弃：检索或生成还在进行/);
  // The step was not broken off, so it is waited for before another test resets the shared
  // provider.
  await step;
});

test("a session that can't be read is neither taken for an empty one nor written over", async () => {
  const stored = {
    "雨夜/.novel/rankscan-session.json": '{"version":1,"reports":[{"id":"r1","title":"长夜","text":"稿"}]}',
  };
  const host = await createHost({ files: { ...REPORTS, ...BOOK, ...stored }, projectRoot: "雨夜" });
  vi.spyOn(console, "error").mockImplementationOnce(() => {});
  // The file is there but can't be read, which must not be taken for a missing one: opening an
  // empty desk would later overwrite the work in it.
  host.store.beforeCall = ({ path }) => {
    if (path.endsWith("session.json")) throw new Error("EACCES");
  };
  await host.open({ seedMaterialNames: SEEDS });
  expect([host.isOpen(), notices(host)]).toEqual([false, ["上次的工作区读不出来，请稍后重试。"]]);

  host.store.beforeCall = undefined;
  // Now the file can be read but is of a version that the desk doesn't take. The hook has to be
  // gone first, as it throws for this path.
  await host.store.writeFile("雨夜/.novel/rankscan-session.json", '{"version":2}');
  await host.open({ seedMaterialNames: SEEDS });
  await host.press({ type: "close" });
  // Here the desk does open, and the old content is set aside word for word under another name
  // before the session is written anew.
  const kept = Object.entries(host.store.snapshot()).filter(([path]) => path.includes("rankscan-session-damaged"));
  expect(kept.map(([, text]) => text)).toEqual(['{"version":2}']);
});

test("a list that was archived counts as archived the next time", async () => {
  const hotList = { entries: [{ title: "甲书" }], raw: "- 《甲书》" };
  // The smallest stored session with a list, so the desk can archive it without searching the web
  // first.
  const host = await createHost({ files: { [TOPIC_SESSION]: JSON.stringify({ version: 1, hotList }) } });
  await host.open({ mode: "topic" });
  await host.press({ type: "snapshot-save" });
  await host.press({ type: "close" });
  await host.open({ mode: "topic" });
  await host.press({ type: "ready" });
  expect(host.research.snapshotSaved).toBe(true);
});

test("what had arrived of a second report when the page died is kept beside the first", async () => {
  // A session as a dying page leaves it: a finished report and, under the same title, the
  // beginning of a second one.
  const session = {
    version: 1,
    reports: [{ id: "r1", title: "长夜", text: report("长夜") }],
    arriving: { entry: { title: "长夜" }, text: "## 题材定位" },
  };
  const host = await createHost({ files: { [TOPIC_SESSION]: JSON.stringify(session) } });
  await host.open({ mode: "topic" });
  // Polled, since the notice may come only after the desk has opened.
  await expect
    .poll(() => notices(host))
    .toEqual(["上次《长夜》拆到一半页面就关了：原来的报告不变，已写出的部分仍保留在存档中。"]);
  expect(host.store.text(".novel/pending-拆书报告 · 《长夜》（未写完）.raw.md")).toBe("## 题材定位");
  await host.press({ type: "close" });
  // The finished report is unchanged, and the arriving part is gone from the session, so the next
  // opening will not report it again.
  expect(JSON.parse(host.store.text(TOPIC_SESSION) ?? "")).toMatchObject({ reports: session.reports });
  expect(host.store.text(TOPIC_SESSION)).not.toContain("arriving");
});

test("the author hears which reports found no room", async () => {
  // Sixteen reports for twelve places. The first four are left out; the notice names three of them
  // and gives the full number.
  const reports = [..."ABCDEFGHIJKLMNOP"].map((title, at) => ({ id: `r${at + 1}`, title, text: report(title) }));
  const host = await createHost({ files: { [TOPIC_SESSION]: JSON.stringify({ version: 1, reports }) } });
  await host.open({ mode: "topic" });
  expect(notices(host)).toEqual([
    "上次的报告池超过 12 份上限，本次没有恢复 《A》、《B》、《C》 等 4 份：下次先「存入素材箱」再把报告留在池里，正文就不会被裁掉。",
  ]);
});

test("what was developed is named, too, when the device won't take it", async () => {
  const host = await openTopicDesk({ answers: ["取消"] });
  // Refuses only the session file, so everything else the desk writes still goes through.
  const refuse: typeof host.store.beforeCall = ({ operation, path }) => {
    if (operation === "writeFile" && path === TOPIC_SESSION) throw new Error("存储空间不足。");
  };
  host.store.beforeCall = refuse;
  await host.press({ type: "stitch-generate", ...R });
  await host.press({ type: "close" });
  expect(host.author.questions[0]?.text).toBe("关闭扫榜拆书会丢弃：故事引擎没能写进工作区。仍要关闭吗？");
  // There is room again.
  host.store.beforeCall = undefined;
  // Closing tries the write again. It succeeds now, so the desk closes without a question, for
  // which no answer is left.
  await host.press({ type: "close" });
  expect(host.isOpen()).toBe(false);
  expect(host.store.text(TOPIC_SESSION)).toContain("夜行方");
});

test("reports that could not be written into the workspace are named before it closes", async () => {
  // The only answer is 取消, so the later close must go through without asking.
  const host = await createHost({ settings: { fandomWebSearch: true }, answers: ["取消"] });
  provider.search = () => [{ title: "甲书", url: "https://x.test/a", summary: "甲书领跑" }];
  await host.open({ mode: "topic" });
  host.store.beforeCall = ({ operation, path }) => {
    if (operation === "writeFile" && path === TOPIC_SESSION) throw new Error("存储空间不足。");
  };
  await host.press({ type: "teardown-manual", title: "甲书" });
  await host.press({ type: "close" });
  expect(host.author.questions[0]?.text).toBe("关闭扫榜拆书会丢弃：1 份拆书报告没能写进工作区。仍要关闭吗？");
  expect(host.isOpen()).toBe(true);

  host.store.beforeCall = undefined;
  // Copied once before the report is saved and once after; both must reach the clipboard.
  await host.press({ type: "copy" });
  await host.press({ type: "save", index: -2 });
  await host.press({ type: "copy" });
  expect(host.author.copied).toHaveLength(2);
  await host.press({ type: "close" });
  expect(host.isOpen()).toBe(false);
  // The close stores the report together with its saved mark, so it still counts as saved after
  // reopening.
  expect(JSON.parse(host.store.text(TOPIC_SESSION) ?? "").reports).toMatchObject([{ title: "甲书", saved: true }]);
});
