import { afterEach, beforeEach, expect, test } from "vitest";
import { type BookAtWork, openBookAtWork, type WorkOptions } from "../../testing/book-at-work.ts";
import { DRAGON_WORK, type SourceDatabases, startSourceDatabases } from "../../testing/source-databases.ts";
import { fandomTemplate } from "../project/bible/new-book-documents.ts";
import { generateFandom, runFandomGeneration } from "./generate-fandom.ts";
import { researchBriefTemplate } from "./research-brief.ts";

let databases: SourceDatabases;
beforeEach(async () => {
  databases = await startSourceDatabases();
});
afterEach(() => databases.dispose());

const NAMES = DRAGON_WORK.people.map(({ name }) => name);
const PREMISE = "# 创作要求\n\n## 一句话简介\n路明非重来一次\n";
const ARCHIVE = fandomTemplate().replace("- 名称：", "- 名称：《龙族》");
const BRIEF_FILE = "materials/原作检索底稿.md";

const BRIEF = `## 原著信息\n- 原作者：江南\n\n## 势力与阵营\n- 卡塞尔学院：${NAMES.join("、")}\n\n## 关键设定\n- 言灵：血统带来的力量\n\n## 检索存疑\n无`;
const ROSTER = NAMES.map((name) => `- ${name}：${name}是《龙族》的人物`).join("\n");
const SETTINGS = "- 言灵：血统带来的力量\n\n## 原作关键事件\n- 自由一日：学院乱斗\n\n## 原作红线\n- 绝不：复活死者";
const REVIEW = "## 总体判断\n可靠\n\n## 遗漏人物\n无\n\n## 错误修正\n无\n\n## 误收条目\n无";
const SAVED = "原作档案已更新（校对：补 0 人、修正 0 条、删误收 0 条）。后续生成世界观、人物、主线与正文都会以它为锚。";

async function openFandomBook({ files, settings, ...options }: WorkOptions = {}): Promise<BookAtWork> {
  const book = await openBookAtWork({
    ...options,
    files: { "premise.md": PREMISE, "fandom.md": ARCHIVE, ...files },
    settings: { provider: "qwen", fandomWebSearch: true, ...databases.mirrors, ...settings },
  });
  book.context.adapter.http.fetch = databases.fetch;
  for (const provider of ["qwen", "kimi"]) book.secrets.set(`novel.apiKey.${provider}`, "sk-1234567890");
  return book;
}

test("one look-up serves all requests, and the archive is drafted, reviewed and saved", async () => {
  databases.works = [DRAGON_WORK];
  const book = await openFandomBook({ replies: [BRIEF, ROSTER, SETTINGS, ROSTER, REVIEW], answers: ["accept"] });
  await generateFandom(book.context);
  expect(book.requests.map(({ body }) => body.enable_search)).toEqual(Array(5).fill(undefined));
  expect(databases.requests.some((path) => path.startsWith("/moegirl"))).toBe(false);
  expect(book.told()).toEqual([
    "权威资料已就绪（Bangumi 镜像 · 龙族（9 位角色），人物/设定/校对三轮共用这份底稿）；底稿已存入素材箱「原作检索底稿」，下次生成可直接复用。",
    SAVED,
  ]);
  expect(book.read("fandom.md")).toBe(
    ARCHIVE.replace("- 姓名：", ROSTER)
      .replace("- 设定：", "- 言灵：血统带来的力量")
      .replace("- 事件：", "- 自由一日：学院乱斗")
      .replace("- 红线：", "- 绝不：复活死者"),
  );
  expect(book.read(BRIEF_FILE)).toContain(`"source":"龙族","origin":"search"`);
  expect(Object.keys(book.store.snapshot()).filter((path) => path.includes("pending"))).toEqual([]);
});

test("a provider without search sends the author to his own brief first", async () => {
  const kimi = { provider: "kimi" };
  const book = await openFandomBook({ settings: kimi, answers: ["去素材箱填写检索底稿"] });
  await generateFandom(book.context);
  expect(book.author.questions[0]?.text).toMatch(/^当前供应商（月之暗面 Kimi）不支持联网检索/);
  expect(book.read(BRIEF_FILE)).toBe(researchBriefTemplate("龙族"));
  expect(book.requests).toEqual([]);

  book.author.expect("去素材箱填写检索底稿");
  await generateFandom(book.context);
  expect(book.author.questions[1]?.text).toMatch(/^素材箱里的「原作检索底稿」还没有填够内容/);

  await book.store.writeFile(`${book.project.root}/${BRIEF_FILE}`, researchBriefTemplate("龙族") + BRIEF);
  book.provider.answer([ROSTER, SETTINGS, REVIEW]);
  book.author.expect("reject");
  await generateFandom(book.context);
  expect(book.requests[0]?.body.messages[1].content).toContain("- 原作者：江南");
  expect(book.told().at(-1)).toBe("已放弃本次生成，原作档案未更新。");
});

