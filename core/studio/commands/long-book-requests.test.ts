/*
 * Runs single commands and document revisions on a prepared book and looks at the request that
 * reaches the model, not at the result. Two small builders turn a command key or a document kind
 * into a function of the open book, so that both tables can run them alike. The model's side
 * answers with status 401, and the recorded requests are then checked. One table holds prompt and
 * answer to the model's context window; the other looks for a character's earlier death in the
 * prompt.
 */
import { expect, test } from "vitest";
import { type BookAtWork, openBookAtWork } from "../../../testing/book-at-work.ts";
import { BatchController } from "../../ai/batch/batch-controller.ts";
import { contextWindowForModel } from "../../ai/model-limits.ts";
import { estimatePromptTokens } from "../../ai/usage/cost-notice.ts";
import { reviseProjectDoc } from "../../checks/revision/revise-document.ts";
import { COMMAND_TABLE, type CommandArgs, type CommandHost, type CommandKey } from "./command-table.ts";

/**
 * The size comes from the cards: 500 repeats of a six-character sentence make 3,000 characters a
 * person, or about 180,000 for all sixty.
 */
const PEOPLE = Array.from({ length: 60 }, (_, at) => `守灯人${at + 1}号`);
const CARDS = PEOPLE.map((name) => `## ${name}\n\n- 身份：${"在渡口守灯。".repeat(500)}`);
const EVENTS = Array.from({ length: 20 }, (_, at) => `- 事件${at + 1}：渡口封了三天。`);

/** No model reads this cast at once. */
const FILES = {
  "novel.json": '{"title":"雨夜"}',
  "premise.md": "# 创作要求\n\n## 一句话简介\n\n逃出城的人。\n\n## 题材\n\n玄幻\n",
  "characters.md": `# 人物设定\n\n## 人物总览\n\n${PEOPLE.map((name) => `- ${name}：守灯`).join("\n")}\n\n${CARDS.join("\n\n")}\n`,
  "fandom.md": `# 原作档案\n\n## 原著名称\n\n- 名称：旧城书\n\n## 原作关键事件\n\n${EVENTS.join("\n")}\n`,
};

/**
 * Calls the table's entry directly, past the command service and the page's checks.
 */
const command =
  (key: CommandKey, args: CommandArgs = {}) =>
  ({ context: ctx, openCandidates }: BookAtWork) => {
    // A command that asked this controller for its model would fail, since the second argument
    // always rejects.
    const batch = new BatchController(ctx, () => Promise.reject(new Error("No batch was expected.")));
    // The double cast hides that the host is incomplete. A command that comes to need another
    // field finds undefined here, and the compiler will not say so.
    const host = { ctx, batch, openCandidates, isBatchRunning: () => false } as Partial<CommandHost> as CommandHost;
    return COMMAND_TABLE[key].run(host, args);
  };
const revise =
  (kind: "world" | "characters" | "synopsis" | "outline" | "fandom", instruction: string) =>
  ({ context, openCandidates }: BookAtWork) =>
    reviseProjectDoc(context, openCandidates, kind, instruction);

test.each([
  ["generateSynopsis", command("generateSynopsis")],
  ["generateOutline", command("generateOutline")],
  ["regenerateOutlineVolume", command("regenerateOutlineVolume", { volumeIndex: 0 })],
  ["reviseOutlineVolume", command("reviseOutlineVolume", { volumeIndex: 0, instruction: "收紧" })],
  ["writeChapter", command("writeChapter", { chapterIndex: 3, skipInboxPrompt: true })],
  ["continueChapter", command("continueChapter", { chapterIndex: 3 })],
  ["reviewChapter", command("reviewChapter", { chapterIndex: 3, reviewMode: "full" })],
  ["contractReview", command("contractReview", { contractScope: "opening" })],
  ["outlineReview", command("outlineReview")],
  ["synopsisReview", command("synopsisReview")],
  ["checkDeviation", command("checkDeviation")],
  ["syncCanon", command("syncCanon")],
  ["a revision of the world", revise("world", "添一座城")],
  ["a revision of one person", revise("characters", "守灯人7号要更冷")],
  ["a revision of the outline", revise("outline", "第1章收紧")],
  ["a revision of the archive", revise("fandom", "补一条红线")],
])("the model can read what is sent, however long the cast: %s", async (_, run) => {
  const refusal = { status: 401, body: "the request is all that counts" };
  // Each answer takes the first choice offered, or undefined when a question has none. Five are
  // provided so that commands which ask before they send can get as far as the request.
  const answers = Array.from(
    { length: 5 },
    () =>
      ({ choices = [] as readonly string[] }) =>
        choices[0],
  );
  const book = await openBookAtWork({ files: FILES, replies: () => refusal, answers });
  await run(book);
  // The first request is the one measured, so a command that sends several is judged by its
  // opening one.
  const [request] = book.requests;
  expect(request).toBeDefined();
  const [system, user] = request?.body.messages.map(({ content }: { content: string }) => content) ?? [];
  // The window has to hold the answer as well as the prompt, so the tokens reserved by max_tokens
  // are added to the estimate for both messages.
  const tokens = estimatePromptTokens(system, user) + request?.body.max_tokens;
  // An unknown model counts as a window of 0, which fails the test instead of letting any length
  // pass.
  expect(tokens).toBeLessThanOrEqual(contextWindowForModel(request?.body.model) ?? 0);
});

test.each([
  ["generateSynopsis", command("generateSynopsis")],
  ["generateOutline", command("generateOutline")],
  ["regenerateOutlineVolume", command("regenerateOutlineVolume", { volumeIndex: 0 })],
  ["reviseOutlineVolume", command("reviseOutlineVolume", { volumeIndex: 0, instruction: "收紧" })],
  ["rewriteChapterSynopsis", command("rewriteChapterSynopsis", { chapterIndex: 3 })],
  ["writeChapter", command("writeChapter", { chapterIndex: 3, skipInboxPrompt: true })],
  ["outlineReview", command("outlineReview")],
  ["synopsisReview", command("synopsisReview")],
  ["a revision of the story line", revise("synopsis", "结局收紧")],
  ["a revision of the outline", revise("outline", "第1章收紧")],
])("who died in an earlier book of the series is not brought back: %s", async (_, run) => {
  // Death chapter 0 lies before chapter 1, which the prompt has to express as "本书开始前".
  const files = { ...FILES, "entities.md": "## 沈舟\n- 类型：人物\n- 状态：死亡\n- 死亡章：0\n" };
  // This cast replaces the long one and names 林舟 but not 沈舟, so the cast can't be where the prompt
  // gets the dead man's name.
  const book = await openBookAtWork({
    files: { ...files, "characters.md": "# 人物设定\n\n## 林舟\n守夜人。\n" },
    replies: () => ({ status: 401, body: "the request is all that counts" }),
    answers: Array.from(
      { length: 5 },
      () =>
        ({ choices = [] as readonly string[] }) =>
          choices[0],
    ),
  });
  await run(book);
  // Message 1 is the user's, after the system's. If no request was sent the value is undefined,
  // and the match fails.
  expect(book.requests.at(-1)?.body.messages[1].content).toMatch(/沈舟（本书开始前/);
});
