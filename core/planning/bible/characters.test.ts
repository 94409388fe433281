import { describe, expect, test } from "vitest";
import { type BookAtWork, openBookAtWork, type WorkOptions } from "../../../testing/book-at-work.ts";
import { charactersTemplate } from "../../project/bible/new-book-documents.ts";
import { generateCharacters, generateMissingCharacterCards, rosterLines } from "./generate-characters.ts";
import { regenerateCharacterCard } from "./regenerate-card.ts";

const PREMISE = "# 创作要求\n\n## 一句话简介\n\n逃出城的人\n";
const cast = (...names: string[]) =>
  `# 人物设定\n\n## 人物总览\n\n${names.map((name) => `- ${name}：配角`).join("\n")}\n`;

const openBook = ({ files, ...options }: WorkOptions) =>
  openBookAtWork({ ...options, files: { "premise.md": PREMISE, ...files } });
const card = (name: string, friend: string) =>
  `## ${name}\n\n守规矩。\n\n### 与其他人的关系\n- ${name} → ${friend}：友`;
const copies = ({ leftovers }: BookAtWork) => leftovers().filter((name) => name.startsWith("pending-"));

describe("missing cards", () => {
  test("are written one by one; a relation under an unknown name is asked for once more, then told", async () => {
    const book = await openBook({
      files: { "characters.md": cast("林青（阿青）", "苏瑶") },
      replies: [card("林青", "阿猛"), card("林青", "阿猛"), card("苏瑶", "阿青")],
      answers: ["accept"],
    });
    await generateMissingCharacterCards(book.context);
    expect(book.requests).toHaveLength(3);
    expect(book.requests[1]?.body.messages[1].content).toContain("清单外或称呼不一致的人名：阿猛。");
    expect(book.told()).toEqual([
      "以下人物的关系行有与清单不一致的称呼：林青（阿青）（阿猛）——关系图谱会出现额外节点，可用「AI 修改」统一称呼。",
      "人物设定已更新（2 张人物卡）。",
    ]);
    expect(book.read("characters.md")).toContain("\n## 林青（阿青）\n\n守规矩。");
    expect(copies(book)).toEqual([]);
  });

  test("that are finished outlive the page, and what the author saves meanwhile outlives them", async () => {
    const saved = `${cast("林青", "苏瑶")}\n## 掌柜\n\n话多。\n`;
    let midway: string | undefined;
    const book = await openBook({
      files: { "characters.md": cast("林青", "苏瑶") },
      answers: [
        async () => {
          await book.store.writeFile("雨夜/characters.md", saved);
          return "accept";
        },
        "accept",
      ],
    });
    book.provider.answer((_, index) => {
      if (index === 1) midway = book.read("pending-人物设定.raw.md");
      return index === 0 ? card("林青", "苏瑶") : card("苏瑶", "林青");
    });
    await generateMissingCharacterCards(book.context);
    expect(midway).toContain(card("林青", "苏瑶"));
    expect(book.read("characters.md")).toBe(`${saved}\n${card("林青", "苏瑶")}\n\n${card("苏瑶", "林青")}\n`);
    expect(copies(book)).toEqual([]);
  });

  test("that the page closed on are offered again, and only the others are paid for", async () => {
    const text = cast("林青", "苏瑶");
    const book = await openBook({
      files: { "characters.md": text, "pending-人物设定.raw.md": `${text}\n${card("林青", "苏瑶")}\n` },
      replies: [card("苏瑶", "林青")],
      answers: ["accept"],
    });
    await generateMissingCharacterCards(book.context);
    expect(book.requests).toHaveLength(1);
    expect(book.told()).toEqual([
      "上次写好的 1 张人物卡还没写进人物设定，先用这几张；想重写就点「重新生成」。",
      "人物设定已更新（2 张人物卡）。",
    ]);
    expect(book.read("characters.md")).toBe(`${text}\n${card("林青", "苏瑶")}\n\n${card("苏瑶", "林青")}\n`);
    expect(copies(book)).toEqual([]);
  });

  test("come as far as the author lets them", async () => {
    const book = await openBook({ files: { "characters.md": cast("甲一", "乙二", "丙三") }, answers: ["accept"] });
    book.provider.answer((_, index) => {
      if (index < 1) return card("甲一", "乙二");
      book.author.cancel();
      return { text: "", ending: "silence" };
    });
    await generateMissingCharacterCards(book.context);
    expect(book.told()).toEqual(["已取消，先生成的 1 张人物卡已写入。"]);
    expect(book.read("characters.md")).not.toContain("## 乙二");
  });

  test("of yesterday stay beside the book when he cancels today's at once", async () => {
    const files = { "characters.md": cast("甲一"), "pending-人物设定.raw.md": "昨天写完的人物" };
    const book = await openBook({ files });
    book.provider.answer(() => {
      book.author.cancel();
      return { text: "", ending: "silence" };
    });
    await generateMissingCharacterCards(book.context);
    expect(copies(book).map(book.read)).toEqual(["昨天写完的人物"]);
  });

  test("stay beside the book when they are cut off or can't be read", async () => {
    const book = await openBook({ files: { "characters.md": cast("甲一", "乙二") } });
    const unreadable = "## 乙二\n## 身份\n医女\n## 性格\n冷";
    const cut = { text: "## 甲一\n\n守规", finishReason: "length" };
    book.provider.answer([cut, { status: 402 }, unreadable]);
    await generateMissingCharacterCards(book.context);
    expect(book.told()).toEqual(["人物卡全部生成失败（甲一、乙二），人物设定未变。"]);
    expect(copies(book).map(book.read).sort()).toEqual([unreadable, "## 甲一\n\n守规"]);
  });

  test("ask for a key once, not for each person", async () => {
    const files = { "characters.md": cast("甲一", "乙二", "丙三", "丁四", "戊五") };
    const book = await openBook({ files, answers: [undefined] });
    book.secrets.clear();
    await generateMissingCharacterCards(book.context);
    expect(book.author.questions).toHaveLength(1);
    expect(book.told()).toEqual(["生成失败：未配置 API Key，请到设置页检查 API Key"]);
    expect(book.read("characters.md")).toBe(files["characters.md"]);
  });

  test("stop where the provider takes the key no longer, and the author learns why", async () => {
    const files = { "characters.md": cast("甲一", "乙二", "丙三") };
    const replies = [card("甲一", "乙二"), { status: 401 }];
    const book = await openBook({ files, replies, answers: ["accept"] });
    await generateMissingCharacterCards(book.context);
    expect(book.requests).toHaveLength(2);
    expect(book.told()).toEqual([
      expect.stringMatching(/^生成失败：.*Key/),
      expect.stringMatching(/^已写入 1 张人物卡；乙二、丙三 生成失败/),
    ]);
  });

  test("don't empty the card of somebody whose parts the model took for cards", async () => {
    const book = await openBook({
      files: { "characters.md": cast("林青") },
      replies: ["## 林青\n## 身份\n医女\n## 性格\n冷"],
    });
    await generateMissingCharacterCards(book.context);
    expect(book.told()).toEqual(["人物卡全部生成失败（林青），人物设定未变。"]);
  });
});

