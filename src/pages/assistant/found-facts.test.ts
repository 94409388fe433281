/*
 * Measures whether the excerpts sent to the model contain the line that answers a question about a
 * long book. A scripted provider takes the model's place and records each request, so the tests
 * judge what was sent and not what was replied. One context is set up for all questions; each call
 * goes through answerBookQuestion and then reads the newest request.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { bookOfFacts, FACTS, FOLLOW_UPS } from "../../../testing/book-of-facts.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../../testing/scripted-provider.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import type { HistoryTurn } from "./conversation.ts";
import { answerBookQuestion } from "./requests.ts";

const ROOT = "渡灯人";

let provider: ScriptedProvider;
let context: ProjectContext;
beforeAll(async () => {
  provider = await startScriptedProvider();
  const files = Object.entries({ "novel.json": "{}", ...bookOfFacts() });
  const device = await createTestContext({
    files: Object.fromEntries(files.map(([path, text]) => [`${ROOT}/${path}`, text])),
    projectRoot: ROOT,
    settings: { baseUrl: provider.baseUrl },
    secrets: { "novel.apiKey.deepseek": "sk-0123456789" },
    fetch,
  });
  context = device.context;
});
afterAll(() => provider.dispose());

/** What the model is told of the book. */
async function toldFor(question: string, history: HistoryTurn[] = []): Promise<string> {
  // The reply must be queued before the question is asked; its words don't matter here.
  provider.answer(["好。"]);
  await answerBookQuestion(context, ROOT, question, { history });
  const sent: string = provider.requests.at(-1)?.body.messages[1].content;
  // Cut off before the conversation log and the question: a fact repeated in an earlier answer
  // would otherwise count as found.
  return sent.slice(0, sent.search(/《对话记录》|《作者的问题》/));
}

test("of what is told once in a long book, the model nearly always gets the line that an author asks for", async () => {
  const missed: string[] = [];
  for (const [fact, question] of FACTS) if (!(await toldFor(question)).includes(fact)) missed.push(question);
  // A bound on misses, not a demand for perfection; the missed questions are printed when it is
  // exceeded.
  expect(missed.length, missed.join("\n")).toBeLessThanOrEqual(6);
}, 30_000);

test("a question that only makes sense after the last one finds its line, too", async () => {
  const missed: string[] = [];
  for (const { before, answer, question, fact } of FOLLOW_UPS) {
    const told = await toldFor(question, [
      { role: "user", text: before },
      { role: "assistant", text: answer },
    ]);
    if (!told.includes(fact)) missed.push(question);
  }
  expect(missed.length, missed.join("\n")).toBeLessThanOrEqual(2);
}, 30_000);
