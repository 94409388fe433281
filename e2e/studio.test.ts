import type { Frame, Page } from "playwright-core";
import { expect, test } from "vitest";
import { BUILTIN_REWRITE_FLAVORS } from "../core/craft/rewrite/rewrite-flavors.ts";
import { openChapter, outline, STUDIO_PHONE, useStudio } from "./studio-kit.ts";

const { openStudio } = useStudio();

test("what is typed while a save is under way stays unsaved, in the open editor", async () => {
  const opened = await openStudio({ state: { volumes: outline(12) }, texts: { 12: "甲" } });
  const { page, studio, say, heard } = opened;
  await openChapter(opened, 12);
  await studio.getByRole("button", { name: "编辑" }).click();
  const editor = studio.locator(".chapter-paper");
  await editor.press("End");
  await page.keyboard.type("乙");
  await page.keyboard.press("Control+s");
  await page.keyboard.type("丙");
  await say({ type: "saved", kind: "chapter", index: 12, ok: true });
  await studio.getByText("已保存", { exact: true }).waitFor();
  expect(await editor.inputValue()).toBe("甲乙丙");
  expect(await studio.locator(".edit-meta").textContent()).toContain("● 有未保存修改");
  await page.keyboard.press("Control+s");
  expect((await heard("save")).map(({ baseline, text }) => [baseline, text])).toEqual([
    ["甲", "甲乙"],
    ["甲乙", "甲乙丙"],
  ]);

  // His hands are still on the keyboard.
  await say({ type: "saved", kind: "chapter", index: 12, ok: true });
  await expect.poll(() => studio.locator(".edit-meta").textContent()).toContain("已保存");
  await page.keyboard.type("丁");
  expect(await editor.inputValue()).toBe("甲乙丙丁");
  await page.keyboard.press("Control+z");
  expect(await editor.inputValue()).toBe("甲乙丙");
});

test("above a phone's keyboard stand the line that he writes and the way to save it", async () => {
  const text = "雨下了一夜。\n".repeat(80);
  const opened = await openStudio({ state: { volumes: outline(1) }, texts: { 1: text } }, STUDIO_PHONE);
  const { page, studio } = opened;
  await openChapter(opened, 1);
  await studio.getByRole("button", { name: "编辑" }).tap();
  const editor = studio.locator(".chapter-paper");
  await editor.press("Control+End");
  await page.setViewportSize({ width: 390, height: 330 });
  const belowCaret = () => editor.evaluate((field) => field.scrollHeight - field.scrollTop - field.clientHeight);
  await expect.poll(belowCaret).toBeLessThan(20);
  const { y = 0, height = 0 } = (await editor.boundingBox()) ?? {};
  expect(y + height).toBeLessThanOrEqual(330);
  await studio.getByRole("button", { name: "保存", exact: true }).click({ trial: true });
  expect(await studio.locator(".content").evaluate((content) => content.scrollTop)).toBe(0);
});

test("above a phone's keyboard he reads the wish that he types", async () => {
  const revisePresets = BUILTIN_REWRITE_FLAVORS.map(({ label }) => ({ label, instruction: label }));
  const opened = await openStudio({ state: { volumes: outline(1), revisePresets }, texts: { 1: "雨" } }, STUDIO_PHONE);
  const { page, studio } = opened;
  await openChapter(opened, 1);
  await studio.getByRole("button", { name: "更多操作" }).tap();
  await studio.getByRole("menuitem", { name: "AI 修改" }).tap();
  await page.setViewportSize({ width: 390, height: 480 });
  await expect.poll(async () => (await studio.getByRole("textbox").boundingBox())?.height).toBeGreaterThan(80);
  await studio.getByRole("button", { name: "取消" }).click({ trial: true });
});

