import type { Frame } from "playwright-core";
import { expect, test } from "vitest";
import { emptyUsageLedger } from "../core/ai/usage/ledger.ts";
import { summarizeUsage } from "../core/ai/usage/summary.ts";
import type { ConsistencyIssue } from "../core/project/review/check-issue.ts";
import { openChapter, outline, STUDIO_PHONE, useStudio } from "./studio-kit.ts";

const { openStudio } = useStudio();

/** What the page marks for a moment, in which of the elements, and whether it can be seen between the bars. */
const marked = (studio: Frame, selector: string) =>
  studio.evaluate((wanted) => {
    const [range] = [...(CSS.highlights.get("hit") ?? [])] as Range[];
    const place = range?.startContainer.parentElement?.closest(wanted);
    const { top = -1 } = range?.getBoundingClientRect() ?? {};
    const isSeen = top > 60 && top < innerHeight - 80;
    return [String(range ?? ""), [...document.querySelectorAll(wanted)].indexOf(place as Element), isSeen];
  }, selector);

test("a change of structure waits for every draft that it would touch", async () => {
  const opened = await openStudio({ state: { volumes: outline(13) }, texts: { 12: "甲" } });
  const { studio, heard, view } = opened;
  await openChapter(opened, 12);
  await studio.getByRole("button", { name: "编辑" }).click();
  await studio.locator(".chapter-paper").fill("甲乙");
  await openChapter(opened, 13);
  await view("outline");
  await studio.getByRole("button", { name: "本章操作" }).nth(10).click();
  await studio.getByRole("menuitem", { name: "与下一章合并" }).click();
  await studio.getByText("涉及章节有未保存草稿，请先保存或取消。").waitFor();
  expect(await heard("structure")).toEqual([]);
  await openChapter(opened, 12);
  expect(await studio.locator(".chapter-paper").inputValue()).toBe("甲乙");
});

test("a book without ids gets them first, and the author goes on where he was", async () => {
  const { studio, heard, say, view } = await openStudio({ state: { volumes: outline(4, () => ({ id: "" })) } });
  await view("outline");
  await studio.getByRole("button", { name: "本章操作" }).nth(2).click();
  await studio.getByRole("menuitem", { name: "改名" }).click();
  await studio.getByText("老项目首次结构操作，先补稳定 id（零 token），随后自动继续。").waitFor();
  // One that was on its way says nothing about the answer.
  await say({ type: "state", data: { volumes: outline(4, () => ({ id: "", words: 4 })) } });
  const data = { moved: [], droppedIds: [], inserted: [], cursor: { from: 0, to: 0 }, warnings: [] };
  await say({ type: "structureResult", ok: true, data });
  await say({ type: "state", data: { volumes: outline(4) } });
  const title = studio.getByRole("dialog", { name: "修改章节标题" }).getByRole("textbox");
  expect(await title.inputValue()).toBe("雨3");
  await title.fill("雪");
  await title.press("Enter");
  expect((await heard("structure")).map(({ op }) => op)).toEqual([
    { kind: "ensureIds" },
    { kind: "rename", id: "chapter03", title: "雪" },
  ]);
  expect(await studio.getByText("章节已改名。").count()).toBe(0);
  await say({ type: "structureResult", ok: true, data: { ...data, cursor: { from: 2, to: 3 } } });
  await studio.getByText("章节已改名。").waitFor();
  await studio.getByText("结构调整完成；设定同步进度 2 → 3").waitFor();
});

