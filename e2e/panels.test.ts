import type { BrowserContextOptions, Page } from "playwright-core";
import { beforeAll, expect, test } from "vitest";
import type { CandidateChoice, CandidatePanel } from "../core/ai/candidates/candidates-protocol.ts";
import type { PanelChannel } from "../src/panels/panel-bus.ts";
import type { TestContextOptions } from "../testing/test-context.ts";
import { DESKTOP, PHONE, useBrowser } from "./browser.ts";
import { bundleForPage } from "./page-bundle.ts";

const browser = useBrowser();
let script: string;

beforeAll(async () => {
  script = await bundleForPage("e2e/pages/panels-page.ts");
});

async function openKit(device: BrowserContextOptions = DESKTOP): Promise<Page> {
  const page = await browser.open(device);
  // An empty page of the application's origin, so that its own panels don't mingle with the test's.
  await page.route("**/empty", (route) =>
    route.fulfill({
      contentType: "text/html",
      body: '<!doctype html><html lang="zh-CN"><meta name="viewport" content="width=device-width, initial-scale=1">',
    }),
  );
  await page.goto(new URL("empty", page.url()).href);
  await page.addScriptTag({ content: script });
  return page;
}

const panel = (page: Page, id: string) => page.frameLocator(`.panel-frame--${id}`);

test("a page that loads late gets the newest 200 messages, each once and in order", async () => {
  const page = await openKit();
  const received = await page.evaluate(async () => {
    const { bus, views } = window.panelKit.openBareDesk();
    const channel = bus.openPanel("settings", () => {});
    await views.mountMain("settings", window.panelKit.main);
    for (let n = 1; n <= 250; n++) channel.post({ type: "number", n });
    const frame = document.querySelector("iframe") as HTMLIFrameElement;
    await new Promise((resolve) => frame.addEventListener("load", resolve));
    channel.post({ type: "number", n: 251 });
    return window.panelKit.received("settings").map((message) => (message as { n: number }).n);
  });
  expect(received).toEqual(Array.from({ length: 201 }, (_, i) => i + 51));
});

test("the studio's page survives a visit elsewhere, but never a change of the book", async () => {
  const page = await openKit();
  const story = await page.evaluate(async () => {
    const { main, openBareDesk, received } = window.panelKit;
    const { bus, views } = openBareDesk();
    bus.openPanel("studio", () => {});
    bus.openPanel("settings", () => {});
    const show = async (id: "studio" | "settings", book?: string) => {
      await views.mountMain(id, main, book);
      const frame = document.querySelector(`.panel-frame--${id}`) as HTMLIFrameElement;
      if (!frame.contentWindow?.__deliver) await new Promise((resolve) => frame.addEventListener("load", resolve));
      return frame;
    };
    const first = await show("studio", "甲");
    const settings = await show("settings");
    const hidden = views.isShown("studio", "甲");
    const again = await show("studio", "甲");
    const messages = received("studio");
    const other = await show("studio", "乙");
    return {
      hidden,
      kept: again === first,
      messages,
      settingsGone: !settings.isConnected,
      rebuilt: other !== first && !first.isConnected,
      channels: window.__novelPanels?.size,
      placeholders: document.querySelectorAll(".panel-loading").length,
    };
  });
  expect(story).toEqual({
    hidden: false,
    kept: true,
    messages: [{ type: "suspend" }, { type: "resume" }],
    settingsGone: true,
    rebuilt: true,
    channels: 1,
    placeholders: 0,
  });
});

test("leaving while a panel loads leaves nothing behind, and coming back shows it once", async () => {
  const page = await openKit();
  const story = await page.evaluate(async () => {
    const { main, openBareDesk } = window.panelKit;
    const arrivals: (() => void)[] = [];
    const { bus, views } = openBareDesk(
      (title) => new Promise((resolve) => arrivals.push(() => resolve({ title, cssTexts: [], jsText: "" }))),
    );
    bus.openPanel("settings", () => {});
    const count = () => [main.querySelectorAll("iframe").length, main.querySelectorAll(".panel-loading").length];
    const left = views.mountMain("settings", main);
    views.unmountMain();
    const afterLeaving = count();
    const back = views.mountMain("settings", main);
    const shared = views.mountMain("settings", main);
    for (const arrive of arrivals) arrive();
    await Promise.all([left, back, shared]);
    const whileLoading = count();
    views.unmountMain();
    return { loads: arrivals.length, afterLeaving, whileLoading, atLast: count() };
  });
  expect(story).toEqual({ loads: 2, afterLeaving: [0, 0], whileLoading: [1, 1], atLast: [0, 0] });
});

