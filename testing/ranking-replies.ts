/** A model that knows its way about market research and topic development: it answers each role with that role's sample. */

import { RANK_SCAN_ROLE } from "../core/market/hot-list/scan-prompt.ts";
import {
  ENGINE_REVIEW_ROLE,
  GREENLIGHT_DOCTOR_ROLE,
  STORY_ENGINE_ROLE,
} from "../core/market/topic/prompts/engine-prompts.ts";
import { OPENING_PLAN_ROLE, READER_SIM_ROLE } from "../core/market/topic/prompts/opening-prompts.ts";
import {
  CHARACTER_BIBLE_ROLE,
  DEV_PACK_REVIEW_ROLE,
  DEV_PACK_REVISION_ROLE,
  WORLD_STRUCTURE_ROLE,
} from "../core/market/topic/prompts/pack-prompts.ts";
import { PAYOFF_CHECK_ROLE } from "../core/market/topic/prompts/payoff-prompts.ts";
import { PREMISE_REDTEAM_ROLE, PREMISE_REVISION_ROLE } from "../core/market/topic/prompts/premise-prompts.ts";
import { rankTeardownRole } from "../core/market/web-teardown/teardown-prompt.ts";
import { HOT_LIST_REPLY, SHORT_TEARDOWN_REPLY } from "./reply-samples/market-samples.ts";
import * as topic from "./reply-samples/topic-replies.ts";
import type { RecordedRequest, ScriptedReply } from "./scripted-provider.ts";

/** The premise that the chosen engine is first worked out to. */
export const PREMISE_REPLY = `# 创作要求

## 一句话简介

医女林青在父亲的尸格上认出自己的字迹，要在秋决之前找出是谁让她写下假脉案。

## 题材

古代悬疑

## 核心冲突

每破一案，她自己的嫌疑就重一分。

## 主角

林青，医女；欲望：替父亲翻案

## 主题

救人的手能不能作证`;

const REPLIES: readonly (readonly [role: string, reply: string])[] = [
  [RANK_SCAN_ROLE, HOT_LIST_REPLY],
  [rankTeardownRole(""), SHORT_TEARDOWN_REPLY],
  [STORY_ENGINE_ROLE, topic.ENGINES_REPLY],
  [ENGINE_REVIEW_ROLE, topic.RANKING_REPLY],
  [GREENLIGHT_DOCTOR_ROLE, topic.GREENLIGHT_REPLY],
  [CHARACTER_BIBLE_ROLE, topic.BIBLE_REPLY],
  [WORLD_STRUCTURE_ROLE, topic.WORLD_REPLY],
  [DEV_PACK_REVIEW_ROLE, topic.PACK_REDTEAM_REPLY],
  [DEV_PACK_REVISION_ROLE, topic.PACK_REVISION_REPLY],
  [PREMISE_REDTEAM_ROLE, topic.PREMISE_REDTEAM_REPLY],
  [PREMISE_REVISION_ROLE, topic.REVISED_PREMISE_REPLY],
  [OPENING_PLAN_ROLE, topic.OPENING_REPLY],
  [READER_SIM_ROLE, topic.READER_REPLY],
  [PAYOFF_CHECK_ROLE, topic.PAYOFF_REPLY],
];

const roleName = (role: string) => role.slice(0, 40);

/** Whatever has no role of its own here is asked for a premise. */
export function rankingReply({ body }: RecordedRequest): ScriptedReply {
  const system: string = body.messages[0].content;
  return REPLIES.find(([role]) => system.includes(roleName(role)))?.[1] ?? PREMISE_REPLY;
}
