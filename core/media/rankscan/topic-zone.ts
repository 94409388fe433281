/** The third zone: from the reports to a new book, in four stages. */

import { BUDGET_WARNING_CALLS } from "../../market/desk/rankscan-protocol.ts";
import type { StitchStage } from "../../market/desk/stitch-protocol.ts";
import { html, type Markup } from "../../text/markup.ts";
import { drawComparison } from "./comparison.ts";
import {
  actionButton,
  badge,
  buttonRow,
  failure,
  fold,
  note,
  requestButton,
  verbatim,
  warning,
  warnings,
} from "./controls.ts";
import { desk, picks, stage } from "./desk.ts";
import { drawEngineReview, drawEngines } from "./engine-cards.ts";
import { drawGreenlight } from "./greenlight.ts";
import { drawPackStage } from "./pack-stage.ts";
import { drawPayoffCard, payoffBadge } from "./payoff-card.ts";
import { drawPremiseStage } from "./premise-stage.ts";
import { drawModeSwitch, drawReportPicker } from "./report-picker.ts";
import { drawValidationStage } from "./validation-stage.ts";
import { hasTopicContent, hasTopicWork, isPayoffShown } from "./zones.ts";

/** What the running step is doing: in short, and for whoever waits. */
const RUNNING: Readonly<Record<StitchStage, readonly [badge: string, note: string]>> = {
  engines: ["生成引擎中…", "正在把拆书情报开发成 3 个故事引擎；完成后可比较、换一批或选一个。"],
  enreview: ["编辑评审中…", "编辑正在比较这几个候选；只给推荐顺序和风险，选哪个由你决定。"],
  review: ["红队评审中…", "正在红队评审创作要求，随后会自动生成 v2 修订稿；不会自动保存。"],
  opening: ["开篇验证中…", "正在设计前三章节拍并模拟目标读者；结果只做验证，不写正文。"],
  bible: ["生成人物圣经中…", "正在把已选引擎展开成人物圣经；结果留在面板，不写盘。"],
  world: ["生成世界/结构中…", "正在设计世界规则、结构处方与前 12 章节拍；不足 12 章只提示不阻断。"],
  devreview: ["开发包红队中…", "正在挑开发包的问题；blocker 需要你确认后才进创作要求。"],
  devrevise: ["按红队修改开发包中…", "正在按红队意见改人物圣经与世界/结构；v1 会保留，可只读对比。"],
  greenlight: ["绿灯评审中…", "故事医生正在判断这个引擎能不能撑 100 章；红灯只提示，不拦你继续。"],
  payoff: ["兑现核对中…", "正在读第一卷正文，逐条核对承诺兑现；不写正文，报告存不存档由你决定。"],
  premise: ["展开创作要求中…", "正在把已选引擎展开成创作要求；不会自动保存，预览后由你决定是否写入编辑器。"],
};

export function drawTopicZone(): Markup[] {
  if (!hasTopicContent(desk)) return [drawPlaceholder()];
  const { busy, stage: running, notice, error, rawText, isPart, candidates, warnings: doubts, stageRun } = desk.stitch;
  const isFailed = error !== "";
  return [
    drawHead(),
    html`${notice && html`<p class="r-notice" role="status" data-notice>${notice}</p>`}`,
    html`${desk.isTopic && drawTopicBar()}`,
    drawReportPicker(),
    drawModeSwitch(),
    html`${!busy && drawBudgetWarning()}`,
    html`${busy && html`<p class="r-note" role="status">${RUNNING[running][1]}</p>`}${
      stageRun > 0 &&
      note(
        `正在连续跑阶段 ${stageRun}：只跑可自动化的步骤，遇到需要你拍板的 Gate（选引擎/改开发包/看 v1v2/读者结论）会停下；可随时点底部「取消」。`,
      )
    }`,
    html`${isFailed && html`<div data-failure>${failure(error)}</div>`}`,
    html`${rawText && (isFailed || candidates.length === 0) && fold("stitch-raw", isPart ? "已写出的部分" : "模型原始输出（解析降级）", verbatim(rawText))}`,
    drawDoubts(doubts),
    ...drawStages(),
    drawPayoffCard(),
  ];
}

/** Engines that lack much would push themselves out of view with it. */
const DOUBTS_SHOWN = 4;

function drawDoubts(doubts: readonly string[]): Markup {
  if (doubts.length === 0) return html``;
  const title = "差异/校验提示";
  return doubts.length > DOUBTS_SHOWN
    ? fold("engine-warnings", `${title} · ${doubts.length} 条`, warnings(doubts))
    : html`<h3>${title}</h3>${warnings(doubts)}`;
}

function drawPlaceholder(): Markup {
  return html`<section class="r-empty">
    <h2>选题开发</h2>
    <p>选题开发要用拆书报告做原料：先拆一本（报告会自动进这里的报告池），或把素材箱里已存过的报告导回来。</p>
    ${buttonRow(
      requestButton("从素材箱导入已存拆书报告", { type: "stitch-import" }),
      actionButton("去拆书", "zone", { subject: "tear", primary: true, always: true }),
    )}
  </section>`;
}

function drawHead(): Markup {
  const { busy, stage: running, stageRun, candidates, payoffReview } = desk.stitch;
  return html`<header class="r-head" data-anchor="stitch"><h2>选题开发</h2>
    ${busy && badge(RUNNING[running][0], "streaming")}${stageRun > 0 && badge(`阶段 ${stageRun} 执行中…`, "streaming")}
    ${!busy && candidates.length > 0 && badge(`${candidates.length} 个引擎`, "done")}
    ${!busy && isPayoffShown(desk) && payoffReview !== undefined && payoffBadge()}
    ${drawBudget()}
  </header>`;
}

