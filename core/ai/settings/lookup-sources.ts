/**
 * The three outside databases that know other authors' works, and how each of them is asked. The mirror test and the
 * research of a source work build their requests here, so that the test says what the research will meet.
 */
import { homepage } from "../../../package.json";
import { serviceUrl } from "../provider-presets.ts";
import { appVersion } from "./app-version.ts";

export const BANGUMI_API = "https://api.bgm.tv";
export const MOEGIRL_API = "https://zh.moegirl.org.cn/api.php";
export const WIKIPEDIA_API = "https://zh.wikipedia.org/w/api.php";

/** The settings that may name a mirror, and the service each of them stands for. */
export const MIRROR_SOURCES = {
  bangumiMirror: { label: "Bangumi", official: BANGUMI_API, kind: "bangumi" },
  moegirlMirror: { label: "萌娘百科", official: MOEGIRL_API, kind: "mediawiki" },
  wikipediaMirror: { label: "维基百科", official: WIKIPEDIA_API, kind: "mediawiki" },
} as const;

export interface LookupRequest {
  url: string;
  headers: Record<string, string>;
}

/** The services ask their callers to say who they are and where to reach them. A browser sends its own name instead. */
const request = (url: string): LookupRequest => ({
  url,
  headers: { Accept: "application/json", "User-Agent": `quillery/${appVersion()} (Android; ${homepage})` },
});

/** `path` begins with "/". */
export function bangumiRequest(base: string, path: string): LookupRequest {
  return request(serviceUrl(base, path));
}

/** `api` is a full "api.php" address; a mirror's may hold a query of its own already. */
export function mediaWikiRequest(api: string, parameters: Readonly<Record<string, string>>): LookupRequest {
  // Without `origin` the answer can't be read from a page of another origin.
  const query = Object.entries({ action: "query", format: "json", formatversion: "2", origin: "*", ...parameters })
    .map(([name, value]) => `${name}=${encodeURIComponent(value)}`)
    .join("&");
  return request(api + (api.includes("?") ? "&" : "?") + query);
}