test("a new book's cast takes the place of the form of a card", async () => {
  const book = await openBook({
    files: { "characters.md": charactersTemplate() },
    replies: ["- 林青：医女（主角）", card("林青", "林青")],
    answers: ["accept", "accept"],
  });
  await generateCharacters(book.context);
  expect(book.told()).toEqual(["人物清单已生成，开始逐个人物生成设定卡。", "人物设定已更新（1 张人物卡）。"]);
  expect(book.read("characters.md")).toBe(
    `# 人物设定\n\n## 人物总览\n\n- 林青：医女（主角）\n\n${card("林青", "林青")}\n`,
  );
});

test("a cast that the model dressed up is a plain list, and its people get their cards", async () => {
  const list =
    "好的，清单如下：\n\n## 人物总览\n\n1. **林青**：医女（主角）\n2. **苏瑶：** 剑客\n\n需要的话我可以继续。";
  const dressed = (name: string) => `## **${name}**\n\n守规矩。\n\n### 与其他人的关系\n- **林青** ↔ **苏瑶**：友`;
  const book = await openBook({
    files: { "characters.md": charactersTemplate() },
    replies: [list, dressed("林青"), dressed("苏瑶")],
    answers: ["accept", "accept"],
  });
  await generateCharacters(book.context);
  expect(book.requests).toHaveLength(3);
  expect(book.read("characters.md")).toMatch(
    /^# 人物设定\n\n## 人物总览\n\n- 林青：医女（主角）\n- 苏瑶：剑客\n\n## 林青\n\n守规矩。/,
  );
});

