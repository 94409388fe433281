/** Tells the author, without holding up the request, when a prompt outgrows the context budget. */
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { readStoredMap } from "../../../src/platform/stored-collections.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { formatLlmError } from "../llm-errors.ts";
import { contextWindow } from "../model-limits.ts";
import { getSettings } from "../settings/settings-model.ts";
import type { CanonInjectionRecord } from "./injection-log.ts";
import { calibrate, contextTriggerSaving, isWorthwhileSaving, suggestContextBudget } from "./trigger-saving.ts";

export interface BudgetRow {
  label: string;
  tokens: number;
}

/** What the budget warnings need of an assembled chapter context. */
export interface BudgetedContext {
  estimatedTokens: number;
  /** The layer that is never trimmed, with its rows, largest first. */
  fixedTokens: number;
  fixedBreakdown: BudgetRow[];
  /** The layer that gives way; a row of 0 tokens has been cut away. */
  dynamicTokens: number;
  dynamicBreakdown: BudgetRow[];
  /** Ratio of the provider's token counts to our estimates, when one was applied. */
  tokenCalibration?: number;
  injected: { charactersText: string; worldText: string; fandomText: string };
  canonInjection?: CanonInjectionRecord;
}

/** Books whose author wants no more over-budget dialogs. */
const BUDGET_WARN_SUPPRESSED_KEY = "novel.contextBudgetWarnSuppressed";
/** Books that were offered on-demand cards because the fixed layer crowds the rest out. */
const TRIGGER_HINTED_KEY = "novel.canonTriggerCrowdedHinted";
/** Share of the budget from which the fixed layer counts as crowding. */
const TRIGGER_HINT_FIXED_SHARE = 0.7;
const LISTED_ROWS = 5;

const SHOW_DETAIL_LABEL = "查看明细";
const ENABLE_TRIGGER_LABEL = "立即开启设定按需注入";
const SUPPRESS_LABEL = "本项目不再提示";
const DISMISS_LABEL = "知道了";

// Marks by book

function isBookMarked(ctx: ProjectContext, key: string): boolean {
  return readStoredMap(ctx.adapter.kv, key).get(ctx.projectRoot ?? "") === true;
}

async function markBook(ctx: ProjectContext, key: string): Promise<void> {
  const books = readStoredMap(ctx.adapter.kv, key).set(ctx.projectRoot ?? "", true);
  await ctx.adapter.kv.set(key, Object.fromEntries(books));
}

// Texts

/** The context with its figures in the provider's tokens. */
function calibrateEstimate<Context extends BudgetedContext>(context: Context, factor?: number): Context {
  const rows = (breakdown: readonly BudgetRow[]) =>
    breakdown.map((row) => ({ ...row, tokens: calibrate(row.tokens, factor) }));
  return {
    ...context,
    estimatedTokens: calibrate(context.estimatedTokens, factor),
    fixedTokens: calibrate(context.fixedTokens, factor),
    fixedBreakdown: rows(context.fixedBreakdown),
    dynamicTokens: calibrate(context.dynamicTokens, factor),
    dynamicBreakdown: rows(context.dynamicBreakdown),
  };
}

export function formatTokenBreakdown(rows: readonly BudgetRow[]): string {
  const lines = rows.slice(0, LISTED_ROWS).map(({ label, tokens }) => `- ${label}：${tokens} token`);
  const others = rows.slice(LISTED_ROWS);
  if (others.length > 0) {
    const labels = others.map(({ label }) => label).join("、");
    const tokens = others.reduce((sum, row) => sum + row.tokens, 0);
    lines.push(`- 其余 ${others.length} 项（${labels}）合计：${tokens} token`);
  }
  return lines.join("\n");
}

function formatContextBudgetWarning(context: BudgetedContext, budget: number): { message: string; detail: string } {
  const { estimatedTokens, fixedTokens, fixedBreakdown, dynamicTokens, dynamicBreakdown } = context;
  const top = fixedBreakdown.slice(0, 2).map(({ label, tokens }) => `${label}（${tokens}）`);
  const excess = `本次上下文约 ${estimatedTokens} token，超出 novel.contextTokenBudget（${budget}）`;
  return {
    message: [
      `${excess}：固定层已占 ${fixedTokens} token，前情提要与前文节选被裁光。`,
      top.length > 0 ? `占大头的是 ${top.join("、")}。` : "",
    ].join(""),
    detail: [
      `${excess}${estimatedTokens - budget} token。`,
      "",
      `固定层（不参与裁剪）合计 ${fixedTokens} token：`,
      formatTokenBreakdown(fixedBreakdown),
      "",
      `动态层（可被裁剪）合计 ${dynamicTokens} token：`,
      ...dynamicBreakdown.map(({ label, tokens }) => `- ${label}：${tokens} token${tokens === 0 ? "（已裁掉）" : ""}`),
      "",
      "裁剪只作用于动态层，固定层一个字都不裁：固定层一旦自己超过预算，模型能看到的就只剩设定与大纲，看不到任何前文。",
      "要腾出空间，先砍固定层里占大头的那几项（人物设定、世界观、本卷章节列表都会随回流持续变长），或调高 novel.contextTokenBudget。",
    ].join("\n"),
  };
}

// Dialogs

/** What the dialog's buttons can do: the raise is absent where a larger budget would not help. */
interface BudgetRaise {
  label: string;
  budget: number;
}

async function raiseBudget(ctx: ProjectContext, { budget }: BudgetRaise): Promise<void> {
  await ctx.adapter.config.update({ contextTokenBudget: budget });
  ctx.adapter.notify.info(`已将上下文预算调高到 ${budget}。本次请求已组装完毕不受影响，下一章起生效。`);
}