test("a card is dragged into another volume", async () => {
  const [first] = outline(4);
  const chapters = first?.chapters ?? [];
  const volume = (title: string, from: number, to: number) => ({ ...first, title, chapters: chapters.slice(from, to) });
  const volumes = [volume("起", 0, 2), volume("承", 2, 4)] as ReturnType<typeof outline>;
  const { page, studio, heard, view } = await openStudio({ state: { volumes } });
  await view("outline");
  const card = studio.locator(".cc-card");
  const [from, to] = [await card.nth(0).boundingBox(), await card.nth(3).boundingBox()];
  if (!from || !to) throw new Error("no cards");
  await page.mouse.move(from.x + 60, from.y + 20);
  await page.mouse.down();
  await page.mouse.move(to.x + 60, to.y + 10, { steps: 5 });
  await studio.locator(".drop-indicator").waitFor();
  await page.mouse.up();
  expect((await heard("structure")).map(({ op }) => op)).toEqual([
    { kind: "move", id: "chapter01", volumeIndex: 1, beforeId: "chapter04" },
  ]);
  // The hand that let go of the card didn't mean to open it.
  expect(await studio.locator(".view-title").textContent()).toBe("大纲");
});

test("the premise's form writes what was changed, and no count that is none", async () => {
  const premise =
    "# 创作要求\n\n## 卖点（情感钩子）\n\n重逢\n\n## 备忘\n\n别动\n\n## 基调\n\n冷\n\n## 计划章数\n\n60\n";
  const { studio, heard, say, view } = await openStudio({ state: { docs: { premise } as never } });
  await view("premise-edit");
  await studio.getByText("（这本书最抓人的情感钩子：关系强设定 + 信息差/身份差）").waitFor();
  await studio.getByLabel("基调").fill("热血");
  await studio.getByLabel("计划章数").fill("150-200");
  await say({ type: "state", data: { contentSig: 2 } });
  const error = studio.getByText("请填纯数字（如 150）；范围、「左右」等写法暂不支持，不确定可留空。");
  await error.waitFor();
  expect(await studio.getByLabel("计划章数").inputValue()).toBe("150-200");
  await studio.getByLabel("计划章数").press("Control+s");
  expect(await studio.getByRole("button", { name: "保存", exact: true }).isDisabled()).toBe(true);

  await studio.getByLabel("计划章数").fill("全书约１５０章。");
  await error.waitFor({ state: "hidden" });
  await studio.getByRole("button", { name: "保存", exact: true }).click();
  expect((await heard("save")).map(({ text }) => text)).toEqual([
    premise.replace("冷", "热血").replace("\n60\n", "\n150\n"),
  ]);
});

test("a search hit is marked where it stands, not where the word stands first", async () => {
  const card = (name: string) => `## ${name}\n\n- 姓名：${name}\n- 旧识：林青\n`;
  const characters = ["林青", "沈舟", "苏叶"].map(card).join("\n");
  const line = characters.split("\n").lastIndexOf("- 旧识：林青");
  const foreshadowing = "## 伏笔：玉佩\n- 关联人物：林青\n\n## 悬念：旧信\n- 关联人物：林青\n";
  const { studio, say } = await openStudio({ state: { docs: { characters, foreshadowing } as never } });
  const hit = { length: 2, lineText: "- 旧识：林青", needle: "林青", anchor: "人物设定" };
  await say({ type: "revealHit", target: { kind: "doc", docKind: "characters" }, line, character: 5, ...hit });
  await expect.poll(() => marked(studio, ".md li")).toEqual(["林青", 5, true]);

  // A ledger is shown as cards, of which the page has none here: its text is.
  const place = { line: 4, character: 7, ...hit, lineText: "- 关联人物：林青" };
  await say({ type: "revealHit", target: { kind: "doc", docKind: "foreshadowing" }, ...place });
  const editor = studio.locator("[data-editor=foreshadowing]");
  await editor.waitFor();
  const selected = () => editor.evaluate((field: HTMLTextAreaElement) => [field.selectionStart, field.selectionEnd]);
  const start = foreshadowing.lastIndexOf("林青");
  await expect.poll(selected).toEqual([start, start + 2]);
});

test("a chapter found by its title is marked among the cards of the outline", async () => {
  const text = "# 雨夜\n\n## 第一卷\n\n### 第1章 雨1\n\n### 第2章 雨2\n";
  const { studio, say } = await openStudio({ state: { volumes: outline(3), docs: { outline: text } as never } });
  const hit = { line: 6, character: 8, length: 2, lineText: "### 第2章 雨2", needle: "雨2", anchor: "大纲" };
  await say({ type: "revealHit", target: { kind: "doc", docKind: "outline" }, ...hit });
  await expect.poll(() => marked(studio, ".cc-card")).toEqual(["雨2", 1, true]);
});

