/*
 * Checks the fallback from the web view's fetch to the phone's own HTTP, with both sides replaced
 * by small functions. A web fetch that rejects with a `TypeError` opens the way to the phone; an
 * answer or another kind of error must come through untouched. The tests follow a call along that
 * way: how the request is translated, how the reply becomes a `Response`, and how an abort cuts it
 * short.
 */
import { expect, test, vi } from "vitest";
import { eventually } from "../../../testing/eventually.ts";
import type { NativeHttpRequest, NativeHttpResponse } from "./device.ts";
import { createNativeFetch } from "./native-fetch.ts";

/**
 * The kind of error matters: only a `TypeError` makes `createNativeFetch` go on to the phone.
 */
const refusing = () => Promise.reject(new TypeError("Failed to fetch"));

/**
 * Fields in `reply` replace those of an empty 200 answer, and `requests` collects what reached the
 * phone.
 */
function phoneFetch(reply: Partial<NativeHttpResponse> = {}) {
  const requests: NativeHttpRequest[] = [];
  const fetchImpl = createNativeFetch({
    webFetch: refusing,
    nativeRequest: async (request) => {
      requests.push(request);
      return { status: 200, headers: {}, data: "", ...reply };
    },
  });
  return { fetchImpl, requests };
}

test("the phone is asked only when the web view gets nothing", async () => {
  const nativeRequest = vi.fn();
  const answer = new Response("好");
  expect(await createNativeFetch({ webFetch: async () => answer, nativeRequest })("https://a.example/")).toBe(answer);
  // An abort is a `DOMException`, not a `TypeError`, so it must be rethrown as the same object
  // instead of starting a second request.
  const aborted = new DOMException("aborted", "AbortError");
  const aborting = createNativeFetch({ webFetch: () => Promise.reject(aborted), nativeRequest });
  await expect(aborting("https://a.example/")).rejects.toBe(aborted);
  expect(nativeRequest).not.toHaveBeenCalled();
});

test.each<[string, Parameters<ReturnType<typeof createNativeFetch>>, Partial<NativeHttpRequest>]>([
  ["an address alone", [new URL("https://a.example/书")], { url: "https://a.example/%E4%B9%A6", method: "GET" }],
  [
    "options over a request's own",
    [new Request("https://a.example/x", { method: "PUT", headers: { "x-a": "1" } }), { method: "post", body: "{}" }],
    { url: "https://a.example/x", method: "POST", headers: { "x-a": "1" }, data: "{}" },
  ],
  [
    "headers that a page may not set",
    ["https://a.example", { headers: [["User-Agent", "quillery/1 (Android)"]] }],
    { headers: { "User-Agent": "quillery/1 (Android)" } },
  ],
])("the phone's request says the same as the page's: %s", async (_, args, expected) => {
  const { fetchImpl, requests } = phoneFetch();
  await fetchImpl(...args);
  expect(requests).toMatchObject([expected]);
  // The phone's answer arrives whole, so the time limit has to cover the writing of a long text,
  // not just the first byte.
  expect(requests[0]?.timeoutMs).toBeGreaterThanOrEqual(300_000);
});

test("only text can be sent this way", async () => {
  const { fetchImpl, requests } = phoneFetch();
  // A `Blob` is turned down while the request is being translated, hence no request is recorded.
  const body = new Blob(["文"]);
  await expect(fetchImpl("https://a.example", { method: "POST", body })).rejects.toThrow(
    "原生 HTTP 降级仅支持字符串请求体",
  );
  expect(requests).toEqual([]);
});

test("the reply becomes a response whose body arrives whole", async () => {
  // `坏` is no legal header name, so `append` throws for it; that header is dropped while the
  // status and the other header stay. The object in `data` becomes JSON text.
  const { fetchImpl } = phoneFetch({ status: 429, headers: { "Retry-After": "7", 坏: "x" }, data: { 错: "慢" } });
  const response = await fetchImpl("https://a.example");
  expect([response.status, response.headers.get("retry-after")]).toEqual([429, "7"]);
  expect(await response.text()).toBe('{"错":"慢"}');
  // `Response` refuses any body with status 204, even an empty one, so the body must be null.
  expect((await phoneFetch({ status: 204 }).fetchImpl("https://a.example")).body).toBeNull();
});

test("an abort ends the call at once, before and during the request", async () => {
  const nativeRequest = vi.fn(() => new Promise<never>(() => {}));
  const fetchImpl = createNativeFetch({ webFetch: refusing, nativeRequest });
  const cancelled = { name: "AbortError", message: "已取消" };
  await expect(fetchImpl("https://a.example", { signal: AbortSignal.abort() })).rejects.toMatchObject(cancelled);
  expect(nativeRequest).not.toHaveBeenCalled();
  const controller = new AbortController();
  const call = fetchImpl("https://a.example", { signal: controller.signal });
  // The phone is asked only after the web fetch has rejected. An abort before that would be caught
  // by the early check, and the race during the request would go untested.
  await eventually(() => expect(nativeRequest).toHaveBeenCalled());
  controller.abort();
  await expect(call).rejects.toMatchObject(cancelled);
});
