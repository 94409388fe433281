/** The request by which a chapter that came out too long is brought into its word band. */
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import type { GenerationRequest } from "../ai/generation/generation-types.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import { USAGE_CATEGORY_CHAPTERS } from "../ai/usage/categories.ts";
import { buildCondensePrompt, type CondenseInput } from "./prompts/condense-prompt.ts";

interface CondenseOptions extends Omit<CondenseInput, "fullText"> {
  baseLabel: string;
}

export function buildCondenseRequestFactory(
  ctx: ProjectContext,
  { baseLabel, ...input }: CondenseOptions,
): (fullText: string) => GenerationRequest {
  return (fullText) => ({
    ...buildCondensePrompt({ ...input, fullText }),
    label: `${baseLabel}（AI 精简）`,
    temperature: getSettings(ctx).temperaturePolish,
    tier: "cheap",
    baseline: "",
    merge: (_baseline, text) => text,
    autoContinue: true,
    category: USAGE_CATEGORY_CHAPTERS,
  });
}
