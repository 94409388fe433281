import { expect, test } from "vitest";
import { MemoryFileStore } from "../../../testing/memory-file-store.ts";
import { parseParadigmEntries } from "./paradigm-entries.ts";
import { accumulateTeardownReport, loadParadigmLibrary, rebuildParadigmLibrary } from "./paradigm-files.ts";
import { mergeParadigmEntries } from "./paradigm-merge.ts";
import { cleanParadigmText, extractParadigmEntries, type ParadigmCandidate } from "./paradigm-mining.ts";

const DATE = "2026-05-01";

test.each([
  ["3 章之内让客人付出代价", "3 章之内让客人付出代价"],
  ["3~5 章一个小爽点", "3~5 章一个小爽点"],
  ["1.5 倍的代价换一次看见", "1.5 倍的代价换一次看见"],
  ["- 2、**先欠**后还再翻案", "先欠后还再翻案"],
  ["像《长夜》那样｜先压后扬", "像那样／先压后扬"],
  ["先欠后还", ""],
  ["- 资料未提及，可能每 3 章一次", ""],
  ["- 「资料未提及」", ""],
  ["长".repeat(121), ""],
])("an idea keeps its facts and loses its marks: %s", (text, cleaned) => {
  expect(cleanParadigmText(text)).toBe(cleaned);
});

const report = (plot: string) => `## 金手指与爽点结构
- 金手指公式：看见旧主人，用一次丢一段记忆
- 爽点类型：当众翻案、护短

## 可借鉴灵感清单
- 让配角先一步猜中真相

## 情节结构拆解
${plot}

## 六、不建议模仿（可选）
- 注水的回忆 → 读者弃书 → 一章只留一处`;

test("each idea goes to the category that it speaks of", () => {
  const plot = "- 爽点/兑现间距：3 章一个小爽点\n- 可复用结构公式：1先欠后还再翻案；2当众验货后反转";
  const mined = extractParadigmEntries({ title: "Re:旧物", genre: "都市", text: report(plot) });
  expect(mined.map(({ category, text }) => [category, text])).toEqual([
    ["persona", "让配角先一步猜中真相"],
    ["plot", "先欠后还再翻案"],
    ["plot", "当众验货后反转"],
    ["mechanism", "看见旧主人，用一次丢一段记忆"],
    ["payoff", "当众翻案、护短"],
    ["payoff", "3 章一个小爽点"],
    ["avoid", "注水的回忆 → 读者弃书 → 一章只留一处"],
  ]);
});

const idea = (text: string, book: string, genre = "都市"): ParadigmCandidate => ({
  category: "plot",
  text,
  book,
  genre,
});
const merge = (fileText: string, ...candidates: ParadigmCandidate[]) =>
  mergeParadigmEntries(fileText, "plot", [candidates], DATE);
const LONG = "主角当着对手的面把坏掉的东西一件件修好";

test.each([
  ["the same but for its marks", [idea("先欠后还，再翻案", "甲"), idea("先欠后还——再翻案！", "乙")], ["甲乙"]],
  ["much the same", [idea(LONG, "甲"), idea(`让${LONG}`, "乙")], ["甲乙"]],
  ["much the same for another genre", [idea(LONG, "甲"), idea(`让${LONG}`, "乙", "言情")], ["甲", "乙"]],
  ["much the same for any genre", [idea(LONG, "甲", ""), idea(`让${LONG}`, "乙", "言情")], ["甲乙"]],
  ["twice in one report", [idea(LONG, "甲"), idea(LONG, "甲")], ["甲"]],
])("an idea is one entry when it is %s", (_, candidates, books) => {
  const entries = parseParadigmEntries(merge("", ...candidates).text, "plot");
  expect(entries.map((entry) => entry.books.join(""))).toEqual(books);
});

test("a full category gives up old ideas of one book, and the author's own last", () => {
  const numbered = Array.from({ length: 80 }, (_, i) =>
    idea(`第${i}种开局：${String.fromCodePoint(0x4e00 + i * 9)}`, "甲"),
  );
  const full = merge("", ...numbered).text;
  const own = "- 〔单书〕通用｜我自己想的一条规矩\n";
  const { text, added } = merge(own + full, idea("全新的一种收尾法", "乙"));
  const texts = parseParadigmEntries(text, "plot").map((entry) => entry.text);
  expect(added).toBe(1);
  expect(texts).toHaveLength(80);
  expect(texts[0]).toBe("我自己想的一条规矩");
  expect(texts.at(-1)).toBe("全新的一种收尾法");
  expect(texts).not.toContain(numbered[0]?.text);
});

test("a category that can't be read just now is not replaced", async () => {
  const path = "global-materials/范式库/剧情结构.md";
  const store = new MemoryFileStore({ [path]: merge("", idea(LONG, "甲")).text });
  const before = store.snapshot()[path];
  store.beforeCall = (call) => {
    if (call.path === path) throw new Error("设备忙");
  };
  const text = report("- 可复用结构公式：先欠后还再翻案");
  await expect(accumulateTeardownReport(store, { title: "乙", text, date: DATE })).rejects.toThrow("设备忙");
  expect(store.snapshot()[path]).toBe(before);
  // Nor is it shown empty to an author who could save that.
  await expect(loadParadigmLibrary(store)).rejects.toThrow("设备忙");
});

test("the author's notes stay beside the entries that they are about", () => {
  const before = merge("", idea(LONG, "甲"), idea("先欠后还，再翻案", "甲")).text;
  const [title, count, first, second] = before.trimEnd().split("\n");
  const noted = `${title}\n${count}\n${first}\n  ↑ 我试过，读者买账\n\n## 自己的想法\n${second}\n`;
  expect(merge(noted, idea("先欠后还，再翻案", "乙"), idea("当众验货后反转", "乙")).text).toBe(
    `${title}\n${count?.replace("2 条", "3 条")}\n${first}\n  ↑ 我试过，读者买账\n\n## 自己的想法\n- 〔跨书×2〕都市｜先欠后还，再翻案｜来源：《甲》《乙》\n- 〔单书〕都市｜当众验货后反转｜来源：《乙》\n`,
  );
});

test("entries of reports that knew nothing leave the library", () => {
  const before = `- 〔跨书×2〕都市｜资料未提及。｜来源：《甲》《乙》\n- 〔单书〕都市｜先欠后还，再翻案｜来源：《甲》\n`;
  expect(parseParadigmEntries(before, "plot").map(({ text }) => text)).toEqual(["先欠后还，再翻案"]);
  expect(merge(before, idea("当众验货后反转", "乙")).text).not.toContain("资料未提及");
});

test("two reports stored at once both arrive", async () => {
  const store = new MemoryFileStore();
  const text = report("- 情绪曲线：压 → 爆 → 余波再起");
  await Promise.all(["甲", "乙"].map((title) => accumulateTeardownReport(store, { title, text, date: DATE })));
  expect(store.snapshot()["global-materials/范式库/节奏.md"]).toContain("跨书×2");
});

test("without reports a rebuild changes nothing", async () => {
  const store = new MemoryFileStore();
  expect(await rebuildParadigmLibrary(store, DATE)).toEqual({ reports: 0, added: 0, upgraded: 0 });
  expect(store.snapshot()).toEqual({});
});
