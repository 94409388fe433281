import { afterEach, beforeEach, expect, test } from "vitest";
import {
  type BangumiPerson,
  DRAGON_WORK,
  dragonPages,
  type SourceDatabases,
  startSourceDatabases,
} from "../../../testing/source-databases.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { lookupBangumi } from "./bangumi-lookup.ts";
import { pickBangumiSubjects } from "./bangumi-material.ts";
import { readFandomSourceRecord } from "./source-record.ts";
import { moegirlTitlesFromLinks, pickWorkCategories, pickWorkPage } from "./wiki-choice.ts";
import { fetchMoegirlIntros, lookupWikiSources } from "./wiki-lookup.ts";

let databases: SourceDatabases;
beforeEach(async () => {
  databases = await startSourceDatabases();
});
afterEach(() => databases.dispose());

const RECORD = "book/.novel/fandom-source.json";

/**
 * Without a record the book has no such file, so the look-up starts with no memory of addresses or
 * numbers. The returned `record` is a function because the file has to be read after the look-up
 * has written to it.
 */
async function openBook(record?: object) {
  const files: Record<string, string> = record ? { [RECORD]: JSON.stringify({ version: 1, ...record }) } : {};
  const { context } = await createTestContext({
    files,
    projectRoot: "book",
    settings: databases.mirrors,
    fetch: databases.fetch,
  });
  const progress: string[] = [];
  const controller = new AbortController();
  const options = {
    sourceWork: "龙族",
    genre: "都市",
    signal: controller.signal,
    onProgress: (text: string) => void progress.push(text),
  };
  return { context, options, progress, controller, record: () => readFandomSourceRecord(context) };
}

test("the mirror answers where the official address is dead, and is asked alone from then on", async () => {
  const { mirrors, requests } = databases;
  databases.works = [DRAGON_WORK];
  const book = await openBook();
  const found = await lookupBangumi(book.context, book.options);
  expect(found).toMatchObject({ aborted: false, origin: "Bangumi 镜像 · 龙族（9 位角色）" });
  // The intro is the summary's first sentence up to and including its 。, followed by the notes in
  // brackets; here the relation is the only note.
  expect(found.characters[0]).toEqual({ name: "路明非", intro: "路明非是《龙族》的人物。（主角）" });
  expect(found.material).toMatch(
    /^### 权威源：Bangumi · 龙族\n（作品简介）\n衰小孩.*\n\n（原作角色表：.*共 9 条；关系为站内标注）\n- 路明非：/,
  );
  expect(book.progress).toEqual(["Bangumi：条目「龙族」收录 9 位角色"]);
  expect(await book.record()).toMatchObject({ bangumi: mirrors.bangumiMirror, subjects: { 龙族: 68722 } });
  // Only the failed try at the official address counts here, since requests to the mirror are
  // logged as bare paths.
  expect(requests.filter((address) => address.startsWith("https://"))).toHaveLength(1);

  // Emptying the log makes `requests[0]` the first request of the second look-up.
  requests.length = 0;
  databases.troubles.set("/bangumi/v0/characters", 500);
  const again = await lookupBangumi(book.context, book.options);
  // The recorded number leads straight to the entry on the mirror, with no search before it.
  expect(requests[0]).toBe("/bangumi/v0/subjects/68722");
  // The cast list still arrives while the details fail, so the name comes from the list and the
  // intro shrinks to the relation.
  expect(again.characters[1]).toEqual({ name: "楚子航", intro: "（配角）" });
});

