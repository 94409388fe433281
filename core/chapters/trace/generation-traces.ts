/**
 * What the latest request for each chapter and plan of a book told the model, and what became of it. The author looks it
 * up in the workbench. Nothing of it is stored.
 */
import { bookMemory } from "../../../src/platform/book/book-memory.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { LlmUsage } from "../../ai/chat-types.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { splitLines } from "../../text/lines.ts";
import { estimateTokens } from "../../text/token-budget.ts";

/** One section of a prompt. */
export interface SnapshotPart {
  key: string;
  label: string;
  /** Fixed sections always go in; dynamic ones as far as there is room. */
  layer: "fixed" | "dynamic";
  tokens: number;
  injected: boolean;
  /** Why it is empty, or where it comes from. */
  note?: string;
  /** "" when it was not injected. */
  text: string;
}

export interface ContextSnapshot {
  /** See `chapterTraceKey`; a plan's is "outline" or "volume:" and the volume's number from 1. */
  chapterKey: string;
  /** 0 for a plan. */
  chapterIndex: number;
  chapterTitle: string;
  mode: "write" | "continue";
  /** Milliseconds since the epoch, here and below. */
  startedAt: number;
  status: "generating" | "accepted" | "rejected" | "cancelled" | "failed";
  estimatedTokens: number;
  includedRecentChapters: number;
  parts: SnapshotPart[];
  finishedAt?: number;
  /** Present when the provider reported it. */
  actualUsage?: Pick<LlmUsage, "promptTokens" | "completionTokens">;
  /** Of a failed generation. */
  error?: string | undefined;
}

/** A snapshot without its texts, which can be as long as the book's settings. */
export interface SnapshotSummary extends Omit<ContextSnapshot, "chapterKey" | "includedRecentChapters" | "parts"> {
  parts: (Omit<SnapshotPart, "text"> & { hasText: boolean })[];
}

const CAPACITY = 30;

class GenerationTraceStore {
  /** Oldest first. */
  readonly #snapshots = new Map<string, ContextSnapshot>();

  record(snapshot: ContextSnapshot): void {
    this.#snapshots.delete(snapshot.chapterKey);
    this.#snapshots.set(snapshot.chapterKey, snapshot);
    for (const oldest of this.#snapshots.keys()) {
      if (this.#snapshots.size <= CAPACITY) break;
      this.#snapshots.delete(oldest);
    }
  }

  /** Does nothing for a key that isn't held (any more). */
  update(key: string, patch: Partial<ContextSnapshot>): void {
    const snapshot = this.#snapshots.get(key);
    if (snapshot) this.#snapshots.set(key, { ...snapshot, ...patch });
  }

  get(key: string): ContextSnapshot | undefined {
    return this.#snapshots.get(key);
  }

  summaries(): Record<string, SnapshotSummary> {
    return Object.fromEntries([...this.#snapshots].map(([key, snapshot]) => [key, summarizeGenerationTrace(snapshot)]));
  }
}

function summarizeGenerationTrace(snapshot: ContextSnapshot): SnapshotSummary {
  const { chapterKey: _, includedRecentChapters: __, parts, ...rest } = snapshot;
  return { ...rest, parts: parts.map(({ text, ...part }) => ({ ...part, hasText: text.trim() !== "" })) };
}

const stores = bookMemory<GenerationTraceStore>();

export function chapterTraceKey({ id, index }: Pick<OutlineChapter, "id" | "index">): string {
  return id || `idx-${index}`;
}

export function recordGenerationTrace(root: string, snapshot: ContextSnapshot): void {
  const store = stores.get(root) ?? new GenerationTraceStore();
  stores.set(root, store);
  store.record(snapshot);
  notifyProjectChanged();
}

export function getGenerationTrace(root: string, key: string): ContextSnapshot | undefined {
  return stores.get(root)?.get(key);
}

/** Records how a generation ended. One that failed may be taken up again, and then ends once more. */
export function updateGenerationTrace(
  root: string,
  key: string,
  status: ContextSnapshot["status"],
  usage?: LlmUsage,
  error?: string,
): void {
  const store = stores.get(root);
  if (!store?.get(key)) return;
  store.update(key, {
    status,
    finishedAt: Date.now(),
    error: status === "failed" ? error : undefined,
    ...(usage && { actualUsage: { promptTokens: usage.promptTokens, completionTokens: usage.completionTokens } }),
  });
  notifyProjectChanged();
}

/** By key, oldest first. */
export function listGenerationTraces(root: string): Record<string, SnapshotSummary> {
  return stores.get(root)?.summaries() ?? {};
}

/** Of a request that plans chapters instead of writing one: four rows tell what it was made of. */
export function traceWriteAssist(
  root: string,
  request: {
    key: string;
    title: string;
    system: string;
    user: string;
    writtenText: string;
    /** What the reader is waiting for, where the plan takes it up. */
    expectationText?: string;
  },
): void {
  const { key, title, system, user } = request;
  const written = request.writtenText.trim();
  const expectations = request.expectationText?.trim() ?? "";
  const [systemTokens, userTokens, writtenTokens, expectationTokens] = [system, user, written, expectations].map(
    (text) => estimateTokens(text),
  ) as [number, number, number, number];
  const parts: SnapshotPart[] = [
    {
      key: "system",
      label: "提示词骨架（角色说明 + 创作要求 + 设定全文）",
      layer: "fixed",
      tokens: systemTokens,
      injected: true,
      text: system,
    },
    {
      key: "written",
      label: "已写正文对照（E5）",
      layer: "fixed",
      tokens: writtenTokens,
      injected: writtenTokens > 0,
      note: writtenTokens > 0 ? "" : "这本书还没有已写正文，不注入",
      text: written,
    },
  ];
  if (expectations) {
    const entries = splitLines(expectations).filter((line) => line.startsWith("- ")).length;
    parts.push({
      key: "expectations",
      label: "全书期待线（P4 注入）",
      layer: "dynamic",
      tokens: expectationTokens,
      injected: true,
      note: `${entries} 条`,
      text: expectations,
    });
  }
  parts.push({
    key: "user",
    label: "任务材料与输出指令",
    layer: "dynamic",
    tokens: Math.max(0, userTokens - writtenTokens - expectationTokens),
    injected: true,
    text: user,
  });
  recordGenerationTrace(root, {
    chapterKey: key,
    chapterIndex: 0,
    chapterTitle: title,
    mode: "write",
    startedAt: Date.now(),
    status: "generating",
    estimatedTokens: systemTokens + userTokens,
    includedRecentChapters: 0,
    parts,
  });
}
