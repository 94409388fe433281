import { describe, expect, test, vi } from "vitest";
import { type BookAtWork, openBookAtWork, type WorkOptions } from "../../../testing/book-at-work.ts";
import { ROOT } from "../../../testing/written-book.ts";
import { storylineTemplate } from "../../project/bible/storyline.ts";
import { applyStructureOp } from "../../project/restructure/structure-commands.ts";
import { extractLedger } from "./extract-ledgers.ts";
import { generateSynopsis } from "./generate-storyline.ts";
import { generateWorld } from "./generate-world.ts";

const PREMISE = "# 创作要求\n\n## 一句话简介\n\n逃出城的人\n\n## 题材\n\n玄幻\n";
const openBook = ({ files, ...options }: WorkOptions) =>
  openBookAtWork({ ...options, files: { "premise.md": PREMISE, ...files } });
const request = ({ requests }: BookAtWork, at = 0): string => requests[at]?.body.messages[1].content;

test("the world is written in the sections that the author gave it", async () => {
  const files = { "world.md": "# 世界观设定\n\n## 灯\n\n## 河\n" };
  const book = await openBook({ files, replies: ["```markdown\n## 灯\n长明\n## 河\n向西\n```"], answers: ["accept"] });
  await generateWorld(book.context, { inspiration: "多写水" });
  expect(book.requests[0]?.body.messages[0].content).toContain("按 `## 灯`、`## 河` 组织");
  expect(request(book)).toContain("多写水");
  expect(book.read("world.md")).toBe("# 世界观设定\n\n## 灯\n长明\n## 河\n向西");
  expect(book.told()).toEqual(["世界观设定已更新。"]);
});

test("the settings of a written book are drawn from its chapters", async () => {
  const long = Array.from({ length: 30 }, (_, i) => [
    `chapters/${String(i + 4).padStart(3, "0")}-夜.md`,
    "雨".repeat(2900),
  ]);
  const files = { ...Object.fromEntries(long), "timeline.md": "## 登岛\n- 章：2\n- 事件：他上了岛\n" };
  const book = await openBook({ files, replies: ["## 地理\n岛"], answers: ["accept"] });
  await generateWorld(book.context);
  expect(request(book)).toContain("这本书已经写了 33 章，下面是其中");
  expect(request(book)).toContain("## 第1章 开端\n\n正文一");
  expect(request(book)).toContain("## 第33章 夜\n\n雨");
  expect(request(book)).toContain("- 第2章 追兵：他上了岛");
  expect(request(book).length).toBeLessThan(30_000);
});

