/** From what a model sent to the text that a feature wants. */
import type { GenerationRequest, OutputInfo } from "./generation-types.ts";

/** What a model wrote, and whether that ends at the output limit. */
export interface ReplyText {
  text: string;
  truncated: boolean;
}

/** The trimmed reply after the request's transformation, which may have seen that it is complete after all. */
export function readReply(request: GenerationRequest, reply: string, cutOff: boolean): ReplyText {
  const text = reply.trim();
  if (!text || !request.transformOutput) return { text, truncated: cutOff };
  const info: OutputInfo = { continuation: request.continuationRound ?? false, truncated: cutOff };
  const transformed = request.transformOutput(text, info).trim();
  return { text: transformed, truncated: cutOff && !info.shellSeen };
}

/** The provider's word for a reply that reached the output limit. */
export function isCutOff(result: { finishReason?: string }): boolean {
  return result.finishReason === "length";
}
