/** Ties a fan-fiction book to its source work's entry at Bangumi, by the number that the author looks up. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { readTextUpTo } from "../../ai/response-text.ts";
import { BANGUMI_API, bangumiRequest } from "../../ai/settings/lookup-sources.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { writeFandomSourceRecord } from "../../fandom/sources/source-record.ts";
import { parseFandomArchive, sourceWorkTitle } from "../../project/bible/fandom-archive.ts";
import { parseJsonRecord } from "../../text/json-record.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { truncateWithEllipsis } from "../../text/word-count.ts";
import type { BookDesk, StudioDesk } from "../studio-desk.ts";

const SITE = "bgm.tv";
/**
 * Per address, not for the whole probe: with a mirror set, two silent hosts can hold the author up
 * for about 16 seconds.
 */
const TIMEOUT_MS = 8000;
/** Far more than a real answer. */
const ANSWER_MAX = 1_000_000;
const TITLE_MAX = 60;

export function refuseBangumiSubject({ ctx }: StudioDesk): void {
  ctx.adapter.notify.warn("先打开一个项目，再填 Bangumi 条目 ID。");
}

/**
 * Asks for the number, probes it, then records it under the source work's title. The title is the
 * key of the record, so a book without one is turned away before the author types anything.
 */
export async function askBangumiSubject({ ctx, project }: BookDesk): Promise<void> {
  const { interaction, notify } = ctx.adapter;
  const title = sourceWorkTitle(parseFandomArchive(project.fandom));
  if (!title) return notify.warn("先在「原作档案」里填「原著名称」，再填 Bangumi 条目 ID。");
  const typed = await interaction.input(
    `填 Bangumi 条目 ID（《${title}》）：在 ${SITE} 打开作品页，地址里 /subject/<数字> 的数字就是它。`,
    "",
    "例如 68722",
  );
  if (typed === undefined) return;
  // Whatever isn't all digits becomes 0, so "", "-5", "12a" and "0" all end in the same warning
  // below. The safe-integer check refuses digit strings so long that `Number` would round them to
  // a different id.
  const id = /^\d+$/.test(typed.trim()) ? Number(typed) : 0;
  if (!Number.isSafeInteger(id) || id <= 0) {
    return notify.warn(`条目 ID 要是正整数（${SITE} 的 /subject/<数字>）。`);
  }
  const probe = await probeBangumiSubject(ctx, id);
  // Only a definite "missing" stops here. An unreachable service still lets the id be recorded,
  // and the last branch tells the author that it went unconfirmed.
  if (probe.result === "missing") {
    return notify.warn(`Bangumi 上没有条目 ${id}（也可能这个条目不是书籍类）。请核对 ${SITE} 地址里的数字再填。`);
  }
  if (!(await writeFandomSourceRecord(ctx, { subjects: { [title]: id } }))) {
    return notify.error("条目 ID 没有记下来：文件写不进去，请重试。");
  }
  if (probe.result === "ok") {
    const found = probe.title ? `《${probe.title}》` : "";
    notify.info(
      `已记录《${title}》→ Bangumi 条目 ${id}${found}：下次联网生成会直接用它取角色表（官方连不上时走镜像）。`,
    );
  } else {
    notify.warn(`暂时连不上 Bangumi，已先记下《${title}》→ 条目 ${id}；下次生成会再试，连不上就走搜索兜底。`);
  }
}

type BangumiProbe = { result: "ok"; title?: string } | { result: "missing" | "unreachable" };

/** Asks the author's mirror first, then the official address. */
async function probeBangumiSubject(ctx: ProjectContext, id: number): Promise<BangumiProbe> {
  // Trailing slashes go because the path appended below starts with one. A blank setting leaves
  // the official address alone in the loop.
  const mirror = getSettings(ctx).bangumiMirror.trim().replace(/\/+$/, "");
  for (const base of mirror ? [mirror, BANGUMI_API] : [BANGUMI_API]) {
    const abort = new AbortController();
    const timer = setTimeout(() => abort.abort(), TIMEOUT_MS);
    try {
      const { url, headers } = bangumiRequest(base, `/v0/subjects/${id}`);
      const response = await ctx.adapter.http.fetch(url, { headers, signal: abort.signal });
      // A 404 from either address settles the matter. Other error statuses, unreadable JSON and
      // thrown errors, timeouts included, move on to the next address.
      if (response.status === 404) return { result: "missing" };
      const subject = response.ok && parseJsonRecord(await readTextUpTo(response, ANSWER_MAX));
      if (!subject) continue;
      // The first name that isn't blank wins, so `name` serves only when `name_cn` is empty or no
      // string. With neither, the result is still "ok", just without a title.
      const names = [subject.name_cn, subject.name].map((name) => (typeof name === "string" ? name.trim() : ""));
      const title = truncateWithEllipsis(collapseBlanks(names.find((name) => name) ?? ""), TITLE_MAX);
      return { result: "ok", ...(title && { title }) };
    } catch {
      // The next address may answer.
    } finally {
      // Runs on `return` and `continue` too. Until then the timer also covers reading the body,
      // not just the wait for the headers.
      clearTimeout(timer);
    }
  }
  return { result: "unreachable" };
}