test("an overlay that can't load closes, so that nobody waits for its answer", async () => {
  const page = await openKit();
  const story = await page.evaluate(async () => {
    const { openBareDesk, overlays } = window.panelKit;
    const { bus, views, notices } = openBareDesk(() => Promise.reject(new Error("offline")));
    const message = await new Promise((resolve) => bus.openPanel("diff", resolve));
    bus.closePanel("diff");
    return { message, notices, open: views.hasChannel("diff"), left: overlays.childElementCount };
  });
  expect(story).toEqual({
    message: { type: "close", isMissing: true },
    notices: ["面板资源加载失败，请检查网络后重试。"],
    open: false,
    left: 0,
  });
});

test("an overlay takes the keyboard, and gives it back", async () => {
  const page = await openKit();
  const focused = await page.evaluate(async () => {
    const { bus } = window.panelKit.openBareDesk();
    const button = document.createElement("button");
    window.panelKit.main.append(button);
    button.focus();
    bus.openPanel("diff", () => {});
    while (document.activeElement === button) await new Promise(requestAnimationFrame);
    const during = document.activeElement?.className;
    bus.closePanel("diff");
    return { during, after: document.activeElement === button };
  });
  expect(focused).toEqual({ during: "panel-frame panel-frame--diff", after: true });
});

test("a character that is being composed is finished before an overlay takes the keyboard", async () => {
  const page = await openKit();
  const focused = await page.evaluate(async () => {
    const { bus } = window.panelKit.openBareDesk();
    const field = document.createElement("textarea");
    window.panelKit.main.append(field);
    field.focus();
    field.dispatchEvent(new CompositionEvent("compositionstart", { bubbles: true }));
    bus.openPanel("diff", () => {});
    await new Promise((resolve) => setTimeout(resolve, 2500));
    const during = document.activeElement === field;
    field.dispatchEvent(new CompositionEvent("compositionend", { bubbles: true }));
    while (document.activeElement === field) await new Promise(requestAnimationFrame);
    const covered = window.panelKit.main.inert;
    bus.closePanel("diff");
    return { during, covered, after: document.activeElement === field && !window.panelKit.main.inert };
  });
  expect(focused).toEqual({ during: true, covered: true, after: true });
});

test("an overlay under an open question leaves the keyboard to it, and takes it when the question is gone", async () => {
  const page = await openKit();
  const focused = await page.evaluate(async () => {
    const { bus } = window.panelKit.openBareDesk();
    const [origin, sheet, field] = ["button", "div", "input"].map((name) => document.createElement(name));
    if (!origin || !sheet || !field) return undefined;
    window.panelKit.main.append(origin);
    sheet.className = "ui-sheet-overlay";
    sheet.append(field);
    document.body.append(sheet);
    field.focus();
    bus.openPanel("diff", () => {});
    await new Promise((resolve) => setTimeout(resolve, 1500));
    const during = document.activeElement === field;
    sheet.remove();
    origin.focus();
    while (document.activeElement === origin) await new Promise(requestAnimationFrame);
    const next = document.activeElement?.className;
    bus.closePanel("diff");
    return { during, next, after: document.activeElement === origin };
  });
  expect(focused).toEqual({ during: true, next: "panel-frame panel-frame--diff", after: true });
});