test.each([
  [PREMISE, "再重新生成原作档案即可复用。"],
  ["# 创作要求\n", "再点一次「AI 帮写」即可复用。"],
])("whoever fills in the brief first hears what to press then: %j", async (premise, next) => {
  const book = await openFandomBook({
    files: { "premise.md": premise },
    settings: { fandomWebSearch: false },
    answers: ["先去填检索底稿"],
  });
  expect(await runFandomGeneration(book.context, book.project)).toBe(false);
  expect(book.told()).toEqual([expect.stringContaining(next)]);
});

test("before there is a premise, nothing invites the model to make one up among the facts", async () => {
  const book = await openFandomBook({
    files: { "premise.md": "# 创作要求\n" },
    settings: { fandomWebSearch: false },
    replies: [ROSTER, SETTINGS, REVIEW],
    answers: ["仍凭记忆生成", "accept"],
  });
  expect(await runFandomGeneration(book.context, book.project)).toBe(true);
  expect(JSON.stringify(book.requests)).not.toContain("自行发挥");
});

test("what the author saves while he compares stays, and he sees it in a further comparison", async () => {
  const book = await openFandomBook({
    settings: { fandomWebSearch: false },
    replies: [ROSTER, SETTINGS, REVIEW],
    answers: [
      "仍凭记忆生成",
      async () => {
        const text = ARCHIVE.replace("- 穿越时点：", "- 穿越时点：入学前");
        await book.store.writeFile(`${book.project.root}/fandom.md`, text);
        return "accept";
      },
      "accept",
    ],
  });
  await generateFandom(book.context);
  expect(book.author.unused).toBe(0);
  expect(book.read("fandom.md")).toContain("- 穿越时点：入学前");
  expect(book.read("fandom.md")).toContain("- 路明非：");
});

test("events that were not drafted anew are corrected as they stand", async () => {
  const archive = ARCHIVE.replace("- 事件：", "- 自由一日：学院乱斗\n\n> 以小说为准");
  const review = REVIEW.replace("## 错误修正\n无", "## 错误修正\n- 事件｜自由一日：路明非拿了第一");
  const book = await openFandomBook({
    files: { "fandom.md": archive },
    settings: { fandomWebSearch: false },
    replies: [ROSTER, " ", review],
    answers: ["仍凭记忆生成", "accept"],
  });
  await generateFandom(book.context);
  expect(book.read("fandom.md")).toMatch(/- 自由一日：路明非拿了第一\n+> 以小说为准/);
  expect(book.told().at(-1)).toContain("修正 1 条");
});

test("a further version that fails brings the last one back, and looks nothing up again", async () => {
  databases.works = [DRAGON_WORK];
  const book = await openFandomBook({
    replies: [BRIEF, ROSTER, SETTINGS, ROSTER, REVIEW],
    answers: ["regenerate", "accept"],
  });
  await generateFandom(book.context);
  expect(book.author.progress.filter((title) => title.includes("Bangumi 权威资料"))).toHaveLength(1);
  expect(book.told().slice(1)).toEqual([expect.stringMatching(/^生成失败：/), SAVED]);
  expect(book.read("fandom.md")).toContain("- 路明非：");
});

test("a cancelled look-up leaves no trace, and is made again the next time", async () => {
  databases.troubles.set("/bangumi", "silence");
  const book = await openFandomBook();
  const generation = generateFandom(book.context);
  while (databases.requests.length < 2) await new Promise((next) => setTimeout(next, 5));
  book.author.cancel();
  await generation;
  expect(book.told()).toEqual(["已取消，原作档案未更新。"]);
  expect(book.read(".novel/fandom-source.json")).toBeUndefined();
});

