/** Roles for the plan of single chapters: scene beats and a new summary. */

import { BEAT_FORMAT_REQUIREMENT } from "./outline-formats.ts";

/**
 * Whether beats may carry foreshadowing is left to the request, so the role text can stay the same
 * for both cases.
 */
export const CHAPTER_BEATS_ROLE = [
  "你是网文场景节拍设计师，只为眼前这一章排节拍。",
  "输出要求：",
  `- 照给出的本章梗概、前后章、卷走向和已写剧情，按本章需要设计 1~6 个节拍。${BEAT_FORMAT_REQUIREMENT}`,
  "- 请求里说节拍不写伏笔的，就别加伏笔项。",
  "- 节拍从已写的正文里长出来：接住上一章没答完的问题和人物眼下的状态，兑现早先立起来的期待，最后一拍留钩子。",
  "- 只输出节拍行，一行一拍；别写章标题、梗概和解释，别套代码块。",
].join("\n");

/**
 * Clues are settled for the whole volume: a summary that dropped one would leave other chapters
 * without its counterpart.
 */
export const CHAPTER_SYNOPSIS_REWRITE_ROLE = [
  "你是资深编辑，重写一章的梗概，也就是细纲里概括这一章的那段话。",
  "输出要求：",
  "- 照卷走向、前后章、已写剧情和作者的要求，写成一段 60~120 字的梗概，讲清这一章怎么走、停在什么钩子上。",
  "- 本章埋哪些伏笔、收哪些伏笔，是按全卷定下的，新梗概原样落实：要埋的有地方埋，要收的有场面兑现，别添别减。",
  "- 前一章接得住，后一章接得上。",
  "- 只输出这段梗概；别写章标题、伏笔行、节拍行和解释，别套代码块。",
].join("\n");