test("markup that slipped into a panel's page runs nothing, and no stranger can speak to it", async () => {
  const page = await openKit();
  await page.evaluate(async () => {
    const { bus, views } = window.panelKit.openBareDesk();
    window.settings = bus.openPanel("settings", () => {});
    await views.mountMain("settings", window.panelKit.main);
  });
  const frame = page.frames().find((candidate) => candidate !== page.mainFrame());
  await frame?.waitForFunction("window.received");
  await frame?.evaluate((attack) => {
    const root = document.getElementById("app") as HTMLElement;
    // biome-ignore lint/plugin: the forgotten escape that the page has to withstand.
    root.append(document.createRange().createContextualFragment(attack));
  }, `<img src=x onerror="parent.document.title='HIT'"><script>parent.document.title='HIT'</script><iframe src="javascript:parent.parent.document.title='HIT'"></iframe>`);

  // A page of another origin beside the panel: it speaks for itself, and through a frame that is gone when it is heard.
  await page.route("http://stranger.example/", (route) =>
    route.fulfill({
      contentType: "text/html",
      body: `<!doctype html><body><script>
        const attack = \`for (let i = 0; i < top.length; i++) top[i].postMessage({ type: "docDraft" }, "*")\`;
        const passing = document.body.appendChild(document.createElement("iframe"));
        passing.contentWindow.eval(attack);
        passing.remove();
        eval(attack);
        parent.postMessage("sent", "*");
      </script>`,
    }),
  );
  await page.evaluate(async () => {
    const stranger = document.createElement("iframe");
    stranger.src = "http://stranger.example/";
    const sent = new Promise((resolve) => window.addEventListener("message", resolve, { once: true }));
    document.body.append(stranger);
    await sent;
  });
  // Nothing came before it.
  await page.evaluate(() => window.settings.post({ type: "own" }));
  expect(await page.evaluate(() => window.panelKit.received("settings"))).toEqual([{ type: "own" }]);
  expect(await page.title()).not.toBe("HIT");
});

async function openSettings(device: BrowserContextOptions, options: TestContextOptions = {}) {
  const page = await openKit(device);
  await page.evaluate(async (wanted) => {
    window.desk = await window.panelKit.openDesk(wanted);
    await window.desk.views.mountMain("settings", window.panelKit.main);
  }, options);
  const settings = panel(page, "settings");
  await settings.locator(".set-nav").waitFor();
  return { page, settings };
}

test("the settings show what their values mean, and follow a change of provider", async () => {
  const { settings } = await openSettings(DESKTOP, {
    // As an older version or another hand may have left them.
    settings: JSON.parse(
      '{"targetWordsPerChapter":"3500","wordCountTolerance":150,"lintPairing":" YES ","provider":"QWEN"}',
    ),
  });
  const chips = settings.locator(".set-nav__chip");
  expect(await chips.allTextContents()).toEqual(
    "DeepSeek API Key,平台口味推荐档,接口与模型,资料源,生成与字数,温度与候选,批量与评审,设定按需注入,用量与预算,全局词表,行文 lint,情绪曲线 lint".split(
      ",",
    ),
  );
  expect(await settings.getByLabel("每章目标字数", { exact: true }).inputValue()).toBe("3500");
  expect(await settings.getByLabel("字数容差（%）").inputValue()).toBe("100");
  expect(await settings.getByLabel("成对引号/括号检查").isChecked()).toBe(true);
  const tolerance = settings.locator(".set-item", { has: settings.getByLabel("字数容差（%）") });
  expect(await tolerance.locator("summary").textContent()).toBe("说明");
  await settings.getByLabel("供应商", { exact: true }).selectOption({ label: "月之暗面 Kimi" });
  await chips.getByText("月之暗面 Kimi API Key").waitFor();
  expect(await settings.getByLabel("全局模型", { exact: true }).inputValue()).toBe("kimi-k3");
  expect(await settings.getByLabel(/^创意写作模型/).getAttribute("placeholder")).toBe("kimi-k3");
  expect(await settings.getByText("novel.model · 默认：kimi-k3").count()).toBe(1);

  await settings.getByRole("button", { name: "起点向" }).click();
  await settings.getByText("覆盖 18 项 · 12 项与当前不同").waitFor();
  await settings.getByRole("button", { name: "应用「起点向」勾选项" }).click();
  await settings
    .getByText("跳过（模型名为 DeepSeek 专用，当前供应商不适用）：modelCreative、modelPlanning、modelCheap")
    .waitFor();
});

