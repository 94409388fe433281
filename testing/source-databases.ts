/**
 * Stand-ins on this machine for the databases that know other authors' works: Bangumi and two encyclopedias. They speak
 * real HTTP under the addresses that go into the mirror settings; the official addresses are out of reach.
 */
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Settings } from "../core/ai/settings/settings-model.ts";
import type { HttpFetch } from "../src/platform/platform-adapter.ts";

/**
 * The order of `people` matters: a person's number is derived from the place in this list, so
 * putting somebody in the middle renumbers all who follow.
 */
interface BangumiWork {
  id: number;
  name: string;
  nameCn?: string;
  summary?: string;
  people: readonly BangumiPerson[];
}

export interface BangumiPerson {
  name: string;
  /**
   * Without one, the list of a work's people says "配角"; the answer about the single person carries
   * no relation at all.
   */
  relation?: string;
  /** 1 is a person. */
  type?: number;
  summary?: string;
  infobox?: readonly { key: string; value: unknown }[] | null;
}

/** An encyclopedia's pages by title. */
type WikiPages = Record<string, { text: string; categories?: readonly string[] }>;

export interface SourceDatabases {
  /**
   * The Bangumi address is a base that paths are added to, while the two encyclopedias are told
   * apart by the first part of the path and asked through query parameters.
   */
  mirrors: Pick<Settings, "bangumiMirror" | "moegirlMirror" | "wikipediaMirror">;
  /** For a device: reaches this machine, and nothing else. */
  fetch: HttpFetch;
  /**
   * Read anew at each request, as are the two sets of pages, so a test may fill or change them
   * after the start.
   */
  works: BangumiWork[];
  moegirl: WikiPages;
  wikipedia: WikiPages;
  /** Decoded paths with their queries, in order; of what is out of reach, the whole address. */
  requests: string[];
  /** By the beginning of a path: a status, a JSON answer in place of the right one, or silence. */
  troubles: Map<string, number | object | "silence">;
  dispose(): Promise<void>;
}

/**
 * Refusals carry these too: without the allowed origin, a page in a browser could not even read
 * the status.
 */
const HEADERS = {
  "access-control-allow-origin": "*",
  "access-control-allow-headers": "*",
  "content-type": "application/json",
};

/**
 * With port 0 the system picks a free one, so several of these can run side by side; the addresses
 * in `mirrors` follow from what it picked.
 */
export async function startSourceDatabases(port = 0): Promise<SourceDatabases> {
  const server = createServer((request, response) => {
    // A browser's preflight is answered before anything is recorded, so `requests` holds only the
    // real questions and `troubles` cannot hit the preflight.
    if (request.method === "OPTIONS") {
      response.writeHead(204, HEADERS).end();
      return;
    }
    // `request.url` is only a path with its query; the base is there because `URL` refuses to
    // parse a relative address alone.
    const { pathname, searchParams } = new URL(request.url ?? "", "http://localhost");
    const path = decodeURIComponent(pathname);
    // A blank in the query shows up as "+" here, because `URLSearchParams` writes it so and
    // `decodeURIComponent` leaves it alone.
    databases.requests.push(path + (searchParams.size > 0 ? `?${decodeURIComponent(`${searchParams}`)}` : ""));
    // Compared with the decoded path without its query. When several beginnings fit, the one that
    // was put into the map first wins, so the narrower one has to be set before the wider.
    const trouble = [...databases.troubles].find(([beginning]) => path.startsWith(beginning))?.[1];
    // Nothing is ever written, so the caller waits until it gives up or `dispose` cuts the
    // connection.
    if (trouble === "silence") return;
    if (trouble !== undefined) return typeof trouble === "number" ? refuse(response, trouble) : send(response, trouble);
    // "/bangumi/search/subject/龙族" gives an empty piece, then "bangumi", and leaves "search",
    // "subject" and "龙族" for the answer.
    const [, database = "", ...rest] = path.split("/");
    const answer =
      database === "bangumi"
        ? bangumiAnswer(databases.works, rest)
        : wikiAnswer(database === "moegirl" ? databases.moegirl : databases.wikipedia, searchParams);
    // Only the Bangumi side can come back undefined; an encyclopedia reports an unknown page
    // inside a normal answer with status 200.
    if (answer === undefined) refuse(response, 404);
    else send(response, answer);
  });
  server.listen(port, "127.0.0.1");
  // The port is known only once the server listens, so the addresses below cannot be put together
  // earlier.
  await once(server, "listening");
  const root = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  // The handler above already refers to this constant, which works because it reads it only when a
  // request arrives.
  const databases: SourceDatabases = {
    mirrors: {
      bangumiMirror: `${root}/bangumi`,
      moegirlMirror: `${root}/moegirl/api.php`,
      wikipediaMirror: `${root}/wikipedia/api.php`,
    },
    fetch: (address, init) => {
      // Any port on this machine passes, but only under the numeric address.
      if (`${address}`.startsWith("http://127.0.0.1:")) return fetch(address, init);
      databases.requests.push(`${address}`);
      // A `TypeError` is what the built-in `fetch` rejects with when the network fails, so callers
      // take the same path as when offline.
      return Promise.reject(new TypeError("fetch failed"));
    },
    works: [],
    moegirl: {},
    wikipedia: {},
    requests: [],
    troubles: new Map(),
    async dispose() {
      // Listening starts before the server is told to close, so the event cannot be missed.
      const closed = once(server, "close");
      server.close();
      // `close` alone waits for open connections, and those left in silence would hold it up for
      // good.
      server.closeAllConnections();
      await closed;
    },
  };
  return databases;
}

function send(response: ServerResponse, answer: object): void {
  response.writeHead(200, HEADERS).end(JSON.stringify(answer));
}

