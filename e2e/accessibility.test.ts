/**
 * Every screen and dialog, looked at for authors who see little, hear the page read out, or have one thumb free: names
 * for all controls, contrast, an order that makes sense, and on a phone buttons that a finger can hit.
 */
import axe from "axe-core";
import type { Frame, Page } from "playwright-core";
import { expect, test } from "vitest";
import { longBookFiles } from "../testing/long-book.ts";
import { rankingReply } from "../testing/ranking-replies.ts";
import { putBook } from "./book-kit.ts";
import { DESKTOP, PHONE } from "./browser.ts";
import { useKit } from "./kit.ts";
import { enterKey, press, studioOf, studioOpens, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();
const { openKit } = useKit();

const DEVICES = [
  ["a phone", { ...PHONE, reducedMotion: "reduce" }],
  ["a desktop", { ...DESKTOP, reducedMotion: "reduce" }],
] as const;

const RULES = {
  // It tells words apart by blanks, which Chinese doesn't have.
  "label-content-name-mismatch": { enabled: false },
  "target-size": { enabled: true },
};

/** Each fault once, with the screen that showed it first. */
type Faults = Map<string, string>;

async function lookAt(page: Page, screen: string, faults: Faults): Promise<void> {
  for (const frame of page.frames()) {
    if (frame.parentFrame() && !(await (await frame.frameElement()).isVisible())) continue;
    for (const fault of await inspect(frame)) if (!faults.has(fault)) faults.set(fault, screen);
  }
}

async function inspect(frame: Frame): Promise<string[]> {
  if (!(await frame.evaluate(() => "axe" in window))) await frame.evaluate(axe.source);
  return frame.evaluate(async (rules) => {
    for (const fold of document.querySelectorAll("details")) fold.open = true;
    // What fades in has its colours only then; what never ends isn't waited for.
    for (const animation of document.getAnimations()) {
      if (animation.effect?.getComputedTiming().endTime !== Number.POSITIVE_INFINITY) animation.finish();
    }
    const { axe } = window as unknown as { axe: typeof import("axe-core") };
    // Each frame is looked at by itself.
    const { violations } = await axe.run({ iframes: false, rules, resultTypes: ["violations"] });
    return violations
      .filter(({ impact }) => impact === "serious" || impact === "critical")
      .flatMap(({ id, nodes }) => nodes.map(({ target, any }) => `${id}: ${target} ${any[0]?.message ?? ""}`));
  }, RULES);
}

const bookOf = (root: string) =>
  Object.fromEntries(
    [...longBookFiles({ chapters: 8, chapterLength: 300, versions: 2 })].map(({ path, text }) => [
      `${root}/${path}`,
      text,
    ]),
  );

const SECTIONS = [
  ["overview", "premise-edit", "checks", "outline", "shelf", "materials", "docs", "fandom", "world", "synopsis"],
  ["state", "characters", "foreshadowing", "timeline", "data"],
].flat();

test.each(DEVICES)("all screens on %s", async (_, device) => {
  shelf.provider.answer(rankingReply);
  shelf.provider.search = () => [{ title: "甲书 番茄女频榜", url: "https://x.test/a", summary: "甲书领跑" }];
  const page = await shelf.open(device, { fandomWebSearch: true });
  const faults: Faults = new Map();
  const look = (screen: string) => lookAt(page, screen, faults);
  const visit = async (hash: string, heading: string) => {
    await page.evaluate((next) => {
      location.hash = next;
    }, `#/${hash}`);
    await page.getByRole("heading", { name: heading }).first().waitFor();
    await look(hash);
  };

  await look("empty shelf");
  // The topic desk opens for an author with a key whose provider may search the web.
  await press(page, "配置 Key");
  await enterKey(page);
  await press(page, "设置");
  await page.frameLocator(".panel-frame--settings").getByRole("heading").first().waitFor();
  await look("settings");
  await press(page, "返回书架");
  await press(page, /选题台/);
  const desk = page.frameLocator(".panel-frame--rankscan");
  const tap = (name: string) => desk.getByRole("button", { name, exact: true }).first().click();
  await desk.getByRole("button", { name: "扫热榜", exact: true }).waitFor();
  await look("topic desk");
  await tap("扫热榜");
  await desk.getByRole("button", { name: "拆这本", exact: true }).first().waitFor();
  await look("topic desk: hot list");
  await tap("拆这本");
  await desk.getByText("报告就绪").waitFor();
  await look("topic desk: teardown");
  await tap("去选题开发");
  await tap("标准");
  await tap("生成 3 个故事引擎");
  await desk.getByRole("button", { name: "选这个引擎", exact: true }).first().waitFor();
  await look("topic desk: engines");
  await page.evaluate(() => {
    location.hash = "#/home";
  });

  await putBook(page, bookOf("长河旧事"));
  await look("shelf");
  await page.evaluate(() => localStorage.removeItem("novel.overviewGuide.v1"));
  await page.locator("article button").first().click();
  await studioOpens(page);
  const studio = studioOf(page);
  await studio.getByRole("button", { name: "下一步" }).waitFor();
  await look("guide");
  await studio.getByRole("button", { name: "跳过引导" }).click();
  for (const view of SECTIONS) {
    await studio.locator("body").evaluate((_, next) => window.postMessage({ type: "focusView", view: next }), view);
    await studio.locator(`.content[data-view="${view}"]`).waitFor();
    await look(`studio: ${view}`);
  }
  await studio.locator("body").evaluate(() => window.postMessage({ type: "focusView", view: "outline" }));
  await studio.getByRole("button", { name: "本章操作" }).first().click();
  await look("chapter menu");
  await studio.getByRole("menuitem", { name: "改名" }).click();
  await look("dialog of one line");
  await page.keyboard.press("Escape");
  await studio
    .getByRole("button", { name: /^卷灵感/ })
    .first()
    .click();
  await look("dialog of a text");
  await page.keyboard.press("Escape");
  if (device.isMobile) {
    await studio.locator(".nav-more").click();
    await look("more sections");
    await page.keyboard.press("Escape");
  }
  await studio.locator(".cc-main").first().click();
  await studio.locator(".reader").waitFor();
  await look("chapter");
  await studio.getByRole("button", { name: /^阅读设置/ }).click();
  await look("reading settings");
  await page.keyboard.press("Escape");
  await studio.getByRole("button", { name: "编辑" }).click();
  await look("chapter, edited");

  await visit("export", "长河旧事");
  await visit("proofread", "正文校对");
  await visit("search", "全书检索");
  await page.getByRole("textbox").fill("渡口");
  await page.getByText(/^找到/).waitFor();
  await look("search results");
  await visit("history", "历史版本");
  await visit("assistant", "先问一个书里的事实");
  expect([...faults]).toEqual([]);
});

const DIALOG = "[role=dialog]";

/** What stands over a page, by what shows that it is there; each opened as a feature of the program opens it. */
const DIALOGS: readonly (readonly [name: string, shown: string, open: () => unknown])[] = [
  ["question", DIALOG, () => window.kit.interaction.confirm("已有同名文件。", ["覆盖", "另存"], { level: "warn" })],
  ["choice", DIALOG, () => window.kit.interaction.pick(["甲", "乙"], "选一个")],
  ["several choices", DIALOG, () => window.kit.interaction.pickMany(["甲", "乙"], "选几个")],
  [
    "one line",
    DIALOG,
    () => window.kit.interaction.input("书名", "", "例如：雨夜", { link: { label: "怎么起名", onClick: () => {} } }),
  ],
  ["a text", DIALOG, () => window.kit.askForText("投稿简介")],
  [
    "comparison",
    ".panel-frame--diff",
    () =>
      window.kit.interaction.diffConfirm({
        label: "第 3 章",
        baseline: "林青走进了房间。\n雨停了。",
        modified: "林清走进了书房。\n雨停了。",
        risk: { names: ["林青"] },
      }),
  ],
  [
    "versions",
    ".panel-frame--candidates",
    () => {
      const panel = window.kit.openCandidates({ label: "第 3 章", original: "他走进了房间。", count: 2, guard: {} });
      for (const at of [0, 1]) panel.startCandidate(at);
      panel.finishCandidate(0, "他走进了书房。", false);
      panel.failCandidate(1, "额度用完了。");
    },
  ],
  [
    "ideas",
    ".panel-frame--brainstorm",
    () =>
      window.kit
        .openBrainstorm(
          { label: "头脑风暴", allowVolumeAdopt: true, withProsCons: true },
          { onAdoptVolume() {}, onInject() {}, onCopy() {}, onReroll() {} },
        )
        .setItems([{ text: "船没有来。", pros: "来得快", cons: "船家认得他" }], false),
  ],
  [
    "pattern library",
    ".panel-frame--paradigm",
    async () => {
      await window.kit.library.writeFile(
        "global-materials/范式库/人设.md",
        "- 〔跨书×2〕都市｜配角先猜中｜来源：《甲》\n",
      );
      window.kit.openParadigm();
    },
  ],
  [
    "work under way",
    ".ui-progress",
    () => {
      window.kit.toasts.error("没有网络，请稍后再试。");
      window.kit.interaction.createPreview("第 3 章").append("雨下了一夜。\n\n他推门进来。");
      return window.kit.interaction.withProgress(
        { title: "正在写第 3 章", cancellable: true },
        () => new Promise(() => {}),
      );
    },
  ],
];

test.each(DEVICES)("all dialogs on %s", async (_, device) => {
  const page = await openKit(device);
  const faults: Faults = new Map();
  for (const [name, shown, open] of DIALOGS) {
    await page.evaluate(`void (${open})()`);
    await page.locator(shown).waitFor();
    for (const frame of page.frames().slice(1)) await frame.getByRole("button").first().waitFor();
    await lookAt(page, name, faults);
    // A question goes when the author looks elsewhere, and the next one comes.
    await page.evaluate(() => window.dispatchEvent(new Event("app:viewchange")));
  }
  expect([...faults]).toEqual([]);
});