test("the way back to the defaults is ticked for whatever differs from them", async () => {
  const { page, settings } = await openSettings(DESKTOP, {
    settings: { targetWordsPerChapter: 2000, lintDialogueMaxPercent: 70 },
  });
  await settings.getByRole("button", { name: "通用向" }).click();
  const ticked = settings.locator(".profile-check:checked");
  expect(await ticked.evaluateAll((boxes) => boxes.map((box) => (box as HTMLInputElement).value))).toEqual([
    "targetWordsPerChapter",
  ]);
  await settings.getByRole("button", { name: "应用「通用向」勾选项" }).click();
  await settings.getByText("已应用 1 项").waitFor();
  expect(await page.evaluate(() => window.desk.config.get().targetWordsPerChapter)).toBe(3000);
});

test("a value still being typed is saved when the author leaves the screen", async () => {
  const { page, settings } = await openSettings(PHONE);
  await settings.getByLabel("API 基址").fill("https://proxy.example/v1");
  const saved = await page.evaluate(async () => {
    window.desk.views.unmountMain();
    await Promise.resolve();
    return window.desk.config.get().baseUrl;
  });
  expect(saved).toBe("https://proxy.example/v1");
});

test("a setting is still saved while a whole outline is not", async () => {
  const { page, settings } = await openSettings(DESKTOP);
  const kept = await page.evaluate(async () => {
    // The studio keeps an unsaved document and what it was, in its page's state and once more as a draft.
    const baseline = "纲".repeat(600_000);
    const unsaved = { outline: { text: `${baseline}。`, baseline } };
    window.desk.bus.openPanel("studio", () => {}).api.setState({ unsaved });
    await window.desk.kv.set("novel.studioDrafts:长夜", unsaved);
    return Object.values(localStorage).join("").length;
  });
  expect(kept).toBeGreaterThan(2_400_000);
  await settings.getByLabel("批量自动接受（不弹对比）").check();
  await settings.locator("[data-saved=autoAcceptBatch]", { hasText: "已保存 ✓" }).waitFor();
  expect(await page.evaluate(() => window.desk.config.get().autoAcceptBatch)).toBe(true);
});

test("the wheel scrolls the page, whatever number the pointer rests on", async () => {
  const { page, settings } = await openSettings(DESKTOP);
  const words = settings.getByLabel("每章目标字数", { exact: true });
  await words.click();
  const scrolled = () => settings.locator("html").evaluate((root) => root.scrollTop);
  const before = await scrolled();
  await page.mouse.wheel(0, 100);
  await expect.poll(scrolled).toBeGreaterThan(before);
  expect(await words.inputValue()).toBe("3000");
});

test("a chip leads to its group, and shows where the author is", async () => {
  const { page, settings } = await openSettings({ ...DESKTOP, reducedMotion: "reduce" });
  const top = (title: string) =>
    settings
      .getByRole("heading", { name: title })
      .evaluate((heading) => heading.parentElement?.getBoundingClientRect().top);
  const active = settings.locator(".set-nav__chip.active");
  await settings.getByRole("button", { name: "生成与字数" }).click();
  expect(await settings.getByRole("main").locator("section:focus h2").textContent()).toBe("生成与字数");
  expect(await top("生成与字数")).toBeCloseTo(64, 0);
  await expect.poll(() => active.textContent()).toBe("生成与字数");
  // The last group is too short to reach the bar.
  await settings.getByRole("button", { name: "情绪曲线 lint" }).click();
  expect(await top("情绪曲线 lint")).toBeGreaterThan(64);
  await expect.poll(() => active.textContent()).toBe("情绪曲线 lint");
  await page.close();
});

test("the keyboard alone is enough, and never loses its place", async () => {
  const { page, settings } = await openSettings(DESKTOP);
  const focused = () => settings.locator(":focus");
  await settings.getByRole("button", { name: "起点向" }).focus();
  await page.keyboard.press("Enter");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Tab");
  await page.keyboard.press("Space");
  expect(await focused().isChecked()).toBe(false);
  await settings.getByRole("button", { name: "应用「起点向」勾选项" }).focus();
  await page.keyboard.press("Enter");
  await settings.getByText("已应用 17 项").waitFor();
  expect(await focused().textContent()).toBe("应用「起点向」勾选项");

  // Enter commits a value without leaving the field; leaving it shows what the value is taken for.
  const words = settings.getByLabel("每章目标字数", { exact: true });
  await words.fill("0");
  await page.keyboard.press("Enter");
  await settings.locator("[data-saved=targetWordsPerChapter]", { hasText: "已改为 3000" }).waitFor();
  expect(await words.inputValue()).toBe("0");
  await page.keyboard.press("Tab");
  expect(await words.inputValue()).toBe("3000");
});