test("a change of the book leaves the editor alone: the field, the caret, what can be undone", async () => {
  const { page, studio, say, view } = await openStudio({ state: { volumes: outline(3) } });
  await view("world");
  await studio.getByRole("button", { name: "更多操作" }).click();
  await studio.getByRole("menuitem", { name: "编辑" }).click();
  const field = studio.locator("textarea");
  await field.fill("雨夜");
  await page.keyboard.type("长街");
  await field.evaluate((element) => element.setAttribute("data-kept", ""));
  await say({ type: "state", data: { volumes: outline(4), contentSig: 2 } });
  await page.keyboard.press("ArrowLeft");
  await page.keyboard.type("的");
  expect(await studio.locator("textarea[data-kept]").inputValue()).toBe("雨夜长的街");
  await page.keyboard.press("Control+z");
  expect(await field.inputValue()).toBe("雨夜长街");
});

test("a row of the roster without a name is named above the dialog, and an input method's Escape closes nothing", async () => {
  const roster = [{ name: "林青", blurb: "", tier: "" }];
  const { studio, heard, say, view } = await openStudio({ state: { charactersRoster: roster } });
  await view("characters");
  await studio.evaluate(() => {
    const button = document.createElement("button");
    button.dataset.action = "roster-edit";
    document.body.append(button);
    button.click();
  });
  await studio.getByRole("button", { name: "＋ 加一个人" }).click();
  await studio.getByPlaceholder("一句话定位（可留空）").nth(1).fill("医女");
  await studio.locator(".modal-card").dispatchEvent("keydown", { key: "Escape", isComposing: true });
  await studio.getByRole("button", { name: "保存", exact: true }).click();
  const refusal = studio.getByText("有 1 行没填姓名：补上姓名，或点那些行的 ✕ 删掉再保存。");
  await refusal.waitFor();
  const onTop = await refusal.evaluate((toast) => {
    const { left, top } = toast.getBoundingClientRect();
    return document.elementFromPoint(left + 5, top + 5) === toast;
  });
  expect([onTop, await heard("rosterSave")]).toEqual([true, []]);

  await studio.getByPlaceholder("姓名（必填）").nth(1).fill("苏叶");
  await studio.getByRole("button", { name: "保存", exact: true }).click();
  expect(await studio.getByRole("button", { name: "保存", exact: true }).isDisabled()).toBe(true);
  await say({ type: "rosterSaved", ok: true });
  await studio.locator(".modal-card").waitFor({ state: "detached" });
  expect((await heard("rosterSave")).map(({ entries }) => entries.length)).toEqual([2]);
});

test("取消 gives the roster back as the book has it; closed in any other way, it says that it is changed", async () => {
  const charactersRoster = ["林青", "沈舟"].map((name) => ({ name, blurb: "", tier: "" }));
  const { page, studio, view } = await openStudio({ state: { charactersRoster } });
  await view("characters");
  const open = () =>
    studio.evaluate(() => {
      const button = document.createElement("button");
      button.dataset.action = "roster-edit";
      document.body.append(button);
      button.click();
    });
  const names = () =>
    studio.locator(".roster-name").evaluateAll((fields) => fields.map((field) => (field as HTMLInputElement).value));
  const hint = studio.getByText(/^这里有上次没保存的改动；点「取消」回到书里的名单。直接在这里增删人名/);
  const deleteSecond = () => studio.getByRole("button", { name: "删除这一行" }).nth(1).click();
  const cancel = () => studio.getByRole("button", { name: "取消" }).click();
  await open();
  await deleteSecond();
  await cancel();
  await open();
  expect([await names(), await hint.count()]).toEqual([["林青", "沈舟"], 0]);
  await deleteSecond();
  await page.keyboard.press("Escape");
  await open();
  expect([await names(), await hint.count()]).toEqual([["林青"], 1]);
  await cancel();
  await open();
  expect([await names(), await hint.count()]).toEqual([["林青", "沈舟"], 0]);
});

