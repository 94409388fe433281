/*
 * Sends the studio the messages that its page would send, and checks what comes of them in the
 * stored files, the posted answers, the notices and the questions put to the author. Each test
 * calls open, which builds a studio over an in-memory book and adds short helpers for reading
 * these results. The studio is kept in a variable shared with the clean-up, so a test opens one at
 * a time. Questions are answered from a list scripted in advance, and the Bangumi cases replace
 * the network with scripted replies.
 */
import { afterEach, expect, test, vi } from "vitest";
import { loadProjectCached } from "../../../src/platform/book/project-loader.ts";
import type { ScriptedAnswer } from "../../../testing/scripted-author.ts";
import { openTestStudio, type TestStudio } from "../../../testing/studio-desk.ts";
import type { TestContextOptions } from "../../../testing/test-context.ts";
import { bookFiles, ROOT } from "../../../testing/written-book.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { clearInspirationHint, pendingInspirationHint } from "../../chapters/pending-inspiration.ts";
import { hotspotInjectionText } from "../../project/notes/hotspots-file.ts";

/**
 * Set by open, and read by the clean-up and by toasts.
 */
let studio: TestStudio | undefined;

// The pending hint is looked up by the book's root alone, and the tests share one root: without
// clearing it, an idea set aside in one test would show up in the next.
afterEach(() => {
  studio?.controller.dispose();
  clearInspirationHint(ROOT);
  vi.restoreAllMocks();
});

async function open(
  changes: Record<string, string | undefined> = {},
  options: TestContextOptions & { answers?: ScriptedAnswer[] } = {},
) {
  // The options come last, so files given there replace the whole set built from the changes. A
  // test that wants a file outside the book this way has to list the book's files as well.
  studio = await openTestStudio({ files: bookFiles(changes), projectRoot: ROOT, ...options });
  const { ask, store } = studio;
  return {
    ...studio,
    // Paths are relative to the book. What lies outside it, such as global-materials, is read
    // through store.text.
    read: (path: string) => store.text(`${ROOT}/${path}`),
    /** What the author reads in the page. */
    told: async (message: object) =>
      (await ask(message)).flatMap((answer) => (answer.type === "notice" ? [answer.message] : [])),
    // These are the notices shown outside the page; told collects those posted to it as messages.
    // The list is read anew at each call.
    toasts: () => studio?.notices.map(({ text }) => text) ?? [],
  };
}

// Ideas

test("of two ideas deleted at once, the second is found again or left alone", async () => {
  const { ask, read } = await open({ "inbox.md": "- [ ] 甲\n- [ ] 乙\n- [ ] 丙\n" });
  const [, second] = await Promise.all([
    ask({ type: "inboxRemove", line: 0, text: "甲" }),
    ask({ type: "inboxRemove", line: 1, text: "乙" }),
  ]);
  expect(read("inbox.md")).toBe("- [ ] 乙\n- [ ] 丙\n");
  expect(second[0]).toEqual({ type: "notice", level: "error", message: "条目已变化，已刷新。" });
});

test("an idea is set aside for the next chapter once, however often it is tapped", async () => {
  const { ask, read } = await open({ "inbox.md": "- [ ] 反派倒戈\n" });
  const tap = () => ask({ type: "inboxInject", line: 0, text: "反派倒戈" });
  // The taps overlap on purpose. The hint must hold the idea once, not as two lines, and the
  // second tap must not undo the tick.
  await Promise.all([tap(), tap()]);
  expect(pendingInspirationHint(ROOT)).toBe("反派倒戈");
  expect(read("inbox.md")).toBe("- [x] 反派倒戈\n");
});

test("an idea for which the next chapter has no room is not ticked off", async () => {
  // Four ideas of 450 characters joined by line breaks make 1803 characters, which still fit; the
  // fifth would bring them to 2254.
  const ideas = ["甲", "乙", "丙", "丁", "戊"].map((word) => word.repeat(450));
  const { ask, read, told } = await open({ "inbox.md": ideas.map((idea) => `- [ ] ${idea}\n`).join("") });
  // One after the other, so that the hint keeps their order. Ticking an idea leaves it on its
  // line, which is why the numbers stay right.
  for (const [line, text] of ideas.slice(0, 4).entries()) await ask({ type: "inboxInject", line, text });
  expect(await told({ type: "inboxInject", line: 4, text: ideas[4] })).toEqual([
    "下次成章灵感已经挂满，这一条还在待办里：先生成一章，再来挂它。",
  ]);
  expect(pendingInspirationHint(ROOT)).toBe(ideas.slice(0, 4).join("\n"));
  // The box stays empty, because an idea ticked off without being set aside would be lost to the
  // author.
  expect(read("inbox.md")).toContain(`- [ ] ${ideas[4]}`);
});

