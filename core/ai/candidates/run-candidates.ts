/** Lets the author choose among parallel versions of one text, have any of them written again, and adopt one. */

import {
  dropPendingArchive,
  isTextKept,
  keepPendingArchive,
  writePendingArchive,
} from "../../../src/platform/book/ai-output-files.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { requireApiKey } from "../api-key-dialog.ts";
import { chatWithRetry } from "../chat-client.ts";
import { saveAcceptedText } from "../generation/accepted-text.ts";
import { continuationPrompt, joinContinuation, runContinuationRounds } from "../generation/continuation.ts";
import { isCutOff, type ReplyText, readPart } from "../generation/reply-text.ts";
import { StreamCopy } from "../generation/stream-generation.ts";
import type { CandidatePanelFactory } from "../host-registry.ts";
import { clampMaxTokens, maxTokensForWords, modelForTier } from "../model-limits.ts";
import { providerConnection } from "../provider-options.ts";
import { getSettings } from "../settings/settings-model.ts";
import { taskNumber } from "../task-lock.ts";
import { usageCategoryForLabel } from "../usage/categories.ts";
import { recordReplyUsage } from "../usage/ledger-file.ts";
import type { CandidatesOptions } from "./candidates-protocol.ts";
import { candidateTemperatures, runCandidatesParallel } from "./parallel-runs.ts";

const MAX_CANDIDATES = 5;

/** The adopted text, or nothing when there is no API key or the author adopts none. */
export async function runCandidates(
  ctx: ProjectContext,
  openPanel: CandidatePanelFactory,
  options: CandidatesOptions,
): Promise<ReplyText | undefined> {
  const apiKey = await requireApiKey(ctx);
  if (!apiKey) return undefined;

  const { label, original, guard, variants, save } = options;
  const settings = getSettings(ctx);
  const wanted = Math.floor(variants?.length ?? options.count ?? settings.candidateCount);
  const count = Math.min(MAX_CANDIDATES, Math.max(1, wanted));
  const temperatures = candidateTemperatures(
    options.baseTemperature ?? settings.temperaturePolish,
    count,
    settings.candidateTemperatureSpread,
  );
  const connection = providerConnection(ctx, apiKey);
  const model = modelForTier(settings, options.tier ?? "cheap");
  const maxTokens = clampMaxTokens(options.maxTokens ?? maxTokensForWords(settings.targetWordsPerChapter), settings);
  const continuations = settings.autoContinueOnTruncate ? settings.autoContinueMaxRounds : 0;

  /** The phone may end the program while the model writes or the author compares, and all of it is paid for. */
  const copyLabel = (index: number) => `${label}（候选 ${index + 1}）`;
  const streamLabel = (index: number) => `${copyLabel(index)}（未写完）`;

  /** The candidates that have been finished to the last word. */
  const whole = new Set<number>();

  const write = async (index: number, signal: AbortSignal, onDelta: (text: string) => void): Promise<ReplyText> => {
    const { system = options.system, user = options.user } = variants?.[index] ?? {};
    /** What the request under way goes on from, and what it has brought. */
    let textSoFar = "";
    let part = "";
    const copy = new StreamCopy(async () => {
      // A later run has the same copy, and after the author's choice there is none.
      if (signal.aborted) return;
      await writePendingArchive(ctx, streamLabel(index), joinContinuation(textSoFar, part).trim());
    });
    const ask = async (content: string): Promise<ReplyText> => {
      part = "";
      const reply = await chatWithRetry({
        ...connection,
        messages: [
          { role: "system", content: system },
          { role: "user", content },
        ],
        model,
        temperature: temperatures[index],
        maxTokens,
        signal,
        onDelta: (piece) => {
          part += piece;
          copy.start();
          onDelta(piece);
        },
      });
      await recordReplyUsage(ctx, model, reply, system, { category: options.category ?? usageCategoryForLabel(label) });
      const truncated = isCutOff(reply);
      return { text: readPart(reply.text, truncated, textSoFar), truncated };
    };

    // A continuation that fails ends the text where it broke off: what was written and paid for stays, marked as cut off.
    let brokenOff = "";
    const goOn = (written: string) => {
      textSoFar = written;
      return ask(continuationPrompt(user, written)).catch(() => {
        brokenOff = readPart(part, true, written);
        return undefined;
      });
    };
    try {
      const first = await ask(user);
      if (!first.text) throw new Error("生成结果为空，请重试。");
      const { text, truncated } = await runContinuationRounds(first, goOn, continuations);
      // Half a text never takes the place of a whole one.
      if (truncated && whole.has(index)) throw new Error("这次没有写完");
      return { text: joinContinuation(text, brokenOff), truncated };
    } finally {
      await copy.finish();
    }
  };

  const panel = openPanel({ label, original, count, guard });
  // A passage is rewritten beside whatever task runs.
  const since = taskNumber();
  const keepFinished = async (index: number, text: string) => {
    await writePendingArchive(ctx, copyLabel(index), text);
    if (await isTextKept(ctx, copyLabel(index), text)) await dropPendingArchive(ctx, streamLabel(index), since);
  };
  const saving: Promise<void>[] = [];
  /** The run that each candidate's panel slot belongs to; whatever an earlier run still brings is dropped. */
  const current: AbortController[] = [];
  const start = (indices: readonly number[]) => {
    const runs = indices.map((index) => {
      current[index]?.abort();
      const run = new AbortController();
      current[index] = run;
      panel.startCandidate(index);
      return { index, run };
    });
    const runOf = new Map(runs.map(({ index, run }) => [index, run]));
    void runCandidatesParallel(
      runs,
      ({ index, run }, onDelta) => write(index, run.signal, onDelta),
      (event) => {
        const run = runOf.get(event.index);
        if (run !== current[event.index] || run?.signal.aborted) return;
        if (event.type === "delta") panel.appendDelta(event.index, event.text);
        else if (event.type === "done") {
          if (!event.truncated) whole.add(event.index);
          saving.push(keepFinished(event.index, event.text));
          panel.finishCandidate(event.index, event.text, event.truncated);
        } else panel.failCandidate(event.index, event.message);
      },
    );
  };

  const all = temperatures.map((_, index) => index);
  start(all);
  const choice = await panel.waitForChoice((which) => start(which === "all" ? all : [which]));
  for (const run of current) run.abort();
  await Promise.all(saving);
  const dropCopies = async (kept: readonly string[] = []) => {
    const copies = all.flatMap((index) => [copyLabel(index), streamLabel(index)]);
    const done = copies.filter((copy) => !kept.includes(copy));
    await Promise.all(done.map((copy) => dropPendingArchive(ctx, copy, since)));
  };
  if (choice.action === "cancel") {
    await dropCopies();
    return undefined;
  }
  const adopted = { text: choice.text, truncated: choice.truncated };
  if (!save) {
    await dropCopies();
    return adopted;
  }

  await writePendingArchive(ctx, label, adopted.text);
  // A question may still make him turn it down. Then the others that are finished wait for him, too.
  const others = all.filter((index) => index !== choice.index).map(copyLabel);
  await dropCopies(others);
  let isInPlace = false;
  try {
    await saveAcceptedText(ctx, label, adopted.text, async () => {
      const outcome = await save(adopted);
      isInPlace = outcome === true;
      return outcome !== false;
    });
  } finally {
    if (isInPlace) await dropCopies();
    else for (const copy of others) keepPendingArchive(ctx, copy);
  }
  return adopted;
}