test("drafts that were never saved come back, and are let go once they are saved", async () => {
  const draft = (current: string) => ({ current, baseline: "" });
  const opened = await openStudio({
    state: { volumes: outline(5) },
    drafts: {
      docs: {},
      chapters: [3, 5].map((index) => ({ id: `chapter0${index}`, index, ...draft("字") })),
      materials: [{ name: "甲.md", ...draft("材料") }],
    },
  });
  const { page, studio, say, heard } = opened;
  await studio.getByText("已恢复 3 份上次未保存的草稿。").waitFor();
  expect(await studio.locator(".view-title").textContent()).toBe("甲.md");
  const unsaved = () => studio.locator(".nav-item:has(.nav-dirty) .nav-label").allTextContents();
  expect(await unsaved()).toEqual(["书架", "素材箱"]);
  await opened.view("shelf");
  const rows = studio.locator(".chapter-row:has(.nav-dirty) .chapter-name");
  await expect.poll(() => rows.allTextContents()).toEqual(["第3章 雨3", "第5章 雨5"]);

  for (const index of [3, 5]) {
    await openChapter(opened, index);
    await studio.locator(".chapter-paper").press("Control+s");
    await say({ type: "saved", kind: "chapter", index, ok: true });
  }
  await page.evaluate(() => window.host.say({ type: "material", name: "甲.md", found: true, text: "材料" }));
  await expect.poll(unsaved).toEqual([]);
  const nothing = { docs: {}, chapters: [], materials: [] };
  await expect.poll(async () => (await heard("syncDrafts")).at(-1)?.drafts).toEqual(nothing);
});

test("a chapter that is gone from the outline leaves its unsaved text among the materials", async () => {
  const opened = await openStudio({ state: { volumes: outline(12) }, texts: { 12: "甲" } });
  const { studio, say, heard } = opened;
  await openChapter(opened, 12);
  await studio.getByRole("button", { name: "编辑" }).click();
  await studio.locator(".chapter-paper").fill("甲乙");
  await say({ type: "state", data: { volumes: outline(12, ({ index }) => (index === 12 ? { id: "" } : {})) } });
  expect(await studio.locator(".chapter-paper").inputValue()).toBe("甲乙");
  expect(await heard("save")).toEqual([]);

  await say({ type: "state", data: { volumes: outline(11) } });
  const [rescue] = await heard("save");
  expect(rescue).toMatchObject({ kind: "material", text: "甲乙", baseline: "" });
  if (rescue?.kind !== "material") throw new Error("no material");
  expect(rescue.name).toMatch(/^未保存草稿 第12章 \d{8}-\d{6}-\d{3}\.md$/);
  await say({ type: "saved", kind: "material", name: rescue.name, ok: true });
  await studio.getByText("草稿所属的章节已被删除或合并，未保存的文字已存进素材箱。").waitFor();
});

test("a material that vanishes from the list leaves its unsaved text as another one", async () => {
  const material = {
    name: "对标.md",
    summary: "",
    words: 2,
    category: "",
    triggers: [],
    mtime: 0,
    text: "旧",
    injectionDisabled: false,
  };
  const draft = { name: "对标.md", current: "摘抄", baseline: "旧" };
  const drafts = { docs: {}, chapters: [], materials: [draft] };
  const { say, heard } = await openStudio({ state: { materials: [material] }, drafts });
  await say({ type: "state", data: { materials: [] } });
  const [rescue] = await heard("save");
  expect(rescue).toMatchObject({ kind: "material", text: "摘抄", name: expect.stringMatching(/^未保存草稿 对标 /) });
});

test("the bar of a document shows its name, the way back and one menu", async () => {
  const docs = { world: "大陆" } as never;
  const { studio, view } = await openStudio({ state: { docs } });
  await view("world");
  expect(await studio.locator(".topbar :is(button, h1)").allTextContents()).toEqual(["‹", "世界观设定", "⋯"]);
  await studio.getByRole("button", { name: "更多操作" }).click();
  expect(await studio.getByRole("menuitem").allTextContents()).toEqual(
    "全书检索,创作助手,编辑,重新生成,AI 修改,导出中心,校对与排版,设置".split(","),
  );
  await studio.locator(".content").click();
  expect(await studio.getByRole("menuitem").count()).toBe(0);
});

