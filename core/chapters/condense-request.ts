/** The request by which a chapter that came out too long is brought into its word band. */
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import type { GenerationRequest } from "../ai/generation/generation-types.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import { USAGE_CATEGORY_CHAPTERS } from "../ai/usage/categories.ts";
import { estimatePromptTokens } from "../ai/usage/cost-notice.ts";
import { generatedProse } from "../text/generated-prose.ts";
import { buildCondensePrompt, type CondenseInput } from "./prompts/condense-prompt.ts";

interface CondenseOptions extends Omit<CondenseInput, "fullText"> {
  baseLabel: string;
  /** What always stays of the characters' document, for a book in which it is too long. */
  leadCharacters: string;
}

export function buildCondenseRequestFactory(
  ctx: ProjectContext,
  { baseLabel, leadCharacters, ...input }: CondenseOptions,
): (fullText: string) => GenerationRequest {
  return (fullText) => {
    const { temperaturePolish, contextTokenBudget } = getSettings(ctx);
    const whole = buildCondensePrompt({ ...input, fullText });
    const isTooLong = estimatePromptTokens(whole.system, whole.user) > contextTokenBudget;
    const persona = { ...input.persona, characters: leadCharacters };
    return {
      ...(isTooLong ? buildCondensePrompt({ ...input, persona, fullText }) : whole),
      label: `${baseLabel}（AI 精简）`,
      temperature: temperaturePolish,
      tier: "cheap",
      baseline: "",
      merge: (_baseline, text) => text,
      transformOutput: generatedProse,
      autoContinue: true,
      category: USAGE_CATEGORY_CHAPTERS,
    };
  };
}