test("a finding far down in a long chapter is in view when it opens, read or edited", async () => {
  const paragraphs = Array.from({ length: 80 }, (_, at) => `${"雨下得很大，街上没有人。".repeat(12)}第${at}段。`);
  const opened = await openStudio(
    { state: { volumes: outline(2) }, texts: { 1: paragraphs.join("\n") } },
    STUDIO_PHONE,
  );
  const { studio, say } = opened;
  const reveal = () => say({ type: "revealLocation", id: "chapter01", index: 1, line: 60, character: 144, length: 5 });
  await reveal();
  await expect.poll(() => marked(studio, ".reader p")).toEqual(["第60段。", 0, true]);

  await studio.getByRole("button", { name: "编辑" }).tap();
  await reveal();
  const editor = studio.locator(".chapter-paper");
  const share = () =>
    editor.evaluate((field: HTMLTextAreaElement) => {
      // Nearly all paragraphs are of one height.
      const wanted = (field.selectionStart / field.value.length) * field.scrollHeight;
      return Math.round(((wanted - field.scrollTop) / field.clientHeight) * 10) / 10;
    });
  await expect.poll(share).toBeCloseTo(0.4, 0);
  expect(await editor.evaluate((field: HTMLTextAreaElement) => field.selectionEnd - field.selectionStart)).toBe(5);
});

test("names in a chapter lead to their cards, and leave its lines and passages alone", async () => {
  const text = "林青推开门，没有回头。\n\n巷子里推开门，没有回头。";
  const state = {
    volumes: outline(1),
    entityIndex: [{ name: "林青", title: "林青" }],
    docs: { characters: "## 林青（少年）\n\n- 身份：医女\n" } as never,
  };
  const opened = await openStudio({ state, texts: { 1: text } }, STUDIO_PHONE);
  const { studio, heard } = opened;
  await openChapter(opened, 1);
  const heights = () => studio.locator(".reader p").evaluateAll((lines) => lines.map((line) => line.clientHeight));
  const [named, plain] = await heights();
  expect(named).toBe(plain);
  await studio.evaluate(() => {
    const [name, rest] = document.querySelector(".reader p")?.childNodes ?? [];
    if (name && rest) getSelection()?.setBaseAndExtent(name, 0, rest, 3);
  });
  await studio.getByRole("button", { name: "就这段找创作助手讨论" }).tap();
  expect(await heard("command")).toMatchObject([
    {
      command: "novel.openAssistant",
      quote: "林青推开门",
      chapterIndex: 1,
      chapterId: "chapter01",
      chapterTitle: "雨1",
    },
  ]);
  await studio.locator(".entity-chip").tap();
  await studio.locator("h2.hit-flash", { hasText: "林青（少年）" }).waitFor();
});

test("a model goes on from the saved text alone", async () => {
  const opened = await openStudio({ state: { volumes: outline(1) }, texts: { 1: "夜深了，雨还在下。" } });
  const { studio, heard, say } = opened;
  await openChapter(opened, 1);
  await studio.getByRole("button", { name: "编辑" }).click();
  const editor = studio.locator(".chapter-paper");
  const select = () => editor.evaluate((field: HTMLTextAreaElement) => field.setSelectionRange(0, 3));
  const chip = studio.getByRole("button", { name: "改写选中的这段文字" });
  await editor.fill("夜深了，雪还在下。");
  await select();
  await chip.click();
  await studio.getByText("改写用的是已保存的正文：先点上面的「保存」，再划选一次。").waitFor();
  expect(await heard("command")).toEqual([]);
  await studio.getByRole("button", { name: "续写本章" }).click();
  await studio.getByText(/^第1章有未保存的修改/).waitFor();
  expect(await heard("continueChapter")).toEqual([]);
  await studio.getByRole("button", { name: "更多操作" }).click();
  await studio.getByRole("menuitem", { name: "全面体检" }).click();
  expect(await heard("command")).toEqual([]);
  await editor.press("Control+s");
  await say({ type: "saved", kind: "chapter", index: 1, ok: true });
  await select();
  await chip.click();
  expect(await heard("command")).toMatchObject([
    { command: "novel.rewriteSelection", chapterIndex: 1, selectionStart: 0, selectionEnd: 3, selectionText: "夜深了" },
  ]);
  expect(await chip.count()).toBe(0);
});