test("on a phone five sections stand in the bar, the others in a drawer that back closes", async () => {
  const { page, studio, view } = await openStudio({}, STUDIO_PHONE);
  const bar = () => studio.locator(".nav-item:visible .nav-label").allTextContents();
  expect(await bar()).toEqual("概览,检查中心,大纲,书架,素材箱,更多".split(","));
  await view("world");
  expect((await bar()).at(-1)).toBe("设定");
  await studio.getByRole("button", { name: "更多功能，当前页：设定" }).tap();
  await studio.getByRole("dialog", { name: "更多功能" }).waitFor();
  await page.keyboard.press("Escape");
  await studio.getByRole("dialog", { name: "更多功能" }).waitFor({ state: "hidden" });
  expect(await studio.locator(".view-title").textContent()).toBe("世界观设定");
  // The program's own bar below the page covers nothing of it.
  const wider = await studio.evaluate(() => document.documentElement.scrollWidth > innerWidth);
  expect(wider).toBe(false);
});

test("the tour comes once, by itself, and whenever it is asked for", async () => {
  const forget = (page: Page) => page.evaluate(() => localStorage.removeItem("novel.overviewGuide.v1"));
  const { page, studio } = await openStudio({}, STUDIO_PHONE, forget);
  const card = studio.locator(".og-card");
  await studio.getByRole("heading", { name: "这里是本书的指挥部" }).waitFor();
  expect(await studio.locator(":focus").textContent()).toBe("下一步");
  for (let step = 1; step < 5; step++) await studio.getByRole("button", { name: "下一步" }).tap();
  await studio.getByRole("button", { name: "开始创作" }).waitFor();
  await page.keyboard.press("Escape");
  expect([await card.count(), await page.evaluate(() => localStorage.getItem("novel.overviewGuide.v1"))]).toEqual([
    0,
    "1",
  ]);

  await studio.locator('.nav-item[data-view="shelf"]').tap();
  await studio.locator(".nav-more").tap();
  await studio.getByRole("button", { name: "回顾新手引导" }).tap();
  await card.waitFor();
  expect(await studio.locator(".view-title").textContent()).toBe("概览");
  // On a narrow screen it is as wide as that, whatever the window was before.
  const width = () => card.evaluate((element) => element.getBoundingClientRect().width);
  await page.setViewportSize({ width: 1280, height: 800 });
  await expect.poll(width).toBe(340);
  await page.setViewportSize({ width: 390, height: 800 });
  await expect.poll(width).toBe(390);
});

test.each([
  ["at its brief", undefined, "创作要求"],
  ["where the author has gone while it was read", "大纲", "大纲"],
])("a new book opens %s", async (_, section, title) => {
  const isNew = (page: Page) =>
    page.evaluate(() => {
      localStorage.setItem("novel.panelState:studio:书", '{ "view": "overview", "autoEdit": "premise" }');
    });
  const { page, studio } = await openStudio({ isSlow: true }, STUDIO_PHONE, isNew);
  if (section) await studio.getByRole("button", { name: section }).tap();
  await page.evaluate(() => window.host.readBook());
  await studio.locator(".loading").waitFor({ state: "detached" });
  expect(await studio.locator(".view-title").textContent()).toBe(title);
});

async function swipe(studio: Frame, selector: string, dx: number, dy: number): Promise<void> {
  await studio
    .locator(selector)
    .first()
    .evaluate(
      (target, [x, y]) => {
        const touch = (left: number, top: number) =>
          new Touch({ identifier: 1, target, clientX: 200 + left, clientY: 300 + top });
        const fire = (type: string, touches: Touch[], changedTouches: Touch[]) =>
          target.dispatchEvent(new TouchEvent(type, { bubbles: true, touches, changedTouches }));
        fire("touchstart", [touch(0, 0)], [touch(0, 0)]);
        fire("touchend", [], [touch(x, y)]);
      },
      [dx, dy] as const,
    );
}

