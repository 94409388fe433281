/**
 * One streamed request: the author watches the text arrive, can stop it, and finds it again if the page dies.
 */
import { keepPendingArchive, writePendingArchive } from "../../../src/platform/book/ai-output-files.ts";
import type { Disposable } from "../../../src/platform/change-notification.ts";
import type { PreviewBuffer } from "../../../src/platform/interaction.ts";
import { onPageHidden } from "../../../src/platform/page-hidden.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { failureText } from "../../text/failure-text.ts";
import { countWords } from "../../text/word-count.ts";
import { mergeSignals } from "../abort-signals.ts";
import { requireApiKey } from "../api-key-dialog.ts";
import { chatWithRetry } from "../chat-client.ts";
import type { ChatResult } from "../chat-types.ts";
import { LlmError, toLlmError } from "../llm-errors.ts";
import { clampMaxTokens, maxTokensForWords, modelForTier } from "../model-limits.ts";
import { modelWebSearchKind, providerConnection } from "../provider-options.ts";
import { getSettings } from "../settings/settings-model.ts";
import { usageCategoryForLabel } from "../usage/categories.ts";
import { recordReplyUsage } from "../usage/ledger-file.ts";
import type { GenerationRequest } from "./generation-types.ts";

const PROGRESS_TICK_MS = 1000;
const COPY_INTERVAL_MS = 5000;

/** A reply, or what had arrived of it before the failure. */
export type StreamOutcome =
  { result: ChatResult; error?: undefined } | { result?: undefined; error: LlmError; partialText: string };

/** Keeps a copy of the streamed text beside the book, so that a page that dies loses seconds, not a chapter. */
export class StreamCopy {
  readonly #save: () => Promise<void>;
  #timer: ReturnType<typeof setInterval> | undefined;
  #hidden: Disposable | undefined;
  #saving: Promise<void> | undefined;

  constructor(save: () => Promise<void>) {
    this.#save = save;
  }

  start(): void {
    if (this.#timer !== undefined) return;
    const saveNow = () => {
      this.#saving ??= this.#save().finally(() => {
        this.#saving = undefined;
      });
    };
    this.#timer = setInterval(saveNow, COPY_INTERVAL_MS);
    this.#hidden = onPageHidden(saveNow);
  }

  /** Writes the last state. Nothing is under way afterwards: a late write would bring back a copy that was deleted. */
  async finish(): Promise<void> {
    if (this.#timer === undefined) return;
    clearInterval(this.#timer);
    this.#hidden?.dispose();
    await this.#saving;
    await this.#save();
  }
}

/** Whoever starts a task deletes the copy when the task needs it no longer; one of a failed request stays. */
export function streamSlot({ pendingSlot, label }: GenerationRequest): string {
  return pendingSlot || `${label}（未写完）`;
}

function createCopy(ctx: ProjectContext, request: GenerationRequest, preview: PreviewBuffer): StreamCopy {
  const { mirrorText = (text: string) => text } = request;
  const slot = streamSlot(request);
  // What a failed request left there is paid for, too. Only its own continuation, which holds it whole, replaces it.
  if (!request.continuationRound) keepPendingArchive(ctx, slot);
  return new StreamCopy(() => writePendingArchive(ctx, slot, mirrorText(preview.text())));
}

function progressTitle({ label, costNote }: GenerationRequest, searching: boolean): string {
  // Many labels begin with the word themselves.
  const work = `正在生成：${label}`.replace("生成：生成", "生成");
  const title = work + (searching ? "（联网检索中，首字较慢）" : "");
  return costNote ? `${title} · ${costNote}` : title;
}

/** Sends the request and records what it cost. A failure is an outcome, never thrown: an earlier reply may be at stake. */
export async function streamGeneration(
  ctx: ProjectContext,
  request: GenerationRequest,
  signal: AbortSignal | undefined,
  withProgress: boolean,
): Promise<StreamOutcome> {
  let apiKey: string | undefined;
  try {
    apiKey = await requireApiKey(ctx);
  } catch (error) {
    return { error: new LlmError(failureText(error, "API Key 读不出来"), "auth"), partialText: "" };
  }
  if (!apiKey) return { error: new LlmError("未配置 API Key", "auth"), partialText: "" };
  const connection = providerConnection(ctx, apiKey);

  const { interaction } = ctx.adapter;
  const settings = getSettings(ctx);
  const model = request.tier ? modelForTier(settings, request.tier) : settings.model;
  const webSearch = request.webSearch ? modelWebSearchKind(settings) : undefined;
  const preview = interaction.createPreview(request.label);
  const copy = createCopy(ctx, request, preview);
  let words = 0;

  const send = async (cancelled?: AbortSignal): Promise<ChatResult> => {
    const merged = mergeSignals(signal, cancelled);
    try {
      return await chatWithRetry({
        ...connection,
        messages: [
          { role: "system", content: request.system },
          { role: "user", content: request.user },
        ],
        model,
        temperature: request.temperature,
        maxTokens: clampMaxTokens(request.maxTokens ?? maxTokensForWords(settings.targetWordsPerChapter), settings),
        webSearch,
        signal: merged.signal,
        onDelta: (piece) => {
          words += countWords(piece);
          preview.append(piece);
          copy.start();
        },
      });
    } finally {
      merged.dispose();
    }
  };

  const sendWithProgress = () =>
    interaction.withProgress(
      { title: progressTitle(request, webSearch !== undefined), cancellable: true },
      async (progress, cancelled) => {
        const opened = Date.now();
        const ticks = setInterval(() => {
          const seconds = Math.floor((Date.now() - opened) / 1000);
          progress.report(words > 0 ? `已生成 ${words} 字` : `已等待 ${seconds} 秒`);
        }, PROGRESS_TICK_MS);
        try {
          return await send(cancelled);
        } finally {
          clearInterval(ticks);
        }
      },
    );

  try {
    const result = await (withProgress ? sendWithProgress() : send());
    const category = request.category ?? usageCategoryForLabel(request.label);
    await recordReplyUsage(ctx, model, result, request.system, { category, webSearchCalls: request.hostSearchCalls });
    return { result };
  } catch (reason) {
    return { error: toLlmError(reason), partialText: preview.text() };
  } finally {
    await copy.finish();
    preview.close();
    preview.dispose();
  }
}
