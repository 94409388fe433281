/** Looks single entries of the archive up on the web, and has a model tell which of them are contradicted there. */

import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { mapSideBySide } from "../../../src/platform/side-by-side.ts";
import { requireApiKey } from "../../ai/api-key-dialog.ts";
import { cancelledError } from "../../ai/llm-errors.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { callSearchTool } from "../../ai/web-search/search-tool.ts";
import { buildFactCheckPrompt, type FactCheckEntry } from "../../craft/prompts/fandom-checks.ts";
import { splitNameParts } from "../../project/bible/person-names.ts";
import { splitLines } from "../../text/lines.ts";
import { withoutMark } from "../../text/list-marks.ts";
import { askArchivist, unlessCancelled } from "../fandom-request.ts";
import { AUDIT_KINDS } from "../replies/canon-audit.ts";
import { stripCitationMarks } from "../replies/reply-cleaning.ts";
import { stripDoubtSection } from "../research-brief.ts";
import { isNamedIn } from "./name-coverage.ts";

const SEARCHES_AT_ONCE = 6;
const HITS_PER_SEARCH = 6;

interface FactVerdict {
  entryKind: FactCheckEntry["kind"];
  name: string;
  verdict: "矛盾" | "相符" | "查不到";
  /** What the entry should say; only of a contradicted one. */
  correct?: string;
}

interface FactCheckResult {
  verdicts: FactVerdict[];
  /** Corrections of entries that weren't asked for, or that can't be read. */
  unplaced: string[];
  /** Entries that were looked up. */
  checked: number;
  /** Those of which the web says anything. */
  searched: number;
  error?: unknown;
}

interface FactCheckOptions {
  sourceWork: string;
  entries: readonly FactCheckEntry[];
  /** What it names has been compared already. */
  material: string;
  signal: AbortSignal;
  onProgress(text: string): void;
}

/** Fails when the author cancels. */
export async function factCheckArchiveEntries(
  ctx: ProjectContext,
  options: FactCheckOptions,
): Promise<FactCheckResult> {
  const { sourceWork, signal, onProgress } = options;
  const apiKey = await requireApiKey(ctx);
  const reference = stripDoubtSection(options.material).toLowerCase();
  const entries = apiKey ? options.entries.filter((entry) => !isCovered(reference, entry)) : [];
  if (!apiKey || entries.length === 0) return { ...NOTHING_READ, checked: 0, searched: 0 };

  const { baseUrl } = getSettings(ctx);
  let done = 0;
  const evidence = await mapSideBySide(entries, SEARCHES_AT_ONCE, async (entry) => {
    const found = await callSearchTool({
      apiKey,
      baseUrl,
      query: `${sourceWork} ${entry.name}`,
      oriQuestion: questionAbout(sourceWork, entry),
      count: HITS_PER_SEARCH,
      signal,
      fetchImpl: (url, init) => ctx.adapter.http.fetch(url, init),
    }).catch(() => []);
    done += 1;
    onProgress(`正在核实条目：${done}/${entries.length}`);
    const hits = found.map(({ title, summary, snippet, content }) => ({
      title,
      text: summary ?? snippet ?? content ?? "",
    }));
    return { ...entry, hits: hits.filter(({ text }) => text) };
  });
  if (signal.aborted) throw cancelledError();
  const counts = { checked: entries.length, searched: evidence.filter(({ hits }) => hits.length > 0).length };
  if (counts.searched === 0) return { ...NOTHING_READ, ...counts };

  const reply = unlessCancelled(
    await askArchivist(
      ctx,
      buildFactCheckPrompt({ sourceWork, entries: evidence }),
      {
        label: "核实原作人物",
        category: "原作档案(事实核实)",
        tier: "cheap",
        temperature: 0.1,
        maxTokens: 2048,
        hostSearchCalls: counts.searched,
      },
      signal,
    ),
  );
  if (!reply.ok) return { ...NOTHING_READ, ...counts, error: reply.error };
  return { ...placeVerdicts(reply.text, entries), ...counts };
}

const NOTHING_READ = { verdicts: [], unplaced: [] };

/** With the names that the entries have: a model may leave out what stands there in brackets. */
function placeVerdicts(
  reply: string,
  entries: readonly FactCheckEntry[],
): Pick<FactCheckResult, "verdicts" | "unplaced"> {
  const written = parseFactCheckReply(reply);
  const placed = written.flatMap((verdict) => {
    const ofKind = entries.filter(({ kind }) => kind === verdict.entryKind);
    const alike = ofKind.filter(({ name }) => splitNameParts(name).base === splitNameParts(verdict.name).base);
    const entry = ofKind.find(({ name }) => name === verdict.name) ?? (alike.length === 1 ? alike[0] : undefined);
    return entry ? { verdict: { ...verdict, name: entry.name }, written: verdict.name } : [];
  });
  const unplaced = splitLines(reply)
    .map(withoutMark)
    .filter(
      (line) => /^矛盾\s*[｜：:]|[｜：:]\s*矛盾/.test(line) && !placed.some(({ written: name }) => line.includes(name)),
    );
  return { verdicts: placed.map(({ verdict }) => verdict), unplaced };
}

/** In the brackets of an event there is its place, which the material may name for other reasons. */
function isCovered(reference: string, { kind, name }: FactCheckEntry): boolean {
  return isNamedIn([reference], kind === "events" ? splitNameParts(name).base : name);
}

function questionAbout(sourceWork: string, { kind, name }: FactCheckEntry): string {
  return kind === "events"
    ? `核对《${sourceWork}》原作事件「${name}」的参与者、时间顺序与结果`
    : `核对《${sourceWork}》人物「${name}」的身份、性别、亲属关系、职务与所属势力`;
}

const VERDICTS = ["矛盾", "相符", "查不到"] as const;

/** Of each entry the first line counts that can be read. */
export function parseFactCheckReply(reply: string): FactVerdict[] {
  const verdicts = new Map<string, FactVerdict>();
  for (const written of splitLines(reply)) {
    const parts = withoutMark(written.replaceAll("**", ""))
      // 【名单】陆守拙｜矛盾
      .replace(/【(名单|事件)】\s*(?=[^\s｜])/, "$1｜")
      .split("｜")
      .map((part) => part.trim());
    const verdict = VERDICTS.find((known) => parts.includes(known));
    if (verdict) parts.splice(parts.indexOf(verdict), 1);
    const kind = AUDIT_KINDS.get(parts[0] ?? "");
    const entryKind = kind === "events" ? "events" : "roster";
    const [name, correct = ""] = parts.slice(kind ? 1 : 0);
    const key = `${entryKind}｜${name}`;
    const corrected = stripEntryNamePrefix(name ?? "", stripCitationMarks(correct));
    if (!verdict || !name || verdicts.has(key) || (verdict === "矛盾" && !corrected)) continue;
    verdicts.set(key, { entryKind, name, verdict, ...(verdict === "矛盾" && { correct: corrected }) });
  }
  return [...verdicts.values()];
}

/** Models repeat the name in front of what they say of it. */
function stripEntryNamePrefix(name: string, text: string): string {
  const written = text.trim();
  return written.startsWith(name) && /^\s?[：:]/.test(written.slice(name.length))
    ? written
        .slice(name.length)
        .replace(/^\s?[：:]/, "")
        .trim()
    : written;
}