test("a reader chooses his letters and turns chapters with a finger", async () => {
  const texts = { 1: "夜深了。", 2: "天亮了。" };
  const opened = await openStudio({ state: { volumes: outline(2) }, texts }, STUDIO_PHONE);
  const { page, studio } = opened;
  await openChapter(opened, 1);
  await studio.getByRole("button", { name: /^阅读设置/ }).tap();
  await studio.getByRole("button", { name: /^超大/ }).tap();
  await studio.getByRole("button", { name: "完成" }).tap();
  const size = (selector: string) => studio.locator(selector).evaluate((element) => getComputedStyle(element).fontSize);
  expect(await size(".reader")).toBe("22px");
  expect(await page.evaluate(() => localStorage.getItem("novel.reader.prefs.v1"))).toBe('{"size":22,"line":1.95}');

  const title = () => studio.locator(".view-title").textContent();
  await swipe(studio, ".reader", 80, 50);
  await studio.locator(".nav-more").tap();
  await swipe(studio, ".nav-sheet__panel", -100, 20);
  await swipe(studio, ".reader", -100, 20);
  expect(await title()).toBe("第1章 雨1");
  await page.keyboard.press("Escape");
  await swipe(studio, ".reader", -100, 20);
  expect(await title()).toBe("第2章 雨2");
  // Else some browsers take the same finger for a step back, out of the book.
  const touchAction = await studio.locator(".content").evaluate((element) => getComputedStyle(element).touchAction);
  expect(touchAction).toBe("pan-y pinch-zoom");
  await studio.getByRole("button", { name: "编辑" }).tap();
  expect(await size(".chapter-paper")).toBe("22px");
});

test("a review that was never made takes one line, with what it does behind a sign", async () => {
  const { studio, heard, view } = await openStudio();
  await view("checks");
  const review = studio.locator(".checks-section", { hasText: "签约评估" });
  expect(await review.locator(".checks-lead").textContent()).toBe("还没有签约评估报告。");
  expect(await review.locator(".checks-why p").isVisible()).toBe(false);
  await review.locator("summary").click();
  expect(await review.locator(".checks-why p").textContent()).toMatch(/^点下方「开始评估」，AI 会以签约编辑视角/);
  await studio.locator(".view-title").click();
  await review.getByRole("button", { name: "开始评估" }).click();
  expect((await heard("command")).map(({ command }) => command)).toEqual(["novel.contractReview"]);
  expect(await review.getByRole("button", { name: "开始评估" }).isDisabled()).toBe(true);
  await studio.getByRole("heading", { name: /^校对与排版/ }).waitFor();
});

test("a new material opens at once, under a name that every device takes", async () => {
  const { studio, heard, say, view } = await openStudio();
  await view("materials");
  const create = async (name: string) => {
    await studio.getByRole("button", { name: "新建素材" }).click();
    await studio.getByRole("textbox").fill(name);
    await studio.getByRole("button", { name: "创建" }).click();
  };
  await create("a..b");
  await studio.getByText('文件名不合法：不能含路径分隔符与\\ / : * ? " < > |，也不能以 . 开头。').waitFor();
  await studio.getByRole("button", { name: "取消" }).click();
  await create("笔记.MD");
  expect((await heard("materialCreate")).map(({ name }) => name)).toEqual(["笔记.md"]);
  await studio.getByText("已创建素材 笔记.md。").waitFor();
  await say({ type: "state", data: { materials: [] } });
  expect(await studio.locator(".view-title").textContent()).toBe("笔记.md");
});

test("a slip of the thumb from 保存 to 取消 costs nothing", async () => {
  const docs = { world: "一座城。" } as never;
  const opened = await openStudio({ state: { volumes: outline(13), docs }, texts: { 12: "甲", 13: "乙" } });
  const { studio } = opened;
  await openChapter(opened, 12);
  await studio.getByRole("button", { name: "编辑" }).click();
  await studio.locator(".chapter-paper").fill("甲甲");
  await studio.getByRole("button", { name: "取消" }).click();
  expect(await opened.heard("chapterDropped")).toMatchObject([{ index: 12, text: "甲甲" }]);
  await openChapter(opened, 13);
  await studio.getByText("乙", { exact: true }).waitFor();
  await studio.getByRole("button", { name: "恢复" }).click();
  expect(await studio.locator(".chapter-paper").inputValue()).toBe("甲甲");
  await studio.getByText("● 有未保存修改").waitFor();
  // Of two slips in a row the latter is taken back.
  await studio.getByRole("button", { name: "取消" }).click();
  await openChapter(opened, 13);
  await studio.getByRole("button", { name: "编辑" }).click();
  await studio.locator(".chapter-paper").fill("乙乙");
  await studio.getByRole("button", { name: "取消" }).click();
  await studio.getByRole("button", { name: "恢复" }).click();
  expect(await studio.locator(".chapter-paper").inputValue()).toBe("乙乙");
  await opened.view("world");
  await studio.getByRole("button", { name: "编辑" }).click();
  await studio.locator("[data-editor=world]").fill("两座城。");
  await studio.getByRole("button", { name: "取消" }).click();
  await openChapter(opened, 12);
  await studio.getByRole("button", { name: "恢复" }).click();
  expect(await studio.locator("[data-editor=world]").inputValue()).toBe("两座城。");
});

