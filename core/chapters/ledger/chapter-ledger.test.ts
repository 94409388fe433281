import { expect, test } from "vitest";
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { saveGeneratedChapter } from "../../../src/platform/book/save-chapter.ts";
import { CHAPTERS, openWritingDesk, type WritingDesk } from "../../../testing/writing-desk.ts";
import { writeKnowledgeChapter } from "../../project/knowledge/ledger-file.ts";
import { writeLastStateChange } from "../../project/ledgers/last-state-change-file.ts";
import { applyStructureOp } from "../../project/restructure/structure-commands.ts";
import { generateChapter } from "../write-chapter.ts";
import { runChapterLedger } from "./chapter-ledger.ts";
import { backfillKnowledge } from "./knowledge-backfill.ts";

const SECOND = { index: 2, title: "追兵" };
const CLUES = "## 伏笔：玉佩\n- 状态：埋设\n- 埋设章：1\n";

test("what a reply lacks is asked for by itself, but for who knows what", async () => {
  const desk = await openWritingDesk({
    files: { "foreshadowing.md": CLUES },
    replies: [
      { text: "【前情提要】\n追兵到了。\n【伏笔台账】\n- 提及：玉", finishReason: "length" },
      { text: "【前情提要】\n追兵到了。\n【伏笔台账】\n- 提及：玉", finishReason: "length" },
      "## 新增：追兵\n- 位置：城下",
      "- 铺垫：玉佩",
    ],
  });
  await runChapterLedger(desk.context, desk.project, SECOND, "马蹄声近了。");
  expect(desk.provider.requests).toHaveLength(4);
  expect(desk.read("recap.md")).toContain("## 第2章 追兵 ★★\n\n追兵到了。");
  expect(desk.read("state.md")).toContain("## 追兵\n- 位置：城下");
  expect(desk.read("foreshadowing.md")).toContain("- 状态：铺垫");
  expect(desk.read(".novel/knowledge.json")).toBeUndefined();
});

test("what the author wrote into the state of the people stays where he wrote it", async () => {
  const state = "# 人物当前状态\n\n（先记这几个人）\n\n## 林舟\n- 位置：城里\n";
  const desk = await openWritingDesk({
    files: { "state.md": state },
    replies: ["【前情提要】\n到了。\n【人物状态】\n## 更新：林舟\n- 位置：城下\n【知情边界】\n无"],
  });
  await runChapterLedger(desk.context, desk.project, SECOND, "马蹄声近了。");
  expect(desk.read("state.md")).toBe(state.replace("城里", "城下"));
});

test("what the old text of a chapter did to people is gone with it", async () => {
  const note = (changes: string) => `【前情提要】\n到了。\n【人物状态】\n${changes}\n【知情边界】\n无`;
  const state = "# 人物当前状态\n\n## 林舟\n- 位置：城里\n";
  const desk = await openWritingDesk({
    files: { "state.md": state },
    replies: [
      note("## 更新：林舟\n- 位置：城下\n- 伤势：断指\n\n## 新增：追兵\n- 位置：城下"),
      note("## 更新：林舟\n- 位置：渡口"),
      note("无"),
    ],
  });
  await runChapterLedger(desk.context, desk.project, SECOND, "他断了一指。");
  await runChapterLedger(desk.context, desk.project, SECOND, "他到了渡口。");
  expect(desk.sent()[1]?.user).toContain("- 位置：城里\n");
  expect(desk.read("state.md")).toBe(state.replace("城里", "渡口"));
  await runChapterLedger(desk.context, desk.project, SECOND, "他没有动。");
  expect(desk.read("state.md")).toBe(state);
});