test("no command writes a text whose unsaved edits are open", async () => {
  const about = { kind: "drift", title: "林清", entity: "林青", message: "写法不一" } as const;
  const occurrences = [{ chapter: 5, line: 0, character: 0, length: 2 }];
  const issue: ConsistencyIssue = { id: "drift", severity: "warning", occurrences, ...about };
  const totals = { warning: 1, info: 0 };
  const consistency = { issues: [issue], ignored: [], entityCount: 1, total: 1, totals };
  const state = { volumes: outline(5), consistency };
  const opened = await openStudio({ state, texts: { 4: "雨。", 5: "林清来了。" } });
  const { studio, heard, view } = opened;
  await view("characters");
  await studio.getByRole("button", { name: "手写人物设定" }).click();
  await studio.locator("[data-editor=characters]").fill("## 林青\n\n- 身份：将军\n");
  const refused = (place: string) => studio.getByText(`${place}有未保存的修改：请先保存或取消，再点一次。`).waitFor();
  const start = (command: string) =>
    studio.evaluate((id) => {
      const button = document.createElement("button");
      Object.assign(button.dataset, { action: "command", command: id });
      document.body.append(button);
      button.click();
    }, command);
  for (const command of ["novel.regenerateCharacterCard", "novel.syncCanon"]) {
    await start(command);
    await refused("「人物设定」");
  }
  for (const [index, text] of [
    [4, "雪。"],
    [5, "林清走了。"],
  ] as const) {
    await openChapter(opened, index);
    await studio.getByRole("button", { name: "编辑", exact: true }).click();
    await studio.locator(".chapter-paper").fill(text);
  }
  await view("checks");
  await studio.getByRole("button", { name: "一键替换为「林青」" }).click();
  await refused("第5章");
  expect(await heard("command")).toEqual([]);
  await start("novel.regenerateOutlineVolume");
  expect(await heard("command")).toHaveLength(1);
});

test("findings are counted whole, mended by chapter, and dismissed once", async () => {
  const issues = Array.from({ length: 11 }, (_, at): ConsistencyIssue => {
    const occurrences = [{ chapter: 5, line: at, character: 0, length: 2 }];
    const about = { kind: "drift", title: `林清${at}`, entity: "林青", message: `问题${at}` } as const;
    return { id: `drift:${at}`, severity: "warning", occurrences, ...about };
  });
  const consistency = { issues, ignored: [], entityCount: 1, total: 2000, totals: { warning: 2000, info: 0 } };
  const { studio, heard, say, view } = await openStudio({ state: { volumes: outline(5), consistency } });
  await view("checks");
  const section = studio.locator(".checks-section", { has: studio.getByText("一致性", { exact: true }) });
  expect(await section.locator(".checks-count").textContent()).toBe("2,000");
  await section.getByText("第5章（11 个问题）").waitFor();
  await section.getByRole("button", { name: "按这些问题重写本章" }).click();
  expect((await studio.getByRole("textbox").inputValue()).split("\n").at(-1)).toBe("10. 问题9");
  await studio.getByRole("button", { name: "取消" }).click();

  const ignore = section.getByRole("button", { name: "忽略" }).first();
  await ignore.click();
  expect(await ignore.isDisabled()).toBe(true);
  await ignore.dispatchEvent("click");
  // Another state changes nothing about the press that is under way.
  await say({ type: "state", data: { consistency: { ...consistency, total: 1999 } } });
  expect(await ignore.isDisabled()).toBe(true);
  expect(await heard("ignoreIssue")).toHaveLength(1);
});

