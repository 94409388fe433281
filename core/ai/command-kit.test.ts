import { afterEach, expect, test, vi } from "vitest";
import { createTestContext, type TestContextOptions } from "../../testing/test-context.ts";
import {
  normalizeInspiration,
  openStudioDoc,
  plannedTotalWithWarn,
  registerCandidatePanelFactory,
  registerDocOpener,
  registerPrerequisiteGenerators,
  reportFailure,
  reportTruncated,
  requireCharacters,
  requireFandomSource,
  requireFilledPremise,
  requireRealOutline,
  requireSynopsis,
  requireWorld,
  revisionMaxTokens,
  withCommandLock,
  withProject,
} from "./command-kit.ts";
import { LlmError } from "./llm-errors.ts";
import { isTaskLockHeld, releaseTaskLock, withTaskLock } from "./task-lock.ts";

afterEach(releaseTaskLock);

const WORLD = "## 时代背景\n\n灯火不夜的海城。\n";
const CARD = "## 沈清\n\n- 身份：守灯人\n";
const SYNOPSIS = "## 主线梗概\n\n守灯人追查一封信。\n";

function book(docs: Record<string, string> = {}, options: TestContextOptions = {}) {
  const files = { "novel.json": '{"title":"书"}', ...docs };
  const stored = Object.fromEntries(Object.entries(files).map(([name, text]) => [`书/${name}`, text]));
  return createTestContext({ files: stored, projectRoot: "书", ...options });
}

test("one command at a time, and a failing one frees the lock", async () => {
  const { context, notices } = await book();
  let finish = () => {};
  const first = withCommandLock(context, () => new Promise<string>((resolve) => (finish = () => resolve("好"))));
  const second = vi.fn();
  expect(await withCommandLock(context, second)).toBeUndefined();
  await expect(withTaskLock("结构调整", second)).rejects.toThrow("另一个任务正在进行（结构调整），请等它结束后再试。");
  expect(second).not.toHaveBeenCalled();
  expect(notices).toEqual([{ level: "warn", text: "另一个任务正在进行中，请等它结束后再试。" }]);
  finish();
  expect(await first).toBe("好");
  const failure = () => Promise.reject(new Error("坏了"));
  await expect(withCommandLock(context, failure)).rejects.toThrow("坏了");
  await expect(withTaskLock("结构调整", failure)).rejects.toThrow("坏了");
  expect(isTaskLockHeld()).toBe(false);
});

test("a command needs an open book", async () => {
  const open = await book();
  expect(await withProject(open.context, ({ meta }) => meta.title)).toBe("书");
  const closed = await createTestContext();
  expect(await withProject(closed.context, () => "好")).toBeUndefined();
  expect(closed.notices).toEqual([{ level: "warn", text: "请先打开小说项目。" }]);
});

const ALL_THREE = "世界观设定（world.md）、人物设定（characters.md）、故事主线（synopsis.md）";

test.each<[string, typeof requireWorld, Record<string, string>, string | undefined]>([
  ["a world", requireWorld, {}, "请先准备好世界观设定（world.md）（手写或生成均可），再生成大纲。"],
  [
    "all three",
    requireSynopsis,
    {},
    `还差 3 项才能生成大纲：${ALL_THREE}。先补第一项「世界观设定（world.md）」（手写或生成均可），之后会接着提示下一项。`,
  ],
  [
    "characters, of whom there are only names",
    requireCharacters,
    { "world.md": WORLD, "characters.md": "## 人物总览\n\n- 沈清：守灯人\n- 陆沉：船长\n" },
    "请先准备好人物设定（characters.md）（手写或生成均可），再生成大纲。",
  ],
  [
    "a story line",
    requireSynopsis,
    { "world.md": WORLD, "characters.md": CARD },
    "请先生成故事主线（synopsis.md），再生成大纲。大纲的卷规划与章节排布都从故事主线取材。",
  ],
  ["nothing", requireSynopsis, { "world.md": WORLD, "characters.md": CARD, "synopsis.md": SYNOPSIS }, undefined],
])("a task that misses %s", async (_, require, docs, message) => {
  const { context, author } = await book(docs, { answers: message ? [undefined] : [] });
  expect(await withProject(context, (project) => require(context, project, "生成大纲"))).toBe(message === undefined);
  expect(author.questions.map(({ text }) => text)).toEqual(message ? [message] : []);
});