describe("the story line", () => {
  const none = { "synopsis.md": undefined };

  test("is first chosen among three directions", async () => {
    const replies = ["甲", "乙", "丙"].map((text) => `好的，以下是故事主线：\n\n## **主线梗概**\n\n${text}`);
    const book = await openBook({ files: none, replies, choices: [1] });
    await generateSynopsis(book.context, {}, book.openCandidates);
    expect(book.compared[0]).toMatch(/^## 主线梗概\n/);
    expect(request(book)).toMatch(/以「(?:对抗|揭秘|关系)」为主驱动/);
    expect(book.read("synopsis.md")).toMatch(/^## 主线梗概\n\n[甲乙丙]$/);
    expect(book.told()).toEqual(["故事主线已更新（已采用三个候选方向之一）。"]);
  });

  test.each([
    ["an untouched form is no text", "", ""],
    ["his note above the form is", "马是谁的？\n\n", "马是谁的？"],
  ])("the directions are compared with what the author has: %s", async (_, note, shown) => {
    const files = { "synopsis.md": note + storylineTemplate() };
    const book = await openBook({ files, replies: ["好的", "好的", "好的"] });
    const openPanel = vi.fn(book.openCandidates);
    await generateSynopsis(book.context, {}, openPanel);
    expect(openPanel.mock.calls[0]?.[0].original.slice(0, 5)).toBe(shown);
  });

  test("isn't replaced by a candidate without a main line", async () => {
    const book = await openBook({ files: none, replies: ["好的", "好的", "好的"] });
    await generateSynopsis(book.context, {}, book.openCandidates);
    expect(book.read("synopsis.md")).toBeUndefined();
    expect(book.told()[0]).toMatch(/^采用的候选稿缺少「主线梗概」，已原样保存到 /);
  });

  test("is compared with the one that is there", async () => {
    const book = await openBook({ replies: ["## 主线梗概\n\n新"], answers: ["accept"] });
    await generateSynopsis(book.context, {}, book.openCandidates);
    expect(book.read("synopsis.md")).toBe("# 故事主线\n\n## 主线梗概\n\n新");
  });
});

describe("ledgers out of the chapters", () => {
  const names = Array.from({ length: 17 }, (_, i) => `chapters/${String(i + 4).padStart(3, "0")}-夜.md`);
  const chapters = Object.fromEntries(names.map((name) => [name, `${"雨".repeat(2900)}\n`]));
  const noteOf = (text: string) => /^（正文较多.*）$/m.exec(text)?.[0];
  const event = (chapter: number) => `## 事${chapter}\n- 章：${chapter}\n`;

  test("go on behind the chapters that they know, in the order in which they were named", async () => {
    const known = [1, 2, 3, 8].map(event).join("\n");
    const files = { ...chapters, "timeline.md": known };
    const book = await openBook({ files, answers: ["继续覆盖", "accept", "accept"] });
    book.provider.answer([`${known}\n${event(9)}`, "## 林舟\n- 类型：人物"]);
    await extractLedger(book.context, { ledgerTargets: ["timeline", "entities", "timeline"] });
    expect(noteOf(request(book))).toBe("（正文较多，已截取第 9~16 章，共 20 章；后续章节可再次提取并合并）");
    expect(request(book).match(/^## 第\d+章/gm)).toHaveLength(8);
    expect(noteOf(request(book, 1))).toMatch(/^（正文较多，已截取前 11 章，共 20 章；/);
    expect(book.told()).toEqual([
      "故事内时间线已生成。正文较多，本次读了第 9~16 章（共 20 章），再次提取会接着读。",
      "实体词表已生成。正文较多，本次读了前 11 章（共 20 章），再次提取会接着读。",
    ]);
    expect(book.read("timeline.md")).toContain("## 事9\n- 章：9\n- 时间：\n");
  });

  test("go on behind chapters that held no new name", async () => {
    const entities = "## 林舟\n- 类型：人物\n- 首现章：1";
    const answers = ["accept", "继续覆盖", "accept"];
    const book = await openBook({ files: chapters, replies: [entities, entities], answers });
    await extractLedger(book.context, { ledgerTargets: ["entities"] });
    await extractLedger(book.context, { ledgerTargets: ["entities"] });
    expect(noteOf(request(book, 1))).toMatch(/^（正文较多，已截取第 12~19 章/);
  });

  test("go on at the same chapter when one before it is gone", async () => {
    const numbers = Array.from({ length: 20 }, (_, at) => at + 1);
    const marker = (number: number) => `<!-- cid:chapter${number.toString(36)} -->`;
    const book = await openBook({
      files: {
        "outline.md": `## 卷\n${numbers.map((number) => `### 第${number}章 夜${number} ${marker(number)}\n`).join("")}`,
        "chapters/001-开端.md": undefined,
        "chapters/002-追兵.md": undefined,
        "chapters/003-翻墙.md": undefined,
        ...Object.fromEntries(
          numbers.map((number) => [
            `chapters/${String(number).padStart(3, "0")}-夜${number}.md`,
            `${marker(number)}\n${"雨".repeat(2900)}\n`,
          ]),
        ),
      },
      replies: () => "## 林舟\n- 类型：人物\n- 首现章：1",
      answers: ["accept", "移入回收目录并删除卡片", "继续", "继续覆盖", "accept"],
    });
    await extractLedger(book.context, { ledgerTargets: ["entities"] });
    const next = numbers.find((number) => !request(book).includes(`夜${number}\n`));
    await applyStructureOp(book.context, book.project, { kind: "remove", id: "chapter3" });
    await extractLedger(book.context, { ledgerTargets: ["entities"] });
    expect(/^## 第\d+章 夜\d+$/m.exec(request(book, 1))?.[0]).toBe(`## 第${(next ?? 0) - 1}章 夜${next}`);
  });

  test("aren't read anew once all chapters have been", async () => {
    const entities = "## 林舟\n- 类型：人物\n- 首现章：1";
    const answers = ["accept", "继续覆盖", "accept", "继续覆盖", "accept"];
    const book = await openBook({ files: chapters, replies: () => entities, answers });
    for (let time = 0; time < 4; time++) await extractLedger(book.context, { ledgerTargets: ["entities"] });
    expect(book.requests).toHaveLength(3);
    expect(book.told().slice(1)).toEqual([
      "实体词表已生成。正文较多，本次读了第 12~19 章（共 20 章），再次提取会接着读。",
      "实体词表已生成。正文较多，本次读了第 20~20 章（共 20 章）。",
      "没有新章节可读：实体词表已记到第 20 章。",
    ]);
  });

  test("begin with the first chapter, though new ones are in them already", async () => {
    const files = {
      ...chapters,
      ...Object.fromEntries([31, 32].map((number) => [`chapters/0${number}-夜.md`, "雨"])),
      "entities.md": "## 苏瑶\n- 类型：人物\n- 首现章：31\n",
    };
    const book = await openBook({ files, answers: [undefined] });
    await extractLedger(book.context, { ledgerTargets: ["entities"] });
    book.author.expect("继续覆盖", "accept");
    book.provider.answer(["## 苏瑶\n- 类型：人物"]);
    await extractLedger(book.context, { ledgerTargets: ["entities"] });
    expect(noteOf(request(book))).toMatch(/^（正文较多，已截取前 11 章/);
  });

  test.each(["（现有条目保持不变）\n\n", "# 实体词表\n\n"])(
    "keep the entries that a reply passes over: %j",
    async (opening) => {
      const text = "# 实体词表\n\n## 林舟\n- 类型：人物\n- 状态：存活\n";
      const added = "## 渡口\n- 类型：地点";
      const replies = [opening + added];
      const book = await openBook({ files: { "entities.md": text }, replies, answers: ["继续覆盖", "accept"] });
      await extractLedger(book.context, { ledgerTargets: ["entities"] });
      expect(book.read("entities.md")).toBe(`${text}\n${added}`);
    },
  );

  test.each([
    ["去掉", "林舟 韩七 船家 沈青 周九 渡口"],
    [undefined, "那个人 林舟 韩七 船家 沈青 周九 渡口"],
  ])("lose what a new list of the whole book lacks if the author lets it go: %s", async (answer, names) => {
    const entry = (name: string, chapter: number | "") => `## ${name}\n- 类型：人物\n- 首现章：${chapter}\n`;
    const known = [entry("那个人", 1), entry("林舟", 1), entry("韩七", 2), entry("船家", 3), entry("沈青", "")].join(
      "\n",
    );
    const replies = [[entry("林舟", 1), entry("韩七", 2), entry("渡口", 2)].join("\n")];
    const book = await openBook({ files: { "entities.md": known }, replies, answers: ["继续覆盖"] });
    const addAnother = async () => {
      await book.store.writeFile(`${ROOT}/entities.md`, `${known}\n${entry("周九", 1)}`);
      return answer;
    };
    book.author.expect(addAnother, "accept", "accept");
    await extractLedger(book.context, { ledgerTargets: ["entities"] });
    expect(book.author.questions[1]?.text).toBe("AI 的新内容里没有「那个人」。要留着，还是去掉？");
    expect(book.project.entities.map(({ title }) => title).join(" ")).toBe(names);
  });

  test("learn who has died, also when they are too long to be written anew", async () => {
    const known = Array.from(
      { length: 400 },
      (_, i) => `## 船工${i}\n- 类型：人物\n- 状态：存活\n- 首现章：1\n- 死亡章：\n`,
    );
    const text = known.join("\n");
    const dead = "## 船工7\n- 状态：死亡\n- 死亡章：12";
    const book = await openBook({ files: { "entities.md": text }, replies: [dead], answers: ["accept"] });
    await extractLedger(book.context, { ledgerTargets: ["entities"] });
    const changed = known[7]?.replace("存活", "死亡").replace("死亡章：", "死亡章：12") ?? "";
    expect(book.read("entities.md")).toBe(text.replace(known[7] ?? "", changed));
  });

  test("let nobody die again in a chapter after which he came back", async () => {
    const back = (name: string, chapter: number) =>
      `## ${name}\n- 类型：人物\n- 状态：存活\n- 首现章：1\n- 死亡章：${chapter}，已归来`;
    const dead = (name: string, chapter: number) =>
      `## ${name}\n- 类型：人物\n- 状态：死亡\n- 首现章：1\n- 死亡章：${chapter}`;
    const book = await openBook({
      files: { "entities.md": [back("韩七", 2), back("周安", 2), back("沈青", 1)].join("\n\n") },
      replies: [[dead("韩七", 2), back("周安", 2), dead("沈青", 3)].join("\n\n")],
      answers: ["继续覆盖", "accept"],
    });
    await extractLedger(book.context, { ledgerTargets: ["entities"] });
    expect(book.read("entities.md")).toBe([back("韩七", 2), back("周安", 2), dead("沈青", 3)].join("\n\n"));
  });

  test("of clues tell what the written chapters made of them", async () => {
    const book = await openBook({
      replies: ["## 伏笔：玉佩\n- 状态：回收\n- 埋设章：1\n- 回收章：3"],
      answers: ["继续覆盖", "accept"],
    });
    await extractLedger(book.context, { ledgerTargets: ["foreshadowing"] });
    expect(request(book)).toContain("## 已写各章提要\n- 第1章 开端：进城。\n- 第3章 翻墙：出城。\n");
    expect(book.project.foreshadow).toMatchObject([{ title: "玉佩", status: "回收", plantedAt: 1, resolvedAt: 3 }]);
  });

  test("of clues take the words that models have for their status", async () => {
    const written = ["已埋设", "未埋设", "待回收", "部分回收", "已回收（第3章）"];
    const reply = written.map((status, i) => `## 伏笔：甲${i}\n- **状态：** ${status}`).join("\n\n");
    const book = await openBook({ replies: [reply], answers: ["继续覆盖", "accept"] });
    await extractLedger(book.context, { ledgerTargets: ["foreshadowing"] });
    expect(book.project.foreshadow.map(({ status }) => status)).toEqual(["埋设", "埋设", "埋设", "铺垫", "回收"]);
  });

  test("have labels that can be read, whatever the model made of them", async () => {
    const reply =
      "好的：\n\n## **林舟**\n- **类型**：人物\n- **别名：** 阿舟\n\n## 韩七\n- 类型：人物\n- 别名：无\n- 死亡章：（暂无）";
    const book = await openBook({ replies: [reply], answers: ["accept"] });
    await extractLedger(book.context, { ledgerTargets: ["entities"] });
    expect(book.project.entities).toMatchObject([
      { title: "林舟", type: "人物", aliases: ["阿舟"] },
      { title: "韩七", type: "人物", aliases: [] },
    ]);
    expect(book.read("entities.md")).toMatch(/^## 林舟\n/);
  });

  test("of a long book stay as they are, and get what is new", async () => {
    const known = Array.from({ length: 300 }, (_, i) => `${event(i % 8)}- 事件：${"雨".repeat(20)}${i}\n`)
      .map((text, i) => text.replace("## 事", `## 旧${i}事`))
      .join("\n");
    const book = await openBook({ files: { ...chapters, "timeline.md": known }, answers: ["accept", "accept"] });
    const another = event(10).replace("## 事10", "## 旧3事3");
    book.provider.answer([`好的：\n\n${event(9)}\n${another}`, "好的。"]);
    await extractLedger(book.context, { ledgerTargets: ["timeline"] });
    expect(request(book).length).toBeLessThan(40_000);
    expect(request(book)).toContain("## 旧299事");
    expect(request(book)).not.toContain("## 旧0事");
    const text = book.read("timeline.md") ?? "";
    expect(text.startsWith(known)).toBe(true);
    expect(text.slice(known.length)).toMatch(/^\n## 事9\n- 章：9\n[\s\S]*\n## 旧3事3（第10章）\n- 章：10\n/);
    expect(book.told()[0]).toMatch(/^故事内时间线已记到第 15 章。/);

    await extractLedger(book.context, { ledgerTargets: ["timeline"] });
    expect(book.read("timeline.md")).toBe(text);
    expect(book.told().at(-1)).toMatch(/^生成的时间线不合规（没有解析出任何事件），/);
  });

  test("keep what the author has added to them", async () => {
    const fields = "- 章：1\n- 时间：初三\n- 间隔：\n- 季节：\n- 地点：桥头\n- 人物：\n- 事件：灯变青\n";
    const known = `# 故事内时间线\n\n## 灯\n${fields}- 天气：大风\n\n别忘了那把伞。\n`;
    const replies = [`## 灯\n${fields.replace("桥头", "码头")}`];
    const book = await openBook({ files: { "timeline.md": known }, replies, answers: ["继续覆盖", "accept"] });
    await extractLedger(book.context, { ledgerTargets: ["timeline"] });
    expect(book.read("timeline.md")).toBe(known.replace("桥头", "码头"));
  });

  test("aren't replaced by a reply that was cut off", async () => {
    const known = [1, 2, 3].map(event).join("\n");
    const book = await openBook({
      files: { "timeline.md": known },
      settings: { autoContinueOnTruncate: false },
      replies: [{ text: event(1), finishReason: "length" }],
      answers: ["继续覆盖"],
    });
    await extractLedger(book.context, { ledgerTargets: ["timeline"] });
    expect(book.read("timeline.md")).toBe(known);
    expect(book.told()[0]).toMatch(/^生成的时间线不合规（输出不完整），原始输出已存为 /);
    expect(book.leftovers().map(book.read)).toEqual([event(1)]);
  });

  test("stay, and are read through, when a reply finds nothing new", async () => {
    const known = "# 实体词表\n\n## 林舟\n- 类型：人物\n- 首现章：1\n";
    const replies = ["经核对，现有词表已完整，无需新增。"];
    const book = await openBook({ files: { ...chapters, "entities.md": known }, replies, answers: ["继续覆盖"] });
    await extractLedger(book.context, { ledgerTargets: ["entities"] });
    expect(book.read("entities.md")).toBe(known);
    expect(book.told()).toEqual(["「提取实体词表」：AI 认为现有内容无需修改，已保持不变。"]);
    expect(book.leftovers()).toEqual([]);
    expect(book.project.meta.ledgersReadThrough?.entities).toBeDefined();
  });

  test("keep a chapter that nobody can read out of the book", async () => {
    const book = await openBook({ replies: ["## 事\n- 章：开头"], answers: ["accept"] });
    await extractLedger(book.context, { ledgerTargets: ["timeline"] });
    expect(book.read("timeline.md")).toBeUndefined();
    expect(book.told()[0]).toContain("事件「事」的章「开头」不是正整数");
  });
});