test("a volume's idea is kept until the author empties it, and he is told which of the two was done", async () => {
  const { ask, read, toasts } = await open({}, { answers: ["accept", "accept"] });
  const save = (inspiration: string) =>
    ask({ type: "volumeNote", volumeIndex: 0, volumeTitle: "第一卷 起", inspiration });
  await save("夜奔");
  expect(read("outline.md")).toContain("卷灵感：夜奔");
  // A lone space counts as empty: it removes the line from the outline and leads to the other
  // notice.
  await save(" ");
  expect(read("outline.md")).not.toContain("卷灵感");
  expect(toasts()).toEqual(["卷灵感已写入 outline.md。", "卷灵感已清除。"]);
});

// Materials

test("a new material is there for the message behind it", async () => {
  // The shared material of the same name is there so that the notice has to say which of the two
  // counts from now on.
  const { ask, posted } = await open({}, { files: { ...bookFiles(), "global-materials/词.md": "共用" } });
  // Not awaited, so the request to read the material arrives while it is still being made. It is
  // found all the same, which shows that the second message waits for the first.
  const made = ask({ type: "materialCreate", name: "词.md", template: "wordlist" });
  await ask({ type: "getMaterial", name: "词.md" });
  await made;
  expect(posted).toMatchObject([
    { message: "项目素材「词.md」已建立，注入以本项目文件为准（全局同名素材被覆盖）。" },
    { type: "material", found: true },
  ]);
  expect(await ask({ type: "materialCreate", name: "词.md" })).toMatchObject([{ message: "素材「词.md」已存在。" }]);
});

test("the book's moods of the day begin with the form that prompts understand", async () => {
  const { ask, read, context } = await open();
  await ask({ type: "materialCreate", name: "hotspots.md" });
  // Kept as the baseline for the save further down, which builds on exactly this text.
  const begun = read("materials/hotspots.md") ?? "";
  expect(begun).toContain("下一行写：情绪：…｜可化用场景：…｜保质期：…");
  const project = await loadProjectCached(context);
  if (!project) throw new Error("There is no book.");
  // The fresh file holds only its explanation of the form, and none of that may reach a prompt.
  expect(await hotspotInjectionText(project)).toBe("");
  const text = `${begun}## 全职儿女\n情绪：自嘲｜可化用场景：返乡｜保质期：半年\n`;
  await ask({ type: "save", kind: "material", name: "hotspots.md", text, baseline: begun });
  // The heading and the line below it become one list item.
  expect(await hotspotInjectionText(project)).toBe("- 全职儿女｜情绪：自嘲｜可化用场景：返乡｜保质期：半年");
});

test("removed materials of one name both stay in the trash", async () => {
  const { read, store, told } = await open({ "materials/甲.md": "新的", "materials/trash/甲.md": "旧的" });
  expect(await told({ type: "materialRemove", name: "甲.md" })).toEqual([
    "已移入 materials/trash/，需要时可从项目备份里找回。",
  ]);
  expect(read("materials/trash/甲.md")).toBe("旧的");
  // The plain name is taken in the trash, so the newcomer gets the time in its name, as in
  // 甲-20260102-030405.md.
  const other = Object.keys(store.snapshot()).find((path) => /trash\/甲-\d{8}-\d{6}\.md$/.test(path));
  expect(store.text(other ?? "")).toBe("新的");
  // Two more removals in quick succession, which may fall within the same second: the time alone
  // need not tell their names apart, yet neither text may replace another.
  for (const text of ["三", "四"]) {
    await store.writeFile(`${ROOT}/materials/甲.md`, text);
    await told({ type: "materialRemove", name: "甲.md" });
  }
  const removed = Object.entries(store.snapshot()).flatMap(([path, text]) => (path.includes("/trash/") ? text : []));
  expect(removed.sort()).toEqual(["三", "四", "新的", "旧的"].sort());
  // The last round has moved the file away, so there is nothing left to remove.
  expect(await told({ type: "materialRemove", name: "甲.md" })).toEqual([
    "删除「甲.md」失败（文件可能已被外部移动）。",
  ]);
});

test("a material of all books is asked about before it goes where a browser doesn't reach", async () => {
  // One answer for each of the two attempts: the first is called off, the second goes through.
  const { store, told, author } = await open({}, { answers: ["取消", "删除"] });
  await store.writeFile("global-materials/词.md", "攒了三年");
  const remove = () => told({ type: "materialRemove", name: "词.md", scope: "global" });
  await remove();
  // After the refusal the file is still in its place with its text.
  expect([author.questions[0]?.text, store.text("global-materials/词.md")]).toEqual([
    "「词.md」是所有书共用的素材，删除后在浏览器里取不回来。要删除吗？",
    "攒了三年",
  ]);
  expect(await remove()).toEqual(["已移入 global-materials/trash/。"]);
});