test("a missing document can be generated from inside the command that misses it", async () => {
  const { context, author } = await book({}, { answers: ["现在生成世界观", "现在生成大纲"] });
  const generated: string[] = [];
  const generator = (name: string) => async () => {
    generated.push(`${name}, locked: ${isTaskLockHeld()}`);
  };
  const [world, outline] = [generator("world"), generator("outline")];
  registerPrerequisiteGenerators({
    world,
    outline,
    characters: generator("characters"),
    synopsis: generator("synopsis"),
  });
  registerCandidatePanelFactory(() => {
    throw new Error("No candidates here.");
  });
  await withCommandLock(context, () => withProject(context, (project) => requireWorld(context, project, "生成人物")));
  await withProject(context, (project) => requireRealOutline(context, project));
  expect(generated).toEqual(["world, locked: true", "outline, locked: true"]);
  expect(isTaskLockHeld()).toBe(false);
  expect(author.unused).toBe(0);
});

test("an author who closes the question pays for nothing", async () => {
  const { context, author } = await book({}, { answers: [undefined, undefined] });
  const generate = vi.fn();
  registerPrerequisiteGenerators({ world: generate, outline: generate, characters: generate, synopsis: generate });
  await withProject(context, async (project) => {
    expect(await requireWorld(context, project, "生成人物")).toBe(false);
    expect(await requireRealOutline(context, project)).toBe(false);
  });
  expect([author.unused, generate.mock.calls]).toEqual([0, []]);
});

test("a story line written since the book was loaded counts, everywhere in the book", async () => {
  const { context, store } = await book({ "world.md": WORLD, "characters.md": CARD });
  await withProject(context, async (project) => {
    await store.writeFile("书/synopsis.md", SYNOPSIS);
    expect(await requireSynopsis(context, project, "生成大纲")).toBe(true);
    expect([project.synopsis, project.rawDocs.synopsis]).toEqual([SYNOPSIS, SYNOPSIS]);
  });
});

test("the author is led to the document that lacks an answer", async () => {
  const { context } = await book({}, { answers: ["打开 fandom.md", "打开 premise.md", "打开 world.md"] });
  const opened: string[] = [];
  openStudioDoc("world");
  registerDocOpener((kind) => opened.push(kind));
  await withProject(context, async (project) => {
    expect(await requireFandomSource(context, project, "生成原作档案")).toBe(false);
    expect(await requireFilledPremise(context, project, "生成世界观")).toBe(false);
    expect(await requireWorld(context, project, "生成人物")).toBe(false);
  });
  expect(opened).toEqual(["fandom", "premise", "world"]);
});

test("outcomes are told in the same words everywhere", async () => {
  const { context, notices } = await book();
  reportFailure(context, { reason: "cancelled" });
  reportFailure(context, { reason: "rejected" });
  reportFailure(context, { reason: "failed", error: new LlmError("未配置 API Key", "auth") });
  reportTruncated(context, { truncated: false });
  reportTruncated(context, { truncated: true, autoContinueExhausted: true, autoContinueRounds: 3 });
  reportTruncated(context, { truncated: true });
  expect(notices.map(({ text }) => text)).toEqual([
    "已取消生成。",
    "已放弃本次生成。",
    "生成失败：未配置 API Key，请到设置页检查 API Key",
    "本次生成达到了输出上限，自动续写已跑满 3 轮仍未写完（正文可能断在半句）。可以把设置里的「自动续写最大轮数」调高，或再执行一次「续写本章」接着写。",
    "本次生成达到了输出上限，自动续写补全后内容仍可能不完整。可以再执行一次续写接着写。",
  ]);
});

test("an unreadable number of planned chapters is named and replaced", () => {
  const warnings: string[] = [];
  const total = (chapterCount: number, chapterCountRaw = "") =>
    plannedTotalWithWarn({ chapterCount, chapterCountRaw }, (message) => warnings.push(message));
  expect([total(120), total(0), total(0, `${"约百来章".repeat(10)}\n或更多`)]).toEqual([120, 60, 60]);
  expect(warnings).toEqual([
    `计划章数无法识别（当前值：${"约百来章".repeat(10).slice(0, 30)}），按默认 60 章执行；请在创作要求的「## 计划章数」小节直接填一个正整数（如 120）。`,
  ]);
});

test("the author's texts and revisions keep within their limits", () => {
  expect(normalizeInspiration(`  ${"雨".repeat(2500)}`)).toHaveLength(2000);
  expect(normalizeInspiration(" \n")).toBeUndefined();
  expect([revisionMaxTokens("短"), revisionMaxTokens("长".repeat(20_000))]).toEqual([16_384, 22_048]);
});
