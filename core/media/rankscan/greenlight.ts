/** Whether the chosen engine can carry a long book: the author's own check, and a story doctor's opinion. */

import type { GreenlightJudgement, GreenlightReview, GreenlightRubric, Light } from "../../market/topic/greenlight.ts";
import { html, type Markup } from "../../text/markup.ts";
import { type BadgeKind, badge, joined, note, rawFold, requestButton, row, rows } from "./controls.ts";
import { desk } from "./desk.ts";
import { drawRevertBlock } from "./revert-block.ts";

const LIGHTS: Readonly<Record<Light, string>> = { green: "绿灯", yellow: "黄灯", red: "红灯" };
const VERDICTS: Readonly<Record<GreenlightJudgement["verdict"], readonly [string, BadgeKind]>> = {
  pass: ["通过", "done"],
  doubt: ["存疑", "pending"],
  fail: ["不通过", "error"],
  pending: ["待确认", "pending"],
};
const INCOMPLETE_MECHANISM = "机制缺形态/代价/边界，或冲突用法不足 3 种。";
const STATUSES = { pass: "通过", doubt: "存疑", fail: "不通过", unknown: "未判" } as const;

export function drawGreenlight(): Markup {
  const { greenlightRubric: rubric, greenlight } = desk.stitch;
  return html`<section class="r-part">
    ${rubric ? drawRubric(rubric) : html`<h4>绿灯自检（能不能撑 100 章）</h4>`}
    ${greenlight ? drawDoctor(greenlight) : drawDoctorOffer()}
  </section>`;
}

function drawRubric({ verdict, items }: GreenlightRubric): Markup {
  const judged = items.filter(({ authorJudged }) => authorJudged).length;
  const state = judged > 0 ? `作者改判 ${judged} 项` : "待你逐项确认";
  return html`<h4>8 项自检：${LIGHTS[verdict]} · ${state}</h4>
    ${note(rubricHint(verdict, items))}
    ${items.map(drawItem)}`;
}

function rubricHint(verdict: Light, items: readonly GreenlightJudgement[]): string {
  if (verdict === "red") return "硬门槛有不通过项：先改引擎或回退到结构，别带着硬伤写创作要求。";
  if (verdict === "green") return "硬门槛全通过、软门槛最多 1 项存疑：可以进入开发包与创作要求。";
  const pending = items.filter((item) => item.verdict === "pending").length;
  if (pending > 0)
    return `还有 ${pending} 项待确认：逐项点「通过/存疑/不通过」后结论即时重算；红灯只提示，不拦你继续。`;
  const isHard = items.some((item) => item.hard && item.verdict === "doubt");
  return `${isHard ? "硬门槛有存疑项" : "软门槛存疑偏多"}：确认这些疑点是可接受的取舍，还是需要回炉。`;
}

function drawItem({ key, label, hard, verdict, suggested, authorJudged, note: reason }: GreenlightJudgement): Markup {
  // Its note counts the uses alone, and would praise a form or a limit that is missing.
  const isIncomplete = key === "mechanism" && suggested === "fail";
  const judge = (value: "pass" | "doubt" | "fail") =>
    requestButton(
      VERDICTS[value][0],
      { type: "stitch-greenlight-judge", key, verdict: value },
      {
        pressed: value === verdict,
      },
    );
  return html`<div class="r-check">
    <p><b>${label}</b> ${hard && badge("硬门槛")}${badge(...VERDICTS[verdict])}${authorJudged && badge("作者改判", "done")}</p>
    <p class="r-meta">${isIncomplete ? INCOMPLETE_MECHANISM : reason}</p>
    <div class="r-buttons" role="group" aria-label="改判：${label}">${judge("pass")}${judge("doubt")}${judge("fail")}</div>
  </div>`;
}

function drawDoctorOffer(): Markup {
  const hint = "预检只判「有没有写」，质量判断再交给故事医生（可选）；红灯只提示，不拦你继续。";
  return html`${note(hint)}${requestButton("故事医生绿灯评审（约 1 次调用）", { type: "stitch-greenlight" })}`;
}

function drawDoctor(review: GreenlightReview): Markup {
  const { verdict, reason, items, crashPoints, suggestions } = review;
  return html`<h4>故事医生：${LIGHTS[verdict]}${reason && ` · ${reason}`}</h4>
    ${rows(
      ...items.map((item) => row(item.label, `${STATUSES[item.status]}${item.reason && `——${item.reason}`}`)),
      row("三个最可能写崩的点", joined(crashPoints)),
      row("修改建议", joined(suggestions)),
    )}
    ${rawFold("greenlight-raw", "绿灯原文", review)}
    ${requestButton("重新评审", { type: "stitch-greenlight" })}
    ${verdict === "red" && drawRevertBlock()}`;
}