test("materials move between the book and the shelf of all books without replacing one", async () => {
  const { read, store, told } = await open({ "materials/甲.md": "甲", "materials/乙.md": "乙" });
  expect(await told({ type: "materialPromote", name: "甲.md" })).toEqual([
    "已把「甲.md」收进全局素材区，所有书共用这一份。",
  ]);
  expect([read("materials/甲.md"), store.text("global-materials/甲.md")]).toEqual([undefined, "甲"]);
  // The two files named 乙.md differ in text, so neither direction may go ahead: each would
  // overwrite something.
  await store.writeFile("global-materials/乙.md", "别的乙");
  expect(await told({ type: "materialPromote", name: "乙.md" })).toEqual([
    "全局已有同名素材「乙.md」，请先在全局素材里改名或删除。",
  ]);
  expect(await told({ type: "materialCopyToProject", name: "乙.md" })).toEqual([
    "本项目已有同名素材「乙.md」，请先改名或删除。",
  ]);
  // Copying leaves 甲.md on both sides with the same text.
  await told({ type: "materialCopyToProject", name: "甲.md" });
  expect(read("materials/甲.md")).toBe("甲");
  // As a phone leaves it when it ends the program in the middle of the move.
  expect(await told({ type: "materialPromote", name: "甲.md" })).toHaveLength(1);
  // Equal texts are no clash, unlike those of 乙.md: the interrupted move is completed and one copy
  // remains.
  expect([read("materials/甲.md"), store.text("global-materials/甲.md")]).toEqual([undefined, "甲"]);
});

// The cast

const CARDS = "# 人物\n\n## 人物总览\n\n- 林青：医女（主角）\n\n## 林青\n\n- 姓名：林青\n";

// Each row gives the entries, the author's answers and whether the list is saved. In the first,
// the colon in 沈：清 spoils the whole list, so the valid 林青 isn't written either.
test.each([
  ["a bad name leaves the file alone", [{ name: "林青" }, { name: "沈：清" }], [], false],
  ["everybody has a card", [{ name: "林青", blurb: "神医" }], [], true],
  ["somebody has none yet", [{ name: "林青" }, { name: "沈清" }], ["稍后"], true],
])("the cast: %s", async (_, entries, answers, ok) => {
  const { ask, read } = await open({ "characters.md": CARDS }, { answers });
  const messages = await ask({ type: "rosterSave", entries });
  expect(messages.find(({ type }) => type === "rosterSaved")).toMatchObject({ ok });
  // A refused list leaves the file exactly as it was; an accepted one has to change it.
  expect(read("characters.md") === CARDS).toBe(!ok);
  const said = messages.find((message) => message.type === "notice")?.message;
  if (ok) expect(said).toMatch(answers.length ? /^已保存 2 人；1 人还没有卡/ : /^人物总览已保存：1 人/);
});

test("who put the missing cards off is asked again when he saves the list once more", async () => {
  const { ask, author } = await open({ "characters.md": CARDS }, { answers: ["稍后", "稍后"] });
  const entries = [{ name: "林青" }, { name: "沈清" }];
  await ask({ type: "rosterSave", entries });
  await ask({ type: "rosterSave", entries });
  // The second save has nothing to write but still asks. The first eleven characters are enough to
  // tell the two questions apart.
  expect(author.questions.map(({ text }) => text.slice(0, 11))).toEqual([
    "人物总览已保存。清单里",
    "人物总览没有变化。清单",
  ]);
});

// What the checks are to leave alone

