import { expect, onTestFinished, test } from "vitest";
import { inStructureTurn } from "../../../src/platform/book/chapter-turns.ts";
import { saveGeneratedChapter } from "../../../src/platform/book/save-chapter.ts";
import { type BookAtWork, openBookAtWork } from "../../../testing/book-at-work.ts";
import { BOOK, ROOT, textsByChapter } from "../../../testing/written-book.ts";
import { changedPanel } from "../../ai/candidates/changed-panel.ts";
import { registerChapterDraftSender } from "../../ai/host-registry.ts";
import { promptRoom } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { estimatePromptTokens } from "../../ai/usage/cost-notice.ts";
import { reviseOutlineVolume } from "../../planning/outline/revise-volume.ts";
import { reviseChapter } from "./revise-chapter.ts";
import { reviseProjectDoc } from "./revise-document.ts";
import { slimCanon } from "./slim-canon.ts";

const idle = () => false;
const WORLD = "# 世界观设定\n\n## 时代背景\n乱世。\n\n## 力量体系\n无。\n\n## 主要势力\n守军。\n\n## 地理\n一座城。\n";

test("a document changes in the sections that the author chose", async () => {
  const book = await openBookAtWork({
    files: { "world.md": WORLD },
    replies: ["两", "三"].map((count) => `## 更新：地理\n${count}座城。\n\n## 修改说明\n多了一座城。`),
    settings: { candidateCount: 2 },
    choices: [1],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "world", " 再添一座城 ");
  const chosen = /[两三]座城。/.exec(book.read("world.md") ?? "")?.[0] ?? "";
  expect(book.read("world.md")).toBe(WORLD.replace("一座城。", chosen));
  expect(book.project.world).toBe(book.read("world.md"));
  expect(book.told()).toEqual(["世界观设定已按你的要求修改。"]);
  expect(book.leftovers()).toEqual([]);
});

const CARD = "- 身份：守夜人\n- 性格：倔\n\n### 外貌\n\n瘦。\n";
const NEW_LINE = "- 身份：更夫\n";

test.each([
  ["all there is to be", ["去掉"], NEW_LINE, 0],
  ["a part, which he sees in its place", ["留着", "accept"], CARD.replace("守夜人", "更夫"), 0],
  ["a part, and he doesn't like what he sees", ["留着", "reject"], CARD, 1],
  ["nothing that he wants", [undefined], CARD, 1],
] as const)("a much shorter text is %s", async (_, answers, left, kept) => {
  const people = "# 人物设定\n\n## 人物总览\n\n- 林舟：逃犯\n\n## 林舟\n\n";
  const files = { "characters.md": people + CARD };
  const book = await openBookAtWork({ files, replies: [`## 更新：林舟\n${NEW_LINE}`], answers });
  await reviseProjectDoc(book.context, book.openCandidates, "characters", "他改行");
  expect(book.author.questions[0]?.text).toBe("「林舟」原来 19 字，AI 写的是 6 字。没写到的旧内容要留着，还是去掉？");
  expect(book.read("characters.md")).toBe(people + left);
  expect(book.leftovers()).toHaveLength(kept);
});

test.each(["留着", "去掉"])("what he saves while he is asked stays: %s", async (answer) => {
  const world = WORLD.replace("一座城。", "一座城，城外有河，河上有桥。");
  const save = async () => {
    await book.store.writeFile(`${ROOT}/world.md`, world.replace("乱世。", "盛世。"));
    return answer;
  };
  const files = { "world.md": world };
  const book = await openBookAtWork({ files, replies: ["## 更新：地理\n两座城。"], answers: [save, "accept"] });
  await reviseProjectDoc(book.context, book.openCandidates, "world", "再添一座城");
  expect(book.read("world.md")).toMatch(/盛世。.*两座城。/s);
});

test("a change is kept as a file when its section is gone by the time he has chosen it", async () => {
  const world = WORLD.replace("一座城。", "一座城，城外有河，河上有桥。");
  const remove = async () => {
    await book.store.writeFile(`${ROOT}/world.md`, world.slice(0, world.indexOf("## 地理")));
    return "去掉";
  };
  const files = { "world.md": world };
  const book = await openBookAtWork({ files, replies: ["## 更新：地理\n两座城。"], answers: [remove] });
  await reviseProjectDoc(book.context, book.openCandidates, "world", "再添一座城");
  expect(book.told()).toEqual([expect.stringMatching(/^世界观设定保持不变；AI 写的原样保存到 /)]);
  expect(book.read(book.leftovers()[0] ?? "")).toContain("两座城。");
});

test("a reply of old lines alone, beside which he keeps all others, is kept as a file", async () => {
  const files = { "world.md": WORLD.replace("一座城。", "一座城。\n\n城外有河，河上有桥。") };
  const book = await openBookAtWork({ files, replies: ["## 更新：地理\n一座城。"], answers: ["留着"] });
  await reviseProjectDoc(book.context, book.openCandidates, "world", "地理短点");
  expect(book.read("world.md")).toBe(files["world.md"]);
  expect(book.told()).toEqual([
    `世界观设定保持不变；AI 写的原样保存到 雨夜/${book.leftovers()[0]}，可核对后手动粘贴。`,
  ]);
});

test("who is forgotten in a new overview keeps his line there, while he has a card", async () => {
  const people = "# 人物设定\n\n## 人物总览\n\n- 林舟：逃犯（主角）\n- 老周：船夫（配角）\n\n## 老周\n\n船夫。\n";
  const replies = ["## 更新：人物总览\n- 林舟：在逃的守夜人，左耳缺一块（主角）"];
  const book = await openBookAtWork({ files: { "characters.md": people }, replies });
  await reviseProjectDoc(book.context, book.openCandidates, "characters", "林舟写细点");
  expect(book.read("characters.md")).toContain("（主角）\n- 老周：船夫（配角）\n");
  expect(book.told()).toEqual(["人物设定已按你的要求修改。"]);
});

const ADVICE = "我建议把这座城设为：两座城。";

test.each([
  ["with labels of its own", "## Update: 地理\n- 城：两座", true],
  ["that only talks", ADVICE, true],
  ["unless it finds nothing to change", "## 更新：地理\n经检查无矛盾，维持原文。", false],
])("a reply of which nothing could be read is kept, %s", async (_, reply, isKept) => {
  const book = await openBookAtWork({ files: { "world.md": WORLD }, replies: [reply] });
  await reviseProjectDoc(book.context, book.openCandidates, "world", "再添一座城");
  expect(book.read("world.md")).toBe(WORLD);
  expect(book.leftovers().map(book.read)).toEqual(isKept ? [reply] : []);
});

test("such replies are kept, too, when the author closes the panel, which shows him nothing new", async () => {
  const replies = [ADVICE, "城可以有两座。"];
  const book = await openBookAtWork({ files: { "world.md": WORLD }, replies, settings: { candidateCount: 2 } });
  let close = () => {};
  const closed = new Promise<{ action: "cancel" }>((resolve) => {
    close = () => resolve({ action: "cancel" });
  });
  let finished = 0;
  const openPanel: typeof book.openCandidates = (request) => ({
    ...book.openCandidates(request),
    finishCandidate: () => void (++finished === 2 && close()),
    waitForChoice: () => closed,
  });
  await reviseProjectDoc(book.context, openPanel, "world", "再添一座城");
  expect(book.leftovers().map(book.read).sort()).toEqual([...replies].sort());
});

test("what a model says around a section stays out of it, and what the author has there stays in", async () => {
  const cards = "# 人物设定\n\n## 人物总览\n\n- 林舟：主角\n- 周九：账房\n\n";
  const card = (nature: string) => `## 林舟\n\n- 身份：守夜人\n- 性格：${nature}\n\n注：他左利手。\n`;
  const other = (age: string) => `\n## 周九\n\n- 身份：账房\n- 年龄：${age}\n`;
  const reply = (opening: string, closing: string) =>
    `## 更新：林舟\n\n${opening}- 身份：守夜人\n- 性格：胆大\n\n注：他左利手。\n\n${closing}\n\n## 更新：周九\n\n- 身份：账房\n- 年龄：三十\n\n${closing}`;
  const revise = async (opening: string, closing: string, end = "") => {
    const files = { "characters.md": cards + card("胆小") + end + other("二十") };
    const book = await openBookAtWork({ files, replies: [reply(opening, closing)] });
    await reviseProjectDoc(book.context, book.openCandidates, "characters", "林舟改成胆大，周九三十岁");
    return book.read("characters.md")?.trimEnd();
  };
  const revised = (cards + card("胆大") + other("三十")).trimEnd();
  expect(await revise("（以下为修改后的完整小节）\n\n", "注：仅修改了性格一项。")).toBe(revised);
  expect(await revise("", "（完）")).toBe(revised);
  expect(await revise("", "（完）", "\n（完）\n")).toContain("注：他左利手。\n\n（完）\n\n## 周九");
});

test("what had arrived of a revision that broke off can be read", async () => {
  const text = `## 更新：地理\n${"两座城。".repeat(20)}`;
  const book = await openBookAtWork({
    files: { "world.md": WORLD },
    replies: [{ text, ending: "break", finishReason: null }],
  });
  let shown = "";
  await reviseProjectDoc(
    book.context,
    (request) => ({
      ...book.openCandidates(request),
      appendDelta: (_, piece) => {
        shown += piece;
      },
    }),
    "world",
    "再添一座城",
  );
  expect(shown).toBe(text);
  expect(book.read("world.md")).toBe(WORLD);
});

test("a draft that looks incomplete is written only if the author says so", async () => {
  const book = await openBookAtWork({
    files: { "world.md": WORLD },
    replies: ["## 移除：主要势力\n\n## 移除：地理"],
    answers: ["放弃"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "world", "精简");
  expect(book.author.questions[0]?.text.split("\n")).toEqual([
    "世界观设定修改稿可能不完整：",
    "· 缺少原文的 2 个小节：主要势力、地理",
    "继续写入会覆盖现有世界观设定。",
  ]);
  expect(book.read("world.md")).toBe(WORLD);
  expect(book.told()).toEqual([
    `已放弃写入，世界观设定保持不变；修改稿原样保存到 雨夜/${book.leftovers()[0]}，可核对后手动粘贴。`,
  ]);
});

test("what the author saved while he chose is not written over", async () => {
  const book = await openBookAtWork({
    files: { "world.md": WORLD },
    replies: ["## 移除：地理"],
    answers: [
      async () => {
        await book.store.writeFile("雨夜/world.md", WORLD.replace("无。", "有人会飞。"));
        return "仍要写入";
      },
      "accept",
    ],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "world", "删掉地理");
  expect(book.author.questions[1]?.diff?.baseline).toContain("有人会飞。");
  expect(book.read("world.md")).toContain("有人会飞。");
  expect(book.read("world.md")).not.toContain("地理");
});

test("an imported story line is revised with the sections that it has, and gets those that it lacked", async () => {
  const storyline = "# 故事主线\n\n## 主线梗概\n\n进城。\n\n## 结局\n\n出城。\n";
  const replies = ["## 更新：结局\n他没走。\n\n## 更新：反派与阻力线\n守将。", "## 移除：结局"];
  const book = await openBookAtWork({ files: { "synopsis.md": storyline }, replies, answers: ["accept"] });
  await reviseProjectDoc(book.context, book.openCandidates, "synopsis", "结局改成没走，补上反派");
  const revised = book.read("synopsis.md");
  expect(revised).toMatch(/进城。\n\n## 结局\n\n他没走。\n\n## 反派与阻力线\n\n守将。/);
  await reviseProjectDoc(book.context, book.openCandidates, "synopsis", "删掉结局");
  expect(book.read("synopsis.md")).toBe(revised);
  expect(book.told().at(-1)).toContain("缺少约定小节，未写入");
});

test.each([
  ["beside one that fits", "## 更新：地理\n两座城。\n\n", "世界观设定已按你的要求修改。"],
  ["alone", "", "AI 没有返回可识别的改动，世界观设定保持不变。可换更具体的修改要求再试。"],
])("a change of a section that isn't there is named and kept, %s", async (_, other, told) => {
  const reply = `${other}## 更新：风俗\n夜禁。`;
  const book = await openBookAtWork({ files: { "world.md": WORLD }, replies: [reply] });
  await reviseProjectDoc(book.context, book.openCandidates, "world", "添一条夜禁");
  const [file = ""] = book.leftovers();
  expect(book.told()).toEqual([told, `有 1 处改动没对上现有条目：风俗。原始输出已存为 雨夜/${file}。`]);
  expect(book.read(file)).toBe(reply);
});

test("a line that the list of the cast lacked is a change, though the reply has none", async () => {
  const characters = "# 人物设定\n\n## 人物总览\n- 林舟：主角\n\n## 林舟\n守夜人。\n\n## 周九\n账房。\n";
  const book = await openBookAtWork({ files: { "characters.md": characters }, replies: [ADVICE] });
  await reviseProjectDoc(book.context, book.openCandidates, "characters", "林舟倔一点");
  expect(book.read("characters.md")).toBe(characters.replace("主角\n", "主角\n- 周九：\n"));
  expect(book.read(book.leftovers()[0] ?? "")).toBe(ADVICE);
});

test("people whom a revision brings in enter the list of the cast", async () => {
  const characters = "# 人物设定\n\n## 人物总览\n- 林舟：主角\n\n## 林舟\n守夜人。\n";
  const book = await openBookAtWork({ files: { "characters.md": characters }, replies: ["## 新增：沈清\n医女。"] });
  await reviseProjectDoc(book.context, book.openCandidates, "characters", "添一个医女");
  expect(book.read("characters.md")).toMatch(/- 林舟：主角\n- 沈清[\s\S]*## 沈清\n\n医女。/);
  expect(book.told()).toHaveLength(2);
});

test("with a card its line in the list of the cast goes, and nobody is asked", async () => {
  const list = (...names: string[]) => `## 人物总览\n\n${names.map((name) => `- ${name}：船工`).join("\n")}\n`;
  const cards = (...names: string[]) => names.map((name) => `\n## ${name}\n\n守夜人。\n`).join("");
  const characters = `# 人物设定\n\n${list("林舟", "沈清", "周九")}${cards("林舟", "沈清", "周九")}`;
  const replies = [`## 移除：沈清\n\n## 移除：周九\n\n## 更新：人物总览\n- 林舟：船工`];
  const book = await openBookAtWork({ files: { "characters.md": characters }, replies, answers: ["仍要写入"] });
  await reviseProjectDoc(book.context, book.openCandidates, "characters", "只留林舟");
  expect(book.author.questions.map(({ text }) => text)).toEqual([expect.stringContaining("可能不完整")]);
  expect(book.read("characters.md")?.trimEnd()).toBe(`# 人物设定\n\n${list("林舟")}${cards("林舟")}`.trimEnd());
});

test("who loses his card keeps the line that the reply has for him in the list of the cast", async () => {
  const list = "# 人物设定\n\n## 人物总览\n\n- 林舟：主角\n- 周九：账房\n\n## 林舟\n\n守夜人。\n";
  const replies = ["## 更新：人物总览\n- 林舟：主角\n- 周九：账房，只在第一章出现\n\n## 移除：周九"];
  const files = { "characters.md": `${list}\n## 周九\n\n账房。\n` };
  const book = await openBookAtWork({ files, replies, answers: ["仍要写入"] });
  await reviseProjectDoc(book.context, book.openCandidates, "characters", "周九不要人物卡，总览里留一句");
  expect(book.read("characters.md")?.trimEnd()).toBe(list.replace("账房", "账房，只在第一章出现").trimEnd());
});

test("while the accepted outline is reviewed, no copy says that it was never written", async () => {
  const book = await openBookAtWork({ answers: ["accept"], settings: { outlineRecheckEnabled: true } });
  const leftovers: string[][] = [];
  book.provider.answer((_, index) => {
    leftovers.push(book.leftovers());
    return index === 0
      ? "## 第一卷 起\n### 开端\n林舟出城。\n### 追兵\n城门落锁。\n### 翻墙\n翻墙而出。"
      : { status: 401 };
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "他出城");
  expect(leftovers).toEqual([[], []]);
});

test("a new chapter in the outline moves the written ones along, each with its text", async () => {
  const chapters = ["开端", "夜宿", "追兵", "翻墙"].map((title) => `### ${title}\n梗概。`).join("\n");
  const book = await openBookAtWork({ replies: [`## 第一卷 起\n${chapters}`], answers: ["accept", "继续"] });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "加一章夜宿");
  expect(book.read("chapters/003-追兵.md")).toContain("正文二");
  expect(book.read("chapters/004-翻墙.md")).toContain("正文三");
  expect(Object.values(textsByChapter(book.store))).toEqual(["正文一", "", "正文二", "正文三"]);
  expect(book.told()).toContain("大纲已按你的要求修改。");
  expect(book.leftovers()).toEqual([]);
});

test("a revision that arrives while another window moves chapters leaves each its text", async () => {
  const book = await openBookAtWork({ answers: ["accept", "继续"] });
  const outline = BOOK["outline.md"].replace("### 第2章", "### 墙外\n\n墙外有人。\n\n### 第2章");
  book.provider.answer(() => {
    // The other window's turn lasts until this one has read the outline.
    const isRead = new Promise((resolve) => {
      book.store.beforeCall = ({ path }) => void (path.endsWith("outline.md") && setTimeout(resolve));
    });
    void inStructureTurn(book.project, () => isRead.then(() => book.store.writeFile(`${ROOT}/outline.md`, outline)));
    return "## 第一卷 起\n### 开端\n林舟出城。\n### 追兵\n城门大开。\n### 翻墙\n他没有翻墙。";
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "没有人追他");
  expect(textsByChapter(book.store)).toMatchObject({ aaaaaaaa: "正文一", bbbbbbbb: "正文二", cccccccc: "正文三" });
  expect(book.read("outline.md")).toMatch(/开端[\s\S]+林舟出城。[\s\S]+墙外有人。[\s\S]+追兵/);
});

test("a revised outline is told what is written, as long as there is room for it", async () => {
  const dead = "## 老周\n- 类型：人物\n- 状态：死亡\n- 死亡章：2\n";
  const ask = async (plan: string, files = {}) => {
    const outline = BOOK["outline.md"].replace("林舟进城。", plan);
    const changed = { "characters.md": "## 老周\n船夫。\n", "entities.md": dead, "outline.md": outline, ...files };
    const book = await openBookAtWork({ files: changed, replies: [{ status: 401 }] });
    await reviseProjectDoc(book.context, book.openCandidates, "outline", "添一章渡河");
    const [system, user] = book.requests[0]?.body.messages.map(({ content }: { content: string }) => content) ?? [];
    const room = promptRoom(getSettings(book.context), "cheap", Number.POSITIVE_INFINITY);
    return { user, free: room - estimatePromptTokens(system, user) };
  };
  const unwritten = Object.fromEntries(
    Object.keys(BOOK).flatMap((path) => (/^ch/.test(path) ? [[path, undefined]] : [])),
  );
  const { user, free } = await ask("林舟进城。", unwritten);
  const [before, after] = user.split("## 作者的修改要求");
  const told = (await ask("林舟进城。")).user.slice(before.length, -after.length);
  expect(told).toMatch(
    /^## 已写正文对照（截至第 3 章.*\n.*\n- 已经死去、不能再以活人身份出场的人：老周（第2章）\n[\s\S]*\n\n## 作者的修改要求$/,
  );
  const long = "雨".repeat(free - 50);
  expect((await ask(long)).user).toBe((await ask(long, unwritten)).user);
});

const FIVE = ["开端", "追兵", "翻墙", "渡口", "出城"];
const PLAN = FIVE.map(
  (title, at) =>
    `### 第${at + 1}章 ${title} <!-- cid:${"abcde"[at]?.repeat(8)} -->\n\n梗概${at + 1}。\n${at ? "" : "\n> 马是借的。\n"}`,
);
const outlineOfFive = `# 雨夜\n\n## 第一卷 起\n\n${PLAN.join("\n")}`;

test.each([
  ["behind the one that changes", "### 翻墙\n他没有翻墙。\n\n（其余章节保持不变）"],
  ["behind most of them", "### 开端\n梗概1。\n### 追兵\n梗概2。\n### 翻墙\n他没有翻墙。\n\n（其余章节保持不变）"],
  ["around it", "（第1~2章同原文）\n### 第3章 翻墙\n他没有翻墙。\n……（后续章节略）"],
  ["in a heading", "### 第1~2章（保持不变）\n### 翻墙\n他没有翻墙。\n（后续章节略）"],
  ["at the end of a remark", "### 翻墙\n他没有翻墙。\n\n（本次只改了第3章，其余章节保持不变）"],
  ["fewer than half", "### 开端\n梗概1。\n### 追兵\n梗概2。\n### 翻墙\n他没有翻墙。\n\n（其余章节保持不变）"],
  [
    "below their titles",
    FIVE.map((title) => `### ${title}\n${title === "翻墙" ? "他没有翻墙。" : "（同原文）"}`).join("\n"),
  ],
])("chapters that a reply leaves out stay as they are: %s", async (_, reply) => {
  const book = await openBookAtWork({
    files: { "outline.md": outlineOfFive },
    replies: [`## 第一卷 起\n${reply}`],
    answers: ["accept"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "第三章改成不翻墙");
  expect(book.read("outline.md")?.trimEnd()).toBe(outlineOfFive.replace("梗概3。", "他没有翻墙。").trimEnd());
  expect(book.read("chapters/002-追兵.md")).toContain("正文二");
});

test.each([
  ["not there", FIVE.filter((title) => title !== "翻墙").map((title) => `### ${title}\n${title}。`), "", ["去掉"]],
  ["told of", ["### 开端\n他进城。"], "第3章已删除，", []],
])("a chapter that the author wants gone goes, whatever is said of the others: %s", async (_, left, told, answers) => {
  const book = await openBookAtWork({
    files: { "outline.md": outlineOfFive, "chapters/003-翻墙.md": undefined },
    replies: [`## 第一卷 起\n${left.join("\n")}\n\n（${told}其余章节保持不变）`],
    answers: [...answers, "accept", "继续"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "删掉第三章");
  expect(book.read("outline.md")?.match(/(?<=### 第\d章 )\S+/g)).toEqual(["开端", "追兵", "渡口", "出城"]);
});

/** As an author keeps it, with marks and notes of his own. */
const BY_HAND = `# 雨夜

## 第一卷 起

### 第1章：接灯 <!-- cid:aaaaaaaa -->
**细度**：细纲
- **钩子**：悬念未解｜门响了
- 钩子：或者灯灭了
林舟进城，城门口被查了灯。

- 伏笔：埋玉佩
- 别忘了马是借的
> 他想：这城不对。

- 节拍：验身 ｜ 约800字


### 第2章 加急 <!-- cid:bbbbbbbb -->

**梗概**：驿马送来一封加急信。
- 钩子：决定将做｜信封没拆
时间：三月初三

写得压抑一点
1. 灯灭两次
`;
const IN_FORM = `### 接灯
细度：细纲
林舟进城，城门口被查了灯。
- 钩子：悬念未解｜门响了
- 伏笔：埋玉佩

### 加急
细度：细纲
驿马送来一封加急信。
- 钩子：决定将做｜信封没拆`;

test.each([
  ["the others in the form of the request", IN_FORM],
  ["the others as they stand", BY_HAND.slice(BY_HAND.indexOf("###")).replace(/ <!.*>/g, "")],
  ["no more of them than their titles", "### 接灯\n细度：细纲\n（内容不变）\n### 加急\n细度：细纲\n- 钩子：不变"],
  ["one word for all", "（现有章节保持不变）"],
])("one more chapter changes no other line, whether the reply has %s", async (_, others) => {
  const reply = `${others}\n\n### 开匣\n细度：细纲\n匣子是空的。\n\n以上共 3 章，节奏逐步收紧。`;
  const texts = { "chapters/002-追兵.md": undefined, "chapters/003-翻墙.md": undefined };
  const files = { "premise.md": "## 一句话简介\n逃出城的人\n\n## 题材\n玄幻\n", "outline.md": BY_HAND, ...texts };
  const ways = [
    (book: BookAtWork, wish: string) => reviseProjectDoc(book.context, book.openCandidates, "outline", wish),
    (book: BookAtWork, instruction: string) => reviseOutlineVolume(book.context, { volumeIndex: 0, instruction }),
  ];
  for (const [at, revise] of ways.entries()) {
    const replies = at === 0 ? [reply] : ["不变", reply];
    const book = await openBookAtWork({ files, replies, answers: ["accept", "继续"] });
    await revise(book, "最后加一章，埋一个伏笔");
    const [before, added] = (book.read("outline.md") ?? "").split(/\n*### 第3章 /);
    expect(before?.trimEnd()).toBe(BY_HAND.trimEnd());
    expect(added).toMatch(/^开匣 <.*>\n\n细度：细纲\n\n匣子是空的。\n*$/);
  }
});

test.each([
  ["4. 翻墙", "翻墙"],
  ["《翻墙》（修改版）", "翻墙"],
  ["翻墙（已写成）", "翻墙"],
  ["凿墙（原第3章 翻墙）", "凿墙"],
  ["翻墙 → 凿墙", "凿墙"],
])("a chapter in a short list is the one that it was, whatever its heading looks like: %s", async (heading, title) => {
  const book = await openBookAtWork({
    files: { "outline.md": outlineOfFive },
    replies: [`## 第一卷 起\n### ${heading}\n他没有翻墙。\n\n（其余章节保持不变）`],
    answers: ["accept", "继续"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "第三章改成不翻墙");
  const revised = outlineOfFive.replace("梗概3。", "他没有翻墙。").replace("第3章 翻墙", `第3章 ${title}`);
  expect(book.read("outline.md")?.trimEnd()).toBe(revised.trimEnd());
});

test.each([
  ["a chapter is gone", "## 第一卷 起\n（已删除「翻墙」一章，其余章节保持不变）", "第一卷 起", "翻墙"],
  ["a chapter is gone, without the volume", "已删除第3章，其余章节保持不变。", "第一卷 起", "翻墙"],
  ["the volume has a new name", "## 第一卷 夜奔\n（章节不变）", "第一卷 夜奔", ""],
])("a reply may say in a remark all that it has to say: %s", async (_, reply, volume, gone) => {
  const book = await openBookAtWork({
    files: { "outline.md": outlineOfFive },
    replies: [reply],
    answers: ["accept", "继续"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "改一改");
  const revised = book.read("outline.md") ?? "";
  expect(revised).toContain(`## ${volume}\n`);
  expect(revised.match(/(?<=### 第\d章 )\S+/g)).toEqual(FIVE.filter((title) => title !== gone));
  expect(revised).toContain("> 马是借的。");
});

test("he is told what becomes of the text of a chapter that he may drop", async () => {
  const chapters = FIVE.filter((title) => title !== "追兵").map((title) => `### ${title}\n另说${title}。`);
  const book = await openBookAtWork({
    files: { "outline.md": outlineOfFive },
    replies: [`## 第一卷 起\n${chapters.join("\n")}`],
    answers: ["去掉", "accept", "继续"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "太拖了，少一章");
  expect(book.author.questions[0]?.text).toBe(
    "AI 没有列出「追兵」。要留着，还是去掉？这一章已有正文：去掉后章节离开大纲，正文文件仍留在 chapters/。",
  );
  expect(book.read("outline.md")).not.toContain("追兵");
  expect(book.read("chapters/002-追兵.md")).toContain("正文二");
});

test("chapters that go into another volume of the reply leave their own", async () => {
  const book = await openBookAtWork({
    files: { "outline.md": outlineOfFive },
    replies: [
      "## 第一卷 起\n### 开端\n梗概1。\n## 第二卷 落\n### 追兵\n梗概2。\n### 翻墙\n梗概3。\n### 渡口\n梗概4。\n### 出城\n梗概5。",
    ],
    answers: ["accept"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "从第二章起算第二卷");
  expect(book.read("outline.md")?.trimEnd()).toBe(
    outlineOfFive.replace("### 第2章", "## 第二卷 落\n\n### 第2章").trimEnd(),
  );
});

test("of two volumes that become one the chapters come along with their texts", async () => {
  const outline = outlineOfFive.replace("### 第3章", "## 第二卷 落\n\n### 第3章");
  const chapters = FIVE.map((title, at) => `### ${title}\n梗概${at + 1}。`).join("\n");
  const book = await openBookAtWork({
    files: { "outline.md": outline },
    replies: [`## 第一卷 起落\n${chapters}`],
    answers: ["accept"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "两卷合成一卷");
  expect(book.read("outline.md")?.trimEnd()).toBe(outlineOfFive.replace("第一卷 起", "第一卷 起落").trimEnd());
});

test.each([
  ["留着", FIVE],
  [undefined, FIVE],
  ["去掉", FIVE.slice(0, 3)],
])("chapters that a reply leaves out without a word are his to decide on: %s", async (answer, titles) => {
  const book = await openBookAtWork({
    files: { "outline.md": outlineOfFive },
    replies: ["## 第一卷 起\n### 翻墙\n他没有翻墙。"],
    answers: [answer, "accept"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "第三章改成不翻墙");
  expect(book.author.questions[0]?.text).toBe("AI 没有列出「渡口」「出城」。要留着，还是去掉？");
  expect(book.read("outline.md")?.match(/(?<=### 第\d章 )\S+/g)).toEqual(titles);
});

test("what another window inserts while he is asked stays, and so does what he answers", async () => {
  const book = await openBookAtWork({
    files: { "outline.md": outlineOfFive },
    replies: ["## 第一卷 起\n### 翻墙\n他没有翻墙。"],
  });
  const insert = () =>
    inStructureTurn(book.project, async () => {
      await book.store.writeFile(
        `${ROOT}/outline.md`,
        outlineOfFive.replace("### 第5章", "### 墙外\n\n墙外有人。\n\n### 第5章"),
      );
      return "留着";
    });
  book.author.expect(insert, "accept", "继续");
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "第三章改成不翻墙");
  expect(book.read("outline.md")?.match(/(?<=### 第\d章 )\S+/g)).toEqual(FIVE.toSpliced(4, 0, "墙外"));
  expect(book.read("outline.md")).toMatch(/他没有翻墙。[\s\S]+墙外有人。/);
});

test.each([
  ["beside another volume, which changes", "\n## 第二卷 落\n### 出城\n他没有走。", "他没有走。", ["accept", "继续"]],
  ["alone", "", "梗概5。", []],
])(
  "a volume in which nobody can tell the chapters apart stays, and the reply is kept: %s",
  async (_, rest, last, answers) => {
    const outline = outlineOfFive.replace(/追兵|渡口/g, "翻墙").replace("### 第5章", "## 第二卷 落\n\n### 第5章");
    const reply = `## 第一卷 起\n### 翻墙\n他没有翻墙。${rest}`;
    const book = await openBookAtWork({ files: { "outline.md": outline }, replies: [reply], answers });
    await reviseProjectDoc(book.context, book.openCandidates, "outline", "没人翻墙，也没人走");
    expect(book.read("outline.md")?.trimEnd()).toBe(outline.replace("梗概5。", last).trimEnd());
    const [file = ""] = book.leftovers();
    expect(book.leftovers().map(book.read)).toEqual([reply]);
    expect(book.told()[0]).toBe(
      `「第一卷 起」里有几章同名或没有标题，看不出 AI 改的是哪一章，所以没有改动；请先给这几章起不同的标题再改，AI 的回复原样保存到 雨夜/${file}。`,
    );
  },
);

test("the outline is sent by the numbers that its chapters have now", async () => {
  const outline = BOOK["outline.md"].replace("### 第2章", "### 渡口\n\n船没来。\n\n### 第2章");
  const book = await openBookAtWork({ files: { "outline.md": outline }, replies: [{ status: 401 }] });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "第4章改成走水路");
  expect(book.requests[0]?.body.messages[1].content).toMatch(
    /### 第2章 渡口[\s\S]*### 第3章 追兵[\s\S]*### 第4章 翻墙/,
  );
});

test("what the author noted in his outline stays when a volume is revised", async () => {
  const outline =
    "# 雨夜\n\n> 每卷十章，别超。\n\n## 第一卷 起\n\n这一卷要写得冷。\n\n卷走向：逃。\n\n### 第1章 开端 <!-- cid:aaaaaaaa -->\n\n林舟进城。\n\n## 第二卷 承\n\n- 记得写雪\n\n### 第2章 追兵 <!-- cid:bbbbbbbb -->\n\n城门落锁。\n\n### 第3章 翻墙 <!-- cid:cccccccc -->\n\n翻墙而出。\n";
  const book = await openBookAtWork({
    files: { "outline.md": outline },
    replies: ["## 第一卷 起\n卷走向：追。\n### 开端\n林舟出城。"],
    answers: ["accept"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "第一卷改成追");
  expect(book.read("outline.md")?.trimEnd()).toBe(
    outline.replace("走向：逃", "走向：追").replace("林舟进城", "林舟出城").trimEnd(),
  );
});

test("a volume takes its new name, and keeps what the author noted in it", async () => {
  const outline = BOOK["outline.md"].replace("## 第一卷 起\n", "## 第一卷 起\n\n这一卷要写得冷。\n");
  const chapters = "### 开端\n梗概：林舟进城。\n### 追兵\n梗概：城门落锁。\n### 翻墙\n梗概：翻墙而出。";
  const book = await openBookAtWork({
    files: { "outline.md": outline },
    replies: [`## 第一卷 夜奔\n${chapters}\n\n修改说明：\n1. 改了卷名`],
    answers: ["accept"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "第一卷改名叫夜奔");
  expect(book.read("outline.md")?.trimEnd()).toBe(outline.replace("第一卷 起", "第一卷 夜奔").trimEnd());
});

test("a volume under a new name keeps what the reply doesn't write down", async () => {
  const book = await openBookAtWork({
    files: { "outline.md": outlineOfFive },
    replies: ["## 第一卷 夜奔\n### 开端（不变）\n### 追兵（不变）\n### 翻墙\n他没有翻墙。"],
    answers: ["留着", "accept"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "卷名换成夜奔，第三章不翻墙");
  const revised = outlineOfFive.replace("第一卷 起", "第一卷 夜奔").replace("梗概3。", "他没有翻墙。");
  expect(book.read("outline.md")?.trimEnd()).toBe(revised.trimEnd());
});

test.each([true, false])("chapters of one title keep their texts when another one moves, ids: %s", async (hasIds) => {
  const chapter = (title: string, id: string) => `### ${title}${hasIds ? ` <!-- cid:${id.repeat(8)} -->` : ""}\n`;
  const first = chapter("夜", "a") + chapter("交易", "b") + chapter("夜", "c");
  const book = await openBookAtWork({
    files: { "outline.md": `## 第一卷 起\n${first}## 第二卷 落\n${chapter("夜", "d")}他走了。\n` },
    replies: ["## 第一卷 起\n### 夜\n进城。\n### 夜\n出城。\n### 交易\n换马。\n## 第二卷 落\n### 夜\n他走了。"],
    answers: ["accept", "继续"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "交易放到最后");
  expect(Object.values(textsByChapter(book.store))).toEqual(["正文一", "正文三", "正文二", ""]);
});

test.each([
  ["a volume without chapters", "## 第一卷 起\n本卷走向：乱。"],
  ["chat", "好的，大纲已经改好了。"],
])("an outline is left alone by %s", async (_, reply) => {
  const book = await openBookAtWork({ replies: [reply] });
  const before = book.read("outline.md");
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "改走向");
  expect(book.read("outline.md")).toBe(before);
  expect(book.told()).toEqual([`AI 返回的大纲未能解析出章节，未写入；原样保存到 雨夜/${book.leftovers()[0]}。`]);
  expect(book.leftovers()).toHaveLength(1);
});

test("of an outline too long for the model only the volume in question is sent", async () => {
  const outline = `# 雨夜\n\n## 第一卷 起\n\n### 开端\n${"雨还在下。".repeat(25_000)}\n\n## 第二卷 落\n\n### 出城\n他走了。\n`;
  const book = await openBookAtWork({
    files: { "outline.md": outline },
    replies: ["## 第1卷 起\n### 开端\n天晴了。\n\n## 第二卷 落\n### 出城\n他没有走。"],
    answers: ["accept", "继续"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "第二卷改成他没走");
  const request = book.requests[0]?.body.messages[1].content ?? "";
  expect([request.includes("雨还在下。"), request.includes("他走了。")]).toEqual([false, true]);
  expect(book.read("outline.md")).toMatch(/雨还在下。[\s\S]*他没有走。/);
});

test("an instruction for the whole of such an outline is for the volume that the author picks", async () => {
  const outline = `# 雨夜\n\n## 第一卷 起\n\n### 开端\n${"雨还在下。".repeat(25_000)}\n\n## 第二卷 落\n\n### 出城\n他走了。\n`;
  const book = await openBookAtWork({
    files: { "outline.md": outline },
    replies: ["## 第二卷 落\n### 出城\n他没有走。"],
    answers: ["第二卷 落", "accept", "继续", "第一卷 起"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "节奏收紧");
  expect(book.read("outline.md")).toMatch(/雨还在下。[\s\S]*他没有走。/);
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "节奏收紧");
  expect(book.requests).toHaveLength(1);
  expect(book.told().at(-1)).toMatch(/^这次要改的卷太长，AI 一次读不完，大纲未改动。/);
});

test("an outline that broke off is finished first, as long as the author wants it", async () => {
  const replies = [{ text: "## 第一卷 起\n### 开端\n### 追", finishReason: "length" }, "兵\n### 翻墙"];
  const book = await openBookAtWork({ replies, answers: ["接着写", "reject"] });
  await reviseProjectDoc(book.context, book.openCandidates, "outline", "改");
  expect(book.author.questions[1]?.diff?.modified).toContain("### 第2章 追兵");
  expect(book.told()).toEqual(["已放弃本次修改，旧大纲保持不变。"]);
});

test("a revised chapter asks before it takes the place of what the author wrote meanwhile", async () => {
  const book = await openBookAtWork({
    replies: [{ text: "```\n新的一章。\n```", finishReason: "length" }],
    settings: { autoContinueOnTruncate: false },
    answers: [
      async () => {
        await saveGeneratedChapter(book.project, 2, "追兵", "他自己写的。");
        return "仍要写入";
      },
      "放弃",
    ],
  });
  await reviseChapter(book.context, book.openCandidates, idle, 0, "重写", "bbbbbbbb");
  expect(book.author.questions.map(({ text }) => text.slice(0, 12))).toEqual([
    "第2章的修改稿达到输出上",
    "第2章在你确认期间被改动",
  ]);
  expect(book.read("chapters/002-追兵.md")).toContain("他自己写的。");
  expect(book.told()).toEqual(["已放弃本次修改，你的改动保持不变。"]);
  expect(book.leftovers()).toEqual(["pending-AI 修改 · 第2章 追兵.raw.md"]);
});

test.each([
  [
    "a chapter that is gone, though its number isn't",
    2,
    "zzzzzzzz",
    "大纲里找不到这一章（可能已被删除或合并），请刷新工作台后重试。",
  ],
  ["no wish", 2, undefined, "请先填写修改要求。"],
])("no chapter is revised: %s", async (_, index, id, told) => {
  const book = await openBookAtWork();
  await reviseChapter(book.context, book.openCandidates, idle, index, id ? "重写" : "  ", id);
  expect(book.told()).toEqual([told]);
  expect(book.requests).toEqual([]);
});

test("of a cast too long for the model only the people named are sent, and nobody else changes", async () => {
  const card = (name: string) => `## ${name}\n\n- 身份：${"守灯。".repeat(15_000)}\n`;
  const characters = `# 人物设定\n\n## 人物总览\n\n- 林舟：主角\n- 沈清：医女\n- 周九：船夫\n\n${card("林舟")}\n${card("沈清")}\n${card("周九")}`;
  const book = await openBookAtWork({
    files: { "characters.md": characters },
    replies: ["## 更新：沈清\n- 身份：医女\n\n## 更新：林舟\n- 身份：不知道\n\n## 移除：周九"],
    answers: ["仍要写入"],
  });
  await reviseProjectDoc(book.context, book.openCandidates, "characters", "都写得冷一些");
  expect(book.told()).toEqual([
    "人物设定太长，AI 一次读不完，这次没有改动。请在修改要求里写出要改的人物名，一次少点几个。",
  ]);
  await reviseProjectDoc(book.context, book.openCandidates, "characters", "沈清写得冷一些");
  expect(book.read("characters.md")).toBe(characters.replace(card("沈清"), "## 沈清\n\n- 身份：医女\n"));
});

test("a long document is slimmed to what the author can pay for", async () => {
  const characters = `# 人物设定\n\n## 林舟\n${"守".repeat(1990)}\n`;
  const book = await openBookAtWork({
    files: { "characters.md": characters },
    replies: ["## 更新：林舟\n守夜人。"],
    answers: [({ choices = [] }) => choices[0], ({ value = "" }) => `${value} 左右`, "仍要写入"],
  });
  await slimCanon(book.context, book.openCandidates);
  const request = book.requests[0]?.body.messages[1].content ?? "";
  expect(request.split("## 作者的修改要求\n")[1]).toMatch(/^把这份人物设定压缩到约 \d{4} token（当前约 \d{4} token）/);
  expect(book.read("characters.md")).toContain("守夜人。");
  await slimCanon(book.context, book.openCandidates);
  expect(book.told().at(-1)).toBe("人物设定与世界观都已很精简，无需瘦身。");
});

test("a document that no reply can hold is slimmed section by section, the longest first", async () => {
  const card = (name: string, length: number) => `## ${name}\n\n- 身份：${"守".repeat(length)}\n`;
  const characters = `# 人物设定\n\n${card("林舟", 15_000)}\n${card("沈清", 10_000)}\n${card("周九", 10_000)}`;
  const book = await openBookAtWork({
    files: { "characters.md": characters },
    replies: ["## 更新：沈清\n- 身份：医女\n\n## 更新：林舟\n- 身份：不知道"],
    answers: [({ choices = [] }) => choices[0], ({ value = "" }) => value, "仍要写入"],
  });
  await slimCanon(book.context, book.openCandidates);
  const request = book.requests[0]?.body.messages[1].content ?? "";
  expect(request.split("## 作者的修改要求\n")[1]).toMatch(/^把给出的 1 个小节压缩到约 \d+ token/);
  expect(book.read("characters.md")).toBe(characters.replace(card("沈清", 10_000), "## 沈清\n\n- 身份：医女\n"));
});

test("a revision that comes without the author's indent shows only what it has changed", async () => {
  const text = "　　天黑了。\n　　他走了。\n　　雨停了。\n　　灯灭了。";
  const book = await openBookAtWork({ replies: ["天黑了。\n\n他没有走。\n\n雨停了。\n\n灯灭了。"], choices: [0] });
  await saveGeneratedChapter(book.project, 2, "追兵", text);
  await reviseChapter(book.context, book.openCandidates, idle, 2, "收紧");
  expect(book.compared).toEqual([text.replace("他走了", "他没有走")]);
});

test("a chapter whose author indents by hand keeps the indent of its first paragraph", async () => {
  const book = await openBookAtWork({ replies: ["　　夜深了。\n　　他没有走。"], choices: [0] });
  await saveGeneratedChapter(book.project, 2, "追兵", "　　天黑了。\n　　他走了。");
  await reviseChapter(book.context, book.openCandidates, idle, 2, "收紧");
  expect(book.read("chapters/002-追兵.md")).toContain("\n　　夜深了。\n　　他没有走。");
  // Its notes take a request of their own, and the workbench rests meanwhile.
  expect(book.author.progress).toContain("正在给第2章记账…");
});

test("a revised chapter is compared as it will be saved, without what the model says around it", async () => {
  const reply =
    "好的，以下是修改后的完整章节：\n\n```\n雨停了。\n　　他站了一夜。\n```\n\n修改说明：\n- 把「很久」改得具体了。";
  const book = await openBookAtWork({ replies: [reply] });
  await saveGeneratedChapter(book.project, 2, "追兵", "　　雨停了。\n　　他站了很久。");
  await reviseChapter(book.context, book.openCandidates, idle, 2, "具体些");
  expect(book.compared).toEqual(["　　雨停了。\n　　他站了一夜。"]);
  expect(book.read("chapters/002-追兵.md")).toMatch(/-->\n　　雨停了。\n　　他站了一夜。\s*$/);
});

test("a chapter that no reply can hold isn't sent", async () => {
  const book = await openBookAtWork({ settings: { autoContinueOnTruncate: false, maxOutputTokens: 1000 } });
  await saveGeneratedChapter(book.project, 2, "追兵", "夜".repeat(1001));
  await reviseChapter(book.context, book.openCandidates, idle, 2, "收紧");
  expect(book.told().at(-1)).toBe("第2章太长，AI 一次写不完整章，正文没有改动。请在正文里选中要改的段落，一段段改写。");
  expect(book.requests).toEqual([]);
});

test("nothing is lost of a chapter whose last quarter a revision only mentions", async () => {
  const lines = ["雨下了一夜。", "林舟站在墙下。", "街角贴着画像。", "瘦马拴在客栈门口。"];
  const whole = `<!-- cid:bbbbbbbb -->\n${lines.join("\n\n")}\n`;
  const book = await openBookAtWork({
    files: { "chapters/002-追兵.md": whole },
    replies: [[...lines.slice(0, 3).with(0, "雨停了。"), "（其余段落保持不变）"].join("\n\n")],
    answers: ["返回修改（先不存）"],
  });
  await reviseChapter(book.context, book.openCandidates, idle, 2, "雨要停");
  expect(book.author.unused).toBe(0);
  expect(book.read("chapters/002-追兵.md")).toBe(whole);
  const [kept = ""] = book.leftovers();
  expect(book.told()).toEqual([`已放弃写入，第2章保持不变；修改稿原样保存到 雨夜/${kept}，可核对后手动粘贴。`]);
});

test.each([
  "（其余段落保持不变）",
  "其余部分不变。",
  "（以上为修改后的第一段，其余段落保持不变，可直接替换）",
  "本章没有错别字，无需修改。",
  "1. 开头可以再紧一点。",
])("a chapter of which the model gives a part asks before it takes the whole one's place: %s", async (remark) => {
  const whole = "<!-- cid:bbbbbbbb -->\n　　雨下了一夜。\n\n　　他站在墙下。\n\n　　没有人来开门。\n\n　　天快亮了。\n";
  const book = await openBookAtWork({
    files: { "chapters/002-追兵.md": whole },
    replies: [`雨停了。\n\n${remark}`],
    answers: ["返回修改（先不存）"],
  });
  await reviseChapter(book.context, book.openCandidates, idle, 2, "雨要停");
  expect(book.author.questions[0]?.text).toMatch(/命中 1 处[\s\S]*占位/);
  expect(book.read("chapters/002-追兵.md")).toBe(whole);
});

test("the other versions wait beside the book while he mends the adopted one in the editor", async () => {
  registerChapterDraftSender(async () => true);
  onTestFinished(() => registerChapterDraftSender(async () => false));
  const book = await openBookAtWork({
    settings: { candidateCount: 2 },
    replies: ["雨停了。\n\n他没有", "雨停了。\n\n他没有"],
    answers: ["返回修改（先不存）"],
  });
  await saveGeneratedChapter(book.project, 2, "追兵", "雨下了一夜。\n\n他没有走。");
  const openCandidates: typeof book.openCandidates = (request) => {
    const panel = book.openCandidates(request);
    const waitForChoice: typeof panel.waitForChoice = async (rerun) => {
      const choice = await panel.waitForChoice(rerun);
      await expect.poll(() => book.compared).toHaveLength(2);
      return choice;
    };
    return changedPanel(panel, { waitForChoice });
  };
  await reviseChapter(book.context, openCandidates, idle, 2, "雨要停");
  expect(book.leftovers()).toEqual([expect.stringContaining("（候选 2）")]);
});
