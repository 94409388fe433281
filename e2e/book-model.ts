/** A model that does what its prompts ask of it, for the roads that begin with a new book. */
import { CHARACTER_CARD_ROLE, CHARACTERS_ROSTER_ROLE, SYNOPSIS_ROLE } from "../core/craft/prompts/bible-roles.ts";
import { CHAPTER_BEATS_ROLE } from "../core/craft/prompts/chapter-plan-roles.ts";
import { OUTLINE_SKELETON_ROLE, outlineVolumeRollingRole } from "../core/craft/prompts/outline-roles.ts";
import { WORLD_ROLE_LINES } from "../core/craft/prompts/world-role.ts";
import { REPLY_SAMPLES } from "../testing/reply-samples.ts";
import type { RecordedRequest } from "../testing/scripted-provider.ts";

export const sample = (name: string) => REPLY_SAMPLES.find((one) => one.name === name)?.reply ?? "";

/** Whether the request gives the model that role. */
export const plays = ({ body }: RecordedRequest, role: string) =>
  body.messages[0].content.startsWith(role.split("\n")[0] ?? "");

/** What it writes from a book's world to a chapter's beats, for a volume of these chapters. */
export function planningReply(
  request: RecordedRequest,
  volume: string,
  chapters: readonly string[],
): string | undefined {
  const asked = (role: string) => plays(request, role);
  if (asked(WORLD_ROLE_LINES.header[0])) return sample("buildWorldRole");
  if (asked(CHARACTERS_ROSTER_ROLE)) return sample("CHARACTERS_ROSTER_ROLE");
  if (asked(CHARACTER_CARD_ROLE)) {
    const name = /请直接输出 `## (.+?)`/.exec(request.body.messages[1].content)?.[1] ?? "";
    return sample("CHARACTER_CARD_ROLE").replace("## 林舟", `## ${name}`);
  }
  if (asked(SYNOPSIS_ROLE)) return sample("SYNOPSIS_ROLE");
  if (asked(OUTLINE_SKELETON_ROLE)) {
    return `## 第一卷 ${volume}\n主角又进了一次局。\n建议章数：${chapters.length}\n节奏相位：高潮`;
  }
  if (asked(outlineVolumeRollingRole())) {
    return chapters.map((title) => `### ${title}\n主角为「${title}」又进了一次局。`).join("\n\n");
  }
  return asked(CHAPTER_BEATS_ROLE) ? sample("CHAPTER_BEATS_ROLE") : undefined;
}

/** A chapter with the notes for the ledgers after it. */
export const chapterReply = (prose: string, person: string) => `${prose}
【——正文结束，以下为章后记账——】
【前情提要】
${person}翻墙而出。
【人物状态】
## 新增：${person}
- 位置：墙外
【知情边界】
无
【伏笔台账】
无`;
