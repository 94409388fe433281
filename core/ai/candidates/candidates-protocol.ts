/** Parallel versions of one text: what commands ask for, what they get, and what the panel and its host say. */
import type { DiffRow, DiffStats } from "../../text/diff/diff-types.ts";
import type { RewriteGuard } from "../../text/diff/rewrite-notes.ts";
import type { ReplyText } from "../generation/reply-text.ts";
import type { ModelTier } from "../model-limits.ts";

export interface CandidatesOptions {
  /** Title of the panel. */
  label: string;
  /** Usage category; without one the label decides. */
  category?: string;
  /** The text that would be replaced. */
  original: string;
  system: string;
  user: string;
  /** One candidate each, with messages of its own where given. */
  variants?: readonly { system?: string; user?: string }[];
  count?: number;
  tier?: ModelTier;
  /** Temperature of the first candidate; each further one is a step warmer. */
  baseTemperature?: number;
  maxTokens?: number;
  /** Adds notes on what the rewrite changed beside the wording. */
  guard?: RewriteGuard;
  /**
   * Puts the adopted text into its place, after whatever questions and requests that takes, and tells whether it did. Until
   * then all candidates have pending copies, which stay for the author when this fails or answers false. After "aside" only
   * those of the others do: the adopted text waits in a file of its own, or in an editor.
   */
  save?: (adopted: ReplyText) => Promise<boolean | "aside">;
}

export type CandidateChoice =
  { action: "adopt"; index: number; text: string; truncated: boolean } | { action: "cancel" };

/** The panel as the runner drives it. A command may put itself between, to show another text than the raw stream. */
export interface CandidatePanel {
  startCandidate(index: number): void;
  appendDelta(index: number, text: string): void;
  finishCandidate(index: number, text: string, truncated: boolean): void;
  failCandidate(index: number, message: string): void;
  /** Settles with the author's choice. A panel that closes in any other way answers "cancel". */
  waitForChoice(rerun: (which: number | "all") => void): Promise<CandidateChoice>;
  dispose(): void;
}

export type CandidateStatus = "pending" | "streaming" | "done" | "error";

/** From the host to the page. */
export type CandidatesMessage =
  | { type: "init"; label: string; original: string; count: number }
  | {
      type: "status";
      index: number;
      status: Exclude<CandidateStatus, "pending">;
      truncated?: boolean;
      /** Why it failed; of a finished one, why it is still the version before. */
      message?: string;
      notes?: string[];
      /** The text so far, of one that streams or broke off. */
      snapshot?: string;
    }
  | { type: "delta"; index: number; text: string }
  | { type: "diff"; index: number; rows: DiffRow[]; stats: DiffStats };

/** From the page to the host. */
export type CandidatesRequest =
  | { type: "ready" }
  | { type: "adopt"; index: number }
  | { type: "reroll"; index: number }
  | { type: "rerollAll" }
  | { type: "native"; index: number }
  | { type: "close" };