test("on a phone everything is within a finger's reach, and no field makes the page zoom", async () => {
  const { page, settings } = await openSettings(PHONE);
  await settings.getByRole("button", { name: "番茄向" }).click();
  const small = await settings.locator("body").evaluate((body) => {
    const faults: string[] = [];
    for (const control of body.querySelectorAll<HTMLElement>("button, input, select")) {
      const box = (control.closest("label") ?? control).getBoundingClientRect();
      const reach = Number.parseFloat(getComputedStyle(control, "::after").height) || 0;
      if (Math.max(box.height, reach) < 44) faults.push(`${control.className}: ${Math.max(box.height, reach)}px`);
      const typed = control.matches("input:not([type=checkbox]), select");
      if (typed && Number.parseFloat(getComputedStyle(control).fontSize) < 16) faults.push(`${control.id} zooms`);
    }
    return [...new Set(faults)];
  });
  expect(small).toEqual([]);
  expect(await settings.locator(".set-meta").first().isVisible()).toBe(false);
  expect(await settings.locator("html").evaluate((root) => root.scrollWidth - root.clientWidth)).toBe(0);
  await page.close();
});

test("the pages follow the system bars, and a closed one is let go", async () => {
  const page = await openKit();
  const story = await page.evaluate(async () => {
    let observing = 0;
    const { observe, disconnect } = MutationObserver.prototype;
    MutationObserver.prototype.observe = function (...args) {
      observing++;
      observe.apply(this, args);
    };
    MutationObserver.prototype.disconnect = function () {
      observing--;
      disconnect.apply(this);
    };
    const root = document.documentElement.style;
    const bar = "--safe-area-inset-bottom";
    root.setProperty(bar, "16px");
    const desk = await window.panelKit.openDesk();
    await desk.views.mountMain("settings", window.panelKit.main);
    const frame = document.querySelector("iframe") as HTMLIFrameElement;
    await new Promise((resolve) => frame.addEventListener("load", resolve));
    const seen: unknown[] = [];
    const look = async () => {
      await Promise.resolve();
      seen.push(frame.contentDocument?.documentElement.style.getPropertyValue(bar));
    };
    await look();
    root.setProperty(bar, "0px");
    await look();
    root.removeProperty(bar);
    await look();
    seen.push(observing);
    desk.views.unmountMain();
    seen.push(observing);
    return seen;
  });
  expect(story).toEqual(["16px", "0px", "0px", 1, 0]);
});

async function openCandidates(device?: BrowserContextOptions) {
  const page = await openKit(device);
  await page.evaluate(async () => {
    window.desk = await window.panelKit.openDesk();
    const original = ["一", "二", "三", "四", "五", "六", "七", "八"].join("\n");
    const candidates = window.desk.openCandidates({ label: "<b>改写</b>", original, count: 2, guard: {} });
    Object.assign(window, { candidates, choice: candidates.waitForChoice(() => {}) });
    candidates.startCandidate(0);
    candidates.startCandidate(1);
  });
  const screen = panel(page, "candidates");
  await screen.getByText("生成中…").first().waitFor();
  return { page, screen };
}

declare global {
  interface Window {
    settings: PanelChannel;
    candidates: CandidatePanel;
    choice: Promise<CandidateChoice>;
  }
}

