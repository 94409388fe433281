/** What a feature hands to the generation runner, and what it gets back. */
import type { Prompt } from "../../craft/prompt.ts";
import type { LlmUsage } from "../chat-types.ts";
import type { LlmError } from "../llm-errors.ts";
import type { ModelTier } from "../model-limits.ts";

export interface OutputInfo {
  /** The text continues an earlier reply. */
  continuation: boolean;
  /** The provider reports that the reply was cut at the output limit. */
  truncated: boolean;
  /** Set by the transformation when it saw the reply's closing part: the text is complete all the same. */
  shellSeen?: boolean;
}

export interface LengthControl {
  targetWords: number;
  tolerancePercent: number;
  buildCondenseRequest(text: string): GenerationRequest;
}

type RetryPrompt = Prompt | "cancelled" | undefined;

export interface GenerationRequest extends Prompt {
  /** Names the task in the progress title, the preview, the diff and the usage category. */
  label: string;
  temperature: number;
  tier?: ModelTier;
  maxTokens?: number;
  /** The document text before this task. */
  baseline: string;
  /** The new document text, from the old one and what the model wrote. */
  merge(baseline: string, text: string): string;
  /** The same for a part that goes on with that text. It is joined as it is unless given. */
  mergePart?: (textSoFar: string, part: string) => string;
  /** Names the pending copy of the text while it streams; made from the label unless given. */
  pendingSlot?: string;
  /** What that copy holds of the text streamed so far; the text itself unless it continues another. */
  mirrorText?: (streamed: string) => string;
  /**
   * Puts the accepted text into its place, and tells whether it did: the pending copy goes then, and stays for the author
   * when this fails or answers false. Whoever does without it has no copy once the text is accepted.
   */
  save?: (accepted: AcceptedText) => Promise<boolean>;
  /**
   * Deals with a text that holds nothing to compare, and tells whether it was one: the author is told why by then, and what is worth
   * keeping has a file of its own.
   */
  setAside?: (written: AcceptedText) => Promise<boolean>;
  transformOutput?: (text: string, info: OutputInfo) => string;
  /** Notes what the transformation has set aside so far; the answer brings that back. Each version has its own. */
  remember?: () => () => void;
  /** Works on the whole text before the author compares it: what he accepts is what is saved. */
  finishText?: (text: string, truncated: boolean) => Promise<string>;
  lengthControl?: LengthControl;
  /** Names that the diff marks as risks when they change. */
  risk?: { names: readonly string[] };
  /** Asked before each regeneration for a revised prompt; "cancelled" when the author wants no other version after all. */
  buildRetryPrompt?: ((retry: { attempt: number; lastText: string }) => RetryPrompt | Promise<RetryPrompt>) | undefined;
  retryTemperatureStep?: number;
  /** One-shot generation only: continue by itself when the reply was cut. */
  autoContinue?: boolean;
  webSearch?: boolean;
  /** Searches that the caller made itself for this request. */
  hostSearchCalls?: number;
  /** Usage category; without one the label decides. */
  category?: string;
  costNote?: string;
  /** What a continuation should do, in place of the list of sections already written. */
  continuationHint?: string;
  continuationRound?: boolean;
}

interface Generated {
  /** What the model wrote, after transformation and length handling. */
  text: string;
  merged: string;
  /** The reply was still cut at the output limit after every automatic continuation. */
  truncated: boolean;
  /** Token counts of the main request. */
  usage?: LlmUsage;
}

export interface AcceptedText extends Generated {
  autoContinueRounds: number;
  autoContinueExhausted: boolean;
}

export interface GenerationSuccess extends AcceptedText {
  ok: true;
  /** The request's `save` has put the text into its place. */
  saved: boolean;
}

export interface GenerationFailure extends Generated {
  ok: false;
  reason: "rejected" | "cancelled" | "failed";
  /** Not by the author, who was asked nothing: see `setAside`. */
  isSetAside?: true;
  error?: LlmError;
}

export type GenerationResult = GenerationSuccess | GenerationFailure;

export type OneShotResult =
  | {
      ok: true;
      text: string;
      truncated: boolean;
      /** The provider searched the web for the reply. It is asked again without when it refuses to. */
      webSearchUsed: boolean;
      error?: undefined;
    }
  | {
      ok: false;
      text: string;
      truncated: boolean;
      error: LlmError;
      /** What had arrived of a reply that broke off. */
      partialText?: string;
    };