/** Of a book of 40 chapters, all written. */
const READ = {
  ...{ totalChapters: 40, completed: 40, totalWords: 120_000, targetWords: 3000 },
  ...{ canonSyncedThrough: 40, canonPassedOver: 0, canonPatchPending: 0, entitiesUnread: 0 },
  usage: { ...summarizeUsage(emptyUsageLedger()), budget: 0 },
};

test("the overview's percentage is rounded, and 100 only when all is written", async () => {
  const { studio, say } = await openStudio({ state: { volumes: outline(1), stats: READ } });
  for (const [completed, shown] of [
    [267, "67%"],
    [399, "99%"],
    [400, "100%"],
  ] as const) {
    await say({ type: "state", data: { stats: { ...READ, totalChapters: 400, completed } } });
    expect(await studio.locator(".fm-percent").textContent()).toBe(shown);
  }
});

test("new chapters are begun once the one from whose end they go on is saved", async () => {
  const chapters = [{ id: "chapter01", index: 1, current: "他走了。门开着。", baseline: "他走了。" }];
  const opened = await openStudio({
    state: { volumes: outline(3, ({ index }) => ({ written: index === 1 })), stats: READ },
    drafts: { docs: {}, chapters, materials: [] },
  });
  const { studio, view, heard } = opened;
  const hasText = "第1章有未保存的修改，AI 只看得到已保存的正文：请先保存，再点一次。";
  const refusal = studio.locator("#toast.show").filter({ hasText });
  await openChapter(opened, 3);
  await studio.getByRole("button", { name: "生成本章正文" }).first().click();
  await refusal.waitFor();
  await studio.locator("#toast").dispatchEvent("click");
  await refusal.waitFor({ state: "detached" });
  await view("overview");
  await studio.locator("[data-step='2']").click();
  await studio.getByRole("button", { name: "批量生成全部章节" }).click();
  await refusal.waitFor();
  expect(await studio.getByRole("dialog").count()).toBe(0);
  expect(await heard("command")).toEqual([]);
});

test("the overview says which chapters nobody has read, and offers to read them", async () => {
  const stats = { ...READ, canonPassedOver: 28, entitiesUnread: 20 };
  const consistency = { issues: [], ignored: [], entityCount: 1, total: 0, totals: { warning: 0, info: 0 } };
  const foreshadow = { currentIndex: 40, entries: [] };
  const state = { volumes: outline(40), stats, consistency, foreshadow };
  const { studio, heard, say } = await openStudio({ state }, STUDIO_PHONE);
  await studio.locator("[data-step='3']").click();
  const item = (label: string) => studio.locator(".ws-item", { has: studio.getByText(label, { exact: true }) });
  const [sync, names] = [item("设定同步"), item("一致性")];
  await sync.getByText("新章已同步，跳过的 28 章没读", { exact: true }).waitFor();
  await names.getByText("未发现警告，实体词表还有 20 章没读", { exact: true }).waitFor();
  expect(await names.locator(".mark.off").count()).toBe(1);
  expect(await names.getByRole("button").allTextContents()).toEqual(["打开检查中心", "提取实体词表"]);
  await names.getByRole("button", { name: "提取实体词表" }).click();
  expect(await heard("command")).toMatchObject([{ command: "novel.extractLedger", ledgerTargets: ["entities"] }]);

  await say({ type: "state", data: { stats: { ...stats, canonPassedOver: 0, entitiesUnread: 9 } } });
  await sync.getByText("已成文章节已全部同步", { exact: true }).waitFor();
  await names.getByText("未发现警告", { exact: true }).waitFor();
  expect([await names.locator(".mark.on").count(), await names.getByRole("button").count()]).toEqual([1, 1]);
});

