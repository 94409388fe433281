/** What a fan-fiction book owes its source work, in lines that follow the archive wherever a prompt shows it. */

import { isTransmigrationPremise } from "../../project/bible/fandom-archive.ts";
import type { Premise } from "../../project/bible/premise.ts";

export const FANDOM_KNOWLEDGE_BOUNDARY =
  "> 主角知识边界：穿越、重生来的主角，原作剧情只知道到穿越（重生）那一刻为止。在故事世界里，原著不存在，或者还没发表；他来之前写过的同人、小说，发过的帖子，用过的账号，也都不存在。谁都不能靠手机、网络、书籍读到原著，或翻出这些痕迹；「改编说明」写明原著存在、可以查阅的除外。梗概、节拍、前文跟这一条冲突，以这一条为准：排好的「找到原著」，改成找了一圈，什么也没找到。";

export const FANDOM_CANON_RESPECT =
  "> 原作人物红线：别为了抬主角，把原作人物写蠢、写坏、写成陪衬。他们各有各的目标和判断，不会集体失智，不会无缘无故向着主角；剧情的关键决定，还按他们自己的性子来做。";

export const FANDOM_DIVERGENCE =
  "> 剧情分岔：别把原作剧情重讲一遍，别照搬名场面。主角一插手，事情就走上岔路；原作剧情只当正在被改写的背景。重演原作的桥段，视角、结局、意义至少换一样。";

export const FANDOM_WRITING_BOUNDARIES: readonly string[] = [
  FANDOM_KNOWLEDGE_BOUNDARY,
  FANDOM_CANON_RESPECT,
  FANDOM_DIVERGENCE,
];

/** Only who came from outside the story can know its plot; a premise that says nothing yet may still send someone. */
export function fandomWritingBoundaries(premise?: Premise): readonly string[] {
  if (!premise || isTransmigrationPremise(premise)) return FANDOM_WRITING_BOUNDARIES;
  return FANDOM_WRITING_BOUNDARIES.filter((line) => line !== FANDOM_KNOWLEDGE_BOUNDARY);
}
