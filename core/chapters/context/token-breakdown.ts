/** What each section of a chapter's request takes of the budget, for the author who wonders where it went. */
import type { BudgetRow } from "../../ai/context/budget-warnings.ts";
import { estimateTokens } from "../../text/token-budget.ts";

/** The role, its rules and the headings: what is in no row of its own. */
export const REMAINDER_LABEL = "角色说明与创作要求";

/** The rows that take something, largest first, with what the named texts leave of the whole. */
export function buildFixedBreakdown(
  texts: readonly (readonly [label: string, text: string])[],
  total: number,
): BudgetRow[] {
  const rows = texts.map(([label, text]) => ({ label, tokens: estimateTokens(text.trim()) }));
  const remainder = total - rows.reduce((sum, { tokens }) => sum + tokens, 0);
  return [...rows, { label: REMAINDER_LABEL, tokens: remainder }]
    .filter(({ tokens }) => tokens > 0)
    .sort((a, b) => b.tokens - a.tokens);
}