function refuse(response: ServerResponse, status: number): void {
  response
    .writeHead(status, HEADERS)
    .end(JSON.stringify({ title: "Not Found", description: "resource can't be found" }));
}

/** A character's number: its work's, and its place there. */
const personId = (work: BangumiWork, at: number) => work.id * 1000 + at + 1;

/**
 * Takes the path after "/bangumi", cut at its slashes: a search has its keyword in third place, a
 * work or a person its number. Undefined stands for "not found" and becomes a 404.
 */
function bangumiAnswer(works: readonly BangumiWork[], [first, kind, id = "", part]: string[]): object | undefined {
  if (first === "search") {
    // A work without a Chinese name counts as having an empty one, and an empty keyword finds
    // every work.
    const list = works.filter(({ name, nameCn = "" }) => name.includes(id) || nameCn.includes(id));
    // This is how the site says that there is none.
    if (list.length === 0) return { request: "/search", code: 404, error: "Not Found" };
    return { results: list.length, list: list.map(subjectFields) };
  }
  if (kind === "subjects") {
    const work = works.find((other) => `${other.id}` === id);
    if (!work) return undefined;
    // Without a further part the work itself is meant; whatever part follows the number, the
    // answer is the list of its people.
    if (!part) return { ...subjectFields(work), summary: work.summary ?? "" };
    return work.people.map(({ name, relation = "配角", type = 1 }, at) => ({
      id: personId(work, at),
      name,
      relation,
      type,
      actors: [],
    }));
  }
  for (const work of works) {
    // The number is not taken apart but worked out again for each person and compared as text: the
    // second person of work 68722 is 68722002.
    const person = work.people.find((_, at) => `${personId(work, at)}` === id);
    if (person)
      return { id: Number(id), name: person.name, summary: person.summary ?? "", infobox: person.infobox ?? null };
  }
  return undefined;
}

const subjectFields = ({ id, name, nameCn = "" }: BangumiWork) => ({ id, type: 1, name, name_cn: nameCn });

/**
 * Which question is asked depends on `list` first; without a known one, the pages named in
 * `titles` are returned in the shape that `prop` asks for.
 */
function wikiAnswer(pages: WikiPages, query: URLSearchParams): object {
  const titles = Object.keys(pages);
  // A missing parameter reads as empty text, so a search without a keyword finds every title.
  const ask = (name: string) => query.get(name) ?? "";
  if (ask("list") === "search") {
    // Only titles are searched, never the text of a page.
    const found = titles.filter((title) => title.includes(ask("srsearch")));
    // The markup around the title is part of the answer, so a reader has to strip it.
    const snippet = (title: string) => `<span class="searchmatch">${title}</span>${pages[title]?.text.slice(0, 40)}`;
    return {
      batchcomplete: true,
      query: { search: found.map((title) => ({ ns: 0, title, snippet: snippet(title) })) },
    };
  }
  if (ask("list") === "categorymembers") {
    // Pages hold their categories without the prefix, so it is taken off here and put back when a
    // page's categories are listed.
    const category = ask("cmtitle").replace(/^Category:/, "");
    const members = titles.filter((title) => pages[title]?.categories?.includes(category));
    return { batchcomplete: true, query: { categorymembers: members.map((title) => ({ ns: 0, title })) } };
  }
  // Several titles may come in one question, joined by "|"; each gets its own entry, in the order
  // asked.
  const wanted = ask("titles").split("|");
  const page = (title: string) => {
    const { text, categories = [] } = pages[title] ?? {};
    if (text === undefined) return { ns: 0, title, missing: true };
    if (ask("prop") === "categories")
      return { ns: 0, title, categories: categories.map((name) => ({ ns: 14, title: `Category:${name}` })) };
    // Only what stands before the first heading: "……角色。\n\n== 经历 ==" is cut so that one line break
    // remains at the end. Wiki markup stays in.
    if (ask("prop") === "extracts") return { ns: 0, title, extract: text.split("\n==")[0] };
    return { ns: 0, title, revisions: [{ slots: { main: { contentmodel: "wikitext", content: text } } }] };
  };
  return { batchcomplete: true, query: { pages: wanted.map(page) } };
}

/** A novel with nine people, as Bangumi knows it. */
export const DRAGON_WORK: BangumiWork = {
  id: 68722,
  name: "龙族",
  summary: "衰小孩路明非收到了卡塞尔学院的录取通知。",
  people: ["路明非", "楚子航", "诺诺", "恺撒", "芬格尔", "苏茜", "绘梨衣", "昂热", "赫尔佐格"].map((name, at) => ({
    name,
    relation: at === 0 ? "主角" : "配角",
    summary: `${name}是《龙族》的人物。\r\n第二行。`,
  })),
};

/** The same work in an encyclopedia: a page of its own and one for each of its people. */
export function dragonPages(): WikiPages {
  const people = DRAGON_WORK.people.map(({ name }) => [
    name,
    {
      text: `{{人物信息|名={{lj|${name}}}}}\n'''${name}'''是[[江南]]的小说《[[龙族]]》及其衍生作品的登场角色。\n\n== 经历 ==\n略。`,
      categories: ["龙族角色"],
    },
  ]);
  // Category "龙族角色" has eleven members: the nine people, the page of the work and the list of
  // characters. Whoever gathers people by category meets two pages that are not people.
  return {
    龙族: {
      text: "《'''龙族'''》是江南的小说作品。\n\n== 故事 ==\n* [[路明非|衰小孩]]入学。",
      categories: ["龙族", "龙族角色", "中国小说"],
    },
    龙族角色列表: { text: "《龙族》的角色列表。", categories: ["龙族角色"] },
    ...Object.fromEntries(people),
  };
}
