/** The last stage: the premise attacked and revised, its opening tried on a reader, and the first chapter written. */

import type { TrialResult } from "../../market/desk/stitch-protocol.ts";
import type { OpeningPlan, OpeningVerdict, ReaderSimulation } from "../../market/topic/opening-test.ts";
import type { PremiseRedTeam } from "../../market/topic/premise-review.ts";
import { html, type Markup } from "../../text/markup.ts";
import { badge, fold, note, rawFold, requestButton, row, rows, warning, warnings } from "./controls.ts";
import { desk } from "./desk.ts";
import { drawChanges } from "./pack-stage.ts";
import { drawRevertBlock } from "./revert-block.ts";
import { isPremiseInBook } from "./zones.ts";

export function drawValidationStage(): Markup {
  const { redteam, openingPlan, openingVerdict, trialResult } = desk.stitch;
  const opening = openingVerdict?.ok ? badge("开篇通过", "done") : badge("开篇待改", "truncated");
  const head = html`<div class="r-entryhead"><h4>质量校验</h4>${
    redteam ? badge("已红队", "done") : badge("未红队")
  }${openingPlan && opening}</div>
    ${note("红队、修订稿、开篇验证与绿灯改判跟着这个引擎：换引擎或重扫会清空，关面板不丢。")}`;
  // A stage that runs as a whole tests the opening of a premise that no red team has seen; a chapter may be tried already.
  const next = (redteam || openingPlan || trialResult) && html`${drawOpening()}${drawTrial()}`;
  return html`${head}${redteam ? drawRedTeam(redteam) : drawRedTeamOffer()}${next}`;
}

function drawRedTeamOffer(): Markup {
  const hint = "先红队评审再定稿：检查主角是否主动、机制是否有代价、承诺是否一致；修订稿会保留 v1 供对照。";
  return html`${note(hint)}${requestButton("红队评审并修订（约 2 次调用）", { type: "stitch-review" })}`;
}

const CONCLUSIONS = { pass: "可定稿", rethink: "回炉", revise: "需修订", unknown: "需修订" } as const;
const OVERLAPS = {
  clean: "干净",
  "borrowed-mechanism": "只借机制",
  "too-close": "过度重合",
  unknown: "未判断",
} as const;

function drawRedTeam(redteam: PremiseRedTeam): Markup {
  const { conclusion, total, blockers, scores, issues, overlap } = redteam;
  const grades = scores.map(({ label, score, reason }) => row(label, `${score < 0 ? "—" : score} · ${reason}`));
  const problems = issues.map(
    ({ problem, why, fix }) =>
      html`<div class="r-issue">${rows(row("问题", problem), row("为什么", why), row("怎么改", fix))}</div>`,
  );
  return html`<p>红队结论：${CONCLUSIONS[conclusion]} · 总分 ${total}/20</p>
    ${warnings(blockers.map((blocker) => `硬伤：${blocker}`))}
    ${scores.length > 0 && fold("redteam-scores", "10 项评分", rows(...grades), { open: true })}
    ${issues.length > 0 && fold("redteam-issues", "问题与改法", html`${problems}`, { open: true })}
    ${rows(row("与参考书重合", `${OVERLAPS[overlap.verdict]}${overlap.points && ` · ${overlap.points}`}`))}
    ${rawFold("redteam-raw", "红队原文", redteam)}${drawRevision()}${warnings(desk.stitch.qualityWarnings)}`;
}

function drawRevision(): Markup {
  const { revision, premiseFeedback } = desk.stitch;
  if (!revision) return requestButton("重试红队/修订", { type: "stitch-review" });
  const again = premiseFeedback ? "带着回退反馈重新修订（约 2 次调用）" : "重新红队/修订（覆盖当前 v2）";
  const missing = "修订稿缺少「修改说明」，请人工核对是否真的改过。";
  return html`<h4>已生成修订稿 v2</h4>${drawChanges("revision-changes", revision.changes, missing)}
    ${requestButton(again, { type: "stitch-review" })}`;
}