test("an idea is noted once it is in its file, and the right one is deleted", async () => {
  const idea = (line: number, text: string) => ({ line, done: false, date: "", text });
  const { studio, heard, say, view } = await openStudio({ state: { inbox: [idea(2, "甲"), idea(3, "乙")] } });
  await view("materials");
  const field = studio.getByRole("textbox", { name: "灵感" });
  await field.fill("丙");
  await field.dispatchEvent("keydown", { key: "Enter", isComposing: true });
  expect(await heard("inboxAppend")).toEqual([]);
  await field.press("Enter");
  await field.press("Enter");
  expect(await heard("inboxAppend")).toEqual([{ type: "inboxAppend", text: "丙" }]);
  expect(await field.inputValue()).toBe("丙");
  // He goes on before the first is in its file.
  await field.pressSequentially("丁");
  await field.press("Enter");
  await field.pressSequentially("戊");
  expect((await heard("inboxAppend")).map(({ text }) => text)).toEqual(["丙", "丁"]);
  await say({ type: "state", data: { inbox: [idea(2, "甲"), idea(3, "乙"), idea(4, "丙"), idea(5, "丁")] } });
  expect(await field.inputValue()).toBe("戊");
  // Pasted with a tab, which its file doesn't keep.
  await field.fill("甲段\t乙段");
  await field.press("Enter");
  expect((await heard("inboxAppend")).at(-1)).toEqual({ type: "inboxAppend", text: "甲段 乙段" });
  await say({ type: "state", data: { inbox: [idea(2, "甲"), idea(3, "乙"), idea(6, "甲段 乙段")] } });
  expect(await field.inputValue()).toBe("");
  await studio.getByRole("button", { name: "删除：乙" }).click();
  expect(await heard("inboxRemove")).toEqual([{ type: "inboxRemove", line: 3, text: "乙" }]);
});

test("an emptied clue ledger can be squared with its snapshot, and a check that is off counts nothing", async () => {
  const drift = { added: [], removed: ["玉佩"], changed: [], total: 1 };
  const ledgerSync = { hasSnapshot: true, stateRevision: 3, snapshotEntries: 1, ledgerEntries: 0, drift };
  const canonInjection = { enabled: false, hasRecord: true, checked: 3, total: 2, items: [], overflow: [] };
  const state = {
    ledgerSync: { ...ledgerSync, updatedAt: "", summary: "", editedSinceSnapshot: true },
    canonInjection: { ...canonInjection, alwaysIncludeCount: 0 },
    chaptersRead: true,
    chaptersChecked: true,
  };
  const { studio, heard, view } = await openStudio({ state });
  await view("checks");
  const section = (name: string) => studio.locator(".checks-section").filter({ hasText: name });
  await studio.getByText("快照里的「玉佩」已不在台账（改名或删除）").waitFor();
  await section("台账同步").getByRole("button", { name: "以台账为准重建快照" }).click();
  expect(await heard("ledgerTrackingRebuild")).toHaveLength(1);
  expect(await section("按需注入体检").locator(".checks-count").count()).toBe(0);
});

test("a word that dates the book is shown where there is no list of clichés, and such a list is still offered", async () => {
  const message = "「啃老新解」是登记过的时效词，全书出现 1 处，请换成抽象的说法";
  const occurrences = [{ chapter: 1, line: 0, character: 0, length: 4 }];
  const issue = { id: "cliche:啃老新解", level: "warn", title: "啃老新解", message, occurrences } as const;
  const counts = { mustFix: 0, warn: 0, whitelist: 1, globalTerms: 0 };
  const cliche = { issues: [issue], ignored: [], counts, total: 1, totals: { error: 0, warn: 1 } };
  const { studio, view } = await openStudio({ state: { volumes: outline(1), cliche } });
  await view("checks");
  await studio.getByText(message).waitFor();
  await studio.getByRole("button", { name: "从模板创建词表" }).waitFor();
  await view("overview");
  await studio.locator("[data-step='3']").click();
  await studio.locator(".ws-item", { hasText: "套话/AI 腔" }).getByText("1 个提示").waitFor();
});