test.each([
  ["nobody has been noted yet", "", "", "## 林舟\n- 位置：城下\n## 阿瑶\n- 位置：城头"],
  ["he is of the cast", "## 追兵\n- 位置：城里\n", "## 人物总览\n- 林舟：逃犯（主角）\n", "## 林舟\n- 位置：城下"],
  ["he has a card that says who he is", "## 追兵\n- 位置：城里\n", "## 林舟（逃犯）\n", "## 林舟\n- 位置：城下"],
])("what a chapter updates of somebody without an entry begins it when %s", async (_, state, cast, added) => {
  const desk = await openWritingDesk({
    files: { "state.md": state, "characters.md": cast },
    replies: [
      "【前情提要】\n到了。\n【人物状态】\n## 更新：林舟\n- 位置：城下\n- 伤势：\n## 更新：阿瑶\n- 位置：城头\n【知情边界】\n无",
    ],
  });
  await runChapterLedger(desk.context, desk.project, SECOND, "马蹄声近了。");
  const ledger = desk.read("state.md") ?? "";
  expect(ledger.slice(ledger.indexOf("## 林舟")).replace(/\n+/g, "\n").trim()).toBe(added);
  const unplaced = added.includes("阿瑶") ? [] : ["第2章人物状态更新：名单里没有「阿瑶」，这处没有写入。"];
  expect(desk.told()).toEqual(unplaced);
});

/** Chapters of which all but the last have a text. */
const almostWritten = (count: number) =>
  Array.from({ length: count }, (_, at) => ({
    title: `夜${at + 1}`,
    id: `aaaaaaa${at}`,
    summary: "雨一直下。",
    ...(at < count - 1 && { text: "雨一直下。" }),
  }));

/** What the request for a chapter says. */
async function requestFor(desk: WritingDesk, chapterIndex: number): Promise<string> {
  desk.provider.answer(["他翻过了墙。"]);
  desk.author.expect("reject");
  await generateChapter(desk.context, desk.batch, { chapterIndex, skipInboxPrompt: true });
  return desk.sent().at(-1)?.user ?? "";
}

test("who dies in a chapter is dead for the next one, until the chapter is written anew", async () => {
  const desk = await openWritingDesk({
    chapters: almostWritten(4),
    files: {
      "state.md": "## 林舟\n- 位置：茶棚\n",
      "entities.md": "# 实体词表\n\n## 林舟\n- 类型：人物\n- 状态：存活\n- 死亡章：\n",
    },
    settings: { beatsRollingGenerate: false },
  });
  const entities = desk.read("entities.md");
  const retiredAfter = async (changes: string) => {
    desk.provider.answer([`【前情提要】\n到了。\n【人物状态】\n${changes}\n【知情边界】\n无`]);
    await runChapterLedger(desk.context, desk.project, { index: 3, title: "夜3" }, "马蹄声近了。");
    return /## 已退场人物.*\n(.*)/.exec(await requestFor(desk, 4))?.[1];
  };
  expect(await retiredAfter("## 移除：林舟\n- 状态：死亡")).toBe("- 林舟（第3章死亡）");
  expect(await retiredAfter("### 移除：林舟")).toBe("- 林舟（第3章死亡）");
  expect(await retiredAfter("无")).toBeUndefined();
  expect(desk.read("entities.md")).toBe(entities);
  expect(await retiredAfter("## 移除：林舟")).toBeUndefined();
});

test("who comes back from the dead lives, also when the chapter of his death is written anew or has another number", async () => {
  const desk = await openWritingDesk({
    chapters: almostWritten(6),
    files: {
      "state.md": "## 林舟\n- 位置：渡口\n",
      "entities.md": "# 实体词表\n\n## 韩七\n- 类型：人物\n- 状态：死亡\n- 死亡章：4\n",
    },
    settings: { beatsRollingGenerate: false },
  });
  const note = async (index: number, changes: string) => {
    desk.provider.answer([`【前情提要】\n到了。\n【人物状态】\n${changes}\n【知情边界】\n无`]);
    await runChapterLedger(desk.context, desk.project, { index, title: `夜${index}` }, "韩七推开了门。");
  };
  await note(5, "无");
  expect(await requestFor(desk, 6)).toContain("- 韩七（第4章死亡）");
  await note(5, "## 更新：韩七\n- 状态：假死脱身\n- 位置：茶棚");
  const request = await requestFor(desk, 6);
  expect(request).toContain("- 韩七：状态 假死脱身；位置 茶棚");
  expect(request).not.toContain("已退场人物");
  await note(4, "## 移除：韩七\n- 状态：死亡");
  expect(await requestFor(desk, 6)).toBe(request);

  desk.author.expect("继续");
  await applyStructureOp(desk.context, desk.project, {
    kind: "insert",
    volumeIndex: 0,
    beforeId: "aaaaaaa0",
    title: "序",
  });
  await note(5, "## 移除：韩七\n- 状态：死亡");
  expect(await requestFor(desk, 7)).not.toContain("已退场人物");
  expect(desk.read("entities.md")).toContain("- 状态：存活\n- 死亡章：5，第6章已归来\n");
});

