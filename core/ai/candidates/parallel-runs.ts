/** Several versions of one text, written at the same time, each warmer than the one before. */
import type { ReplyText } from "../generation/reply-text.ts";
import { formatLlmError } from "../llm-errors.ts";

const HOTTEST = 1.5;
const DEFAULT_STEP = 0.15;

/** One temperature per candidate; a step that is no positive number counts as 0.15. */
export function candidateTemperatures(base: number, count: number, step = DEFAULT_STEP): number[] {
  const warmer = Number.isFinite(step) && step > 0 ? step : DEFAULT_STEP;
  return Array.from({ length: Math.max(1, Math.floor(count)) }, (_, i) => Math.min(HOTTEST, base + i * warmer));
}

export type CandidateEvent =
  | { type: "delta"; index: number; text: string }
  | ({ type: "done"; index: number } & ReplyText)
  | { type: "error"; index: number; message: string };

export type CandidateResult =
  ({ index: number; ok: true } & ReplyText) | { index: number; ok: false; errorMessage: string };

/** Starts every run at once and reports each as it goes. A run that fails stops none of the others. */
export function runCandidatesParallel<Item extends { readonly index: number }>(
  items: readonly Item[],
  run: (item: Item, onDelta: (text: string) => void) => Promise<ReplyText>,
  onEvent: (event: CandidateEvent) => void,
): Promise<CandidateResult[]> {
  return Promise.all(
    items.map(async (item): Promise<CandidateResult> => {
      const { index } = item;
      try {
        const { text, truncated } = await run(item, (piece) => onEvent({ type: "delta", index, text: piece }));
        onEvent({ type: "done", index, text, truncated });
        return { index, ok: true, text, truncated };
      } catch (error) {
        const message = formatLlmError(error);
        onEvent({ type: "error", index, message });
        return { index, ok: false, errorMessage: message };
      }
    }),
  );
}
