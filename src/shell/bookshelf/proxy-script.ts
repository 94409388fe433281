/** The proxy that an author may put between his browser and a provider that refuses calls from web pages. */
import { PROVIDER_PRESETS } from "../../../core/ai/provider-presets.ts";

/**
 * Pasted into the worker's text below as the inside of an object literal, one line for each
 * preset. JSON.stringify quotes and escapes the address, but the id stands bare, so it must be a
 * valid property name: one with a hyphen would make the whole worker a syntax error. The worker
 * takes the first path segment as the key and sets the address, a slash and the other segments
 * together: `/kimi/models?limit=2` becomes kimi's address followed by `/models?limit=2`. An
 * address here must therefore not end in a slash. A key that is not among these ids is answered
 * with 400 and the list of them.
 */
const UPSTREAMS = PROVIDER_PRESETS.map(({ id, baseUrl }) => `  ${id}: ${JSON.stringify(baseUrl)},`).join("\n");

/** One self-contained file for Cloudflare Workers. It forwards to the listed providers only, so it is no open proxy. */
export const CORS_PROXY_WORKER = `/**
 * 墨灯 · 跨域代理（Cloudflare Worker）
 *
 * 为什么需要它：有的模型 API 不允许网页直接调用，浏览器会把请求拦下（CORS）。
 * 这段代码部署在你自己的 Cloudflare 账号里，替网页把请求转过去。
 *
 * 部署三步：
 *   1. Cloudflare 控制台 → Workers 和 Pages → 创建 Worker，把这段代码整个贴进去，部署。
 *   2. 记下部署后的地址，形如 https://名字.你的子域.workers.dev
 *   3. 墨灯设置里的「API 基址」（baseUrl）填「代理地址/供应商名」，例如 https://名字.你的子域.workers.dev/deepseek
 * 应用会自己拼上 /chat/completions，代码不用改。
 *
 * 安全说明：
 *   - 只转发到下面列出的几家上游，别人拿到地址也不能用它访问别处。
 *   - 只透传 Authorization 与 Content-Type 两个请求头，不记录、不缓存。
 *   - 允许的来源是 "*"；想收紧，可以改成你自己打开墨灯的网址。
 */

// UPSTREAMS-BEGIN 与应用内的供应商一致
const UPSTREAMS = {
${UPSTREAMS}
};
// UPSTREAMS-END

const CORS_HEADERS = {
  "Access-Control-Allow-Origin": "*",
  "Access-Control-Allow-Methods": "GET, POST, OPTIONS",
  "Access-Control-Allow-Headers": "Authorization, Content-Type",
  "Access-Control-Max-Age": "86400",
};

export default {
  async fetch(request) {
    if (request.method === "OPTIONS") return new Response(null, { status: 204, headers: CORS_HEADERS });

    const url = new URL(request.url);
    const [key, ...rest] = url.pathname.replace(/^\\/+/, "").split("/");
    if (!Object.hasOwn(UPSTREAMS, key)) {
      const keys = Object.keys(UPSTREAMS).join(" / ");
      const text = \`未知供应商「\${key}」。baseUrl 应为 Worker 地址 + /供应商名，可选：\${keys}\`;
      return new Response(text, { status: 400, headers: CORS_HEADERS });
    }

    const upstream = await fetch(\`\${UPSTREAMS[key]}/\${rest.join("/")}\${url.search}\`, {
      method: request.method,
      headers: {
        Authorization: request.headers.get("Authorization") || "",
        "Content-Type": request.headers.get("Content-Type") || "application/json",
      },
      body: request.method === "GET" || request.method === "HEAD" ? undefined : request.body,
    });

    const headers = new Headers(upstream.headers);
    for (const [name, value] of Object.entries(CORS_HEADERS)) headers.set(name, value);
    return new Response(upstream.body, { status: upstream.status, headers });
  },
};
`;