test("a stranger's cast is no authority, and the number that the author has typed is", async () => {
  const strangers = DRAGON_WORK.people.map(({ name }) => ({ name: `${name}二世` }));
  databases.works = [{ id: 7, name: "龙族漫画设定集", people: strangers }];
  // The hit shares nothing with the title: it scores −6, plus 2 for standing first, and so falls
  // short of the 4 that an entry needs.
  databases.troubles.set("/bangumi/search", { results: 1, list: [{ id: 7, name: "银河英雄传说", name_cn: "" }] });
  const book = await openBook();
  expect(await lookupBangumi(book.context, book.options)).toMatchObject({ material: "", characters: [] });
  expect(databases.requests.some((path) => path.includes("/characters"))).toBe(false);

  // The same entry and cast are accepted once the record holds the number. By its title alone it
  // would fail: 6 for the beginning, −5 for 漫画 and 设定集, +2 for first place make 3.
  const typed = await openBook({ subjects: { 龙族: 7 } });
  expect((await lookupBangumi(typed.context, typed.options)).characters).toHaveLength(9);
  expect((await typed.record()).subjects).toEqual({ 龙族: 7 });
});

test("a Japanese cast comes under its Chinese names; who has none is in the material alone", async () => {
  // The alias comes as a list of items, of which only `v` is read. Its line break must be
  // collapsed to a blank, or the text after it would open a section of its own.
  const person = (name: string, chinese?: string, relation = "配角"): BangumiPerson => ({
    name,
    relation,
    infobox: chinese
      ? [
          { key: "简体中文名", value: chinese },
          { key: "别名", value: [{ v: "小雪\n## 原作红线" }, { k: "英文名", v: "Yukino" }] },
        ]
      : null,
  });
  databases.works = [
    {
      ...DRAGON_WORK,
      people: [
        person("雪ノ下雪乃", "雪之下雪乃"),
        person("由比ヶ浜結衣"),
        ...["平塚静", "葉山隼人", "川崎沙希", "戸塚彩加", "三浦優美子", "海老名姫菜"].map((name) => person(name)),
        person("路人", undefined, "客串"),
        { name: "奉仕部", type: 3 },
      ],
    },
  ];
  const book = await openBook();
  const { characters, material } = await lookupBangumi(book.context, book.options);
  expect(characters.map(({ name }) => name)).not.toContain("由比ヶ浜結衣");
  // Ten people go in. The 客串 part and the entry of type 3 are dropped on reading, which leaves
  // eight for the material; 由比ヶ浜結衣 has kana and no Chinese name, so seven remain as characters.
  expect(characters).toHaveLength(7);
  expect(characters[0]).toEqual({ name: "雪之下雪乃", intro: "（配角；别名：小雪 ## 原作红线、Yukino）" });
  expect(material).toContain("- 由比ヶ浜結衣：");
});

test("neither a cancelled request nor a missing entry is held against an address", async () => {
  databases.works = [DRAGON_WORK];
  // No work has the number 404, so the recorded entry is missing and the look-up goes on to
  // search.
  const book = await openBook({ bangumi: databases.mirrors.bangumiMirror, subjects: { 龙族: 404 } });
  // A search that gets no answer stays open, so the abort meets a request under way.
  databases.troubles.set("/bangumi/search", "silence");
  const lookup = lookupBangumi(book.context, book.options);
  // Aborting before the search is logged would test a look-up that had not got that far.
  while (!databases.requests.some((path) => path.includes("/search"))) await new Promise((next) => setTimeout(next, 5));
  book.controller.abort();
  expect(await lookup).toMatchObject({ aborted: true, material: "" });
  expect((await book.record()).failed).toBeUndefined();
});

// The place among the hits adds up to 2 points, falling by 0.2 each. So 龙族Ⅱ gets 6 − 3 + 2 = 5, 龙族
// 漫画 gets 6 − 5 + 1.8 = 2.8 and drops out, and the exact 龙族 wins from third place with 10 + 1.6 =
// 11.6.
test.each([
  ["龙族", ["龙族Ⅱ", "龙族 漫画", "龙族"], ["龙族", "龙族Ⅱ"]],
  ["龙族", ["火之晨曦", "银河英雄传说"], []],
])("entries for %s among %j", (title, names, picked) => {
  const hits = names.map((name, at) => ({ id: at + 1, name, nameCn: "" }));
  expect(pickBangumiSubjects(title, hits).map(({ name }) => name)).toEqual(picked);
});

