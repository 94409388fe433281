/**
 * One sample reply for every prompt whose answer is read by code. The contract test sends each through its reader, and a
 * scripted provider can answer with the same texts.
 */

import { ASSISTANT_SAMPLES } from "./reply-samples/assistant-samples.ts";
import { BIBLE_SAMPLES } from "./reply-samples/bible-samples.ts";
import { CANON_SAMPLES } from "./reply-samples/canon-samples.ts";
import { CHAPTER_SAMPLES } from "./reply-samples/chapter-samples.ts";
import { FANDOM_SAMPLES } from "./reply-samples/fandom-samples.ts";
import { IDEA_SAMPLES } from "./reply-samples/idea-samples.ts";
import { LEDGER_SAMPLES } from "./reply-samples/ledger-samples.ts";
import { MARKET_SAMPLES } from "./reply-samples/market-samples.ts";
import { OUTLINE_SAMPLES } from "./reply-samples/outline-samples.ts";
import type { ReplySample } from "./reply-samples/reply-sample.ts";
import { REPORT_SAMPLES } from "./reply-samples/report-samples.ts";
import { REVIEW_SAMPLES } from "./reply-samples/review-samples.ts";
import { REVISION_SAMPLES } from "./reply-samples/revision-samples.ts";
import { TOPIC_SAMPLES } from "./reply-samples/topic-samples.ts";

export const REPLY_SAMPLES: readonly ReplySample[] = [
  ...BIBLE_SAMPLES,
  ...CANON_SAMPLES,
  ...FANDOM_SAMPLES,
  ...IDEA_SAMPLES,
  ...OUTLINE_SAMPLES,
  ...CHAPTER_SAMPLES,
  ...LEDGER_SAMPLES,
  ...REVIEW_SAMPLES,
  ...REPORT_SAMPLES,
  ...REVISION_SAMPLES,
  ...MARKET_SAMPLES,
  ...TOPIC_SAMPLES,
  ...ASSISTANT_SAMPLES,
];
