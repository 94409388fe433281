/** The overview's table of contents: the four steps from the first idea to a proofread book, each with what to do next. */
import { CANON_TRIGGER_HINT_ID, type StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { firstUnwritten } from "../chapter-list.ts";
import { anyBusy } from "../frame/busy.ts";
import { actionButton, commandButton, inspireButton, ledgerButton } from "../frame/controls.ts";
import { chapters, genRunning } from "../panel.ts";
import { isResting } from "../resting.ts";
import { commandLink, type StepRow, stepItem, stepLink, stepRow, viewLink } from "./step-row.ts";
import { type BookStep, bookSteps, CHECKING, currentStep, reviewFacts, shortTokens } from "./steps.ts";

/** By the book's title: what the author opened and closed himself. */
const folds = new Map<string, Map<number, boolean>>();

export function noteFold(title: string, step: number, isOpen: boolean): void {
  const choices = folds.get(title) ?? new Map<number, boolean>();
  folds.set(title, choices.set(step, isOpen));
}

export function tableOfContents(state: StudioState): Markup {
  const steps = bookSteps(state);
  const current = currentStep(steps);
  const waiting = steps[3]?.openItems.length ?? 0;
  const bodies = [settingsBody, outlineBody, writingBody, reviewBody];
  return html`<div class="wizard ov-toc">
    <div class="fm-toc-head">
      <span class="fm-toc-title">目 录</span><span class="fm-toc-line"></span>
      <span class="fm-toc-meta">${current < 4 ? `第 ${current + 1} / 4 步` : "四步已完成"}${
        waiting > 0 && html`<span class="fm-toc-alert"> · ${waiting} 项待处理</span>`
      }</span>
    </div>
    ${steps.map((step, at) =>
      stepRow({
        at,
        step,
        isCurrent: at === current,
        isOpen: folds.get(state.title)?.get(at) ?? at === current,
        ...(bodies[at]?.(state, step) ?? { items: [] }),
      }),
    )}
  </div>`;
}

type Body = Pick<StepRow, "items" | "actions">;

const isBusy = () => genRunning() || anyBusy();

function settingsBody({ ready }: StudioState): Body {
  const { premise, world, characters, synopsis, style } = ready;
  const next = { primary: true, disabled: isBusy() };
  const actions = !premise
    ? [
        commandButton("AI 帮写创作要求", "novel.generatePremise", next),
        actionButton("手写创作要求", "edit", { data: { kind: "premise" } }),
      ]
    : !world
      ? [inspireButton("生成世界观设定", "novel.generateWorld", next)]
      : !characters
        ? [inspireButton("生成人物设定", "novel.generateCharacters", next)]
        : !synopsis
          ? [inspireButton("生成故事主线", "novel.generateSynopsis", next)]
          : style
            ? []
            : [actionButton("完善文风样例（可选）", "edit", { data: { kind: "style" } })];
  return {
    items: [
      stepItem({
        label: "创作要求",
        ok: premise,
        note: "AI 帮写或手写，流水线起点",
        links: [stepLink("编辑", "edit", { spokenName: "编辑创作要求", data: { kind: "premise" } })],
      }),
      stepItem({ label: "世界观设定", ok: world, note: "", links: [viewLink("打开", "world")] }),
      stepItem({ label: "人物设定", ok: characters, note: "", links: [viewLink("打开", "characters")] }),
      stepItem({
        label: "故事主线",
        ok: synopsis,
        note: "",
        links: [
          synopsis && commandLink("评审主线", "novel.synopsisReview", { disabled: isBusy() }),
          viewLink("打开", "synopsis"),
        ],
      }),
      stepItem({
        label: "文风样例",
        ok: style,
        note: "可选，留空即停用",
        links: [stepLink("编辑", "edit", { spokenName: "编辑文风样例", data: { kind: "style" } })],
      }),
    ],
    actions,
  };
}

function outlineBody({ ready, volumes, stats }: StudioState, { status }: BookStep): Body {
  const done = status === "done";
  return {
    items: [
      stepItem({
        label: `卷 ${volumes.length} · 章 ${stats.totalChapters}`,
        ok: done,
        note: done ? "已覆盖全部章节卡" : "生成或在大纲卡板上手写",
      }),
    ],
    actions: [
      inspireButton(ready.outline ? "生成/重写大纲" : "生成大纲", "novel.generateOutline", {
        primary: !done,
        disabled: isBusy(),
      }),
      commandButton("扫热榜拆书", "novel.rankScanBook", {
        disabled: isBusy(),
        title: "开书前先扫热门榜单、拆对标书的题材与爽点（需联网检索）",
      }),
      actionButton("打开大纲卡板", "nav", { data: { view: "outline" } }),
    ],
  };
}

function writingBody({ ready, stats, progress, chaptersRead }: StudioState): Body {
  const { totalChapters, completed, totalWords, targetWords } = stats;
  const next = firstUnwritten(chapters());
  const hasChapters = totalChapters > 0;
  const { running, currentIndex, currentTitle } = progress;
  const length = [
    chaptersRead && `共 ${formatThousands(totalWords)} 字`,
    targetWords > 0 && `每章目标 ${formatThousands(targetWords)} 字`,
  ];
  const note =
    running && currentTitle
      ? `正在生成：第${currentIndex}章 ${currentTitle}`
      : hasChapters
        ? length.filter(Boolean).join(" · ")
        : "先在第 2 步生成大纲，章节卡才有处可写";
  return {
    items: [
      stepItem({ label: hasChapters ? `已写 ${completed}/${totalChapters} 章` : "还没有章节", note }),
      stepItem({
        label: "从下一章接着写",
        ok: next !== undefined,
        note: next
          ? "全书第一个未写章，可手动或批量补齐"
          : ready.outline
            ? "没有未写章节，可到大纲页「续排补齐」"
            : "没有未写章节",
      }),
    ],
    actions: [
      inspireButton("生成章节正文…", "novel.writeChapter", { primary: true, disabled: isBusy() || !hasChapters }),
      commandButton(running ? "批量生成中…" : "批量生成全部章节", "novel.batchGenerate", {
        disabled: running || !hasChapters,
      }),
      ...(running ? [commandButton("停止批量", "novel.stopBatch")] : []),
      ...(next
        ? [
            stepLink(`下一未写章：第${next.index}章 ${next.title} →`, "openChapter", {
              data: { id: next.id, index: next.index },
            }),
          ]
        : []),
    ],
  };
}

const checksLink = () => viewLink("打开检查中心", "checks");

function reviewBody(state: StudioState): Body {
  const { ready, stats, canon, consistency, profanity, cliche, review, chaptersRead, chaptersChecked } = state;
  const { written, lag, passedOver, entitiesLag, patches, openClues, overdueClues, canonIsHeavy } = reviewFacts(state);
  const disabled = isBusy();
  const hint = canonIsHeavy && !canon.hintDismissed;
  const warnings = consistency.totals.warning;
  const hasEntities = consistency.entityCount > 0;
  const carried = canon.triggerEnabled ? "（按需注入已开启）" : hint ? "，每次生成全量携带" : "";
  return {
    items: [
      stepItem({
        label: "设定同步",
        ok: written > 0 && lag === 0,
        note:
          lag > 0
            ? `后 ${lag} 章未同步`
            : passedOver > 0
              ? `新章已同步，跳过的 ${passedOver} 章没读`
              : written > 0
                ? "已成文章节已全部同步"
                : "无已成文章节",
        links: [commandLink("同步设定增量", "novel.syncCanon", { disabled })],
      }),
      stepItem({
        label: "设定补丁",
        ok: patches === 0,
        note:
          patches > 0
            ? `攒了 ${patches} 章待同步`
            : stats.canonPatchPending === 0
              ? "没有待同步的补丁（连写带攒：设置页开「设定补丁并入正文」）"
              : "待同步",
        links: [
          patches > 0
            ? commandLink("同步设定补丁", "novel.applyCanonPatch", { disabled, className: "ws-btn primary" })
            : commandLink("核对同步", "novel.applyCanonPatch", { disabled }),
        ],
      }),
      stepItem({
        label: "设定体积",
        ok: !canonIsHeavy,
        note: `人物 ${shortTokens(canon.charactersTokens)} + 世界观 ${shortTokens(canon.worldTokens)} token/次生成${carried}`,
        links: [
          commandLink("精简设定", "novel.slimCanon", { disabled }),
          hint && commandLink("开启按需注入", "novel.enableCanonTrigger", { disabled }),
          hint &&
            stepLink("✕", "ignore-hint", {
              title: "不再提示",
              spokenName: "不再提示",
              disabled: isResting(CANON_TRIGGER_HINT_ID),
            }),
        ],
      }),
      stepItem({
        label: "伏笔台账",
        ok: ready.foreshadowing && openClues === 0,
        note: !ready.foreshadowing
          ? "未建立"
          : openClues > 0
            ? `${openClues} 条未回收${overdueClues > 0 ? `，${overdueClues} 条逾期` : ""}`
            : "已全部回收",
        links: [
          ready.foreshadowing
            ? viewLink("打开伏笔看板", "foreshadowing")
            : ledgerButton("从故事主线提取", "foreshadowing", { className: "ws-btn", disabled }),
        ],
      }),
      ...(chaptersChecked
        ? [
            stepItem({
              label: "一致性",
              ok: hasEntities && warnings === 0 && entitiesLag === 0,
              note: !hasEntities
                ? "未建立实体词表"
                : (warnings > 0 ? `${warnings} 条警告（共 ${consistency.total} 条）` : "未发现警告") +
                  (entitiesLag > 0 ? `，实体词表还有 ${entitiesLag} 章没读` : ""),
              links: [
                hasEntities && checksLink(),
                (!hasEntities || entitiesLag > 0) &&
                  ledgerButton("提取实体词表", "entities", { className: "ws-btn", disabled }),
              ],
            }),
            wordListItem("敏感词", profanity, "词表为空，点开手写"),
            wordListItem("套话/AI 腔", cliche, "词表为空，从模板创建"),
          ]
        : ["一致性", "敏感词", "套话/AI 腔"].map(stillChecking)),
      ready.review && !chaptersRead
        ? stillChecking("章节体检")
        : stepItem({
            label: "章节体检",
            ok: ready.review && review.total === 0,
            note: !ready.review
              ? "尚未体检"
              : review.total > 0
                ? `${review.total} 条待处理${review.totals.high > 0 ? `，${review.totals.high} 条高危` : ""}`
                : "未发现问题",
            links: [
              ready.review
                ? checksLink()
                : commandLink("体检全部已写章", "novel.reviewChapter", { disabled, data: { reviewMode: "pacing" } }),
            ],
          }),
    ],
  };
}

const stillChecking = (label: string): Markup => stepItem({ label, note: CHECKING, links: [checksLink()] });

function wordListItem(label: string, { counts, totals }: StudioState["profanity"], empty: string): Markup {
  const isFilled = counts.mustFix + counts.warn > 0;
  const { error, warn } = totals;
  const found = [error > 0 && `${error} 个必改`, warn > 0 && `${warn} 个提示`].filter(Boolean).join("、");
  const mustRest = label === "敏感词" ? error : error + warn;
  return stepItem({
    label,
    ok: isFilled && mustRest === 0,
    note: found || (isFilled ? "未发现命中" : empty),
    links: [checksLink()],
  });
}
