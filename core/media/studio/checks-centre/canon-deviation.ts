/** For fan fiction: events of the source work that the book neither tells nor explains away. */
import type { DeviationIssueState, StudioState } from "../../../studio/studio-protocol.ts";
import type { Markup } from "../../../text/markup.ts";
import { commandButton } from "../frame/controls.ts";
import { checksSection, hint, issueGroup, nothingFound } from "./checks-section.ts";
import { fandomEventsFilled } from "./finding-texts.ts";
import { ignoreButton, issueCard, writtenChapters } from "./issue-card.ts";
import { reportButtons } from "./report-reviews.ts";

export function deviationSection({ deviation, docs }: StudioState): Markup {
  const { hasReport, issues, total } = deviation;
  const body = !hasReport
    ? nothingFound(
        "还没有主线偏差体检报告。点顶栏「主线偏差体检…」，AI 会逐条核对原作关键事件：偏移了且写出因果 = 合理偏移（想要的结果）；离主角远按原作发生 = 正常；该发生却无痕迹无理由 = 疑似缺失。结果写入 canon-deviation.md，可手改、可逐条忽略。",
      )
    : total === 0
      ? nothingFound("关键事件都已核对：未发现疑似缺失或无理由矛盾（合理偏移与按原作发生归入报告的「已确认正常」）。")
      : [
          hint(
            `共 ${total} 条待处理事件。判定基准不是复现原著：「疑似缺失」的建议是补蝴蝶效应因果（主角到场如何改变事件、如何传导到已写章节）。`,
          ),
          issueGroup("deviation", "", total, issues, drawIssue),
        ];
  return checksSection({
    title: "主线偏差",
    count: total,
    extras: [
      ...(hasReport ? reportButtons("canonDeviation") : []),
      !fandomEventsFilled(docs.fandom) &&
        commandButton("先补全事件台账", "novel.auditFandomEvents", { className: "mini" }),
    ],
    start: ["开始体检", "novel.checkDeviation"],
    body,
  });
}

function drawIssue({ id, severity, verdict, event, evidence, advice, chapters }: DeviationIssueState): Markup {
  return issueCard({
    level: severity,
    badge: severity === "high" ? "缺失" : "矛盾",
    kind: verdict,
    actions: [ignoreButton(id)],
    title: event,
    message: evidence,
    advice: `建议：${advice}`,
    places: writtenChapters(chapters),
  });
}
