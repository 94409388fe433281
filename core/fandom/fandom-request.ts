/** How a model is asked for a part of the archive: as a planner, whose reply the program reads. */
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import type { GenerationRequest, OneShotResult } from "../ai/generation/generation-types.ts";
import { generateOnlyOneShot } from "../ai/generation/one-shot.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import type { Prompt } from "../craft/prompt.ts";
import { stripCodeFence } from "../text/code-fence.ts";

export async function askArchivist(
  ctx: ProjectContext,
  prompt: Prompt,
  options: Omit<GenerationRequest, keyof Prompt | "baseline" | "merge" | "temperature"> & { temperature?: number },
  signal?: AbortSignal,
): Promise<OneShotResult> {
  const { temperaturePlanning: temperature } = getSettings(ctx);
  const result = await generateOnlyOneShot(ctx, { tier: "planning", temperature, ...prompt, ...options }, signal);
  return { ...result, text: stripCodeFence(result.text) };
}

/** The reply, where the author has not cancelled: that ends the whole pass, so it is thrown. */
export function unlessCancelled(result: OneShotResult): OneShotResult {
  if (result.error?.kind === "aborted") throw result.error;
  return result;
}

/** Names as examples in a notice: the first few, and whether there are more. */
export function exampleNames(names: readonly string[], most = 3): string {
  const examples = names.slice(0, most).map((name) => `「${name}」`);
  return examples.join("、") + (names.length > most ? " 等" : "");
}
