/*
 * Runs each function that sends a key against a faked host whose provider switches from glm to
 * deepseek in the middle of the run, and collects what reaches the network as lines of origin, key
 * and model. The switch hangs on the reading of secrets, so a round decides at which reading it
 * happens, and a fresh context for each round starts again from glm. What was sent is then
 * compared with the combinations that belong together; replies and errors play no part.
 */
import { expect, test } from "vitest";
import { answerBookQuestion } from "../../src/pages/assistant/requests.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { testApiConnection } from "../../src/shell/bookshelf/connection-check.ts";
import type { PageHost } from "../../src/shell/router/view-table.ts";
import { createTestContext } from "../../testing/test-context.ts";
import { bookFiles, ROOT } from "../../testing/written-book.ts";
import { factCheckArchiveEntries } from "../fandom/review/fact-check.ts";
import { lookupBangumi } from "../fandom/sources/bangumi-lookup.ts";
import { runCandidates } from "./candidates/run-candidates.ts";
import { runGeneration } from "./generation/run-generation.ts";
import { sendPrompt } from "./generation/send-prompt.ts";
import { runWebSearchBatch } from "./web-search/search-batch.ts";

const { signal } = new AbortController();
const prompt = { system: "你是作者", user: "写" };
const onProgress = () => {};
/**
 * Shows nothing and answers "cancel" at once, so a run of candidates does not wait for an author.
 */
const panel = {
  startCandidate() {},
  appendDelta() {},
  finishCandidate() {},
  failCandidate() {},
  waitForChoice: async () => ({ action: "cancel" }) as const,
  dispose() {},
};

/** Everything that sends the author's key. */
const ROADS: Readonly<Record<string, (ctx: ProjectContext) => Promise<unknown>>> = {
  "a generation": (ctx) =>
    runGeneration(ctx, { ...prompt, label: "大纲", temperature: 1, baseline: "", merge: (_, text) => text }),
  "a single prompt": (ctx) => sendPrompt(ctx, prompt, { tier: "planning", maxTokens: 100 }),
  candidates: (ctx) => runCandidates(ctx, () => panel, { ...prompt, label: "选区改写", original: "旧" }),
  "a web search": (ctx) => runWebSearchBatch(ctx, { queries: [{ query: "龙族" }], signal, onProgress }),
  "a check of facts": (ctx) =>
    factCheckArchiveEntries(ctx, {
      ...{ sourceWork: "龙族", material: "", signal, onProgress },
      entries: [{ kind: "roster", name: "诺诺", line: "- 诺诺：师姐" }],
    }),
  "a search for a work's page": (ctx) => lookupBangumi(ctx, { sourceWork: "龙族", signal, onProgress }),
  "the book's assistant": (ctx) => answerBookQuestion(ctx, ROOT, "玉佩在谁手里？"),
  "the connection check": (ctx) => {
    const { interaction, notify } = ctx.adapter;
    return testApiConnection({ ctx, interaction, toasts: notify } as unknown as PageHost);
  },
};

/**
 * The lines without a model stand for requests whose body names none.
 */
const REQUESTS = [
  "https://api.deepseek.com Bearer sk-deepseek",
  "https://api.deepseek.com Bearer sk-deepseek deepseek-flash",
  "https://open.bigmodel.cn Bearer sk-glm",
  "https://open.bigmodel.cn Bearer sk-glm glm-5-turbo",
];

test.each(Object.entries(ROADS))(
  "the provider changes while its key is read, and address, key and model belong together: %s",
  async (_, send) => {
    const sent = new Set<string>();
    // Some ask for the key first, and read it again for the request.
    for (const changesAt of [1, 2, 3]) {
      // Both keys are stored, so after the switch a key is found for either provider, and a mixed
      // pair would show up in what was sent.
      const { context } = await createTestContext({
        files: bookFiles(),
        projectRoot: ROOT,
        settings: { provider: "glm", fandomWebSearch: true },
        secrets: { "novel.apiKey.deepseek": "sk-deepseek", "novel.apiKey.glm": "sk-glm" },
        fetch: async (url, { headers, body } = {}) => {
          const key = new Headers(headers).get("Authorization");
          const { model = "" } = typeof body === "string" ? JSON.parse(body) : {};
          // Requests without a key are left out. Without a model the line would end in a blank,
          // which `trim` removes so that it can equal an entry of `REQUESTS`.
          if (key) sent.add(`${new URL(String(url)).origin} ${key} ${model}`.trim());
          return new Response("{}", { status: 401 });
        },
      });
      const { secrets, config } = context.adapter;
      const get = secrets.get.bind(secrets);
      let readings = 0;
      secrets.get = async (name) => {
        // The key is fetched before the switch: the caller gets the one it asked for by name,
        // while the settings already name deepseek.
        const key = await get(name);
        readings += 1;
        if (readings === changesAt) await config.update({ provider: "deepseek" });
        return key;
      };
      // The faked server refuses everything with 401, so a road may reject; only what it sent
      // counts.
      await send(context).catch(() => {});
    }
    // An empty set would pass the next check without proving anything.
    expect(sent.size).toBeGreaterThan(0);
    // Each line sent must be in `REQUESTS`, but not every entry there has to be sent.
    expect(REQUESTS).toEqual(expect.arrayContaining([...sent]));
  },
);