/** Writes the chapters of a book one by one, each with what its notes say of people. */
async function writtenOneByOne(notes: readonly string[], files = {}): Promise<WritingDesk> {
  const chapters = [...notes, ""].map((_, at) => ({ title: `夜${at + 1}`, id: `aaaaaaa${at}`, summary: "雨一直下。" }));
  const desk = await openWritingDesk({ chapters, files, settings: { beatsRollingGenerate: false } });
  for (const [at, changes] of notes.entries()) {
    const { title = "", id } = chapters[at] ?? {};
    await saveGeneratedChapter(desk.project, at + 1, title, "雨一直下。");
    desk.provider.answer([`【前情提要】\n到了。\n【人物状态】\n${changes}\n【知情边界】\n无`]);
    await runChapterLedger(desk.context, desk.project, { index: at + 1, title, id }, "雨一直下。");
  }
  return desk;
}

test("whose days are numbered lives, and who comes back was dead in between alone", async () => {
  const desk = await writtenOneByOne([
    "## 新增：韩七\n- 状态：死亡倒计时三天\n- 位置：茶棚",
    "## 更新：韩七\n- 状态：死亡",
    "无",
    "## 新增：韩七\n- 状态：存活\n- 位置：渡口",
  ]);
  const dead: boolean[] = [];
  for (const chapter of [1, 2, 3, 4, 5]) dead.push((await requestFor(desk, chapter)).includes("韩七（第2章死亡）"));
  expect(dead).toEqual([false, false, true, false, false]);
  expect(await requestFor(desk, 5)).toContain("- 韩七：状态 存活；位置 渡口");
  // Noted once more, in fewer words.
  desk.provider.answer(["【前情提要】\n到了。\n【人物状态】\n## 新增：韩七\n- 位置：茶棚\n【知情边界】\n无"]);
  await runChapterLedger(desk.context, desk.project, { index: 4, title: "夜4", id: "aaaaaaa3" }, "雨一直下。");
  const request = await requestFor(desk, 5);
  expect(request).toContain("- 韩七：状态 存活；位置 茶棚");
  expect(request).not.toContain("已退场人物");
});

