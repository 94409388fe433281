import { afterEach, beforeEach, describe, expect, test } from "vitest";
import type { Settings } from "../../../core/ai/settings/settings-model.ts";
import type { ScriptedAnswer } from "../../../testing/scripted-author.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../../testing/scripted-provider.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { charactersTemplate } from "../../project/bible/new-book-documents.ts";
import { syncCanon } from "./sync-canon.ts";

let provider: ScriptedProvider;
beforeEach(async () => {
  provider = await startScriptedProvider();
});
afterEach(() => provider.dispose());

const WORLD = "# 世界观设定\n\n## 地理\n\n旧都在南。\n";
const CHARACTERS = "# 人物设定\n\n## 人物总览\n\n- 林青：医女（主角）\n\n## 林青\n\n欠人的当天还。\n";
const NO_CHANGE = "===人物设定===\n无\n===世界观设定===\n无";

/** A book whose chapters 1 to `last` are written. */
async function desk(
  last: number,
  options: { synced?: number; files?: Record<string, string>; settings?: Partial<Settings>; length?: number },
  ...answers: ScriptedAnswer[]
) {
  const { synced = 0, files = {}, length = 10 } = options;
  const numbers = Array.from({ length: last }, (_, i) => i + 1);
  const id = (number: number) => `aaaa${String(number).padStart(4, "0")}`;
  const outline = numbers.map((number) => `### 第${number}章 夜 <!-- cid:${id(number)} -->\n\n走。\n`).join("\n");
  const chapters = numbers.map((number) => [
    `书/chapters/${String(number).padStart(3, "0")}-夜.md`,
    `<!-- cid:${id(number)} -->\n${"雨".repeat(length)}\n`,
  ]);
  const device = await createTestContext({
    files: {
      "书/novel.json": JSON.stringify({ title: "书", canonSyncedThrough: synced, reviewFingerprints: { a: 1 } }),
      "书/outline.md": `# 书\n\n## 第一卷\n\n${outline}`,
      "书/world.md": WORLD,
      "书/characters.md": CHARACTERS,
      ...Object.fromEntries(chapters),
      ...files,
    },
    projectRoot: "书",
    fetch,
    answers,
    secrets: { "novel.apiKey.deepseek": "sk-1234567890" },
    settings: { baseUrl: provider.baseUrl, ...options.settings },
  });
  const meta = () => JSON.parse(device.store.text("书/novel.json") ?? "");
  const texts = () => device.notices.map(({ text }) => text);
  const copies = () => Object.keys(device.store.snapshot()).filter((path) => path.includes("pending-"));
  return { ...device, meta, texts, copies };
}