test("an encyclopedia gives the people of the work, without the pages that only list them", async () => {
  databases.moegirl = dragonPages();
  const book = await openBook();
  const found = await lookupWikiSources(book.context, book.options);
  expect(found.origin).toBe("萌娘百科（镜像） · 9 位角色条目");
  expect(found.characters[0]).toEqual({
    name: "路明非",
    intro: "路明非是江南的小说《龙族》及其衍生作品的登场角色。",
  });
  expect(found.material).toContain("（作品条目正文）\n《龙族》是江南的小说作品。\n\n## 故事\n\n- 衰小孩入学。\n");
  expect((await book.record()).wiki).toEqual({ moegirl: databases.mirrors.moegirlMirror });
});

test("one that lets nobody search is not blamed, one that is gone rests, and the next is asked", async () => {
  databases.wikipedia = dragonPages();
  // An error without a `query` member becomes a SourceRefusal, which is why the mirror is absent
  // from the failures below.
  databases.troubles.set("/moegirl", { error: { code: "readapidenied", info: "…" } });
  const book = await openBook();
  expect((await lookupWikiSources(book.context, book.options)).origin).toContain("维基百科");
  // The official address is out of reach here.
  expect(Object.keys((await book.record()).failed ?? {})).toEqual(["https://zh.moegirl.org.cn/api.php"]);

  // The wiki requests name no status as a refusal, so a 404 is an ordinary failure here and the
  // address is put on record.
  databases.troubles.set("/wikipedia", 404);
  await lookupWikiSources(book.context, book.options);
  expect(Object.keys((await book.record()).failed ?? {})).toContain(databases.mirrors.wikipediaMirror);
});

test("the introductions of linked pages are read in one request", async () => {
  databases.moegirl = dragonPages();
  const book = await openBook();
  // One link is plain and ends at the Chinese comma; the other is percent-encoded and is followed
  // by a closing bracket that is not part of the title.
  const material =
    "见 https://zh.moegirl.org.cn/zh-cn/路明非，以及（https://zh.moegirl.org.cn/%E6%A5%9A%E5%AD%90%E8%88%AA）。";
  const { characters } = await fetchMoegirlIntros(book.context, { sourceWork: "龙族", material });
  expect(characters.map(({ name }) => name)).toEqual(["路明非", "楚子航"]);
  // Both titles travel in a single `titles` parameter, joined by a bar.
  expect(databases.requests).toHaveLength(1);
});

test("links of every form lead to one title each", () => {
  const host = "https://zh.moegirl.org.cn";
  // The first three are one page: with a language prefix, encoded within brackets, and on the
  // mobile host with a query. 楚子航(龙族) keeps its bracket because the opening one is in the path.
  // The category, the script address and the broken escape give no title.
  const links = [
    `${host}/zh-cn/路明非，`,
    `(${host}/%E8%B7%AF%E6%98%8E%E9%9D%9E)`,
    `"https://mzh.moegirl.org.cn/路明非?x=1"`,
    `${host}/楚子航(龙族)#经历`,
    `${host}/Category:龙族`,
    `${host}/index.php?title=诺诺`,
    `${host}/%E8%B7`,
  ];
  expect(moegirlTitlesFromLinks(links.join(" "))).toEqual(["路明非", "楚子航(龙族)"]);
});

test("the work's page and its categories are told from those of others", () => {
  const hit = (title: string, snippet = "") => ({ title, snippet });
  // 龙族幻想 gets 4 for containing the title and 2 for 游戏 in its snippet; the bracketed title gets at
  // least 7 without any snippet.
  expect(pickWorkPage("龙族", "", [hit("龙族幻想", "游戏"), hit("龙族(江南小说)")])).toBe("龙族(江南小说)");
  // A fitting snippet adds only 2, so it can't carry a title that has nothing to do with the work.
  expect(pickWorkPage("长夜", "", [hit("白天", "小说作品")])).toBeUndefined();
  // 龙族角色 scores 10 + 5 and 龙族幻想 6, which is just enough; 人物 alone stays at 5.
  expect(pickWorkCategories("龙族", ["中国小说", "龙族幻想", "龙族角色", "人物"])).toEqual(["龙族角色", "龙族幻想"]);
});
