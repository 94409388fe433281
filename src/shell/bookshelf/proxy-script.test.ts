/*
 * Runs the worker's text as a real module and checks what it sends on and what it answers. The
 * tests go through `ask`, which puts a mock in place of the global fetch, imports the text from a
 * data URL and hands its handler a request. The mock's calls then show whether a request left the
 * worker.
 */
import { afterEach, expect, test, vi } from "vitest";
import { CORS_PROXY_WORKER } from "./proxy-script.ts";

async function ask(path: string, init?: RequestInit) {
  const upstream = vi.fn(async (_url: string, _init: RequestInit) => new Response("data: 一", { status: 201 }));
  // The worker looks up the global fetch while it handles a request, so the mock has to stand
  // before the handler is called.
  vi.stubGlobal("fetch", upstream);
  const { default: worker } = await import(`data:text/javascript,${encodeURIComponent(CORS_PROXY_WORKER)}`);
  const response: Response = await worker.fetch(new Request(`https://proxy.example${path}`, init));
  return { response, upstream };
}

afterEach(() => vi.unstubAllGlobals());

test("a request reaches its provider with the two headers it needs and nothing else", async () => {
  // Cookie must not be passed on. With no Content-Type given, the worker falls back to JSON.
  const headers = { Authorization: "Bearer sk-1", Cookie: "a=b" };
  const { response, upstream } = await ask("/kimi/models?limit=2", { headers });
  expect(upstream).toHaveBeenCalledWith("https://api.moonshot.cn/v1/models?limit=2", {
    method: "GET",
    headers: { Authorization: "Bearer sk-1", "Content-Type": "application/json" },
    body: undefined,
  });
  expect([response.status, await response.text()]).toEqual([201, "data: 一"]);
  expect(response.headers.get("Access-Control-Allow-Origin")).toBe("*");
});

// `constructor` is inherited by plain objects, so only a test for own keys refuses it; "/" gives
// an empty key.
test.each(["/openai/models", "/constructor/x", "/"])("%s goes nowhere", async (path) => {
  const { response, upstream } = await ask(path);
  expect(response.status).toBe(400);
  expect(await response.text()).toContain("可选：deepseek / qwen / glm / kimi / doubao");
  expect(upstream).not.toHaveBeenCalled();
});

test("a preflight is answered at once", async () => {
  const { response, upstream } = await ask("/deepseek/chat/completions", { method: "OPTIONS" });
  expect(response.status).toBe(204);
  expect(upstream).not.toHaveBeenCalled();
});