test("while text streams in, the panel can be used", async () => {
  const { page, screen } = await openCandidates();
  await screen.getByRole("button", { name: "候选 1" }).click();
  await page.evaluate(() => {
    const stream = setInterval(() => window.candidates.appendDelta(0, "字\n"), 10);
    window.addEventListener("pagehide", () => clearInterval(stream));
  });
  await screen.getByText("字").nth(60).waitFor();
  // Whoever reads the end follows it.
  const toEnd = () =>
    screen.locator(".c-body").evaluate((body) => body.scrollHeight - body.scrollTop - body.clientHeight);
  expect(await toEnd()).toBeLessThan(40);

  await screen.getByRole("button", { name: "取消" }).click();
  await page.waitForTimeout(300);
  await screen.getByRole("button", { name: "确认取消？候选将丢弃" }).click();
  expect(await page.evaluate(() => window.choice)).toEqual({ action: "cancel" });
  expect(await page.locator("iframe").count()).toBe(0);
});

test.each(["全部重 roll", "取消"])(
  "on a phone a second tap at the place of %s never adopts a candidate",
  async (name) => {
    const { page, screen } = await openCandidates(PHONE);
    await page.evaluate(() => window.candidates.finishCandidate(0, "新", false));
    await screen.getByRole("button", { name: "候选 1" }).tap();
    const button = screen.getByRole("button", { name, exact: true });
    const { x = 0, y = 0, width = 0, height = 0 } = (await button.boundingBox()) ?? {};
    for (const _ of ["question", "answer"]) await page.touchscreen.tap(x + width / 2, y + height / 2);
    await page.evaluate(() => window.candidates.dispose());
    expect(await page.evaluate(() => window.choice)).toEqual({ action: "cancel" });
  },
);

test("the phone's back key asks before it drops the candidates", async () => {
  const { page, screen } = await openCandidates(PHONE);
  const pressBack = () =>
    screen.locator("body").evaluate((body) => {
      body.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }));
    });
  await pressBack();
  await screen.getByRole("button", { name: "确认取消？候选将丢弃" }).waitFor();
  // The frame goes with the answer.
  await pressBack().catch(() => {});
  expect(await page.evaluate(() => window.choice)).toEqual({ action: "cancel" });
});

test("a candidate that could not be written again says why, and still shows what it changes", async () => {
  const { page, screen } = await openCandidates(PHONE);
  await screen.getByRole("button", { name: "候选 1" }).tap();
  await page.evaluate(() => {
    window.candidates.finishCandidate(0, "一\n二\n三\n四\n五\n六\n七\n天亮了", false);
    window.candidates.startCandidate(0);
    window.candidates.appendDelta(0, "还没写完");
    window.candidates.failCandidate(0, "断网了");
  });
  await screen.getByText("候选 1 没能重写：断网了。上一版还在。").waitFor();
  expect(await screen.locator(".d-line").last().locator(".d-text").textContent()).toBe("天亮了");
  expect(await screen.getByText("还没写完").count()).toBe(0);
  await screen.getByRole("button", { name: "采用此候选" }).tap();
  expect(await page.evaluate(() => window.choice)).toMatchObject({
    action: "adopt",
    text: expect.stringMatching(/天亮了$/),
  });
});

test("a finished candidate shows what it changes, and is adopted by keyboard", async () => {
  const { page, screen } = await openCandidates();
  const text = "一\n二\n三\n四\n五\n六\n七\n<img src=x onerror=\"parent.document.title='HIT'\">";
  await page.evaluate((adopted) => {
    window.candidates.appendDelta(0, "还没写完");
    window.candidates.finishCandidate(0, adopted, true);
    window.candidates.failCandidate(1, "断网了");
  }, text);
  await page.keyboard.press("2");
  await screen.getByText("生成失败：断网了").waitFor();
  await page.keyboard.press("7");
  await page.keyboard.press("1");
  expect(await screen.locator(".d-line .d-text").allTextContents()).toEqual([
    "一",
    "二",
    "六",
    "七",
    "八",
    text.slice(14),
  ]);
  await screen.getByRole("button", { name: "展开 3 行未改动 ⌄" }).click();
  expect(await screen.locator(".d-line").count()).toBe(9);
  await screen.getByRole("button", { name: "纯文本" }).click();
  expect(await screen.locator(".c-text").innerText()).toBe(text);
  await page.keyboard.press("Control+Enter");
  expect(await page.evaluate(() => window.choice)).toEqual({ action: "adopt", index: 0, text, truncated: true });
  expect(await page.title()).not.toBe("HIT");
});
