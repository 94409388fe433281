/** Stamp of the prompt library. The usage ledger counts calls by it, so that a change of prompts shows in the figures. */
export const PROMPT_VERSION = "2026-11-10.2";
