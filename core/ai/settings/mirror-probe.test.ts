import { afterEach, expect, test, vi } from "vitest";
import { createTestContext } from "../../../testing/test-context.ts";
import { testMirror } from "./mirror-probe.ts";
import type { Settings } from "./settings-model.ts";

afterEach(() => vi.useRealTimers());

async function probe(key: string, mirror: string, answer: () => Response | Promise<Response>) {
  const requests: { url: string; headers: Headers }[] = [];
  const { context } = await createTestContext({
    settings: { [key]: mirror } as Partial<Settings>,
    fetch: async (url, init) => {
      requests.push({ url: String(url), headers: new Headers(init?.headers) });
      return answer();
    },
  });
  return { result: await testMirror(context, key), request: requests[0] };
}

const characters = () => Response.json(Array(12).fill({}));
const article = () => Response.json({ query: { pages: [{}] } });

test.each([
  ["bangumiMirror", "https://m.example/b/", characters, true, "Bangumi 通（12 位角色）"],
  ["bangumiMirror", "", characters, true, "Bangumi 通（12 位角色）（未配置镜像，测的是官方）"],
  ["bangumiMirror", "https://m.example", () => Response.json([]), false, "Bangumi 返回里没有角色"],
  ["bangumiMirror", "https://m.example", () => new Response("<html>"), false, "Bangumi 返回的不是 JSON（可能被拦截）"],
  ["moegirlMirror", "https://m.example", article, true, "萌娘百科 通（能读条目）"],
  ["moegirlMirror", "https://m.example", () => Response.json(null), false, "萌娘百科 返回里没有条目"],
  [
    "wikipediaMirror",
    "",
    () => new Response("", { status: 502 }),
    false,
    "维基百科 返回 HTTP 502（未配置镜像，测的是官方）",
  ],
  ["wikipediaMirror", "https://m.example", () => Promise.reject(new TypeError()), false, "维基百科 连不上"],
])("%s at %j", async (key, mirror, answer, ok, message) => {
  expect((await probe(key, mirror, answer)).result).toEqual({ ok, message });
});

test("the request is the one that research sends", async () => {
  const bangumi = await probe("bangumiMirror", "https://m.example/b/", characters);
  expect(bangumi.request?.url).toBe("https://m.example/b/v0/subjects/68722/characters");
  expect(bangumi.request?.headers.get("user-agent")).toMatch(/^quillery\/\d+\.\d+\.\d+ \(Android; /);

  const wiki = await probe("moegirlMirror", "https://m.example/api.php?token=1", article);
  const { searchParams } = new URL(wiki.request?.url ?? "");
  expect(Object.fromEntries(searchParams)).toMatchObject({ token: "1", origin: "*", action: "query", titles: "龙族" });
});

test("a silent service is given up after 8 seconds", async () => {
  vi.useFakeTimers();
  const { context } = await createTestContext({
    fetch: (_, init) =>
      new Promise((_resolve, reject) => {
        init?.signal?.addEventListener("abort", () => reject(new Error("aborted")));
      }),
  });
  const result = testMirror(context, "moegirlMirror");
  await vi.advanceTimersByTimeAsync(8000);
  expect(await result).toEqual({ ok: false, message: "萌娘百科 超时（8 秒）（未配置镜像，测的是官方）" });
});

test("only the three mirrors can be tested", async () => {
  const { context } = await createTestContext();
  expect(await testMirror(context, "baseUrl")).toEqual({ ok: false, message: "未知的镜像项" });
});
