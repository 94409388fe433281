/**
 * One sample reply for every prompt whose answer is read by code. The contract test sends each through its reader, and a
 * scripted provider can answer with the same texts.
 */

import { BIBLE_SAMPLES } from "./reply-samples/bible-samples.ts";
import { LEDGER_SAMPLES } from "./reply-samples/ledger-samples.ts";
import { OUTLINE_SAMPLES } from "./reply-samples/outline-samples.ts";
import type { ReplySample } from "./reply-samples/reply-sample.ts";
import { REVIEW_SAMPLES } from "./reply-samples/review-samples.ts";

export const REPLY_SAMPLES: readonly ReplySample[] = [
  ...BIBLE_SAMPLES,
  ...OUTLINE_SAMPLES,
  ...LEDGER_SAMPLES,
  ...REVIEW_SAMPLES,
];