test("an alias behind its label costs nobody his card", async () => {
  const book = await openBook({
    files: { "characters.md": charactersTemplate() },
    replies: ["- 林青（化名：阿青）：医女（主角）", card("林青", "阿青")],
    answers: ["accept", "accept"],
  });
  await generateCharacters(book.context);
  expect(book.requests).toHaveLength(2);
  expect(book.read("characters.md")).toContain("- 林青（阿青）：医女（主角）\n\n## 林青（阿青）\n\n守规矩。");
});

test("what stands below a person is told of him, and gets no card", async () => {
  const book = await openBook({
    files: { "characters.md": charactersTemplate() },
    replies: [
      "- 林舟：守祠人的儿子（主角）\n  - 性格：倔\n- 苏瑶：船家女（配角）",
      card("林舟", "苏瑶"),
      card("苏瑶", "林舟"),
    ],
    answers: ["accept", "accept"],
  });
  await generateCharacters(book.context);
  expect(book.requests).toHaveLength(3);
  expect(book.read("characters.md")).toContain(
    "- 林舟：守祠人的儿子；性格：倔（主角）\n- 苏瑶：船家女（配角）\n\n## 林舟\n",
  );
});

test.each([
  [
    "groups",
    "- 主角：\n  - 林舟：守祠人的儿子\n- **配角**\n  - 苏瑶：船家女\n  - 骆平：船夫",
    ["- 林舟：守祠人的儿子", "- 苏瑶：船家女", "- 骆平：船夫"],
  ],
  [
    "fields in place of a sentence",
    "1. **林舟**\n   - 身份：守祠人的儿子\n   - 性格：倔（其实心软）\n   - 档级：主角\n2. 姓名：苏瑶\n   - 定位：船家女",
    ["- 林舟：守祠人的儿子；性格：倔（其实心软）（主角）", "- 苏瑶：船家女"],
  ],
  [
    "fields on one level",
    "- 姓名：林舟\n- 身份：守祠人的儿子\n- 性格：倔\n\n- 姓名：苏瑶\n- 身份：船家女",
    ["- 林舟：守祠人的儿子；性格：倔", "- 苏瑶：船家女"],
  ],
  [
    "fields below a name with an alias",
    "- 林青（化名：阿青）\n  - 身份：医女\n  - 性格：冷",
    ["- 林青（阿青）：医女；性格：冷"],
  ],
  [
    "people below one another",
    "- 林舟：守祠人的儿子（主角）\n  - 林远山：他的二伯（反派）",
    ["- 林舟：守祠人的儿子（主角）", "- 林远山：他的二伯（反派）"],
  ],
  [
    "an overview with the cards behind it",
    "## 人物总览\n### 主角\n- 林青：医女（主角）\n### 配角\n- 苏瑶：剑客\n\n## 林青\n- 身份：医女\n- 性格：冷",
    ["- 林青：医女（主角）", "- 苏瑶：剑客"],
  ],
  [
    "names in bold, with their weight or above what is told of them",
    "- **林青**（主角）：医女\n- **苏瑶**\n  剑客（配角）",
    ["- 林青：医女（主角）", "- 苏瑶：剑客（配角）"],
  ],
  ["bold labels", "- **姓名**：白三\n  - **身份**：船夫", ["- 白三：船夫"]],
  ["a list with a card behind it", "- 林青：医女\n\n## 林青\n- 身份：医女", ["- 林青：医女"]],
  [
    "sections below its title",
    "## 人物总览\n\n## 主角\n- 林青：医女\n## 配角\n- 苏瑶：剑客",
    ["- 林青：医女", "- 苏瑶：剑客"],
  ],
])("a cast in %s", (_, reply, people) => expect(rosterLines(reply).split("\n")).toEqual(people));

