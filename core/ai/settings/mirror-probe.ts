/** Tries whether a mirror, or the official service where none is set, answers as the research of a source work needs. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { readTextUpTo } from "../response-text.ts";
import { bangumiRequest, MIRROR_SOURCES, mediaWikiRequest } from "./lookup-sources.ts";
import { getSettings } from "./settings-model.ts";

const PROBE_TIMEOUT_MS = 8000;
/** Far more than the answers that the probe asks for. */
const ANSWER_MAX_LENGTH = 4_000_000;

export interface MirrorResult {
  ok: boolean;
  message: string;
}

export async function testMirror(ctx: Pick<ProjectContext, "adapter">, key: unknown): Promise<MirrorResult> {
  if (!isMirrorKey(key)) return { ok: false, message: "未知的镜像项" };
  const { label, official, kind } = MIRROR_SOURCES[key];
  const mirror = getSettings(ctx)[key];
  const result = (ok: boolean, text: string) => ({
    ok,
    message: `${label} ${text}${mirror ? "" : "（未配置镜像，测的是官方）"}`,
  });

  const { url, headers } =
    kind === "bangumi"
      ? bangumiRequest(mirror || official, "/v0/subjects/68722/characters")
      : mediaWikiRequest(mirror || official, {
          prop: "extracts",
          exintro: "1",
          explaintext: "1",
          exlimit: "1",
          titles: "龙族",
        });
  const abort = new AbortController();
  const timer = setTimeout(() => abort.abort(), PROBE_TIMEOUT_MS);
  try {
    const response = await ctx.adapter.http.fetch(url, { headers, signal: abort.signal });
    if (!response.ok) return result(false, `返回 HTTP ${response.status}`);
    const text = await readTextUpTo(response, ANSWER_MAX_LENGTH);
    let body: unknown;
    try {
      body = JSON.parse(text);
    } catch {
      return result(false, "返回的不是 JSON（可能被拦截）");
    }
    if (kind === "bangumi") {
      const characters = Array.isArray(body) ? body.length : 0;
      return characters ? result(true, `通（${characters} 位角色）`) : result(false, "返回里没有角色");
    }
    const pages = (body as { query?: { pages?: unknown } } | null)?.query?.pages;
    return Array.isArray(pages) && pages.length > 0 ? result(true, "通（能读条目）") : result(false, "返回里没有条目");
  } catch {
    return result(false, abort.signal.aborted ? "超时（8 秒）" : "连不上");
  } finally {
    clearTimeout(timer);
  }
}

function isMirrorKey(key: unknown): key is keyof typeof MIRROR_SOURCES {
  return typeof key === "string" && Object.hasOwn(MIRROR_SOURCES, key);
}