async function handleOverBudgetChoice(
  ctx: ProjectContext,
  choice: string | undefined,
  detail: string,
  raise: BudgetRaise | undefined,
): Promise<void> {
  if (choice === ENABLE_TRIGGER_LABEL) return enableCanonTriggerInjection(ctx);
  try {
    if (choice === SUPPRESS_LABEL) return await markBook(ctx, BUDGET_WARN_SUPPRESSED_KEY);
    const answer =
      choice === SHOW_DETAIL_LABEL
        ? await ctx.adapter.interaction.confirm(detail, [raise?.label ?? DISMISS_LABEL], { level: "warn", modal: true })
        : choice;
    if (raise && answer === raise.label) await raiseBudget(ctx, raise);
  } catch (error) {
    ctx.adapter.notify.error(`调整上下文预算失败：${formatLlmError(error)}`);
  }
}

async function enableCanonTriggerInjection(ctx: ProjectContext): Promise<void> {
  try {
    await ctx.adapter.config.update({ canonTriggerInjection: true });
    ctx.adapter.notify.info(
      "已开启「设定按需注入」：人物卡与世界观改为常驻骨架 + 本章命中触发注入，下一章起生效（可到设置页调整常驻名单与 token 上限）。",
    );
    notifyProjectChanged();
  } catch (error) {
    ctx.adapter.notify.error(`开启设定按需注入失败：${formatLlmError(error)}`);
  }
}

/**
 * True when the context and what was added to it exceed the budget. The author is told and may change things for the
 * next chapter; this one goes out meanwhile.
 */
export function warnIfContextOverBudget(ctx: ProjectContext, context: BudgetedContext, extraTokens = 0): boolean {
  const settings = getSettings(ctx);
  const budget = settings.contextTokenBudget;
  const factor = context.tokenCalibration;
  const total = calibrate(context.estimatedTokens + extraTokens, factor);
  if (total <= budget) return false;
  if (isBookMarked(ctx, BUDGET_WARN_SUPPRESSED_KEY)) return true;

  const suggested = suggestContextBudget(total, contextWindow(settings, "creative"));
  const raise = suggested > budget ? { label: `调高预算到 ${suggested}`, budget: suggested } : undefined;
  const texts = formatContextBudgetWarning({ ...calibrateEstimate(context, factor), estimatedTokens: total }, budget);
  const saving = contextTriggerSaving(context, settings, factor);
  const detail = [
    texts.detail,
    extraTokens > 0 && `\n- 写作技巧注入（组装后追加，不参与裁剪）：${calibrate(extraTokens, factor)} token`,
    saving &&
      `\n\n提示：设定按需注入（novel.canonTriggerInjection）当前关闭。若开启，人物/世界观的常驻骨架与原作档案的设定正文约可从 ${saving.before} 降到 ${saving.after} token（本章命中的卡与设定仍会注入 user，实际降幅略小），给前情提要与前文让出约 ${saving.saved} token。可在设置中开启。`,
  ]
    .filter(Boolean)
    .join("");
  const message = saving ? `${texts.message} 开启「设定按需注入」约可再腾出 ${saving.saved} token。` : texts.message;
  const choices = [raise?.label, SHOW_DETAIL_LABEL, saving && ENABLE_TRIGGER_LABEL, SUPPRESS_LABEL].filter(
    (label) => label !== undefined,
  );
  void ctx.adapter.interaction
    .confirm(message, choices, { level: "warn", modal: false })
    .then((choice) => handleOverBudgetChoice(ctx, choice, detail, raise));
  return true;
}

/** Offers on-demand cards, once for each book, when what is never trimmed leaves little room for earlier chapters. */
export function suggestCanonTriggerIfCrowded(ctx: ProjectContext, context: BudgetedContext, extraTokens = 0): boolean {
  const settings = getSettings(ctx);
  const budget = settings.contextTokenBudget;
  const factor = context.tokenCalibration;
  if (settings.canonTriggerInjection) return false;
  if (calibrate(context.estimatedTokens + extraTokens, factor) > budget) return false;
  const fixed = calibrate(context.fixedTokens, factor);
  if (fixed < budget * TRIGGER_HINT_FIXED_SHARE) return false;
  const saving = contextTriggerSaving(context, settings, factor);
  if (!saving || !isWorthwhileSaving(saving.saved, budget) || isBookMarked(ctx, TRIGGER_HINTED_KEY)) return false;

  void markBook(ctx, TRIGGER_HINTED_KEY);
  const share = Math.round((fixed / budget) * 100);
  const message = `设定层已占上下文预算的 ${share}%（固定层约 ${fixed} / ${budget} token）：人物卡、世界观、原作档案每章全量携带，留给前情提要与前文节选的空间只剩约 ${Math.max(0, budget - fixed)} token，长篇会越写越「忘前面」。开启「设定按需注入」约可腾出 ${saving.saved} token（本章命中的卡与设定仍会注入），是否现在开启？`;
  void ctx.adapter.interaction
    .confirm(message, [ENABLE_TRIGGER_LABEL, "暂不"], { level: "info", modal: false })
    .then((choice) => (choice === ENABLE_TRIGGER_LABEL ? enableCanonTriggerInjection(ctx) : undefined));
  return true;
}

/** For prompts that carry their material whole: says that this one may be refused. */
export function warnIfPromptOverBudget(ctx: ProjectContext, label: string, system: string, user: string): boolean {
  const total = estimateTokens(system) + estimateTokens(user);
  const budget = getSettings(ctx).contextTokenBudget;
  if (total <= budget) return false;
  ctx.adapter.notify.warn(
    `${label}本次请求约 ${total} token，超出上下文预算 ${budget}：材料未裁剪直接注入，可能被端点拒绝或效果变差；若失败请精简对应文档（事件台账/大纲等）或在设置中调高上下文预算。`,
  );
  return true;
}