test("a card that the author adds while the cast is written stays", async () => {
  const before = `${cast("林青")}\n## 林青\n\n医女。\n`;
  const added = "\n## 老周\n\n船夫。\n";
  const save = async () => {
    await book.store.writeFile("雨夜/characters.md", before + added);
    return "accept";
  };
  const book = await openBook({ files: { "characters.md": before }, replies: ["- 苏瑶：剑客"] });
  // Of the cards nothing is wanted here.
  book.author.expect("全部重新生成", save, "accept", undefined);
  book.provider.answer((_, index) => (index === 0 ? "- 苏瑶：剑客" : { status: 401 }));
  await generateCharacters(book.context);
  expect(book.read("characters.md")).toBe(before.replace("林青：配角", "苏瑶：剑客") + added);
});

test("cards of an older cast go only on the author's word", async () => {
  const files = { "characters.md": `${cast("林青")}\n## 老周\n\n船夫。\n` };
  const replies = ["- 苏瑶：剑客（主角）", card("苏瑶", "苏瑶")];
  const answers = ["全部重新生成", "accept", "accept", "移除后写入"];
  const book = await openBook({ files, replies, answers });
  await generateCharacters(book.context);
  expect(book.author.questions.at(-1)?.text).toMatch(/^检测到 1 张人物卡不在人物清单里（可能是旧名单的残留）：老周。/);
  expect(book.told().slice(1)).toEqual(["已移除不在人物清单里的残留卡：老周。", "人物设定已更新（1 张人物卡）。"]);
  expect(book.read("characters.md")).not.toContain("船夫");
});

describe("another version of one card", () => {
  const files = { "characters.md": `${cast("林青", "苏瑶")}\n## 林青\n\n旧。\n\n## 苏瑶\n\n剑客。\n` };

  test("takes the place of the old one", async () => {
    const book = await openBook({ files, replies: [card("林青", "苏瑶")], answers: ["林青", "改成复仇"] });
    await regenerateCharacterCard(book.context, book.openCandidates);
    expect(book.requests[0]?.body.messages[1].content).toContain("改成复仇");
    expect(book.read("characters.md")).toBe(files["characters.md"].replace("## 林青\n\n旧。", card("林青", "苏瑶")));
    expect(book.told()).toEqual(["人物卡「林青」已更新。"]);
  });

  test.each([
    [["留着", "accept"], "热", "人物卡「林青」已更新。"],
    [[undefined], "冷", "已放弃写入；本次生成的人物卡原样保存到 "],
    [["留着", "reject"], "冷", "已放弃写入；本次生成的人物卡原样保存到 "],
  ])("may be a part of it: %j", async (answers, temper, told) => {
    const before = files["characters.md"].replace("旧。", "- 性格：冷\n\n她在渡口长大，后来学了医。");
    const book = await openBook({
      files: { "characters.md": before },
      replies: ["## 林青\n- 性格：热"],
      answers: ["林青", "热情点", ...answers],
    });
    await regenerateCharacterCard(book.context, book.openCandidates);
    expect(book.read("characters.md")).toBe(before.replace("冷", temper));
    expect(book.told()).toEqual([expect.stringContaining(told)]);
    expect(copies(book)).toEqual([]);
  });

  test("is kept aside when it is somebody else's", async () => {
    const book = await openBook({ files, replies: [card("林清", "苏瑶")], answers: ["林青", ""] });
    await regenerateCharacterCard(book.context, book.openCandidates);
    expect(book.read("characters.md")).toBe(files["characters.md"]);
    expect(book.told()[0]).toMatch(/^采用的候选稿里没有「## 林青」人物卡（模型可能写错了名字），未写入；原样保存到 /);
    expect(copies(book)).toEqual([]);
  });
});