test("a word that is allowed is no dismissed finding any more", async () => {
  // One dismissed finding is about the word and one is not: only the first may go when the word is
  // allowed.
  const meta = JSON.stringify({ title: ROOT, ignoredIssues: ["profanity:杀", "lint:x:1"] });
  const { ask, read, toasts } = await open({ "novel.json": meta, "profanity.md": "## 必改\n\n杀\n" });
  // Spaces around the word don't count, so the second request meets a word already listed. The
  // third holds a line break and is dropped without a notice.
  await ask({ type: "profanityWhitelist", word: " 杀 " });
  await ask({ type: "profanityWhitelist", word: "杀" });
  await ask({ type: "profanityWhitelist", word: "一\n二" });
  expect(read("profanity.md")).toMatch(/## 白名单\s+杀/);
  expect(JSON.parse(read("novel.json") ?? "").ignoredIssues).toEqual(["lint:x:1"]);
  expect(toasts()).toEqual(["已把「杀」加入白名单，扫描与诊断将不再提示该词。", "「杀」已在白名单中。"]);
});

test("a sentence is exempt by standing on a line of its own", async () => {
  const { ask, read } = await open();
  // The repeated sentence is written once, and the text of 201 characters is too long to be taken.
  await ask({ type: "phraseWhitelist", text: "他笑了笑。" });
  await ask({ type: "phraseWhitelist", text: "他笑了笑。" });
  await ask({ type: "phraseWhitelist", text: "字".repeat(201) });
  expect(read(".novel/phrase-whitelist.md")).toBe("# 句式豁免清单（一行一段字面文本；# 开头为注释）\n\n他笑了笑。\n");
});

test("dismissing twice takes it back", async () => {
  const { ask, read } = await open();
  // Read from the file at each call, so that it shows what was stored.
  const ignored = () => JSON.parse(read("novel.json") ?? "").ignoredIssues;
  await ask({ type: "ignoreIssue", issueId: "lint:a:1" });
  expect(ignored()).toEqual(["lint:a:1"]);
  await ask({ type: "ignoreIssue", issueId: "lint:a:1" });
  expect(ignored()).toEqual([]);
});

test("an alias needs its entity", async () => {
  const { ask, read, toasts } = await open({ "entities.md": "## 林青\n- 类型：人物\n" });
  // An alias that is new, one already there, and one for an entity that isn't registered: only the
  // first changes the file.
  await ask({ type: "entityAlias", title: "林青", alias: "青姑娘" });
  await ask({ type: "entityAlias", title: "林青", alias: "青姑娘" });
  await ask({ type: "entityAlias", title: "沈清", alias: "清儿" });
  expect(read("entities.md")).toContain("- 别名：青姑娘");
  expect(toasts()).toEqual([
    "已把「青姑娘」加入「林青」的别名。",
    "「青姑娘」已经是「林青」的别名。",
    "实体词表里没有「沈清」，请先登记它。",
  ]);
});

test("a character who is always to be in the prompt", async () => {
  const { ask, context } = await open({}, { settings: { canonTriggerAlwaysInclude: "林青，沈清" } });
  await ask({ type: "canonAlwaysInclude", name: "阿猛" });
  await ask({ type: "canonAlwaysInclude", name: "阿猛" });
  // The names were separated by ， and are written back with 、 between them; adding 阿猛 twice leaves
  // him there once.
  expect(getSettings(context).canonTriggerAlwaysInclude).toBe("林青、沈清、阿猛");
});

// Bangumi

const FANDOM = "## 原著名称\n\n- 名称：龙族\n";

// Replies are used in the order of the requests: "" is a failed connection, a number is an HTTP
// status, other text is the body. A 404 counts as an answer, so the official address isn't asked
// and no number is recorded. When both connections fail, the number is recorded nevertheless.
test.each([
  [
    "the mirror is silent, the official address knows it",
    ["", '{"name":"Dragon","name_cn":" 龙族 "}'],
    /《龙族》：下次/,
    68722,
  ],
  ["the mirror says that there is none", [404], /^Bangumi 上没有条目 68722/, undefined],
  ["nobody answers", ["", ""], /^暂时连不上 Bangumi，已先记下/, 68722],
])("the number of a source work: %s", async (_, replies, said, recorded) => {
  const asked: string[] = [];
  const { ask, read, toasts } = await open(
    { "fandom.md": FANDOM },
    {
      answers: ["68722"],
      settings: { bangumiMirror: "https://mirror.example/" },
      fetch: async (url) => {
        asked.push(String(url));
        // The address was just added, so the first request takes reply 0. A request beyond the
        // list fails like a lost connection, and the count below reveals it.
        const reply = replies[asked.length - 1];
        if (typeof reply === "number") return new Response("{}", { status: reply });
        if (!reply) throw new TypeError("Failed to fetch");
        return new Response(reply);
      },
    },
  );
  await ask({ type: "fandomSubjectId" });
  // The mirror is asked first, and the slash at the end of its setting isn't doubled.
  expect(asked[0]).toBe("https://mirror.example/v0/subjects/68722");
  expect(asked).toHaveLength(replies.length);
  expect(toasts().at(-1)).toMatch(said);
  // Numbers are stored under the name of the source work. If the file was never written, the
  // lookup gives undefined, as the 404 row expects.
  expect(JSON.parse(read(".novel/fandom-source.json") ?? "{}").subjects?.龙族).toBe(recorded);
});