test("Tab begins a paragraph and can be taken back; after Escape it leads on", async () => {
  const opened = await openStudio({ state: { volumes: outline(1) }, texts: { 1: "雨停了。" } });
  const { page, studio } = opened;
  await openChapter(opened, 1);
  await studio.getByRole("button", { name: "编辑" }).click();
  const editor = studio.locator(".chapter-paper");
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await editor.press("Control+End");
  await press("Enter", "Tab");
  await page.keyboard.insertText("他走了。");
  expect(await editor.inputValue()).toBe("雨停了。\n　　他走了。");
  await studio.getByText("● 有未保存修改").waitFor();
  await press("Control+z", "Control+z");
  expect(await editor.inputValue()).toBe("雨停了。");
  await press("Control+a", "Tab");
  expect(await editor.inputValue()).toBe("雨停了。");
  const isInEditor = () => editor.evaluate((field) => field === document.activeElement);
  expect(await isInEditor()).toBe(true);
  await press("Escape", "Tab");
  expect(await isInEditor()).toBe(false);
});

test("every line of a chapter begins at the same place, however its paragraphs are parted", async () => {
  const text = "甲。\n乙。\n　　丙。\n\n丁。\n戊。";
  const opened = await openStudio({ state: { volumes: outline(1) }, texts: { 1: text } }, STUDIO_PHONE);
  await openChapter(opened, 1);
  const reader = opened.studio.locator(".reader");
  await reader.getByText("戊。").waitFor();
  const [places, copied] = await reader.evaluate((element) => {
    const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
    const begins: number[] = [];
    while (walker.nextNode()) {
      const range = document.createRange();
      range.setStart(walker.currentNode, walker.currentNode.nodeValue?.search(/[^　]/) ?? 0);
      range.setEnd(walker.currentNode, walker.currentNode.nodeValue?.length ?? 0);
      begins.push(Math.round(range.getBoundingClientRect().left));
    }
    getSelection()?.selectAllChildren(element);
    return [begins, String(getSelection())] as const;
  });
  expect(places).toHaveLength(5);
  expect(new Set(places).size).toBe(1);
  expect(copied.trim()).toBe(text);
});

test("a chapter that can't be read says so, and is asked for once more", async () => {
  const opened = await openStudio({ state: { volumes: outline(1) }, texts: { 1: null } }, STUDIO_PHONE);
  const { studio, say, heard } = opened;
  await openChapter(opened, 1);
  await studio.getByText("本章暂时读不出来").waitFor();
  expect(await studio.getByRole("button", { name: "生成本章正文" }).count()).toBe(0);
  await studio.getByRole("button", { name: "重试" }).click();
  await expect.poll(async () => (await heard("getChapter")).length).toBe(2);
  await say({ type: "chapter", id: "chapter01", index: 1, found: true, text: "他走了。" });
  await studio.locator(".reader").getByText("他走了。").waitFor();
});

test("a conflict is never settled with another chapter's text", async () => {
  const opened = await openStudio({ state: { volumes: outline(13) }, texts: { 12: "甲", 13: "乙" } });
  const { studio, say, heard } = opened;
  await openChapter(opened, 12);
  await studio.getByRole("button", { name: "编辑" }).click();
  await studio.locator(".chapter-paper").fill("甲甲");
  await studio.locator(".chapter-paper").press("Control+s");
  await say({ type: "saved", kind: "chapter", index: 12, ok: false, reason: "conflict", serverText: "丙" });
  await studio.getByRole("button", { name: "用我的版本覆盖" }).waitFor();
  await openChapter(opened, 13);
  await studio.getByRole("button", { name: "用我的版本覆盖" }).click();
  await studio.getByText("冲突来自另一处内容（已切换），本次没有覆盖任何文件。").waitFor();
  expect(await heard("save")).toHaveLength(1);
});