test("chapters that don't fit stay due, and those an older outline left behind are none", async () => {
  const left = { "书/chapters/088-旧.md": "<!-- cid:bbbbbbbb -->\n旧\n" };
  const { context, meta, texts, author } = await desk(
    50,
    { synced: 40, length: 3000, files: left },
    "回流第 41~47 章（推荐，其余 3 章下次接着读）",
  );
  provider.answer([NO_CHANGE]);
  await syncCanon(context);
  const user: string = provider.requests[0]?.body.messages[1].content;
  expect(user.match(/^## 第\d+章/gm)).toEqual([41, 42, 43, 44, 45, 46, 47].map((number) => `## 第${number}章`));
  expect(user).toContain("（正文较多，已截取前 7 章）");
  expect(texts()).toEqual(["设定回流完成：人物、世界观已吸收到第 47 章（回流游标已写入 novel.json）。"]);
  expect(meta()).toMatchObject({ canonSyncedThrough: 47 });
  expect(meta().reviewFingerprints).toBeUndefined();

  author.expect(undefined);
  await syncCanon(context);
  expect(author.questions.at(-1)?.choices).toEqual(["回流第 48~50 章（推荐）", "只读最近 7 章（44~50）"]);
});

test("chapters that were passed over are made up for, the oldest first, and nothing later is undone", async () => {
  const files = {
    "书/foreshadowing.md": "## 伏笔：玉佩\n- 状态：埋设\n- 埋设章：1\n",
    "书/timeline.md": "## 出门\n- 章：1\n",
  };
  const { context, meta, texts, author, store } = await desk(
    50,
    { length: 3000, files },
    "只读最近 7 章（44~50），更早的先跳过",
  );
  const lastCommitted = () => JSON.parse(store.text("书/.novel/ledger-tracking.json") ?? "{}").lastCommittedChapter;
  provider.answer([`${NO_CHANGE}\n===伏笔台账===\n- 铺垫：玉佩`]);
  author.expect("accept");
  await syncCanon(context);
  expect([meta().canonSyncedThrough, meta().canonPassedOver.length, lastCommitted()]).toEqual([50, 43, 50]);

  author.expect("补读第 1~7 章（跳过的还有 43 章）", "accept");
  provider.answer([`${NO_CHANGE}\n===伏笔台账===\n## 新增伏笔：灯\n- 状态：埋设\n- 埋设章：2`]);
  await syncCanon(context);
  expect(author.questions.at(-2)?.choices).toEqual(["补读第 1~7 章（跳过的还有 43 章）"]);
  const user: string = provider.requests.at(-1)?.body.messages[1].content;
  expect(user.match(/^## 第\d+章/gm)).toHaveLength(7);
  expect(user).toContain(
    "（后面的章节已经读过，现有设定跟到了那里：只补这几章里漏掉的，别把后来的变化改回去。）\n## 第1章",
  );
  expect(texts().at(-1)).toBe("设定回流完成：人物、世界观、伏笔台账、时间线已补读第 1~7 章。");
  expect([meta().canonSyncedThrough, meta().canonPassedOver.length, lastCommitted()]).toEqual([50, 36, 50]);

  for (let press = 2; press <= 7; press++) {
    author.expect(({ choices = [] }) => choices[0]);
    provider.answer([NO_CHANGE]);
    await syncCanon(context);
  }
  await syncCanon(context);
  expect(texts().at(-1)).toBe("没有新章节需要回流（人物/世界观已吸收到第 50 章）。");
  expect(meta().canonPassedOver).toBeUndefined();
});

test("a chapter that can't be read just now isn't passed over", async () => {
  const { context, store, meta } = await desk(3, {}, "回流第 1~3 章（推荐）");
  store.beforeCall = (call) => {
    if (JSON.stringify(call).includes("002-夜")) throw new Error("设备忙");
  };
  await expect(syncCanon(context)).rejects.toThrow("读取章节目录失败");
  expect(provider.requests).toEqual([]);
  expect(meta().canonSyncedThrough).toBe(0);
});

test("what the author saves during the comparison survives it", async () => {
  const { context, store, copies, meta } = await desk(
    3,
    {},
    "回流第 1~3 章（推荐）",
    async () => {
      await store.writeFile("书/world.md", `${WORLD}\n## 风俗\n\n夜禁\n`);
      return "accept";
    },
    "accept",
  );
  provider.answer(["===世界观设定===\n## 修改：「地理」\n旧都在北。"]);
  await syncCanon(context);
  expect(store.text("书/world.md")).toBe(`${WORLD.replace("南", "北")}\n## 风俗\n\n夜禁\n`);
  expect(meta().canonSyncedThrough).toBe(3);
  expect(copies()).toEqual([]);
});

test("another version is asked for one document, and shown even when it changes nothing; what was accepted stays", async () => {
  const { context, store, author } = await desk(1, {}, "回流第 1~1 章（推荐）", "accept", "regenerate", "accept");
  provider.answer([
    "===人物设定===\n## 新增：苏瑶\n剑客\n===世界观设定===\n## 更新：地理\n旧都在东。",
    "===人物设定===\n## 移除：林青\n===世界观设定===\n无",
  ]);
  await syncCanon(context);
  expect(author.questions.map(({ text }) => text).slice(1)).toEqual([
    "回流人物设定",
    "回流世界观设定",
    "回流世界观设定",
  ]);
  expect(provider.requests.at(-1)?.body.messages[1].content).toContain("## 苏瑶\n\n剑客");
  expect(store.text("书/world.md")).toBe(WORLD);
  expect(store.text("书/characters.md")).toBe(
    `${CHARACTERS.replace("（主角）", "（主角）\n- 苏瑶：")}\n## 苏瑶\n\n剑客\n`,
  );
});

test("a request that is refused costs nothing of what an earlier one had brought", async () => {
  const files = { "书/pending-设定回流.raw.md": "上次的回复" };
  const { context, store } = await desk(1, { files }, "回流第 1~1 章（推荐）");
  provider.answer([{ status: 402 }]);
  await syncCanon(context);
  expect(store.text("书/pending-设定回流.raw.md")).toBe("上次的回复");
});

test("the line of a removed card goes with it, and nobody is asked", async () => {
  const { context, store } = await desk(1, {}, "回流第 1~1 章（推荐）", "accept");
  provider.answer(["===人物设定===\n## 移除：林青\n## 新增：苏瑶\n剑客\n## 更新：人物总览\n- 苏瑶："]);
  await syncCanon(context);
  expect(store.text("书/characters.md")).toBe("# 人物设定\n\n## 人物总览\n\n- 苏瑶：\n\n## 苏瑶\n\n剑客\n");
});

test("what is told of a person reaches his card under whatever name, and begins one for him who has none", async () => {
  const characters = "# 人物设定\n\n## 人物总览\n\n- 林青（阿青）：医女\n- 苏瑶：剑客\n\n## 林青（阿青）\n\n旧。\n";
  const { context, store } = await desk(
    1,
    { files: { "书/characters.md": characters } },
    "回流第 1~1 章（推荐）",
    "accept",
  );
  provider.answer(["===人物设定===\n## **更新**：阿青\n新。\n## 更新：苏瑶\n左臂有旧伤。\n## 更新：路人\n编的。"]);
  await syncCanon(context);
  expect(store.text("书/characters.md")).toBe(`${characters.replace("旧。", "新。")}\n## 苏瑶\n\n左臂有旧伤。\n`);
});

test("a change that finds no place is named and kept, and the chapters count as read", async () => {
  const files = { "书/foreshadowing.md": "## 伏笔：玉佩\n- 状态：埋设\n", "书/timeline.md": "## 入城\n- 章：1\n" };
  const { context, store, texts, meta, copies } = await desk(1, { files }, "回流第 1~1 章（推荐）", "accept");
  const reply = [
    "===人物设定===\n## 更新：林青（医女）\n有债必还。\n## 更新：无名氏\n编的。\n## 移除：路人",
    "===世界观设定===\n## 更新：风俗\n夜禁。",
    "===伏笔台账===\n- 回收：木盒\n- 提及：别的",
    "===时间线===\n## 更新：出城\n- 时间：次日",
  ].join("\n");
  provider.answer([reply]);
  await syncCanon(context);
  expect(store.text("书/characters.md")).toBe(CHARACTERS.replace("欠人的当天还", "有债必还"));
  const [unmatched = "", done] = texts();
  const path = /原始输出已存为 (.*)。$/.exec(unmatched)?.[1] ?? "";
  expect(unmatched).toBe(`有 4 处改动没对上现有条目：无名氏、风俗、木盒、出城。原始输出已存为 ${path}。`);
  expect(store.text(path)).toBe(reply);
  expect(done).toMatch(/^设定回流完成/);
  expect(meta().canonSyncedThrough).toBe(1);
  expect(copies()).toEqual([]);
});

describe("the cursor stays where it is", () => {
  const ledger = "## 伏笔：玉佩\n- 状态：已回收\n";
  const files = { "书/foreshadowing.md": ledger };

  test.each([
    [
      "after a rejected comparison",
      "===世界观设定===\n## 移除：地理",
      ["reject"],
      "已放弃本次回流；已接受的设定保留，回流游标不推进。",
    ],
    [
      "after a reply without any marker",
      "## 更新：地理\n北",
      [],
      /^回流的输出未能识别出任何文件标记，未写入；原样保存到 书\/canon-.*，可拆改后手动粘贴。$/,
    ],
    [
      "after a part of which nothing could be read",
      "===人物设定===\n## 人物情况有变：林青\n- 身份：将军\n===世界观设定===\n无",
      [],
      /^回流人物设定的合并结果不合规（没有读出任何改动），原始输出已存为 书\/canon-.*，该文件未更新，回流游标不推进。$/,
    ],
    [
      "after a ledger that would be spoilt",
      "===伏笔台账===\n## 新增伏笔：灯\n- 状态：点着",
      ["accept"],
      /^回流伏笔台账的合并结果不合规（「灯」的状态「点着」非法.*），原始输出已存为 书\/foreshadowing-.*，该文件未更新，回流游标不推进。$/,
    ],
  ])("%s", async (_, reply, answers, notice) => {
    const { context, meta, texts, store } = await desk(2, { files }, "回流第 1~2 章（推荐）", ...answers);
    provider.answer([reply]);
    await syncCanon(context);
    expect(texts()).toEqual([expect.stringMatching(notice)]);
    expect(meta().canonSyncedThrough).toBe(0);
    expect(store.text("书/foreshadowing.md")).toBe(ledger);
  });

  test("but an old blemish of a ledger is no reason", async () => {
    const { context, meta, store } = await desk(2, { files }, "回流第 1~2 章（推荐）", "accept");
    provider.answer(["===伏笔台账===\n- 提及：玉佩"]);
    await syncCanon(context);
    expect(store.text("书/foreshadowing.md")).toBe(`${ledger}- 最近提及：2\n`);
    expect(meta().canonSyncedThrough).toBe(2);
  });
});

test("a long bible goes as its outline and the cards that the chapters name; the rest can't be overwritten", async () => {
  const long = "说来话长。".repeat(800);
  const people = [..."甲乙丙丁戊己庚辛壬癸子丑寅卯辰巳午未申酉"].map((name) => `## 路人${name}\n\n${long}\n`);
  const characters = `# 人物设定\n\n## 林青\n\n医女\n\n${people.join("\n")}`;
  const chapter = "<!-- cid:aaaa0001 -->\n路人乙来了。\n";
  const files = { "书/characters.md": characters, "书/chapters/001-夜.md": chapter };
  const options = { files, settings: { modelPlanning: "unheard-of" } };
  const { context, store } = await desk(1, options, "回流第 1~1 章（推荐）", "留着", "accept");
  provider.answer(["===人物设定===\n## 更新：路人乙\n守门人\n## 更新：路人丙\n编的\n## 移除：路人丁"]);
  await syncCanon(context);
  const user: string = provider.requests[0]?.body.messages[1].content;
  expect(user.match(/^## (?:林青|路人.)$/gm)).toEqual(["## 林青", "## 路人乙"]);
  expect(store.text("书/characters.md")).toBe(characters.replace(`乙\n\n${long}`, `乙\n\n${long}\n\n守门人`));
});

test("an imported book gets its first people with an overview, in the place of the empty form", async () => {
  const files = { "书/characters.md": charactersTemplate() };
  const { context, store } = await desk(1, { files }, "回流第 1~1 章（推荐）", "accept");
  provider.answer([
    "===人物设定===\n## 新增：林青\n医女\n\n## 更新：人物总览\n- 林青：医女（主角）\n===世界观设定===\n无",
  ]);
  await syncCanon(context);
  expect(provider.requests[0]?.body.messages[1].content).not.toContain("## 主角");
  expect(store.text("书/characters.md")).toBe("# 人物设定\n\n## 人物总览\n\n- 林青：医女（主角）\n\n## 林青\n\n医女\n");
});

test("events that a sync has read aren't extracted once more", async () => {
  const files = {
    "书/timeline.md": "## 出门\n- 章：1\n",
    "书/novel.json": JSON.stringify({ title: "书", ledgersReadThrough: { timeline: "aaaa0001" } }),
  };
  const { context, meta } = await desk(3, { files }, "回流第 1~3 章（推荐）");
  provider.answer([NO_CHANGE]);
  await syncCanon(context);
  expect(meta().ledgersReadThrough).toEqual({ timeline: "aaaa0003" });
});

test("but those between chapters that a sync has made up for are", async () => {
  const novel = {
    title: "书",
    canonSyncedThrough: 5,
    canonPassedOver: ["aaaa0002", "aaaa0004"],
    ledgersReadThrough: { timeline: "aaaa0001" },
  };
  const files = { "书/timeline.md": "## 出门\n- 章：1\n", "书/novel.json": JSON.stringify(novel) };
  const { context, meta } = await desk(5, { files }, "补读第 2~4 章（跳过的还有 2 章）");
  provider.answer([NO_CHANGE]);
  await syncCanon(context);
  expect(meta().ledgersReadThrough).toEqual({ timeline: "aaaa0002" });
});
