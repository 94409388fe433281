/**
 * The web view refuses to read answers of servers that don't allow it. Such a request is made again by the phone itself,
 * which asks nobody; its answer arrives whole instead of streaming.
 */
import type { HttpFetch } from "../platform-adapter.ts";
import { connectedDevice } from "./connected-device.ts";
import type { NativeHttp, NativeHttpRequest, NativeHttpResponse } from "./device.ts";

/** A long chapter is written within this time, and nothing of it arrives before its end. */
export const NATIVE_REPLY_TIMEOUT_MS = 900_000;

const STATUSES_WITHOUT_BODY = [101, 204, 205, 304];

export interface NativeFetchOptions {
  webFetch?: HttpFetch;
  nativeRequest?: NativeHttp;
}

export function createNativeFetch(options: NativeFetchOptions = {}): HttpFetch {
  const webFetch = options.webFetch ?? globalThis.fetch.bind(globalThis);
  const nativeRequest = options.nativeRequest ?? connectedDevice().http;
  return async (request, init = {}) => {
    try {
      return await webFetch(request, init);
    } catch (error) {
      // A refused request and one that never got through look the same.
      if (!(error instanceof TypeError)) throw error;
    }
    const signal = init.signal ?? (request instanceof Request ? request.signal : undefined);
    const nativeInit = toNativeRequest(request, init);
    return toResponse(await unlessAborted(signal, () => nativeRequest(nativeInit)));
  };
}

function toNativeRequest(request: RequestInfo | URL, init: RequestInit): NativeHttpRequest {
  const source = request instanceof Request ? request : undefined;
  const body = init.body ?? source?.body ?? undefined;
  if (body !== undefined && typeof body !== "string") throw new Error("原生 HTTP 降级仅支持字符串请求体");
  return {
    url: source?.url ?? String(request),
    method: (init.method ?? source?.method ?? "GET").toUpperCase(),
    headers: headerRecord(init.headers ?? source?.headers),
    ...(body !== undefined && { data: body }),
    responseType: "text",
    timeoutMs: NATIVE_REPLY_TIMEOUT_MS,
  };
}

/** Names and values as the caller wrote them: a `Headers` object would refuse or rewrite some. */
function headerRecord(headers: HeadersInit | undefined): Record<string, string> {
  if (!headers) return {};
  return Object.fromEntries(Symbol.iterator in headers ? headers : Object.entries(headers));
}

async function unlessAborted<Result>(
  signal: AbortSignal | null | undefined,
  task: () => Promise<Result>,
): Promise<Result> {
  const abortError = () => new DOMException("已取消", "AbortError");
  if (signal?.aborted) throw abortError();
  if (!signal) return task();
  let onAbort = () => {};
  const aborted = new Promise<never>((_, reject) => {
    onAbort = () => reject(abortError());
    signal.addEventListener("abort", onAbort);
  });
  try {
    return await Promise.race([task(), aborted]);
  } finally {
    signal.removeEventListener("abort", onAbort);
  }
}

function toResponse({ status, headers, data }: NativeHttpResponse): Response {
  const response = new Response(STATUSES_WITHOUT_BODY.includes(status) ? null : oneChunk(data), { status });
  for (const [name, value] of Object.entries(headers)) {
    try {
      response.headers.append(name, value);
    } catch {
      // Servers send headers that the page's rules refuse. They are no reason to lose the answer.
    }
  }
  return response;
}

function oneChunk(data: unknown): ReadableStream<Uint8Array<ArrayBuffer>> {
  const text = typeof data === "string" ? data : (JSON.stringify(data) ?? "");
  return new ReadableStream({
    start(controller) {
      if (text !== "") controller.enqueue(new TextEncoder().encode(text));
      controller.close();
    },
  });
}