function drawOpening(): Markup {
  const { openingPlan: plan, readerSimulation: reader, openingVerdict: verdict, busy, stage } = desk.stitch;
  const isRunning = busy && stage === "opening";
  if (!plan || !reader || !verdict) {
    const label = isRunning ? "正在验证开篇（约 2 次调用）…" : "开篇三章 + 读者模拟（约 2 次调用）";
    return requestButton(label, { type: "stitch-opening" });
  }
  return html`<p>开篇验证：${verdict.ok ? "通过" : "待改"}</p>
    ${drawPlan(plan)}${drawReader(reader)}${drawDoubts(verdict, reader)}
    ${(!verdict.ok || reader.willContinue === "no") && drawRevertBlock()}
    ${requestButton(isRunning ? "正在重验开篇（约 2 次调用）…" : "重新验证开篇", { type: "stitch-opening" })}`;
}

function drawPlan({ chapters, raw }: OpeningPlan): Markup | false {
  if (chapters.length === 0) return rawFold("opening-raw", "开篇原文", { parsed: false, raw });
  const beats = chapters.map(
    ({ index, goal, conflict, turn, hook, promise }) => html`<div class="r-issue">
      <p><b>第 ${index} 章</b></p>
      <p>目标：${goal || "—"}</p><p>冲突：${conflict || "—"}</p><p>转折：${turn || "—"}</p>
      <p>章末钩子：${hook || "—"}</p><p>承诺：${promise || "—"}</p>
    </div>`,
  );
  return fold("opening-plan", "前三章节拍", html`${beats}`, { open: true });
}

const CHOICES = { yes: "会追", maybe: "不确定", no: "不会追", unknown: "没有判断" } as const;

function drawReader({ willContinue, reason, quit, raw }: ReaderSimulation): Markup {
  return html`${rows(row("读者会不会追", `${CHOICES[willContinue]}${reason && ` · ${reason}`}`))}
    ${quit && warning(`可能弃书：${quit}`)}
    ${rawFold("reader-raw", "读者模拟原文", { parsed: willContinue !== "unknown", raw })}`;
}

/** What the reader said is there already. */
function drawDoubts({ warnings: doubts }: OpeningVerdict, { quit }: ReaderSimulation): Markup {
  return warnings(doubts.filter((doubt) => !quit || doubt !== `读者可能弃书：${quit}`));
}

function drawTrial(): Markup {
  if (desk.isTopic) {
    return note(
      "第 1 章试写在开书后进行：它要读人物、主线与大纲，而这三样要等创作要求定稿后才会生成。可点底栏「就开这本书」。",
    );
  }
  const first = isPremiseInBook(desk) ? "" : "先点「写入创作要求编辑器」并保存，再生成或手写大纲；";
  const hint = `${first}试写只写第 1 章，体检没有高严重度问题再写第 2 章。`;
  const { trialResult } = desk.stitch;
  return html`<h4>第 1 章试写</h4>${note(hint)}${trialResult && drawTrialResult(trialResult)}
    ${requestButton("试写第 1 章（现有成章链路 + 体检）", { type: "stitch-trial" })}`;
}

function drawTrialResult({ ok, chapter, high, gate, gateMode }: TrialResult): Markup {
  const consequence =
    gateMode === "block" ? "硬拦（第 2 章及以后首次生成会被拒绝）" : "只提示（仍可继续，但开篇问题会带进全书）";
  return html`<div class="r-trialgate${ok ? " passed" : " failed"}">
    <p>试写门：${ok ? "通过" : "未通过"} · 第 ${chapter} 章 · 高严重度 ${high} 条</p>
    <p>${gate}</p>
    ${high > 0 && gateMode && html`<p class="r-meta">这一版过不过：${consequence}；可在设置「批量与评审」里改。</p>`}
  </div>${!ok && drawRevertBlock()}`;
}