function drawTopicBar(): Markup {
  return html`<aside class="r-topicbar"><b>开书前的选材</b>还没有书：拆书报告进素材箱（全局），引擎与创作要求留在选题工作区；定稿后点「就开这本书」，书名、创作要求与开发包一起落进新书。第 1 章试写与兑现核对在开书后进行。</aside>`;
}

// Planning calls

function drawBudget(): Markup | false {
  const { used, cap } = desk.research.budget;
  if (used === 0) return false;
  const kind = used >= cap ? "error" : used >= cap - BUDGET_WARNING_CALLS ? "truncated" : "pending";
  return badge(`已用 ${used}/${cap} 次调用`, kind);
}

function drawBudgetWarning(): Markup | false {
  const { used, cap } = desk.research.budget;
  if (cap === 0 || used < cap - BUDGET_WARNING_CALLS) return false;
  if (used < cap) {
    const finish = desk.isTopic ? "定稿。" : "写入编辑器定稿。";
    return warning(`本轮已用 ${used}/${cap} 次策划调用：再跑几步可能触顶，建议先把创作要求${finish}`);
  }
  const finish = desk.isTopic ? "定稿（然后「就开这本书」）" : "写入编辑器定稿";
  return warning(`本轮 ${cap} 次策划调用已用完：再生成会被拒绝，请先把创作要求${finish}，或重扫开新一轮。`);
}

// The stages

interface StageCard {
  title: string;
  subtitle: string;
  estimate: string;
  isShown(): boolean;
  status(): Markup;
  draw(): Markup;
}

const isQuality = () => desk.mode === "quality";

const STAGES: readonly StageCard[] = [
  {
    title: "概念 · 选参考与引擎",
    subtitle: "先决定写什么：挑参考，长出 3 个引擎",
    estimate: "1~3 次调用",
    isShown: () => desk.stitch.candidates.length > 0 || desk.research.reports.length > 0,
    status: () => (desk.stitch.candidates.length > 0 ? badge("已生成", "done") : badge("待开始")),
    draw: drawConceptStage,
  },
  {
    title: "开发 · 人物圣经 / 世界结构 / 红队",
    subtitle: "把故事搭起来：人物 → 世界 → 红队，缺哪步补哪步",
    estimate: "约 3 次调用",
    isShown: () => isQuality() && desk.stitch.candidates.length > 0,
    status: packStatus,
    draw: () => (desk.stitch.selected < 0 ? note("先在阶段 1 选一个引擎，再把故事搭起来。") : drawPackStage()),
  },
  {
    title: "定稿 · 创作要求 v1 → 红队 → v2",
    subtitle: "写成能开书的创作要求：先出 v1，再让红队改出 v2",
    estimate: "约 2 次调用",
    isShown: () => hasTopicWork(desk),
    status: () => {
      if (desk.stitch.revision) return badge("v2 就绪", "done");
      return desk.stitch.premiseText ? badge("v1 就绪", "done") : badge("待开始");
    },
    draw: drawPremiseStage,
  },
  {
    title: "验证 · 开篇三章 / 读者模拟 / 第 1 章试写",
    subtitle: "开写前先验一遍：这几章能不能留住读者",
    estimate: "约 2~3 次调用",
    isShown: () => isQuality() && desk.stitch.premiseText !== "",
    status: () => {
      if (desk.stitch.trialResult) return badge("已试写", "done");
      return desk.stitch.openingPlan ? badge("已验开篇", "done") : badge("待开始");
    },
    draw: drawValidationStage,
  },
];

function packStatus(): Markup {
  const { devPackSaved, devRevision, devReview, bible, worldStructure } = desk.stitch;
  if (devPackSaved) return badge("已落盘", "done");
  if (devRevision) return badge("已修订 v2", "done");
  if (devReview) return badge("已红队", "done");
  return badge(bible || worldStructure ? "进行中" : "待开始");
}

function drawStages(): Markup[] {
  return STAGES.map((card, at) => (card.isShown() ? drawStage(card, at + 1) : html``));
}

function drawStage({ title, subtitle, estimate, status, draw }: StageCard, number: number): Markup {
  const isRunning = desk.stitch.stageRun === number;
  const isCurrent = stage() === number;
  const name = number === 4 && desk.isTopic ? title.replace(" / 第 1 章试写", "") : title;
  const run = actionButton(isRunning ? "执行中…" : "一键跑完", "run-stage", {
    subject: number,
    spokenName: isRunning ? undefined : "一键跑完本阶段",
    disabled: number === 1 && !picks().primary && desk.stitch.candidates.length === 0,
  });
  const summary = html`<span class="r-stagetitle"><b>${number} · ${name}</b><span class="r-hint">${subtitle}</span></span>
    ${isRunning ? badge("执行中", "streaming") : status()}<span class="r-hint">${estimate}</span>`;
  // A button within the fold's own head would be out of reach for whoever hears the page: it stands beside it.
  return html`<section class="r-stage${isCurrent && " current"}" data-anchor="stage-${number}">
    <div class="r-stagehead">${fold(`stage-${number}`, summary, undefined, { open: isCurrent })}${run}</div>
    <div class="r-inside">${draw()}</div>
  </section>`;
}

function drawConceptStage(): Markup {
  const { candidates, selected } = desk.stitch;
  const hint = "选好主参考后，可以直接点阶段标题右侧「一键跑完」生成 3 个引擎；也可以用上面的单步按钮。";
  return html`${drawEngineReview()}${drawEngines()}
    ${candidates.length === 0 && note(hint)}
    ${selected >= 0 && drawGreenlight()}${drawComparison("engine")}`;
}
