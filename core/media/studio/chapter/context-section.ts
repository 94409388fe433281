/**
 * What the model was told when it last wrote a chapter or planned the outline: each part of the prompt with its share of
 * it. The texts stay with the host until the author wants to read one.
 */
import type { ContextSnapshot, SnapshotSummary } from "../../../chapters/trace/generation-traces.ts";
import { localClock } from "../../../text/dates.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { type ChapterSession, chapterKey } from "../editing/edit-session.ts";
import type { Feature, MessageOf } from "../feature.ts";
import { foldSection } from "../folds.ts";
import { actionButton } from "../frame/controls.ts";
import { panel, post, redraw, toast } from "../panel.ts";

const STATUS_LABELS: ReadonlyMap<string, string> = new Map([
  ["generating", "生成中…"],
  ["accepted", "已采用"],
  ["rejected", "已拒绝"],
  ["cancelled", "已取消"],
  ["failed", "失败"],
]);

/** Null when the host no longer has it, nothing before it was asked for. */
type FetchedSnapshot = ContextSnapshot | null | undefined;

/** Of the plans; a chapter's lies in its session. */
const planSnapshots = new Map<string, FetchedSnapshot>();
/** Keys of the parts whose texts are open, each with the key of its snapshot in front. */
const openTexts = new Set<string>();
/** When the request began that each section speaks of. */
const seen = new Map<string, number>();

const chapterTrace = ({ id, index }: Pick<ChapterSession, "id" | "index">) => id || `idx-${index}`;

export function chapterContext(chapter: ChapterSession): Markup | undefined {
  return contextSection(chapterTrace(chapter), "本次生成上下文", chapter);
}

/** "outline" for the plan of the whole book, "volume:" and its number from 1 for a volume's. */
export function planContext(key: string): Markup | undefined {
  return contextSection(key, `本次生成上下文 · ${key === "outline" ? "全书卷规划" : "本卷展开"}`);
}

function contextSection(key: string, title: string, chapter?: ChapterSession): Markup | undefined {
  const summary = panel.state?.contextSnapshots[key];
  if (!summary) return undefined;
  forgetEarlier(key, summary.startedAt, chapter);
  const fetched = chapter ? chapter.snapshot : planSnapshots.get(key);
  return foldSection({
    key: `context ${key}`,
    label: title,
    meta: metaText(summary),
    title: chapter
      ? "本次生成实际注入的设定与前文（最近一次请求，含已取消/拒绝）"
      : "这次大纲生成实际注入的设定与材料（最近一次请求）",
    note: summary.error ? html`<p class="context-error" role="status">${summary.error}</p>` : false,
    body: () => html`${summary.parts.map((part) => drawPart(key, part, summary.estimatedTokens, fetched))}`,
  });
}

/** A new request was told something else than the texts that are open. */
function forgetEarlier(key: string, startedAt: number, chapter: ChapterSession | undefined): void {
  const known = seen.get(key);
  seen.set(key, startedAt);
  if (known === undefined || known === startedAt) return;
  closeTexts(key);
  planSnapshots.delete(key);
  if (chapter) delete chapter.snapshot;
}

function closeTexts(key: string): void {
  for (const text of openTexts) if (text.startsWith(`${key}:`)) openTexts.delete(text);
}

function metaText({ estimatedTokens, actualUsage, startedAt, status }: SnapshotSummary): string {
  return [
    `约 ${formatThousands(estimatedTokens)} token`,
    actualUsage && `实际 ${formatThousands(actualUsage.promptTokens)}/${formatThousands(actualUsage.completionTokens)}`,
    localClock(startedAt),
    STATUS_LABELS.get(status) ?? status,
  ]
    .filter(Boolean)
    .join(" · ");
}

function drawPart(key: string, part: SnapshotSummary["parts"][number], all: number, fetched: FetchedSnapshot): Markup {
  const { key: partKey, label, tokens, injected, hasText, note } = part;
  const percent = all > 0 ? Math.min(100, Math.round((tokens / all) * 100)) : 0;
  const isOpen = openTexts.has(`${key}:${partKey}`);
  return html`<div class="snapshot-row${!injected && " missed"}">
    <span class="snapshot-label">${label}</span>
    <span class="snapshot-bar" title="占本次上下文 ${percent}%"><i style="width: ${percent}%"></i></span>
    <span class="snapshot-tokens">${tokens > 0 ? formatThousands(tokens) : "—"}</span>
    <span>${
      injected &&
      hasText &&
      actionButton(isOpen ? "收起" : "原文", "snapshot-text", {
        className: "mini",
        spokenName: `${label}：${isOpen ? "收起" : "原文"}`,
        data: { key, part: partKey },
      })
    }</span>
    <span class="snapshot-note">${note || (!injected && "未注入")}</span>
    ${isOpen && html`<pre class="snapshot-text">${textOf(fetched, partKey)}</pre>`}
  </div>`;
}

function textOf(fetched: FetchedSnapshot, partKey: string): string {
  if (!fetched) return fetched === null ? "快照已失效。" : "加载中…";
  return fetched.parts.find(({ key }) => key === partKey)?.text ?? "";
}

function turnText({ dataset: { key = "", part = "" } }: HTMLElement): void {
  const text = `${key}:${part}`;
  const { chapter } = panel;
  const ofChapter = chapter !== undefined && key === chapterTrace(chapter);
  if (openTexts.has(text)) openTexts.delete(text);
  else {
    openTexts.add(text);
    if (!(ofChapter ? chapter.snapshot : planSnapshots.get(key))) {
      const request = ofChapter ? { id: chapter.id, index: chapter.index } : { key };
      post({ type: "getContextSnapshot", ...request });
    }
  }
  redraw();
}

function takeSnapshot({ key, id = "", index = 0, found, snapshot }: MessageOf<"contextSnapshot">): void {
  const { chapter } = panel;
  const answer = (found && snapshot) || null;
  if (key) planSnapshots.set(key, answer);
  else if (chapter && chapterKey({ id, index }) === chapterKey(chapter)) chapter.snapshot = answer;
  else return;
  if (!answer) {
    closeTexts(key || chapterTrace({ id, index }));
    toast("快照已失效（面板重开或宿主重启后不再保留）。", { level: "error" });
  }
  redraw();
}

export const contextSnapshots: Feature = {
  actions: { "snapshot-text": turnText },
  messages: { contextSnapshot: takeSnapshot },
};