test("without a key only what needs a model leads to where it is entered, and goes on from there", async () => {
  const apiKey = { configured: false, source: "none", masked: "" } as const;
  const { studio, heard, say } = await openStudio({ state: { apiKey } });
  const commands = async () => (await heard("command")).map(({ command }) => command.replace("novel.", ""));
  const enterKey = () => say({ type: "state", data: { apiKey: { ...apiKey, configured: true } } });
  const press = (command: string) =>
    studio.evaluate((id) => {
      const button = document.createElement("button");
      Object.assign(button.dataset, { action: "command", command: id });
      document.body.append(button);
      button.click();
      button.remove();
    }, command);
  await press("novel.brainstorm");
  await press("novel.generateOutline");
  await studio.getByText("尚未配置 API Key，请先完成设置。").waitFor();
  expect(await commands()).toEqual(["brainstorm", "setApiKey"]);
  // He has let the key be: one that he enters later starts nothing.
  await studio.locator(".view-title").click();
  await enterKey();
  await say({ type: "state", data: { apiKey } });
  await press("novel.generateWorld");
  await enterKey();
  expect(await commands()).toEqual(["brainstorm", "setApiKey", "setApiKey", "generateWorld"]);
});

test("an idea that came from a brainstorm is there again when the chapter it was sent for failed", async () => {
  const state = { volumes: outline(1, () => ({ written: false })), pendingChapterInspiration: "反派倒戈" };
  const opened = await openStudio({ state });
  const { studio, say, heard } = opened;
  await openChapter(opened, 1);
  const write = studio.getByRole("button", { name: "生成本章正文" }).first();
  await write.click();
  await studio.getByRole("button", { name: "开始生成" }).click();
  const [sent] = await heard("command");
  expect(sent).toMatchObject({ inspiration: "反派倒戈" });
  await say({ type: "state", data: { pendingChapterInspiration: "" } });
  await say({ type: "operationDone", reqId: sent?.reqId ?? "" });
  // Another notice may stand before it.
  await studio.locator("#toast").dispatchEvent("click");
  expect(await studio.locator("#toast.show").filter({ hasText: "已开始生成" }).count()).toBe(0);
  await write.click();
  expect(await studio.getByRole("textbox").inputValue()).toBe("反派倒戈");
});

test("an AI draft waits for the dialog in use, and only 丢弃 throws it away", async () => {
  const opened = await openStudio({ state: { volumes: outline(1) }, texts: { 1: "甲" } });
  const { page, studio, say } = opened;
  await openChapter(opened, 1);
  await studio.getByRole("button", { name: "更多操作" }).click();
  await studio.getByRole("menuitem", { name: "AI 修改…" }).click();
  await studio.getByRole("textbox").fill("改短些");
  await say({ type: "docDraft", kind: "premise", text: "## 一句话简介\n\n一盏灯\n" });
  expect(await studio.getByRole("textbox").inputValue()).toBe("改短些");
  await page.keyboard.press("Escape");
  const draft = studio.getByRole("heading", { name: "AI 草稿 · 创作要求" });
  await draft.waitFor();
  await page.keyboard.press("Escape");
  await draft.waitFor({ state: "detached" });
  await say({ type: "focusView", view: "premise-edit" });
  await draft.waitFor();
  await studio.getByRole("button", { name: "采用草稿" }).click();
  await studio.getByText("AI 草稿已填入表单，点「保存」才写入 premise.md。").waitFor();
  // What the form has taken is kept before the host lets go of its copy.
  const kept = (await page.evaluate(() => window.host.heard)).slice(-2);
  expect(kept).toMatchObject([
    { type: "syncDrafts", drafts: { docs: { premise: { current: expect.stringContaining("一盏灯") } } } },
    { type: "docDraftSettled", kind: "premise" },
  ]);
});
