/** Where the story's time contradicts itself. The timeline's own page shows the same findings above its events. */
import type { TimelineFinding } from "../../../project/ledgers/timeline-check.ts";
import { TIMELINE_RULE_LABELS } from "../../../project/review/check-labels.ts";
import type { StudioState } from "../../../studio/studio-protocol.ts";
import type { Markup } from "../../../text/markup.ts";
import { actionButton } from "../frame/controls.ts";
import { checksSection, nothingFound, severityGroups, severityWord, WARNING_GROUPS } from "./checks-section.ts";
import { chapterJump, ignoreButton, issueCard } from "./issue-card.ts";

export function conflictGroups({ conflicts, totals }: StudioState["timeline"]): Markup[] {
  return severityGroups("timeline", WARNING_GROUPS, { issues: conflicts, totals }, drawConflict);
}

function drawConflict({ id, severity, rule, chapter, message }: TimelineFinding): Markup {
  return issueCard({
    level: severity,
    badge: severityWord(severity),
    kind: TIMELINE_RULE_LABELS[rule] ?? rule,
    actions: [ignoreButton(id)],
    message,
    ...(chapter && { places: chapterJump(chapter) }),
  });
}

export function timelineSection(timeline: StudioState["timeline"]): Markup {
  const body =
    timeline.total > 0
      ? conflictGroups(timeline)
      : nothingFound(
          timeline.events.length > 0
            ? "未发现时间线冲突。事件维护在「时间线」页。"
            : "还没有故事内时间线。在「时间线」页从正文提取后，本地校验时间倒流、间隔矛盾、季节冲突与年龄漂移。",
        );
  return checksSection({
    title: "时间线冲突",
    count: timeline.total,
    extras: [actionButton("打开时间线", "nav", { className: "mini", data: { view: "timeline" } })],
    body,
  });
}