test("a model that was to search and didn't has not researched anything", async () => {
  const book = await openFandomBook({
    // Twice refused: with the search and without the other option that came with it.
    replies: [{ status: 400 }, { status: 400 }, BRIEF, ROSTER, SETTINGS, REVIEW],
    answers: ["accept"],
  });
  await generateFandom(book.context);
  expect(book.told()[0]).toBe("检索底稿生成失败（当前模型没有联网检索），本次按普通生成（凭模型记忆）。");
  expect(book.requests.map(({ body }) => Boolean(body.enable_search))).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
  ]);
  expect(book.read(BRIEF_FILE)).toBeUndefined();
});

test("each stage leaves its paid text beside the book, for a page that ends before the comparison", async () => {
  const kept: (string | undefined)[] = [];
  const book = await openFandomBook({
    settings: { fandomWebSearch: false },
    replies: (_, index) => {
      kept.push(book.read("pending-原作档案.raw.md"));
      return [ROSTER, SETTINGS][index] ?? { status: 400 };
    },
    answers: ["仍凭记忆生成", "accept"],
  });
  await generateFandom(book.context);
  expect(kept.slice(0, 3)).toEqual([
    undefined,
    expect.stringContaining("- 路明非："),
    expect.stringMatching(/- 路明非：.*- 自由一日：/s),
  ]);
  expect(book.read("pending-原作档案.raw.md")).toBeUndefined();
});

test("without a key nothing is asked of anybody", async () => {
  const book = await openFandomBook({ answers: [undefined] });
  book.secrets.clear();
  await generateFandom(book.context);
  expect(book.author.questions.map(({ text }) => text)).toEqual([expect.stringMatching(/^尚未配置.*API Key/)]);
  expect([book.told(), databases.requests]).toEqual([[], []]);
});

test("a refused key ends it with one message", async () => {
  const book = await openFandomBook({ replies: [{ status: 401 }] });
  await generateFandom(book.context);
  expect(book.requests).toHaveLength(1);
  expect(book.told()).toEqual([expect.stringMatching(/^生成失败：API Key 无效/)]);
});

test("a roster without anybody goes into a file of its own", async () => {
  const book = await openFandomBook({
    settings: { fandomWebSearch: false },
    replies: ["## 本书原创角色\n- 林舟：穿越者"],
    answers: ["仍凭记忆生成"],
  });
  await generateFandom(book.context);
  expect(book.leftovers()).toHaveLength(1);
  expect(book.read("fandom.md")).toBe(ARCHIVE);
  expect(book.told().at(-1)).toMatch(/^生成的原作人物名单没有有效条目.*原作档案未更新。$/);
});

test("who comes into the body of a character of the source is no invention of the book", async () => {
  const premise = (protagonist: string) => `${PREMISE}\n## 主角\n${protagonist}\n`;
  const brief = researchBriefTemplate("") + BRIEF;
  const nonCanon = async (protagonist: string) => {
    const book = await openFandomBook({
      files: { "premise.md": premise(protagonist), [BRIEF_FILE]: brief },
      settings: { provider: "kimi" },
      replies: [ROSTER, SETTINGS, REVIEW],
      answers: ["reject"],
    });
    await generateFandom(book.context);
    return [0, 2].map((at) => book.requests[at]?.body.messages[1].content.includes(`- 主角：${protagonist}`));
  };
  expect(await nonCanon("路明非，重来一次的衰小孩")).toEqual([false, false]);
  expect(await nonCanon("林舟，守夜人")).toEqual([true, true]);
});

test("many warnings stand in one question, before the comparison", async () => {
  databases.works = [DRAGON_WORK];
  const roster = `${ROSTER}\n- 酒德麻依：very 可爱\n- 酒德麻衣：红发\n- 林一：甲\n- 林二：乙`;
  const book = await openFandomBook({
    files: { "fandom.md": ARCHIVE.replace("- 姓名：", "- 赫尔佐克：博士") },
    replies: [BRIEF, roster, SETTINGS, ROSTER, { status: 400 }],
    answers: ["知道了", "accept"],
  });
  await generateFandom(book.context);
  expect(book.author.questions[0]?.text.split("\n")).toEqual([
    expect.stringContaining("校对轮未完成"),
    expect.stringContaining("「酒德麻依」与「酒德麻衣」"),
    expect.stringContaining("「赫尔佐格」（旧档案写「赫尔佐克」）"),
    expect.stringMatching(/^· 有 \d 条新增名单未在检索底稿里出现/),
    expect.stringContaining("生成的原作档案里有 1 行含英文单词"),
  ]);
});