test.each([
  ["a double of his dies", "林舟", "## 移除：林舟（第二分身）\n- 状态：死亡", "林舟（第二分身）"],
  ["a namesake dies", "长老（药堂）", "## 移除：长老（刑堂）\n- 状态：死亡", "长老（刑堂）"],
  ["one of two dies, and nobody knows who", "长老（药堂）", "## 移除：长老\n- 状态：死亡", undefined],
  [
    "he has the dead one's name, with a note",
    "皇帝（新帝）",
    "## 移除：皇帝\n- 状态：驾崩\n## 新增：皇帝（新帝）\n- 位置：渡口",
    undefined,
  ],
  [
    "he follows the dead one",
    "皇帝",
    "## 移除：皇帝\n- 状态：驾崩\n## 新增：皇帝\n- 身份：原太子\n- 位置：渡口",
    undefined,
  ],
])("whoever lives is told as he stands when %s", async (_, living, changes, dead) => {
  const people = [living, "长老（刑堂）"].map((name) => `## 新增：${name}\n- 位置：渡口`).join("\n");
  const entities = "# 实体词表\n\n## 长老（药堂）\n- 类型：人物\n- 别名：长老\n- 状态：存活\n- 首现章：1\n";
  for (const files of [{}, { "entities.md": entities }]) {
    const request = await requestFor(await writtenOneByOne([people, changes], files), 3);
    expect(request).toMatch(new RegExp(`- ${living}：.*位置 渡口`));
    expect(/## 已退场人物.*\n- (.*)（第2章死亡）\n\D*\n/.exec(request)?.[1]).toBe(dead);
  }
});

const PEOPLE = {
  "state.md": `
## 许南乔
- 身份：沈家医女，体内封着魔尊的残魂；能力：傀儡、化身
- 位置：渡口
## 苏瑶
- 身份：镇北将军
- 位置：渡口
## 沈青（药铺当家）
- 位置：渡口
${["林岳", "韩七", "周铁", "顾行舟"].map((name) => `## ${name}\n- 位置：渡口\n`).join("")}`,
  "entities.md":
    "# 实体词表\n\n## 许南乔\n- 类型：人物\n- 首现章：1\n\n## 周铁\n- 类型：人物\n- 别名：老周\n- 首现章：1\n",
  "characters.md":
    "## 人物总览\n- 许南乔：女主，后来被影子顶替（主角）\n- 韩七：守城的老卒（配角）\n\n## 顾行舟\n### 身份\n江边船夫\n### 性格\n倔\n",
};

/** The dead of whom the next request warns, and those whose state it tells, after a chapter in which they all die. */
async function afterDeathOf(names: readonly string[], verb = "移除") {
  const changes = names.map((name) => `## ${verb}：${name}\n- 状态：死亡`).join("\n");
  const request = await requestFor(await writtenOneByOne(["无", changes], PEOPLE), 3);
  const told = request.matchAll(/^- (.+?)(?:（别名：.*）)?（第2章死亡）$/gm);
  return { dead: [...told].map(([, name]) => name), living: request.match(/(?<=^- )[^：]+(?=：.*位置 渡口)/gm) };
}

const IN_HER_PLACE = `替身 傀儡 化身 投影 残魂 心魔 影子 虚影 冒牌货 假扮 假身 梦中 梦境 幻境 幻觉 纸人 元神 机器人 替死鬼 克隆人 分身 蜡像 双胞胎妹妹
  影子，已死 战死，影子`;

test.each(["移除", "更新"])(
  "whoever dies in somebody's place leaves her as she is, however it is told: %s",
  async (verb) => {
    const doubles = IN_HER_PLACE.split(/\s+/).map((double) => `许南乔（${double}）`);
    const others = [
      "替身（林岳）",
      "侍卫（林岳）",
      "假掌门（林岳）",
      "老周（傀儡）",
      "苏瑶（林岳假扮）",
      "沈青（掌柜）",
    ];
    for (const names of [doubles, others]) {
      const { dead, living } = await afterDeathOf(names, verb);
      expect(living).toHaveLength(7);
      expect(dead).toHaveLength(Math.min(names.length, 8));
      expect(names).toEqual(expect.arrayContaining(dead));
    }
  },
);

test("whoever dies under a title, role or name that the book has of him is dead", async () => {
  const names = [
    "许南乔（女主，战死）",
    "苏瑶（将军）",
    "沈青（药铺当家）",
    "掌门（林岳）",
    "韩七（老卒）",
    "周铁（老周）",
    "顾行舟（船夫）",
  ];
  const { dead, living } = await afterDeathOf(names);
  expect(new Set(dead)).toEqual(new Set(["许南乔", "苏瑶", "沈青（药铺当家）", "林岳", "韩七", "周铁", "顾行舟"]));
  expect(living).toBeNull();
});

test("an early chapter that is written anew tells of its dead, and changes nobody's state", async () => {
  const state = "## 老周\n- 位置：茶棚\n\n## 林舟\n- 位置：渡口\n";
  const desk = await openWritingDesk({
    chapters: almostWritten(6),
    files: { "state.md": state },
    settings: { beatsRollingGenerate: false },
    replies: ["【前情提要】\n到了。\n【知情边界】\n无", "## 移除：老周\n- 状态：死亡\n## 更新：林舟\n- 位置：城里"],
  });
  await runChapterLedger(desk.context, desk.project, { index: 2, title: "夜2" }, "老周死了。");
  expect(desk.sent().map(({ user }) => user.includes("只写在这一章里死去的"))).toEqual([true, true]);
  expect(desk.read("state.md")).toBe(state);
  expect(desk.read("entities.md")).toContain("## 老周\n- 类型：人物\n- 状态：死亡\n- 死亡章：2");
  const request = await requestFor(desk, 6);
  expect([request.includes("渡口"), request.includes("茶棚")]).toEqual([true, false]);
});

test("of a crowd only those whom the chapter names go along", async () => {
  const crowd = Array.from({ length: 300 }, (_, n) => `## 路人${n}号\n- 位置：${"城里".repeat(10)}\n`);
  const desk = await openWritingDesk({
    files: { "state.md": `# 人物当前状态\n\n${crowd.join("\n")}` },
    replies: ["【前情提要】\n到了。\n【人物状态】\n无\n【知情边界】\n无"],
  });
  await runChapterLedger(desk.context, desk.project, SECOND, "路人7号开了门。");
  expect(desk.sent()[0]?.user.match(/## 路人\d+号/g)).toEqual(["## 路人7号"]);
});

test("a clue that the chapter resolves is on the list, however many have slept longer", async () => {
  const clue = (title: string, planted: number) =>
    `## 伏笔：${title}\n- 状态：埋设\n- 埋设章：${planted}\n- 内容：${"谁都没有提起。".repeat(6)}\n`;
  const sleepers = Array.from({ length: 40 }, (_, n) => clue(`旧账${n}`, 1));
  const desk = await openWritingDesk({
    files: { "foreshadowing.md": [...sleepers, clue("断剑", 2)].join("\n") },
    replies: ["【前情提要】\n到了。\n【人物状态】\n无\n【知情边界】\n无\n【伏笔台账】\n- 回收：断剑"],
  });
  await runChapterLedger(desk.context, desk.project, SECOND, "他把断剑放回了鞘里。");
  expect(desk.sent()[0]?.user).toContain("- 「断剑」（伏笔，第2章埋设");
  expect(desk.read("foreshadowing.md")).toContain("## 伏笔：断剑\n- 状态：回收");
});

test("what a chapter changed of people and clues that aren't there is named", async () => {
  const clues = ["断香木匣", "缺角灵牌", "玉佩（残）"].map((title) => `## 伏笔：${title}\n- 状态：埋设\n- 埋设章：1\n`);
  const notes = [
    "## 更新：阿瑶\n- 位置：城下\n## 更新：守夜人\n- 位置：城头\n## 退场：路人",
    "- 回收：断香木匣（林舟打开了它）\n- 提及：缺角灵牌、玉佩（残）\n- 回收：断香木盒\n- 提及：别的",
  ];
  const desk = await openWritingDesk({
    files: {
      "state.md": "## 苏瑶\n- 位置：城里\n",
      "entities.md": "## 苏瑶\n- 类型：人物\n- 别名：阿瑶\n",
      "foreshadowing.md": clues.join("\n"),
    },
    replies: [`【前情提要】\n到了。\n【人物状态】\n${notes[0]}\n【知情边界】\n无\n【伏笔台账】\n${notes[1]}`],
  });
  await runChapterLedger(desk.context, desk.project, SECOND, "他打开了木匣。");
  expect(desk.read("state.md")).toBe("## 苏瑶\n- 位置：城下\n");
  expect(desk.read("foreshadowing.md")?.match(/- 最近提及：2|- 状态：回收/g)).toHaveLength(4);
  expect(desk.told()).toEqual([
    "第2章人物状态更新：名单里没有「守夜人」，这处没有写入。",
    "第2章伏笔台账核对：台账里没有「断香木盒」，这处没有写入。",
  ]);
});

test("who learns a secret is noted under the words by which it is known, and knows it in the next chapter", async () => {
  const desk = await openWritingDesk({
    files: { "entities.md": "## 西门庆\n- 类型：人物\n" },
    settings: { beatsRollingGenerate: false },
    replies: [
      "【前情提要】\n他认出来了。\n【人物状态】\n无\n【知情边界】\n- 已知：林舟｜假死、替身人头",
      "他翻过了墙。",
    ],
    answers: ["reject"],
  });
  const { fs, root } = desk.project;
  await writeKnowledgeChapter(fs, root, 1, "- 未知：林舟｜假死、替身人头\n- 未知：林舟｜西门庆、遗诏");
  await runChapterLedger(desk.context, desk.project, SECOND, "林舟认出了那颗人头。");
  await generateChapter(desk.context, desk.batch, { chapterIndex: 3, skipInboxPrompt: true });
  const [notes, chapter] = desk.sent().map(({ user }) => user);
  const rule = "谁得知了原来不知道的事，关键词从「本章知情边界」里照抄。";
  expect(notes).toMatch(/## 本章知情边界（.*）\n\n- 林舟：还不知道「假死、替身人头」「西门庆、遗诏」\n\n## 第2章/);
  expect(notes).toContain(rule);
  expect(chapter).toContain("- 林舟：知道「假死、替身人头」；还不知道「西门庆、遗诏」");
  expect(chapter).toContain(`- ${rule}\n`);
});

test("a registration tells of each chapter what those before it have noted", async () => {
  const desk = await openWritingDesk({
    answers: ["开始补登记"],
    chapters: CHAPTERS.map((chapter) => ({ ...chapter, text: `林舟：${chapter.summary}` })),
    replies: ["- 未知：林舟｜族谱、撕页", "无", "无"],
  });
  await backfillKnowledge(desk.context, desk.project);
  const told = desk.sent().map(({ user }) => [user.includes("还不知道「族谱、撕页」"), user.includes("里照抄")]);
  expect(told).toEqual([
    [false, false],
    [true, true],
    [true, true],
  ]);
});

test("a registration brings the recaps that are missing, in the same requests", async () => {
  const chapters = almostWritten(6);
  const desk = await openWritingDesk({
    chapters,
    files: { "recap.md": "# 前情提要\n\n## 第2章 夜2 ★★★\n\n他进了城。\n" },
    answers: ["开始补登记", "开始补登记"],
    replies: (user) => {
      const recap = "【前情提要】\n雨停了。\n重要性：1\n";
      if (user.includes("第5章《") && user.includes("【前情提要】")) return { text: recap, finishReason: "stop" };
      return `${user.includes("【前情提要】") ? recap : ""}【知情边界】\n- 已知：林舟｜族谱、撕页`;
    },
  });
  // The last reply tells nothing of who knows what: its recap stays, and the chapter is due again.
  expect(await backfillKnowledge(desk.context, desk.project)).toMatchObject({ registered: 4, failed: 1 });
  const headings = () => desk.read("recap.md")?.match(/(?<=## ).*/g);
  expect(headings()).toEqual(["第1章 夜1 ★", "第2章 夜2 ★★★", "第3章 夜3 ★", "第4章 夜4 ★", "第5章 夜5 ★"]);
  expect(await backfillKnowledge(desk.context, desk.project)).toMatchObject({ registered: 1, failed: 0 });
  const asked = desk.sent().map(({ user }) => user.includes("【前情提要】"));
  expect(asked).toEqual([true, false, true, true, true, false]);
  expect(desk.requests.map(({ body }) => body.max_tokens)).toEqual([1024, 512, 1024, 1024, 1024, 512]);
});

test("chapters that got their recaps later don't pass for those whose people are on record", async () => {
  const state = "## 林舟\n- 位置：茶棚\n";
  const desk = await openWritingDesk({
    chapters: almostWritten(5),
    files: { "state.md": state, "recap.md": "## 第2章 夜2 ★★\n\n他进了城。\n" },
    settings: { beatsRollingGenerate: false },
    answers: ["开始补登记"],
    replies: () => "【前情提要】\n雨停了。\n【知情边界】\n无",
  });
  await writeLastStateChange(desk.project, { id: "aaaaaaa1", index: 2, before: "", after: state });
  await backfillKnowledge(desk.context, desk.project);
  expect(desk.project.recap).toHaveLength(4);
  expect(await requestFor(desk, 5)).toContain("（只记到第2章，之后的变化以前文为准）\n- 林舟：位置 茶棚");
});

test("a registration stops at a refusal that every further chapter would get", async () => {
  const desk = await openWritingDesk({ answers: ["开始补登记"], replies: [{ status: 402 }] });
  expect(await backfillKnowledge(desk.context, desk.project)).toMatchObject({ registered: 0, failed: 0, skipped: 2 });
  expect(desk.requests).toHaveLength(1);
  expect(desk.told()[0]).toMatch(/^补登记停在第1章：账户余额不足（402）/);
});

test("a chapter is registered as one without changes only on the model's word", async () => {
  const table = "| 人物 | 关键词 |\n|---|---|\n| 林舟 | 族谱 |";
  const desk = await openWritingDesk({
    answers: ["开始补登记", "开始补登记"],
    replies: ["- 已知：\n  - 林舟｜族谱缺页\n  - 苏瑶｜城门", table, "本章没有新的知情变化。"],
  });
  expect(await backfillKnowledge(desk.context, desk.project)).toMatchObject({ total: 2, registered: 1, failed: 1 });
  expect(await backfillKnowledge(desk.context, desk.project)).toMatchObject({ total: 1, registered: 1, failed: 0 });
  const { chapters } = JSON.parse(desk.read(".novel/knowledge.json") ?? "");
  expect(chapters["1"].known.map(({ person }: { person: string }) => person)).toEqual(["林舟", "苏瑶"]);
  expect(chapters["2"]).toEqual({ known: [], unknown: [] });
});

test("a cancelled registration keeps the reply that was under way, and says what is left", async () => {
  const chapters = [1, 2, 3, 4, 5].map((n) => ({
    title: `旧事${n}`,
    id: `aaaaaaa${n}`,
    summary: "",
    text: `正文${n}`,
  }));
  const desk = await openWritingDesk({ chapters, answers: ["开始补登记"] });
  desk.provider.answer((_, index) => {
    if (index === 2) desk.author.cancel();
    return "- 已知：林舟｜族谱、撕页";
  });
  const result = await backfillKnowledge(desk.context, desk.project);
  expect(result).toMatchObject({ total: 5, registered: 3, skipped: 2, aborted: true });
  expect(desk.told()).toEqual([
    "知情边界补登记已取消：成功 3 章，取消时还剩 2 章没跑。检查中心的「知情边界」卡与下一章生成会立刻用上。",
  ]);
  expect(Object.keys(JSON.parse(desk.read(".novel/knowledge.json") ?? "").chapters)).toEqual(["1", "2", "3"]);
});

test("after a chapter was typed into the outline, the missing registration is found under the new numbers", async () => {
  const desk = await openWritingDesk({ answers: ["继续", "开始补登记"], replies: ["- 已知：林舟｜城门"] });
  const { fs, root } = desk.project;
  await writeKnowledgeChapter(fs, root, 2, "- 已知：林舟｜追兵");
  await updateProjectDoc(desk.project, "outline", (text) => text.replace("### 第2章", "### 夜宿\n\n### 第2章"));
  expect(await backfillKnowledge(desk.context, desk.project)).toMatchObject({ total: 1, registered: 1 });
  const { chapters } = JSON.parse(desk.read(".novel/knowledge.json") ?? "");
  expect(Object.entries(chapters).map(([index, note]) => [index, JSON.stringify(note).includes("追兵")])).toEqual([
    ["1", false],
    ["3", true],
  ]);
});
